import { componentStockChanges } from '../catalogue/recipes.ts'
import { findById } from '../core/validate.ts'
import type { Command } from '../state/command.ts'
import { runHooks } from '../state/hooks.ts'
import type { State } from '../state/model.ts'
import { applyStockChanges, pooledAt } from '../stock/ledger.ts'
import type { StockChange } from '../stock/rows.ts'
import type { PricedBasket, SaleLine } from './rows.ts'

/** What one line takes out of stock: its options' ingredients, then its recipe or, without one, the item itself. */
function lineChanges(state: State, line: SaleLine, storeId: string, reason: string): StockChange[] {
  const used = (components: SaleLine['stockComponents']) =>
    componentStockChanges(components, storeId, -1, 'sale_component', reason)
  const options = line.optionComponents?.length ? used(line.optionComponents) : []
  if (line.stockComponents?.length) return [...options, ...used(line.stockComponents)]
  const item = findById(state.items, line.itemId)
  if (!item || item.trackStock === false) return options
  const { itemId, variantId } = line
  // Nobody can tell which size it was, of a dish that was ordered before it had any.
  if (!variantId && !pooledAt(item, storeId)) return options
  const delta = -(line.baseQuantity ?? line.quantity)
  return [...options, { itemId, storeId, variantId, delta, type: 'sale', reason }]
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
