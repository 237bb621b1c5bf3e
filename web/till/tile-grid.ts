/*
 * Turns catalogue items into the till's tiles, with picture, name, price, promotion badge, stock
 * note and basket count. `matching` selects the items and `drawTiles` draws them, both starting
 * from a memoized context that holds the price function, the running promotions and the tiles
 * drawn so far. When the context is renewed, its drawn tiles are dropped with it. Within one
 * context, a tile is reused while its own inputs are the same, so anything else that a tile shows
 * has to be covered by the key of the context, or it would go stale.
 */
import { promotionLabel, promotionTargets, runningPromotions } from '../../shared/catalogue/promotions.ts'
import { rowById } from '../../shared/core/row-index.ts'
import { isActive, roundQuantity } from '../../shared/core/validate.ts'
import type { SaleLine } from '../../shared/sale/rows.ts'
import type { Item } from '../../shared/schemas/items.ts'
import type { Promotion } from '../../shared/schemas/promotions.ts'
import type { State } from '../../shared/state/model.ts'
import { stockOf } from '../../shared/stock/ledger.ts'
import type { Client } from '../client/client.ts'
import { formatNumber, getLanguage } from '../i18n.ts'
import { type Content, classes, html, joinFacts, type Markup } from '../ui/html.ts'
import { initialsTile, type TileStyle, tileTint } from '../ui/item-tile.ts'
import { live } from '../ui/live.ts'
import { createMemo, toMinute } from '../ui/memo.ts'
import { createReservedCount } from '../ui/reserved.ts'
import type { Basket } from './basket.ts'
import type { TillPreferences } from './preferences.ts'
import { categoryOf, createTileCatalogue } from './tile-catalogue.ts'
import { type TileListPrice, tilePricer, tileStock, unavailableReason } from './tiles.ts'

export type TileClient = Pick<Client, 'state' | 'page' | 't' | 'money' | 'mediaSrc' | 'now'>

/** Added to a tile by availability and arranging. */
export interface TileFacts {
  className?: string
  /**
   * Applied after the tile's own attributes, so an entry such as `class` or `data-id` would
   * replace them.
   */
  attrs?: Readonly<Record<string, string>>
  /** Drawn over the picture. */
  overlay?: readonly Markup[]
  /** Replaces the stock note. */
  note?: Content
  /** The button that opens the item's availability. */
  more?: Markup
}

interface TileDeps {
  basket: Pick<Basket, 'tileState' | 'tillPriceContext' | 'negativeStock'>
  preferences: Pick<TillPreferences, 'tileColorMode'>
}

/** Shared by all tiles. Drawn tiles are reused while this is the same object. */
interface TileContext {
  /**
   * The state that prices, promotions and labels come from. Stock notes read `client.state`
   * instead, so the two may differ.
   */
  state: State
  price: (item: Item | undefined) => TileListPrice | null
  promotions: readonly Promotion[]
  /**
   * By item id. Beside the markup, each entry keeps the inputs it was drawn from, for `drawTiles`
   * to compare.
   */
  tiles: Map<string, { item: Item; count: number; facts: TileFacts; action: string; markup: Markup }>
}

/**
 * One shared object, because `drawTiles` compares facts by identity. A new `{}` for each call
 * would make a tile without facts look changed every time.
 */
const NO_FACTS: TileFacts = {}

export const itemNote = (text: string, kind: 'low' | 'out' | '' = '') =>
  html`<span class="${classes('item-note', kind)}">${text}</span>`

