import { rowById } from '../../shared/core/row-index.ts'
import { findById, roundQuantity } from '../../shared/core/validate.ts'
import type { BasketLine } from '../../shared/sale/rows.ts'
import type { Item } from '../../shared/schemas/items.ts'
import { pooledAt, stockOf } from '../../shared/stock/ledger.ts'
import type { Client, NoticeOptions } from '../app/client.ts'
import { formatNumber } from '../i18n.ts'
import type { StockSlot, VariantRow } from './basket-contract.ts'

/** Nothing is sold beyond what the shop holds, unless it allows negative stock. Stock is always the live one. */
export function createStockLimits(
  client: Pick<Client, 'state' | 'page' | 't' | 'toast'>,
  basketItem: (id: string) => Item | undefined,
) {
  const { t } = client
  const storeId = () => client.page.activeStore
  const tracked = (item: Item | undefined): item is Item => !!item && item.trackStock !== false

  const negativeStock = (): boolean => client.state.settings.allowNegativeStock === true
  /** What somebody orders for another day doesn't have to be here yet. */
  const unlimited = (): boolean => negativeStock() || client.page.ordering !== null

  function stockSlot(itemId: string, variantId?: string | null, except: number | null = null): StockSlot | null {
    if (!tracked(basketItem(itemId))) return null
    const item = rowById(client.state.items, itemId)
    const ofVariant = item && variantId && !pooledAt(item, storeId()) ? variantId : null
    let taken = 0
    for (const [index, line] of client.page.basket.entries()) {
      if (index === except || line.itemId !== itemId) continue
      if (!ofVariant || line.variantId === ofVariant) taken += line.quantity
    }
    return { stock: item ? stockOf(item, storeId(), ofVariant) : 0, taken: roundQuantity(taken) }
  }

  function stockLeft(itemId: string, variantId?: string | null, except?: number | null): number {
    const slot = stockSlot(itemId, variantId, except)
    return slot ? roundQuantity(slot.stock - slot.taken) : Number.POSITIVE_INFINITY
  }

  function stockRoom(itemId: string, variantId?: string | null, except?: number | null): number {
    return unlimited() ? Number.POSITIVE_INFINITY : stockLeft(itemId, variantId, except)
  }

  const stockMinus = (line: BasketLine): boolean => negativeStock() && stockLeft(line.itemId, line.variantId) < 0

  /** The variants on sale, and the one a line already has. */
  function variantRows(item: Item, current: string | null = null): VariantRow[] {
    const live = rowById(client.state.items, item.id)
    return (item.variants ?? [])
      .filter((variant) => variant.active !== false || variant.id === current)
      .map((v) => {
        const stock = live ? stockOf(live, storeId(), pooledAt(live, storeId()) ? null : v.id) : 0
        return { v, stock, out: tracked(item) && stock <= 0 && !unlimited() && v.id !== current }
      })
  }

  function soldOut(item: Item | undefined): boolean {
    if (!tracked(item) || unlimited()) return false
    const rows = item.variants?.length ? variantRows(item) : []
    if (rows.length) return rows.every(({ stock }) => stock <= 0)
    const live = rowById(client.state.items, item.id)
    return !live || stockOf(live, storeId()) <= 0
  }

  function soldOutText(item: Item | undefined, stock: number): string {
    const name = item?.name ?? ''
    return stock > 0
      ? t('till.soldOutLimit', { item: name, count: formatNumber(stock) })
      : t('till.soldOut', { item: name })
  }

  function refuseStock(item: Item | undefined, variantId?: string | null, options?: NoticeOptions): void {
    const slot = item && stockSlot(item.id, variantId)
    client.toast(soldOutText(item, slot?.stock ?? 0), options)
  }

  return {
    negativeStock,
    stockSlot,
    stockLeft,
    stockRoom,
    stockMinus,
    variantRows,
    soldOut,
    soldOutText,
    refuseStock,
    variantOf: (item: Item, id: string | null | undefined) => findById(item.variants, id) ?? null,
  }
}
