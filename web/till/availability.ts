import { inWindow, storeFavorites, storeOutOfHours, storePortionAlert } from '../../shared/catalogue/tiles.ts'
import { rowById } from '../../shared/core/row-index.ts'
import { findById } from '../../shared/core/validate.ts'
import { isLimitReached, type LimitReason, type SellingLimits } from '../../shared/sale/limits.ts'
import type { Item } from '../../shared/schemas/items.ts'
import type { AskApproval } from '../access/approval-sheet.ts'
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

/**
 * Shows on the tiles what is out or running low, and lets them be arranged. The engine has the rules; the till only
 * warns.
 */

interface TileView {
  /** When a pause ends. */
  until: string | null
  /** Portions that can still be added to the basket. Null if they aren't counted. */
  left: number | null
  low: boolean
  out: boolean
  /** An ingredient or part has run out. */
  goodsOut: boolean
  /** Empty if it can be sold. */
  reason: LimitReason | ''
}

export interface AvailabilityDeps {
  document: Document
  askApproval: AskApproval
  /** The limits on further items, given what the basket holds. */
  limitsBeside(): SellingLimits
  /** Without an id, the form is for a new item. */
  editItem(id?: string): unknown
  showStock(itemId: string): void
}

export function createAvailabilityUI(client: SheetClient, deps: AvailabilityDeps) {
  const { t, page } = client
  const { document } = deps
  const sheet = createAvailabilitySheet(client, document)
  const order = createTileOrder(client, document)
  let canPause = false
  /** Tiles are only redrawn if their facts are a new object. */
  let tileCache = new Map<string, { key: string; facts: TileFacts | null }>()
  let cacheKey = ''
  /** Shared by all tiles of one drawing. */
  let sharedLimits: SellingLimits | undefined

  /** Starts a drawing of the tiles: reads limits and rights anew. */
  function begin(): void {
    sharedLimits = undefined
    canPause = client.can('sale.complete')
    if (!client.can('catalog.write')) order.stopArranging()
    const key = [getLanguage(), canPause, order.editing(), page.activeStore].join()
    if (cacheKey !== key) tileCache = new Map()
    cacheKey = key
  }

  /** False for items without any limit, which spares them the engine's checks. */
  function canBeLimited(item: Item): boolean {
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

  /** What limits the item now, or null if nothing can. */
  function view(item: Item, limits: SellingLimits = deps.limitsBeside()): TileView | null {
    if (!canBeLimited(item)) return null
    const reached = limits.tile(item)
    const findLimit = (reason: LimitReason) => reached.find((limit) => limit.reason === reason)
    const left = findLimit('portions')?.more ?? null
    const out = left !== null && left <= 0
    return {
      until: findLimit('paused')?.until ?? null,
      left,
      out,
      low: left !== null && !out && left <= storePortionAlert(client.state, page.activeStore),
      reason: reached.find(isLimitReached)?.reason ?? '',
      goodsOut: reached.some(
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

  function tileFacts(item: Item, status: TileView | null, drawnIds: readonly string[]): TileFacts | null {
    const editing = order.editing()
    const hasMoreButton = canPause && !editing
    if (!status && !hasMoreButton && !editing) return null
    const ribbon = status && ribbonOf(status)
    const overlay = [...(ribbon ? [ribbon] : []), ...(editing ? [order.controls(item, drawnIds)] : [])]
    const stockNote = status && noteOf(status, item)
    const label = t('avail.more', { item: item.name })
    return {
      className: classes(status?.reason && 'sold-out', editing && 'arranging'),
      attrs: {
        // A set menu still opens, to show which dish is out.
        ...(status?.reason &&
          !(item.menu && status.goodsOut) && { 'aria-disabled': 'true', 'data-reason': status.reason }),
      },
      overlay,
      ...(stockNote && { note: stockNote }),
      ...(hasMoreButton && {
        more: html`<span class="tile-more" role="button" data-no-hold data-action="tile-more" data-id="${item.id}" aria-label="${label}" title="${label}"></span>`,
      }),
    }
  }

  /** The facts of an item's tile: the same object as long as none of them has changed. */
  function tile(item: Item, drawnIds: readonly string[]): TileFacts | null {
    sharedLimits ??= deps.limitsBeside()
    const status = view(item, sharedLimits)
    const arrangement = order.editing() ? [drawnIds.indexOf(item.id), drawnIds.length, order.isFavorite(item.id)] : []
    const key = JSON.stringify([item.name, status, ...arrangement])
    const cached = tileCache.get(item.id)
    if (cached?.key === key) return cached.facts
    const facts = tileFacts(item, status, drawnIds)
    tileCache.set(item.id, { key, facts })
    return facts
  }

  /**
   * Starts a drawing with these items of a category. Returns them in the order of their tiles, without those that aren't
   * sold at this hour if the store hides them.
   */
  function arrange(items: readonly Item[], category: string): readonly Item[] {
    begin()
    const ordered = order.arrange(items, category)
    const { state } = client
    if (order.editing() || storeOutOfHours(state, page.activeStore) !== 'hide') return ordered
    const at = client.now()
    return ordered.filter((item) => inWindow(state, item, at).ok)
  }

  // ---------- a tap on an item that is out ----------

  /** Always true, so that the tap stops. `retry` runs once a manager agrees. */
  function askManager(retry: () => unknown): boolean {
    void deps
      .askApproval([{ action: 'availability' }])
      .then(retry)
      .catch((error) => {
        // No error if the user closed the sheet.
        if (error.code !== 'APPROVAL_CANCELLED') client.toast(client.errorText(error), { error: true })
      })
    return true
  }

  // ---------- around the tiles ----------

  /** Holding a tile opens the item's availability. Members who can't sell see its stock instead. */
  const installHold = (): void =>
    installTileHold(document, (itemId) => (client.can('sale.complete') ? sheet.openSheet : deps.showStock)(itemId))

  /** The button that starts and ends arranging the tiles. */
  const editButton = () =>
    client.can('catalog.write') &&
    iconButton('edit', t('avail.editMode'), 'tile-edit', {
      className: 'wide-only',
      attrs: { 'aria-pressed': String(order.editing()) },
    })

  /** The row that starts and ends arranging the tiles, in the sheet with more tools. */
  const editRow = () =>
    client.can('catalog.write') && listRow({ leading: uiIcon('edit'), title: t('avail.editMode'), action: 'tile-edit' })

  const editBanner = (): Markup | false =>
    order.editing() &&
    html`<div class="arrange-banner" role="status"><div><b>${t('avail.arrangeTitle')}</b><p>${t('avail.arrangeHint')}</p></div>${primary(t('avail.done'), 'tile-edit')}</div>`

  /** The last tile while tiles are arranged: it adds an item. */
  const newTile = (): Markup | false =>
    order.editing() &&
    !page.search &&
    page.category !== FAVORITES &&
    html`<button type="button" class="item-card new-tile" data-action="tile-item-new">${uiIcon('plus')}<span class="item-name">${t('avail.newItem')}</span></button>`

  function favoriteTab(): Markup | false {
    const isChosen = page.category === FAVORITES
    if (!isChosen && !order.editing() && !storeFavorites(client.state, page.activeStore).length) return false
    return html`<button type="button" class="${classes('chip', isChosen && 'active')}" aria-pressed="${String(isChosen)}" data-action="category" data-id="${FAVORITES}">${uiIcon('star')}${t('avail.favorites')}</button>`
  }

  /** Returns an action that does nothing for members who can't change the catalogue. */
  const forEditors = (act: (id?: string) => unknown) => (element: HTMLElement) =>
    client.can('catalog.write') ? act(element.dataset.id || undefined) : undefined

  return {
    get editing() {
      return order.editing()
    },
    begin,
    arrange,
    tile,
    view,
    askManager,
    openSheet: sheet.openSheet,
    availabilityStatus: sheet.availabilityStatus,
    installHold,
    editButton,
    editRow,
    editBanner,
    newTile,
    favoriteTab,
    actions: {
      'tile-stock': ({ dataset }) => deps.showStock(dataset.id ?? ''),
      'tile-more': ({ dataset }) => sheet.openSheet(dataset.id ?? '', dataset.store),
      'tile-item-edit': forEditors((id) => rowById(client.state.items, id ?? '') && deps.editItem(id)),
      'tile-item-new': forEditors(() => deps.editItem()),
      // Tapping a tile while arranging does nothing.
      'tile-edit-tap': () => undefined,
    },
    parts: [sheet, order],
  } satisfies Screen & Record<string, unknown>
}

export type Availability = ReturnType<typeof createAvailabilityUI>
