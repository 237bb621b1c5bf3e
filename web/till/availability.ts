import {
  inWindow,
  storeFavorites,
  storeOutOfHours,
  storePortionAlert,
  type TileVerdict,
  tileAvailability,
} from '../../shared/catalogue/tiles.ts'
import { rowById } from '../../shared/core/row-index.ts'
import { findById, roundQuantity } from '../../shared/core/validate.ts'
import type { BasketLine } from '../../shared/sale/rows.ts'
import type { Item } from '../../shared/schemas/items.ts'
import type { Client } from '../app/client.ts'
import type { Screen } from '../app/screen.ts'
import { formatNumber, getLanguage } from '../i18n.ts'
import { classes, html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { iconButton, listRow, primary } from '../ui/kit.ts'
import { createAvailabilitySheet, type SheetClient } from './availability-sheet.ts'
import type { TileFacts } from './tile-grid.ts'
import { installTileHold } from './tile-hold.ts'
import { createTileOrder, FAVORITES } from './tile-order.ts'

/** What is out, what is nearly out, and how the tiles are arranged. The rules are the engine's; a till only warns. */

export interface TileView extends Omit<TileVerdict, 'portions'> {
  /** Portions that can still be added to this basket; null without a count. */
  left: number | null
}

export interface AvailabilityDeps {
  document: Document
  /** Asks a manager's PIN; rejects where none is given. */
  askApproval(needs: readonly { action: 'availability' }[]): Promise<unknown>
  /** Opens the item form; without an id for a new item. */
  editItem(id?: string): unknown
  showStock(itemId: string): void
}

type AvailabilityClient = SheetClient & Pick<Client, 'actor' | 'showError'>

export function createAvailabilityUI(client: AvailabilityClient, deps: AvailabilityDeps) {
  const { t, page } = client
  const { document } = deps
  const sheet = createAvailabilitySheet(client, document)
  const order = createTileOrder(client, document)
  let held = false
  let pause = false
  /** What a tile shows is kept: only a tile that says something else is drawn again. */
  let kept = new Map<string, { key: string; facts: TileFacts | null }>()
  let keptFor = ''

  function begin(): void {
    pause = client.can('sale.complete')
    if (!client.can('catalog.write')) order.leave()
    const now = [getLanguage(), pause, order.editing(), page.activeStore].join()
    if (keptFor !== now) kept = new Map()
    keptFor = now
  }

  /** Nothing is asked of the engine for an item that nobody ever limited. */
  function limited(item: Item): boolean {
    const { days, startTime, endTime } = item.availability ?? {}
    const category = item.categoryId ? findById(client.state.categories, item.categoryId) : undefined
    return Boolean(
      client.state.availability?.length ||
        days ||
        startTime ||
        endTime ||
        category?.availability?.length ||
        item.components?.length,
    )
  }

  function view(item: Item, variantId: string | null = null): TileView | null {
    if (!limited(item)) return null
    const { portions, ...verdict } = tileAvailability(client.state, page.activeStore, item, variantId, client.now())
    const inLines = (lines: readonly BasketLine[]) =>
      lines.reduce((total, line) => total + (line.itemId === item.id ? line.quantity : 0), 0)
    // What a saved ticket had when it was taken to the till is counted among the open tickets already.
    const counted = page.currentTicket ? (page.ticketLines ?? page.basket) : []
    const taken = inLines(page.basket) - inLines(counted)
    const left = portions && roundQuantity(portions.left - taken)
    const out = left !== null && left <= 0
    const low = left !== null && !out && left <= storePortionAlert(client.state, page.activeStore)
    const others = verdict.reason === 'portions' ? '' : verdict.reason
    const reason = verdict.paused ? 'paused' : out ? 'portions' : others
    return { ...verdict, left, out, low, reason, blocked: reason !== '' }
  }

  // ---------- the tiles ----------

  const note = (text: string, kind: string) => html`<span class="${classes('item-note', kind)}">${text}</span>`

  function noteOf({ paused, until, left, low, out, reason, ingredient }: TileView): Markup | undefined {
    if (paused && until) return note(t('avail.ribbon', { time: sheet.clockText(until) }), 'out')
    if (left !== null && !out) return note(t('avail.left', { count: formatNumber(left) }), low ? 'low' : '')
    if (reason === 'hours') return note(t('till.notNowShort'), 'out')
    return ingredient ? note(t('avail.ingredientOut'), 'low') : undefined
  }

  function ribbonOf({ paused, until, out }: TileView): Markup | undefined {
    const text = paused && until ? t('avail.ribbon', { time: sheet.clockText(until) }) : out && t('avail.ribbonOut')
    return text ? html`<span class="ribbon">${text}</span>` : undefined
  }

  function factsOf(item: Item, shown: TileView | null, drawn: readonly string[]): TileFacts | null {
    const editing = order.editing()
    const holds = pause && !editing
    if (!shown && !holds && !editing) return null
    const ribbon = shown && ribbonOf(shown)
    const overlay = [...(ribbon ? [ribbon] : []), ...(editing ? [order.controls(item, drawn)] : [])]
    const own = shown && noteOf(shown)
    const label = t('avail.more', { item: item.name })
    return {
      className: classes(shown?.blocked && 'sold-out', editing && 'arranging'),
      attrs: {
        ...(shown?.blocked && { 'aria-disabled': 'true', 'data-reason': shown.reason }),
      },
      overlay,
      ...(own && { note: own }),
      ...(holds && {
        more: html`<span class="tile-more" role="button" data-no-hold data-action="tile-more" data-id="${item.id}" aria-label="${label}" title="${label}"></span>`,
      }),
    }
  }

  function tile(item: Item, drawn: readonly string[]): TileFacts | null {
    const shown = view(item)
    const place = order.editing() ? [drawn.indexOf(item.id), drawn.length, order.isFavorite(item.id)] : []
    const key = JSON.stringify([item.name, shown, ...place])
    const known = kept.get(item.id)
    if (known?.key === key) return known.facts
    const facts = factsOf(item, shown, drawn)
    kept.set(item.id, { key, facts })
    return facts
  }

  function arrange(items: readonly Item[]): readonly Item[] {
    begin()
    const ordered = order.arrange(items)
    const { state } = client
    if (order.editing() || storeOutOfHours(state, page.activeStore) !== 'hide') return ordered
    const at = client.now()
    return ordered.filter((item) => inWindow(state, item, at).ok)
  }

  // ---------- a tap on an item that is out ----------

  async function askToPass(retry: () => unknown): Promise<void> {
    try {
      await deps.askApproval([{ action: 'availability' }])
    } catch (error) {
      // Whoever closed the sheet knows.
      if ((error as { code?: string }).code !== 'APPROVAL_CANCELLED')
        client.toast(client.errorText(error), { error: true })
      return
    }
    retry()
  }

  /** True when the tap must stop here; `retry` goes on once a manager lets it pass. */
  function check(item: Item, variantId: string | null, retry: () => unknown): boolean {
    const shown = view(item, variantId)
    if (!shown) return false
    if (shown.reason === 'hours') client.toast(t('till.notNow', { item: item.name }))
    else if (shown.blocked) void askToPass(retry)
    else if (shown.ingredient) client.toast(t('avail.ingredientWarn', { item: item.name }))
    return shown.blocked
  }

  // ---------- around the tiles ----------

  function installHold(): void {
    if (held) return
    held = true
    // Whoever sells nothing sees what the shop has of it.
    installTileHold(document, (itemId) => (client.can('sale.complete') ? sheet.openSheet : deps.showStock)(itemId))
  }

  const editButton = () =>
    client.can('catalog.write') &&
    iconButton('edit', t('avail.editMode'), 'tile-edit', {
      className: 'wide-only',
      attrs: { 'aria-pressed': String(order.editing()) },
    })

  const editRow = () =>
    client.can('catalog.write') && listRow({ leading: uiIcon('edit'), title: t('avail.editMode'), action: 'tile-edit' })

  const editBanner = (): Markup | false =>
    order.editing() &&
    html`<div class="arrange-banner" role="status"><div><b>${t('avail.arrangeTitle')}</b><p>${t('avail.arrangeHint')}</p></div>${primary(t('avail.done'), 'tile-edit')}</div>`

  const newTile = (): Markup | false =>
    order.editing() &&
    !page.search &&
    page.category !== FAVORITES &&
    html`<button type="button" class="item-card new-tile" data-action="tile-item-new">${uiIcon('plus')}<span class="item-name">${t('avail.newItem')}</span></button>`

  function favoriteTab(): Markup | false {
    const chosen = page.category === FAVORITES
    if (!chosen && !order.editing() && !storeFavorites(client.state, page.activeStore).length) return false
    return html`<button type="button" class="${classes('chip', chosen && 'active')}" aria-pressed="${String(chosen)}" data-action="category" data-id="${FAVORITES}">${uiIcon('star')}${t('avail.favorites')}</button>`
  }

  const writes = (act: (id?: string) => unknown) => (element: HTMLElement) =>
    client.can('catalog.write') ? act(element.dataset.id || undefined) : undefined

  return {
    get editing() {
      return order.editing()
    },
    begin,
    arrange,
    tile,
    view,
    check,
    openSheet: sheet.openSheet,
    clockText: sheet.clockText,
    statusText: sheet.statusText,
    installHold,
    editButton,
    editRow,
    editBanner,
    newTile,
    favoriteTab,
    actions: {
      'tile-stock': ({ dataset }) => deps.showStock(dataset.id ?? ''),
      'tile-more': ({ dataset }) => sheet.openSheet(dataset.id ?? '', dataset.store),
      'tile-item-edit': writes((id) => rowById(client.state.items, id ?? '') && deps.editItem(id)),
      'tile-item-new': writes(() => deps.editItem()),
      // Whoever arranges the tiles sells nothing by it.
      'tile-edit-tap': () => undefined,
    },
    parts: [sheet, order],
  } satisfies Screen & Record<string, unknown>
}

export type Availability = ReturnType<typeof createAvailabilityUI>
