import { rowById } from '../../shared/core/row-index.ts'
import { roundQuantity } from '../../shared/core/validate.ts'
import {
  isFirm,
  isLimitReached,
  type SellingLimit,
  type SellingLimits,
  sellingLimits,
} from '../../shared/sale/limits.ts'
import type { BasketLine } from '../../shared/sale/rows.ts'
import type { Item } from '../../shared/schemas/items.ts'
import type { State } from '../../shared/state/model.ts'
import { pooledAt, reservedQuantity, stockOf } from '../../shared/stock/ledger.ts'
import { pickupOrderId } from '../client/basket.ts'
import type { Client, NoticeOptions } from '../client/client.ts'
import { formatNumber } from '../i18n.ts'

/** Identifies a limit independently of the other lines. */
const limitKey = ({ reason, item, variantId }: SellingLimit): string => JSON.stringify([reason, item.id, variantId])

/** Checks what can still be sold, always with live stock, pauses and portions. */
export function createStockLimits(
  client: Pick<Client, 'state' | 'page' | 't' | 'toast' | 'now'>,
  { basketItem, catalogState }: { basketItem(id: string): Item | undefined; catalogState(): State },
) {
  const { t } = client
  const storeId = () => client.page.activeStore
  const isTracked = (item: Item | undefined): item is Item => !!item && item.trackStock !== false

  /** True if the shop allows selling more than is in stock. */
  const negativeStock = (): boolean => client.state.settings.allowNegativeStock === true
  /** True if more can be sold than is in stock: the shop allows it, or the basket is an order for another day. */
  const ignoresStock = (): boolean => negativeStock() || client.page.ordering !== null

  /** The limits on further items, given the basket's lines, or all but the one at `exceptIndex`. */
  function limitsBeside(exceptIndex: number | null = null): SellingLimits {
    const { basket, currentTicket, ticketLines, ordering } = client.page
    const limits = sellingLimits(client.state, {
      storeId: storeId(),
      at: client.now(),
      catalogue: catalogState(),
      basket: exceptIndex === null ? basket : basket.filter((_, index) => index !== exceptIndex),
      // The saved lines of a ticket are already counted among the open tickets.
      ordered: currentTicket ? (ticketLines ?? basket) : [],
    })
    if (!ordering) return limits
    // An order for another day may exceed today's stock.
    const storeLimits = (found: readonly SellingLimit[]) => found.filter(({ reason }) => reason === 'store')
    return {
      line: (line) => storeLimits(limits.line(line)),
      offer: (item, variantId) => storeLimits(limits.offer(item, variantId)),
      option: (item, option) => storeLimits(limits.option(item, option)),
      tile: (item) => storeLimits(limits.tile(item)),
      ranOut: () => false,
    }
  }

  /** Undefined if the line is within its limits. Its current quantity may stay even if there is less by now. */
  function exceededLimit(line: BasketLine, index: number | null = null): SellingLimit | undefined {
    const limits = limitsBeside(index)
    const exceeded = (candidate: BasketLine) => limits.line(candidate).filter(({ more }) => candidate.quantity > more)
    const before = index === null ? undefined : client.page.basket[index]
    const acceptedKeys = new Set(before && line.quantity <= before.quantity ? exceeded(before).map(limitKey) : [])
    return exceeded(line).find((limit) => !acceptedKeys.has(limitKey(limit)))
  }

  /** The quantity in stock, and how much of it the basket takes. Null if the item's stock isn't tracked. */
  function stockSlot(itemId: string, variantId?: string | null, exceptIndex: number | null = null) {
    if (!isTracked(basketItem(itemId))) return null
    const item = rowById(client.state.items, itemId)
    const stockVariantId = item && variantId && !pooledAt(item, storeId()) ? variantId : null
    let taken = 0
    for (const [index, line] of client.page.basket.entries()) {
      if (index === exceptIndex || line.itemId !== itemId) continue
      if (!stockVariantId || line.variantId === stockVariantId) taken += line.quantity
    }
    return { stock: item ? stockOf(item, storeId(), stockVariantId) : 0, taken: roundQuantity(taken) }
  }

  /** The quantity in stock that the basket doesn't take. Infinite if the item's stock isn't tracked. @public */
  function stockLeft(itemId: string, variantId?: string | null, exceptIndex?: number | null): number {
    const slot = stockSlot(itemId, variantId, exceptIndex)
    return slot ? roundQuantity(slot.stock - slot.taken) : Number.POSITIVE_INFINITY
  }

  /** The tightest limit that a manager can't override. */
  function firmLimit(itemId: string, variantId: string | null, exceptIndex?: number | null): SellingLimit | undefined {
    const limits = limitsBeside(exceptIndex).line({ itemId, variantId, quantity: 1 })
    return limits.filter(isFirm).sort((a, b) => a.more - b.more)[0]
  }

  /**
   * How many can be sold beside the basket's lines. Counts only limits that a manager can't override, and is infinite
   * without one.
   */
  function stockRoom(itemId: string, variantId: string | null = null, exceptIndex?: number | null): number {
    return firmLimit(itemId, variantId, exceptIndex)?.more ?? Number.POSITIVE_INFINITY
  }

  /** True if the basket takes more than is in stock, as the shop allows. */
  const stockMinus = (line: BasketLine): boolean => negativeStock() && stockLeft(line.itemId, line.variantId) < 0

  /** The quantity of a line that is reserved for orders. It can still be sold, with a warning. */
  function reservedInLine({ itemId, variantId, quantity }: BasketLine): number {
    const item = rowById(client.state.items, itemId)
    if (!isTracked(item) || client.page.ordering) return 0
    const pickedUpId = pickupOrderId(client.page)
    const engagements = (client.state.engagements ?? []).filter(({ id }) => id !== pickedUpId)
    const reserved = reservedQuantity({ engagements }, itemId, storeId(), pooledAt(item, storeId()) ? null : variantId)
    return roundQuantity(Math.min(quantity, Math.max(0, reserved - Math.max(0, stockLeft(itemId, variantId)))))
  }

  /**
   * The active variants (`v`) with their stock here. Those marked `out` have run out, and can't be chosen. The line's
   * current variant is included even if it is inactive, and never marked.
   */
  function variantRows(item: Item, currentId: string | null = null) {
    const live = rowById(client.state.items, item.id)
    const isPooled = live && pooledAt(live, storeId())
    return (item.variants ?? [])
      .filter((variant) => variant.active !== false || variant.id === currentId)
      .map((variant) => {
        const stockVariantId = isPooled ? null : variant.id
        const stock = live ? stockOf(live, storeId(), stockVariantId) : 0
        const reserved = reservedQuantity(client.state, item.id, storeId(), stockVariantId)
        return {
          v: variant,
          stock,
          reserved,
          out: isTracked(item) && stock <= 0 && !ignoresStock() && variant.id !== currentId,
        }
      })
  }

  /** True if the item's stock has run out, given what the basket holds. */
  const soldOut = (item: Item): boolean =>
    limitsBeside()
      .offer(item)
      .some((limit) => limit.reason === 'stock' && isLimitReached(limit))

  /** Says that the item is sold out, or how many are left. @public */
  function soldOutText(item: Item | undefined, stock: number): string {
    const name = item?.name ?? ''
    if (stock > 0) return t('till.soldOutLimit', { item: name, count: formatNumber(stock) })
    const isKnown = client.state.stockMovements.some(({ itemId }) => itemId === item?.id)
    return isKnown
      ? t('till.soldOut', { item: name })
      : `${t('till.soldOut', { item: name })} ${t('till.maybeService')}`
  }

  /** Explains in a full sentence why an item can't be sold. */
  function limitText(item: Item, { reason, item: goods, stock = 0, left = 0 }: SellingLimit): string {
    if (reason !== 'stock') return t(reason === 'hours' ? 'till.notNow' : 'till.notHere', { item: goods.name })
    if (goods.id === item.id) return soldOutText(item, stock)
    return t('till.goodsShort', { item: item.name, goods: goods.name, left: formatNumber(Math.max(0, left)) })
  }

  /** Shows why no more of the item can be sold. */
  function refuseStock(item: Item, variantId: string | null = null, options?: NoticeOptions): void {
    const limit = firmLimit(item.id, variantId)
    client.toast(limit ? limitText(item, limit) : soldOutText(item, 0), options)
  }

  return {
    negativeStock,
    stockSlot,
    stockLeft,
    stockRoom,
    limitsBeside,
    exceededLimit,
    limitText,
    stockMinus,
    reservedInLine,
    variantRows,
    soldOut,
    soldOutText,
    refuseStock,
  }
}

export type VariantRow = ReturnType<ReturnType<typeof createStockLimits>['variantRows']>[number]
