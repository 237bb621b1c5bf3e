import { findById } from '../../shared/core/validate.ts'
import type { ActionTable, Client } from '../client/client.ts'
import { chooseCategory } from '../client/on-screen.ts'
import { html, type Markup } from '../ui/html.ts'
import { dataAttr, iconButton } from '../ui/kit.ts'
import { live } from '../ui/live.ts'
import { ALL_ITEMS, FAVORITES } from './tile-catalogue.ts'

/** Treats the row as scrolled to its end this close to it. */
const END_TOLERANCE_PX = 2
const SCROLL_SHARE = 0.7

/** The scrolling row of categories above the tiles. */
export function createCategoryRow(
  client: Pick<Client, 'state' | 'page' | 't' | 'render'>,
  /** Animates the new tiles. */
  tilesIn: () => void,
  document: Document | undefined,
) {
  const { t, page } = client
  let measured = { key: '', more: false }
  let frame = 0
  let lastRow: Element | null = null
  document?.defaultView?.addEventListener('resize', () => {
    measured.key = ''
  })

  function categoryRow(favorites?: Markup | false): Markup {
    const { categories } = client.state
    // The category was deleted in the office. Choosing one again would hide what "Show more" added.
    const isCategory = page.category !== ALL_ITEMS && page.category !== FAVORITES
    if (isCategory && !findById(categories, page.category)) chooseCategory(page, ALL_ITEMS)
    const chip = (id: string, name: string) => {
      const isChosen = id === page.category
      return html`<button type="button" class="chip${isChosen && ' active'}" aria-pressed="${String(isChosen)}" ${dataAttr('category', id)}>${name}</button>`
    }
    const names = categories.map(({ id, name }) => chip(id, name))
    const moreButton = iconButton('chevron', t('pos.moreCategories'), 'categories-more')
    const group = { class: 'chips categories', role: 'group', 'aria-label': t('common.category') }
    const chips = live('div', group, favorites, chip(ALL_ITEMS, t('pos.allItems')), names)
    return live('div', { class: 'category-row' }, chips, moreButton)
  }

  /** Changes whenever the row's width may change, so that it is measured only then. */
  function categoryOverflowKey(row: HTMLElement): string {
    const names = ['.layout', '.main.till', '.basket'].map((selector) => document?.querySelector(selector)?.className)
    return [page.category, row.textContent, ...names].join('|')
  }

  /** Scrolls to the chosen category, since a redrawn row isn't scrolled. */
  function scrollToChosen(row: HTMLElement): void {
    row.querySelector('.active')?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  }

  /** Shows the "more" button if the row doesn't fit. Measured between frames, and only once per key. */
  function markCategoryOverflow(): void {
    const row = document?.querySelector<HTMLElement>('.categories')
    if (!row) return
    if (row !== lastRow) requestAnimationFrame(() => scrollToChosen(row))
    lastRow = row
    const key = categoryOverflowKey(row)
    const showMoreButton = () => row.parentElement?.classList.toggle('has-more', measured.more)
    if (key === measured.key) {
      showMoreButton()
      return
    }
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame(() => {
      measured = { key, more: row.scrollWidth > row.clientWidth + 1 }
      showMoreButton()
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
      const atEnd = row.scrollLeft + row.clientWidth >= row.scrollWidth - END_TOLERANCE_PX
      const left = atEnd ? 0 : row.scrollLeft + Math.round(row.clientWidth * SCROLL_SHARE)
      row.scrollTo({ left, behavior: 'smooth' })
    },
  }

  return { categoryRow, markCategoryOverflow, actions }
}
