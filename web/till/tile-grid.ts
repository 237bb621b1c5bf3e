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
import { type Content, classes, html, joined, type Markup } from '../ui/html.ts'
import { initialsTile, type TileStyle, tileTint } from '../ui/item-tile.ts'
import { live } from '../ui/live.ts'
import { minuteOf, remembered } from '../ui/remembered.ts'
import { createReserved } from '../ui/reserved.ts'
import type { Basket } from './basket.ts'
import type { TillPreferences } from './preferences.ts'
import { categoryOf, createTileCatalogue } from './tile-catalogue.ts'
import { type TileListPrice, tilePricer, tileStock, unavailableReason } from './tiles.ts'

export type TileClient = Pick<Client, 'state' | 'page' | 't' | 'money' | 'mediaSrc' | 'now'>

/** What the controls of pauses, portions and the tile order add to a tile. */
export interface TileFacts {
  className?: string
  attrs?: Readonly<Record<string, string>>
  /** On the picture: why the item is out, and the controls that arrange it. */
  overlay?: readonly Markup[]
  /** Takes the place of the stock note. */
  note?: Content
  /** The button that opens the item's availability. */
  more?: Markup
}

interface TileDeps {
  basket: Pick<Basket, 'tileState' | 'tillPriceContext' | 'negativeStock'>
  preferences: Pick<TillPreferences, 'tileColorMode'>
}

/** All that the tiles of one screen share. While this stays the same object, tiles that were drawn stay. */
interface Surroundings {
  state: State
  price: (item: Item | undefined) => TileListPrice | null
  promotions: readonly Promotion[]
  tiles: Map<string, { item: Item; count: number; facts: TileFacts; action: string; markup: Markup }>
}

const NO_FACTS: TileFacts = {}

export const itemNote = (text: string, kind: 'low' | 'out' | '' = '') =>
  html`<span class="${classes('item-note', kind)}">${text}</span>`

