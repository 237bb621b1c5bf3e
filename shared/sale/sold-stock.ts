import { componentStockChanges } from '../catalogue/recipes.ts'
import { rowById } from '../core/row-index.ts'
import { roundQuantity } from '../core/validate.ts'
import { runHooks } from '../schemas/hooks.ts'
import type { Item } from '../schemas/items.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { applyStockChanges, lacks, pooledAt, slotVariant, stockOf } from '../stock/ledger.ts'
import type { StockChange } from '../stock/rows.ts'
import type { PricedBasket, SaleLine } from './rows.ts'

/** What a line says of the goods it takes. */
export type SoldGoods = Pick<
  SaleLine,
  'itemId' | 'variantId' | 'quantity' | 'baseQuantity' | 'stockComponents' | 'optionComponents'
>

/** What one line takes out of stock: its options' ingredients, then its recipe or, without one, the item itself. */
function lineChanges(state: State, line: SoldGoods, storeId: string, reason: string): StockChange[] {
  const used = (components: SaleLine['stockComponents']) =>
    componentStockChanges(components, storeId, -1, 'sale_component', reason)
  const options = line.optionComponents?.length ? used(line.optionComponents) : []
  if (line.stockComponents?.length) return [...options, ...used(line.stockComponents)]
  const item = rowById(state.items, line.itemId)
  if (!item || item.trackStock === false) return options
  const { itemId, variantId } = line
  // Nobody can tell which size it was, of a dish that was ordered before it had any.
  if (!variantId && !pooledAt(item, storeId)) return options
  const delta = -(line.baseQuantity ?? line.quantity)
  return [...options, { itemId, storeId, variantId, delta, type: 'sale', reason }]
}

export interface MissingStock {
  item: Item
  variantId: string | null
  stock: number
  needed: number
}

/** What lines take, by the slot of stock that it comes from. */
export function takenGoods(state: State, lines: readonly SoldGoods[], storeId: string): Map<string, MissingStock> {
  const slots = new Map<string, MissingStock>()
  for (const change of lines.flatMap((line) => lineChanges(state, line, storeId, ''))) {
    const item = rowById(state.items, change.itemId)
    if (!item || change.absolute) continue
    const variantId = slotVariant(item, storeId, change.variantId)
    const key = JSON.stringify([item.id, variantId])
    const before = slots.get(key)?.needed ?? 0
    const stock = stockOf(item, storeId, variantId)
    slots.set(key, { item, variantId, stock, needed: roundQuantity(before - change.delta) })
  }
  return slots
}

/** What a sale takes beyond the stock, where the shop sells no more than it has. */
export function missingStock(state: State, { lines, storeId }: PricedBasket): MissingStock[] {
  return [...takenGoods(state, lines, storeId).values()].filter(({ stock, needed }) => lacks(state, stock, needed))
}

/** Takes a sale out of stock: all of it, or nothing when one item is short. */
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
