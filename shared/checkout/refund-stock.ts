import { componentStockChanges } from '../catalogue/recipes.ts'
import { rowsWith } from '../core/row-index.ts'
import { findById } from '../core/validate.ts'
import type { RefundLine, RefundRow } from '../receipts/rows.ts'
import type { FrozenComponent } from '../sale/rows.ts'
import { runHooks } from '../schemas/hooks.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { averageCosting } from '../stock/average-cost.ts'
import { costRefundChanges, type RefundedCost } from '../stock/costing.ts'
import { applyStockChanges, itemHasVariants, pooledAt } from '../stock/ledger.ts'
import type { StockChange } from '../stock/rows.ts'
import { countingItems } from '../stock/untracked.ts'

const INGREDIENT = 'refund_component'

type Refund = Pick<RefundRow, 'id' | 'originalSaleId' | 'storeId' | 'lines'>

function stillStocked(state: State, { itemId, variantId }: FrozenComponent): boolean {
  const item = findById(state.items, itemId)
  return item !== undefined && (variantId === null || findById(item.variants, variantId) !== undefined)
}

type Goods = Pick<StockChange, 'itemId' | 'variantId'>

function goodsChange(state: State, { itemId, variantId }: RefundLine, storeId: string): Goods | null {
  const item = findById(state.items, itemId)
  if (!item || item.trackStock === false) return null
  // What was sold before the item had variants goes back where the store still counts them all together.
  const fits = !itemHasVariants(item) || (variantId ? findById(item.variants, variantId) : pooledAt(item, storeId))
  return fits ? { itemId, variantId } : null
}

/** What one line puts back: its options' ingredients, then its recipe or, without one, the item itself. */
function lineChanges(state: State, line: RefundLine, { id, originalSaleId, storeId }: Refund): StockChange[] {
  const reason = `refund ${id} of sale ${originalSaleId}`
  const returned = (components: readonly FrozenComponent[] = []) =>
    componentStockChanges(components, storeId, 1, INGREDIENT, reason)
  const options = returned(line.optionComponents?.filter((component) => stillStocked(state, component)))
  if (line.stockComponents?.length) return [...options, ...returned(line.stockComponents)]
  const goods = goodsChange(state, line, storeId)
  const delta = line.baseQuantity ?? line.quantity
  return goods ? [...options, { ...goods, storeId, delta, type: 'refund', reason }] : options
}

/** Costs are kept for each base unit, whatever unit the line was sold in. */
function costPerBaseUnit(line: RefundLine): RefundedCost {
  const { unitFactor, baseQuantity, optionComponents } = line
  if (unitFactor === undefined || baseQuantity === undefined) return line
  return {
    ...line,
    quantity: baseQuantity,
    ...(optionComponents && {
      optionComponents: optionComponents.map((part) => ({ ...part, quantity: part.quantity / unitFactor })),
    }),
  }
}

/** Goods come back at what they cost when they left, so that a sale given back whole leaves the average as it was. */
function atCostThatLeft(state: State, changes: readonly StockChange[], saleId: string): StockChange[] {
  if (!averageCosting(state)) return [...changes]
  const left = rowsWith(state.stockMovements, 'refId', saleId).filter((movement) => movement.quantity < 0)
  return changes.map((change) => {
    const { itemId, variantId } = change
    const movement = left.find((row) => row.itemId === itemId && (row.variantId ?? variantId) === variantId)
    if (movement?.unitCost === undefined) return change
    // What had no cost comes back without one, whatever its options cost.
    return { ...change, unitCost: movement.unitCost, valued: movement.unitCost > 0 }
  })
}

/** An item that got variants since the sale has no slot that its old stock could go back to. */
function hasSlot(state: State, { itemId, storeId, variantId }: StockChange): boolean {
  const item = findById(state.items, itemId)
  return !item || pooledAt(item, storeId) || findById(item.variants, variantId) !== undefined
}

/** Puts the goods of a refund back on the shelf, but for the lines whose goods are lost. */
export function restock(state: State, refund: Refund, command: Command): void {
  const { id, storeId } = refund
  const lines = refund.lines.filter((line) => line.restocked !== false)
  const changes = lines.flatMap((line) => {
    const priced = costRefundChanges(state, lineChanges(state, line, refund), costPerBaseUnit(line))
    const valued = atCostThatLeft(state, priced, refund.originalSaleId)
    return runHooks('stock.lineEffect', state, valued, { storeId, line, kind: 'refund', command })
  })
  // A recipe goes back whole or not at all: only then does the ledger's refusal stand.
  const recipes = refund.lines.some((line) => line.stockComponents?.length)
  const fitting = recipes ? changes : changes.filter((change) => hasSlot(state, change))
  if (!fitting.length) return
  // Ingredients that are no longer counted still take back what the sale took out of them.
  const ingredients = fitting.filter(({ type }) => type === INGREDIENT).map(({ itemId }) => itemId)
  countingItems(state, ingredients, () => {
    applyStockChanges(state, fitting, command, { refId: id, refType: 'refund' })
  })
}
