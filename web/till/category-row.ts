import { findById } from '../../shared/core/validate.ts'
import type { ActionTable, Client } from '../client/client.ts'
import { chooseCategory } from '../client/on-screen.ts'
import { html, type Markup } from '../ui/html.ts'
import { dataAttr, iconButton } from '../ui/kit.ts'
import { live } from '../ui/live.ts'
import { ALL_ITEMS, FAVORITES } from './tile-catalogue.ts'

/** Pixels by which a row may miss its end without anybody seeing it. */
const NEAR = 2
const STEP = 0.7

/** The categories above the tiles, in one row that scrolls. */
export function createCategoryRow(
  client: Pick<Client, 'state' | 'page' | 't' | 'render'>,
  /** Other tiles, and the eye sees that they are others. */
  tilesIn: () => void,
  document: Document | undefined,
) {
  const { t, page } = client
  let measured = { key: '', more: false }
  let frame = 0
  let shown: Element | null = null
  document?.defaultView?.addEventListener('resize', () => {
    measured.key = ''
  })

  function categoryRow(favorites?: Markup | false): Markup {
    const { categories } = client.state
    // Deleted in the office while it was shown: its tiles stand elsewhere now.
    if (page.category !== FAVORITES && !findById(categories, page.category)) chooseCategory(page, ALL_ITEMS)
    const chip = (id: string, name: string) => {
      const on = id === page.category
      return html`<button type="button" class="chip${on && ' active'}" aria-pressed="${String(on)}" ${dataAttr('category', id)}>${name}</button>`
    }
    const names = categories.map(({ id, name }) => chip(id, name))
    const more = iconButton('chevron', t('pos.moreCategories'), 'categories-more')
    const group = { class: 'chips categories', role: 'group', 'aria-label': t('common.category') }
    const chips = live('div', group, favorites, chip(ALL_ITEMS, t('pos.allItems')), names)
    return live('div', { class: 'category-row' }, chips, more)
  }

  /** Changes with all that may change the row's width: only then is it worth measuring again. */
  function categoryOverflowKey(row: HTMLElement): string {
    const names = ['.layout', '.main.till', '.basket'].map((selector) => document?.querySelector(selector)?.className)
    return [page.category, row.textContent, ...names].join('|')
  }

  /** A row drawn anew starts at its beginning. */
  function showChosen(row: HTMLElement): void {
    row.querySelector('.active')?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  }

  /** Shows the "more" button where the row is wider than its place. Measured between frames, and once for each look. */
  function markCategoryOverflow(): void {
    const row = document?.querySelector<HTMLElement>('.categories')
    if (!row) return
    if (row !== shown) requestAnimationFrame(() => showChosen(row))
    shown = row
    const key = categoryOverflowKey(row)
    const mark = () => row.parentElement?.classList.toggle('has-more', measured.more)
    if (key === measured.key) {
      mark()
      return
    }
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame(() => {
      measured = { key, more: row.scrollWidth > row.clientWidth + 1 }
      mark()
    })
  }

  const actions: ActionTable = {
    category: ({ dataset }) => {
      const before = page.category
      chooseCategory(page, dataset.id || ALL_ITEMS)
      client.render()
      if (page.category !== before) tilesIn()
    },
    'categories-more': (button) => {
      const row = button.parentElement?.querySelector<HTMLElement>('.categories')
      if (!row) return
      const atEnd = row.scrollLeft + row.clientWidth >= row.scrollWidth - NEAR
      const left = atEnd ? 0 : row.scrollLeft + Math.round(row.clientWidth * STEP)
      row.scrollTo({ left, behavior: 'smooth' })
    },
  }

  return { categoryRow, markCategoryOverflow, actions }
}
