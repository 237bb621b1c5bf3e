import { componentStockChanges } from '../catalogue/recipes.ts'
import { rowsWith } from '../core/row-index.ts'
import { findById } from '../core/validate.ts'
import type { RefundLine, RefundRow } from '../receipts/rows.ts'
import type { FrozenComponent } from '../sale/rows.ts'
import { runHooks } from '../schemas/hooks.ts'
import type { Item } from '../schemas/items.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { averageCosting } from '../stock/average-cost.ts'
import { costRefundChanges, type RefundedCost } from '../stock/costing.ts'
import { applyStockChanges, itemHasVariants, pooledAt } from '../stock/ledger.ts'
import type { StockChange } from '../stock/rows.ts'
import { withTrackedStock } from '../stock/tracked-stock.ts'

const INGREDIENT = 'refund_component'

type Refund = Pick<RefundRow, 'id' | 'originalSaleId' | 'storeId' | 'lines'>

function isStillInCatalogue(state: State, { itemId, variantId }: FrozenComponent): boolean {
  const item = findById(state.items, itemId)
  return item !== undefined && (variantId === null || findById(item.variants, variantId) !== undefined)
}

type Goods = Pick<StockChange, 'itemId' | 'variantId'>

/**
 * True if goods can't return to stock, since nobody knows as which variant: theirs was deleted, or they were sold before
 * their item had variants, and the store now counts it by variant.
 */
export function isVariantUnknown(item: Item, { variantId }: Pick<Goods, 'variantId'>, storeId: string): boolean {
  return itemHasVariants(item) && !(variantId ? findById(item.variants, variantId) : pooledAt(item, storeId))
}

function findReturnableGoods(state: State, { itemId, variantId }: RefundLine, storeId: string): Goods | null {
  const item = findById(state.items, itemId)
  if (!item || item.trackStock === false || isVariantUnknown(item, { variantId }, storeId)) return null
  return { itemId, variantId }
}

/** Stock changes of one line: the ingredients of its options, then its recipe or, without one, the item itself. */
function lineChanges(state: State, line: RefundLine, { id, originalSaleId, storeId }: Refund): StockChange[] {
  const reason = `refund ${id} of sale ${originalSaleId}`
  const returnComponents = (components: readonly FrozenComponent[] = []) =>
    componentStockChanges(components, storeId, 1, INGREDIENT, reason)
  const options = returnComponents(line.optionComponents?.filter((component) => isStillInCatalogue(state, component)))
  if (line.stockComponents?.length) return [...options, ...returnComponents(line.stockComponents)]
  const goods = findReturnableGoods(state, line, storeId)
  const delta = line.baseQuantity ?? line.quantity
  return goods ? [...options, { ...goods, storeId, delta, type: 'refund', reason }] : options
}

function lineInBaseUnits(line: RefundLine): RefundedCost {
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

/** Goods return at the cost at which they were sold, so that a full refund restores the average cost. */
function atSaleCost(state: State, changes: readonly StockChange[], saleId: string): StockChange[] {
  if (!averageCosting(state)) return [...changes]
  const soldMovements = rowsWith(state.stockMovements, 'refId', saleId).filter((movement) => movement.quantity < 0)
  return changes.map((change) => {
    const { itemId, variantId } = change
    const movement = soldMovements.find((row) => row.itemId === itemId && (row.variantId ?? variantId) === variantId)
    if (movement?.unitCost === undefined) return change
    // Goods without a cost return without one, even if their options have a cost.
    return { ...change, unitCost: movement.unitCost, valued: movement.unitCost > 0 }
  })
}

/** False if the store counts the item by variant, and the variant is missing or was deleted. */
function hasSlot(state: State, { itemId, storeId, variantId }: StockChange): boolean {
  const item = findById(state.items, itemId)
  return !item || pooledAt(item, storeId) || findById(item.variants, variantId) !== undefined
}

/** Returns the goods of a refund to stock, except lines that aren't restocked. */
export function restock(state: State, refund: Refund, command: Command): void {
  const { id, storeId } = refund
  const lines = refund.lines.filter((line) => line.restocked !== false)
  const changes = lines.flatMap((line) => {
    const priced = costRefundChanges(state, lineChanges(state, line, refund), lineInBaseUnits(line))
    const valued = atSaleCost(state, priced, refund.originalSaleId)
    return runHooks('stock.lineEffect', state, valued, { storeId, line, kind: 'refund', command })
  })
  // A recipe returns completely or not at all, so the ledger may refuse it.
  const hasRecipes = refund.lines.some((line) => line.stockComponents?.length)
  const fitting = hasRecipes ? changes : changes.filter((change) => hasSlot(state, change))
  if (!fitting.length) return
  // Ingredients that are no longer counted still return what the sale took.
  const ingredients = fitting.filter(({ type }) => type === INGREDIENT).map(({ itemId }) => itemId)
  withTrackedStock(state, ingredients, () => {
    applyStockChanges(state, fitting, command, { refId: id, refType: 'refund' })
  })
}