export function createTileGrid(client: TileClient, { basket, preferences }: TileDeps) {
  // `page` is kept for as long as the grid exists, whereas `client.state` is read anew at each
  // use.
  const { t, page, money } = client
  const catalogue = createTileCatalogue()
  const memo = createMemo<TileContext>()
  const reserved = createReservedCount(client)

  /** Renewed each minute for prices and hours, and whenever the state or a choice changes. */
  function tileContext(): TileContext {
    const state = basket.tileState()
    const priceContext = basket.tillPriceContext()
    const { at } = priceContext
    // The exact time would give a new key at almost every call, and no tile would be reused.
    const inputs = { ...priceContext, at: toMinute(at), ordering: page.ordering !== null }
    // `inputs` is a new object each time, so its text is compared instead.
    return memo([client.state, state, getLanguage(), preferences.tileColorMode(), JSON.stringify(inputs)], () => {
      const promotions = runningPromotions(state, { at, storeId: page.activeStore })
      return { state, price: tilePricer(state, priceContext), promotions, tiles: new Map() }
    })
  }

  function tileStyle(item: Item): TileStyle {
    const byCategory = preferences.tileColorMode() === 'category'
    // Labels are worked out over the whole catalogue, not just the tiles on show, so a search
    // doesn't change them. The category is left undefined unless tiles are coloured by it.
    return {
      label: catalogue.labels(basket.tileState().items).get(item.id),
      category: byCategory ? categoryOf(item, client.state.categories, page.basketCatalog?.categories) : undefined,
    }
  }

  /** The item's photo. Falls back to the emoji, and then to coloured initials. */
  function itemVisual(item: Item): Markup {
    const style = tileStyle(item)
    // Drawn even if there is a photo, which loads lazily and may appear later.
    const placeholder = item.emoji ? html`<span>${item.emoji}</span>` : initialsTile(item, style)
    const photo = item.imageUrl && client.mediaSrc(item.imageUrl)
    return html`<span class="item-picture" style="${tileTint(item, style.category)}">${photo && html`<img src="${photo}" alt="" loading="lazy" decoding="async">`}${placeholder}</span>`
  }

  function pricesOf(item: Item): number[] {
    // A variant without its own price takes the item's, while a price of 0 is kept. Without active
    // variants the item's price is the only entry, so the list is never empty and `Math.min` never
    // gives Infinity.
    const prices = (item.variants ?? []).filter(isActive).map((row) => row.price ?? item.price)
    return prices.length ? prices : [item.price]
  }

  function priceLabel(item: Item): string {
    if (item.variablePrice) return t('pos.freePrice')
    const prices = pricesOf(item)
    const lowest = Math.min(...prices)
    // Prices of 300 and 350 read "from 300", but 300 and 300 read simply 300.
    return prices.some((price) => price !== lowest) ? t('pos.fromPrice', { price: money(lowest) }) : money(lowest)
  }

  function listPriceLabel({ price }: TileContext, item: Item): Content {
    const listPrice = price(item)
    // Without a list price to show, the tile has the plain catalogue price. Otherwise the
    // catalogue price is struck through in front of the list price.
    if (!listPrice || listPrice.hidden) return priceLabel(item)
    return html`<s>${money(listPrice.catalogPrice)}</s> ${money(listPrice.price)}`
  }

  const tilePriceHtml = (item: Item): Content => listPriceLabel(tileContext(), item)

  /** `running` are the current promotions. They don't apply to value items and typed prices. */
  function tileBadge(item: Item, running: readonly Promotion[]): Markup | false {
    if (item.kind === 'value' || item.variablePrice) return false
    const applied = running.filter((promotion) => promotionTargets(promotion, item))
    // The badge shows the first promotion in full and counts the rest: with three, it ends in
    // "+2". The title names them all.
    const [first] = applied
    if (!first) return false
    const names = applied.map((promotion) => promotion.name).join(' + ')
    const others = applied.length > 1 && ` +${applied.length - 1}`
    return html`<span class="promo-badge" data-promotion="${first.id}" title="${names}">${promotionLabel(first, money)} ${first.name}${others}</span>`
  }

  function lineBadge({ promotions }: Pick<SaleLine, 'promotions'>): Markup | false {
    // Uses the promotions stored on the line, not those running now, and lists each of them.
    if (!promotions?.length) return false
    const labels = promotions.map((promotion) => `${promotion.name} ${promotionLabel(promotion, money)}`)
    return html`<span class="promo-badge">${labels.join(' + ')}</span>`
  }

  /** The note on a tile: the stock, or why the item can't be sold. */
  function tileNote(item: Item): Content {
    const storeId = page.activeStore
    // Comes before any stock check, so an item that can't be sold here or now says so even if it
    // is in stock.
    const reason = unavailableReason(client.state, item, storeId, client.now())
    if (reason) return itemNote(t(reason === 'hours' ? 'till.notNowShort' : 'till.notHereShort'), 'out')
    // An item made of components, without stock of its own, has a note only when its portions are
    // low. Otherwise this returns false and the tile has none.
    if (item.trackStock === false && item.components?.length) {
      const { quantity, low, out } = tileStock(client.state, item, storeId)
      return quantity !== null && low && itemNote(t('till.portionsLeft', { count: quantity }), out ? 'out' : 'low')
    }
    // Stock counts as tracked unless this is explicitly false.
    if (item.trackStock !== false) {
      // The item may come from the basket's catalogue, so its live row is looked up. Without one,
      // the count is 0 and the tile says it is out of stock.
      const row = rowById(client.state.items, item.id)
      const count = row ? stockOf(row, storeId) : 0
      if (count > 0) {
        const reservedCount = reserved(item.id)
        // Reservations can make the stock low by themselves: 5 in stock with 5 reserved is low,
        // whatever `tileStock` says.
        const isLow = reservedCount >= count || tileStock(client.state, row ?? item, storeId).low
        const orders = reservedCount > 0 && t('pos.reserved', { count: formatNumber(reservedCount) })
        return itemNote(joinFacts([t('pos.inStock', { count }), orders]), isLow ? 'low' : '')
      }
      // The count can be below zero here, and is shown only if the shop allows negative stock.
      return itemNote(basket.negativeStock() ? t('pos.stockOut', { count }) : t('till.outOfStock'), 'out')
    }
    if (item.soldByWeight) return itemNote(t('pos.byWeight'))
    return item.variablePrice && itemNote(t('pos.perUnit'))
  }

  function drawTile(context: TileContext, item: Item, count: number, facts: TileFacts, action: string): Markup {
    const kind = item.imageUrl ? 'has-photo' : item.emoji ? 'has-emoji' : 'has-initials'
    const classNames = classes('item-card', kind, count > 0 && 'in-cart', facts.className)
    return live(
      'button',
      {
        type: 'button',
        class: classNames,
        'data-action': action,
        'data-id': item.id,
        ...facts.attrs,
      },
      itemVisual(item),
      facts.overlay,
      count > 0 && html`<span class="item-count">${formatNumber(count)}</span>`,
      html`<span class="item-text"><span class="item-name">${item.name}</span>${tileBadge(item, context.promotions)}<span class="${classes('item-price amount', Math.min(...pricesOf(item)) >= 10_000_000 && 'long')}">${listPriceLabel(context, item)}</span>${
        facts.note || tileNote(item)
      }</span>`,
      facts.more,
    )
  }

  /** The quantity of each item in the basket, over all variants. */
  function basketCounts(): Map<string, number> {
    const sums = new Map<string, number>()
    // Rounded at every addition, since sums of fractions drift: 0.1 + 0.2 gives
    // 0.30000000000000004. `drawTiles` also compares these counts exactly.
    for (const { itemId, quantity } of page.basket) sums.set(itemId, roundQuantity((sums.get(itemId) ?? 0) + quantity))
    return sums
  }

  /** Redraws a tile only if its item, count or the object returned by `factsOf` has changed. */
  function drawTiles(items: readonly Item[], factsOf: (item: Item) => TileFacts | null, action: string): Markup[] {
    const context = tileContext()
    const { tiles } = context
    const inBasket = basketCounts()
    return items.map((item) => {
      const count = inBasket.get(item.id) ?? 0
      // `factsOf` should return the same object while nothing has changed, or its tile is redrawn
      // on every call.
      const facts = factsOf(item) ?? NO_FACTS
      const cached = tiles.get(item.id)
      const isUnchanged =
        cached?.item === item && cached.count === count && cached.facts === facts && cached.action === action
      if (isUnchanged) return cached.markup
      const markup = drawTile(context, item, count, facts, action)
      // There is one entry per item, so drawing it with another action replaces the earlier
      // markup.
      tiles.set(item.id, { item, count, facts, action, markup })
      return markup
    })
  }

  /** The items that match the category and the search. While they are arranged, as the next basket sells them. */
  function matching(category = page.category, isArranging = false): readonly Item[] {
    // While arranging, the live items are used without a cut-off. Otherwise items beyond the
    // length of the basket's catalogue are left out, or none if the basket has no catalogue of its
    // own.
    const [state, frozenCount] = isArranging
      ? [client.state, null]
      : [tileContext().state, page.basketCatalog?.items?.length ?? null]
    return catalogue.matching(state, { category, search: page.search, frozenCount })
  }

  return {
    matching,
    countActive: catalogue.countActive,
    drawTiles,
    tileStyle,
    itemVisual,
    priceLabel,
    tilePriceHtml,
    tileNote,
    lineBadge,
  }
}

export type TileGrid = ReturnType<typeof createTileGrid>
