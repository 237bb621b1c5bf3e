import { componentStockChanges } from '../catalogue/recipes.ts'
import { rowById } from '../core/row-index.ts'
import { roundQuantity } from '../core/validate.ts'
import { runHooks } from '../schemas/hooks.ts'
import type { Item } from '../schemas/items.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { applyStockChanges, isStockShort, pooledAt, slotVariant, stockOf } from '../stock/ledger.ts'
import type { StockChange } from '../stock/rows.ts'
import type { PricedBasket, SaleLine } from './rows.ts'

export type SoldGoods = Pick<
  SaleLine,
  'itemId' | 'variantId' | 'quantity' | 'baseQuantity' | 'stockComponents' | 'optionComponents'
>

/** Stock changes of one line: the ingredients of its options, then its recipe or, without one, the item itself. */
function lineChanges(state: State, line: SoldGoods, storeId: string, reason: string): StockChange[] {
  const takeComponents = (components: SaleLine['stockComponents']) =>
    componentStockChanges(components, storeId, -1, 'sale_component', reason)
  const options = line.optionComponents?.length ? takeComponents(line.optionComponents) : []
  if (line.stockComponents?.length) return [...options, ...takeComponents(line.stockComponents)]
  const item = rowById(state.items, line.itemId)
  if (!item || item.trackStock === false) return options
  const { itemId, variantId } = line
  // The dish was ordered before it had variants, so that its size is unknown.
  if (!variantId && !pooledAt(item, storeId)) return options
  const delta = -(line.baseQuantity ?? line.quantity)
  return [...options, { itemId, storeId, variantId, delta, type: 'sale', reason }]
}

export interface StockNeed {
  item: Item
  variantId: string | null
  stock: number
  needed: number
}

/** The quantities that these lines need, by item and variant. */
export function stockNeeded(state: State, lines: readonly SoldGoods[], storeId: string): Map<string, StockNeed> {
  const slots = new Map<string, StockNeed>()
  for (const change of lines.flatMap((line) => lineChanges(state, line, storeId, ''))) {
    const item = rowById(state.items, change.itemId)
    if (!item || change.absolute) continue
    const variantId = slotVariant(item, storeId, change.variantId)
    const key = JSON.stringify([item.id, variantId])
    const neededBefore = slots.get(key)?.needed ?? 0
    const stock = stockOf(item, storeId, variantId)
    slots.set(key, { item, variantId, stock, needed: roundQuantity(neededBefore - change.delta) })
  }
  return slots
}

/** The goods of which a sale needs more than there is, if the shop doesn't allow that. */
export function missingStock(state: State, { lines, storeId }: PricedBasket): StockNeed[] {
  return [...stockNeeded(state, lines, storeId).values()].filter(({ stock, needed }) =>
    isStockShort(state, stock, needed),
  )
}

/** Takes the goods of a sale out of stock. Nothing changes if one item is short. */
export function moveSoldStock(state: State, saleId: string, basket: PricedBasket, command: Command): void {
  const { storeId } = basket
  const changes = basket.lines.flatMap((line) =>
    runHooks('stock.lineEffect', state, lineChanges(state, line, storeId, `sale ${saleId}`), {
      storeId,
      line,
      kind: 'sale',
      command,
    }),
  )
  if (changes.length) applyStockChanges(state, changes, command, { refId: saleId, refType: 'sale' })
}
