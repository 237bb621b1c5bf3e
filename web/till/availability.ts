import { inWindow, storeFavorites, storeOutOfHours, storePortionAlert } from '../../shared/catalogue/tiles.ts'
import { rowById } from '../../shared/core/row-index.ts'
import { findById } from '../../shared/core/validate.ts'
import { isLimitReached, type LimitReason, type SellingLimits } from '../../shared/sale/limits.ts'
import type { Item } from '../../shared/schemas/items.ts'
import type { Client } from '../client/client.ts'
import type { Screen } from '../client/screen.ts'
import { formatNumber, getLanguage } from '../i18n.ts'
import { classes, html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { iconButton, listRow, primary } from '../ui/kit.ts'
import { createAvailabilitySheet, type SheetClient } from './availability-sheet.ts'
import { clockText } from './limit-words.ts'
import { FAVORITES } from './tile-catalogue.ts'
import { itemNote, type TileFacts } from './tile-grid.ts'
import { installTileHold } from './tile-hold.ts'
import { createTileOrder } from './tile-order.ts'

/** What is out, what is nearly out, and how the tiles are arranged. The rules are the engine's; a till only warns. */

interface TileView {
  /** The end of a pause. */
  until: string | null
  /** Portions that can still be added to this basket; null without a count. */
  left: number | null
  low: boolean
  out: boolean
  /** Something that it is made of is used up. */
  goodsOut: boolean
  /** Why it can't be sold now; empty when it can. */
  reason: LimitReason | ''
}

export interface AvailabilityDeps {
  document: Document
  /** Asks a manager's PIN; rejects where none is given. */
  askApproval(needs: readonly { action: 'availability' }[]): Promise<unknown>
  /** What can't be sold beside the basket. */
  limitsBeside(): SellingLimits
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
  let pause = false
  /** What a tile shows is kept: only a tile that says something else is drawn again. */
  let kept = new Map<string, { key: string; facts: TileFacts | null }>()
  let keptFor = ''
  /** What the basket leaves, for all tiles that are drawn at once. */
  let beside: SellingLimits | undefined

  function begin(): void {
    beside = undefined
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
      item.trackStock !== false ||
        client.state.availability?.length ||
        days ||
        startTime ||
        endTime ||
        category?.availability?.length ||
        item.components?.length ||
        item.menu,
    )
  }

  function view(item: Item, limits: SellingLimits = deps.limitsBeside()): TileView | null {
    if (!limited(item)) return null
    const found = limits.tile(item)
    const one = (reason: LimitReason) => found.find((limit) => limit.reason === reason)
    const left = one('portions')?.more ?? null
    const out = left !== null && left <= 0
    return {
      until: one('paused')?.until ?? null,
      left,
      out,
      low: left !== null && !out && left <= storePortionAlert(client.state, page.activeStore),
      reason: found.find(isLimitReached)?.reason ?? '',
      goodsOut: found.some(
        (limit) => limit.reason === 'ingredient' || (isLimitReached(limit) && limit.item.id !== item.id),
      ),
    }
  }

  // ---------- the tiles ----------

  const pauseText = (until: string) => t('avail.ribbon', { time: clockText(client.state, until) })

  function noteOf({ until, left, low, out, reason, goodsOut }: TileView, { menu }: Item): Markup | undefined {
    if (until) return itemNote(pauseText(until), 'out')
    if (reason === 'hours') return itemNote(t('till.notNowShort'), 'out')
    if (goodsOut) return itemNote(t(menu ? 'till.outOfStock' : 'avail.ingredientOut'), reason ? 'out' : 'low')
    return left !== null && !out
      ? itemNote(t('avail.left', { count: formatNumber(left) }), low ? 'low' : '')
      : undefined
  }

  function ribbonOf({ until, out }: TileView): Markup | undefined {
    const text = until ? pauseText(until) : out && t('avail.ribbonOut')
    return text ? html`<span class="${classes('ribbon', until && 'timed')}">${text}</span>` : undefined
  }

  function factsOf(item: Item, shown: TileView | null, drawn: readonly string[]): TileFacts | null {
    const editing = order.editing()
    const holds = pause && !editing
    if (!shown && !holds && !editing) return null
    const ribbon = shown && ribbonOf(shown)
    const overlay = [...(ribbon ? [ribbon] : []), ...(editing ? [order.controls(item, drawn)] : [])]
    const own = shown && noteOf(shown, item)
    const label = t('avail.more', { item: item.name })
    return {
      className: classes(shown?.reason && 'sold-out', editing && 'arranging'),
      attrs: {
        // A set still opens, and shows which dish is out.
        ...(shown?.reason &&
          !(item.menu && shown.goodsOut) && { 'aria-disabled': 'true', 'data-reason': shown.reason }),
      },
      overlay,
      ...(own && { note: own }),
      ...(holds && {
        more: html`<span class="tile-more" role="button" data-no-hold data-action="tile-more" data-id="${item.id}" aria-label="${label}" title="${label}"></span>`,
      }),
    }
  }

  function tile(item: Item, drawn: readonly string[]): TileFacts | null {
    beside ??= deps.limitsBeside()
    const shown = view(item, beside)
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

  /** True when the tap must stop here; `retry` goes on once a manager lets it pass. */
  function check(retry: () => unknown): boolean {
    void deps
      .askApproval([{ action: 'availability' }])
      .then(retry)
      .catch((error) => {
        // Whoever closed the sheet knows.
        if (error.code !== 'APPROVAL_CANCELLED') client.toast(client.errorText(error), { error: true })
      })
    return true
  }

  // ---------- around the tiles ----------

  /** Whoever sells nothing sees what the shop has of it. */
  const installHold = (): void =>
    installTileHold(document, (itemId) => (client.can('sale.complete') ? sheet.openSheet : deps.showStock)(itemId))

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