export function createTileGrid(client: TileClient, { basket, preferences }: TileDeps) {
  const { t, page, money } = client
  const catalogue = createTileCatalogue()
  const known = remembered<Surroundings>()
  const reserved = createReserved(client)

  /** Prices and hours are judged once a minute; everything else hangs on the state and what was chosen. */
  function surroundings(): Surroundings {
    const state = basket.tileState()
    const context = basket.tillPriceContext()
    const { at } = context
    const asked = { ...context, at: minuteOf(at), ordering: page.ordering !== null }
    return known([client.state, state, getLanguage(), preferences.tileColorMode(), JSON.stringify(asked)], () => {
      const promotions = runningPromotions(state, { at, storeId: page.activeStore })
      return { state, price: tilePricer(state, context), promotions, tiles: new Map() }
    })
  }

  function tileStyle(item: Item): TileStyle {
    const byCategory = preferences.tileColorMode() === 'category'
    return {
      label: catalogue.labels(basket.tileState().items).get(item.id),
      category: byCategory ? categoryOf(item, client.state.categories, page.basketCatalog?.categories) : undefined,
    }
  }

  /** The item's photo, else its emoji, else its coloured initials: never a picture that stands for nothing. */
  function itemVisual(item: Item): Markup {
    const style = tileStyle(item)
    const face = item.emoji ? html`<span>${item.emoji}</span>` : initialsTile(item, style)
    const photo = item.imageUrl && client.mediaSrc(item.imageUrl)
    return html`<span class="item-picture" style="${tileTint(item, style.category)}">${photo && html`<img src="${photo}" alt="" loading="lazy" decoding="async">`}${face}</span>`
  }

  function pricesOf(item: Item): number[] {
    const prices = (item.variants ?? []).filter(isActive).map((row) => row.price ?? item.price)
    return prices.length ? prices : [item.price]
  }

  function priceLabel(item: Item): string {
    if (item.variablePrice) return t('pos.freePrice')
    const prices = pricesOf(item)
    const lowest = Math.min(...prices)
    return prices.some((price) => price !== lowest) ? t('pos.fromPrice', { price: money(lowest) }) : money(lowest)
  }

  function priceIn({ price }: Surroundings, item: Item): Content {
    const listed = price(item)
    if (!listed || listed.hidden) return priceLabel(item)
    return html`<s>${money(listed.catalogPrice)}</s> ${money(listed.price)}`
  }

  const tilePriceHtml = (item: Item): Content => priceIn(surroundings(), item)

  /** The promotions of an item, in a few words; `running` are all of now. Balances and cards cost what they are worth. */
  function tileBadge(item: Item, running: readonly Promotion[]): Markup | false {
    if (item.kind === 'value') return false
    const own = running.filter((promotion) => promotionTargets(promotion, item))
    const [first] = own
    if (!first) return false
    const names = own.map((promotion) => promotion.name).join(' + ')
    const others = own.length > 1 && ` +${own.length - 1}`
    return html`<span class="promo-badge" data-promotion="${first.id}" title="${names}">${promotionLabel(first, money)} ${first.name}${others}</span>`
  }

  /** The promotions that a line received. */
  function lineBadge({ promotions }: Pick<SaleLine, 'promotions'>): Markup | false {
    if (!promotions?.length) return false
    const labels = promotions.map((promotion) => `${promotion.name} ${promotionLabel(promotion, money)}`)
    return html`<span class="promo-badge">${labels.join(' + ')}</span>`
  }

  function tileNote(item: Item): Content {
    const storeId = page.activeStore
    const reason = unavailableReason(client.state, item, storeId, client.now())
    if (reason) return itemNote(t(reason === 'hours' ? 'till.notNowShort' : 'till.notHereShort'), 'out')
    if (item.trackStock === false && item.components?.length) {
      const { quantity, low, out } = tileStock(client.state, item, storeId)
      return quantity !== null && low && itemNote(t('till.portionsLeft', { count: quantity }), out ? 'out' : 'low')
    }
    if (item.trackStock !== false) {
      const row = rowById(client.state.items, item.id)
      const count = row ? stockOf(row, storeId) : 0
      if (count > 0) {
        const kept = reserved(item.id)
        const isLow = kept >= count || tileStock(client.state, row ?? item, storeId).low
        const orders = kept > 0 && t('pos.reserved', { count: formatNumber(kept) })
        return itemNote(joined([t('pos.inStock', { count }), orders]), isLow ? 'low' : '')
      }
      return itemNote(basket.negativeStock() ? t('pos.stockOut', { count }) : t('till.outOfStock'), 'out')
    }
    if (item.soldByWeight) return itemNote(t('pos.byWeight'))
    return item.variablePrice && itemNote(t('pos.perUnit'))
  }

  function drawTile(shared: Surroundings, item: Item, count: number, facts: TileFacts, action: string): Markup {
    const kind = item.imageUrl ? 'has-photo' : item.emoji ? 'has-emoji' : 'has-initials'
    const names = classes('item-card', kind, count > 0 && 'in-cart', facts.className)
    return live(
      'button',
      {
        type: 'button',
        class: names,
        'data-action': action,
        'data-id': item.id,
        ...facts.attrs,
      },
      itemVisual(item),
      facts.overlay,
      count > 0 && html`<span class="item-count">${formatNumber(count)}</span>`,
      html`<span class="item-text"><span class="item-name">${item.name}</span>${tileBadge(item, shared.promotions)}<span class="${classes('item-price amount', Math.min(...pricesOf(item)) >= 10_000_000 && 'long')}">${priceIn(shared, item)}</span>${
        facts.note || tileNote(item)
      }</span>`,
      facts.more,
    )
  }

  /** How much of each item the basket holds, in any line and variant. */
  function counts(): Map<string, number> {
    const sums = new Map<string, number>()
    for (const { itemId, quantity } of page.basket) sums.set(itemId, roundQuantity((sums.get(itemId) ?? 0) + quantity))
    return sums
  }

  /** The tiles of these items. `factsOf` speaks for what changes without the state: a tile is drawn again when it gives another object. */
  function drawTiles(items: readonly Item[], factsOf: (item: Item) => TileFacts | null, action: string): Markup[] {
    const shared = surroundings()
    const { tiles } = shared
    const inBasket = counts()
    return items.map((item) => {
      const count = inBasket.get(item.id) ?? 0
      const facts = factsOf(item) ?? NO_FACTS
      const drawn = tiles.get(item.id)
      const same = drawn?.item === item && drawn.count === count && drawn.facts === facts && drawn.action === action
      if (same) return drawn.markup
      const markup = drawTile(shared, item, count, facts, action)
      tiles.set(item.id, { item, count, facts, action, markup })
      return markup
    })
  }

  function matching(category = page.category): readonly Item[] {
    const frozen = page.basketCatalog?.items?.length ?? null
    return catalogue.matching(surroundings().state, { category, search: page.search, frozen })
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
