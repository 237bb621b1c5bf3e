import { fail } from '../core/errors.ts'
import { sum } from '../core/money.ts'
import { allowKeys, assertId, assertString, findById } from '../core/validate.ts'
import type { FrozenComponent } from '../sale/rows.ts'
import type { Item, Variant } from '../schemas/items.ts'
import { type Command, traceOf } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import {
  assertUnitCost,
  averageCosting,
  costOf,
  recordCost,
  recordedCost,
  roundUnitCost,
  stockValue,
} from './average-cost.ts'
import { pooledAt, requireVariant, slotVariant, stockOf } from './ledger.ts'
import type { StockChange, StockMovement } from './rows.ts'

/** Fields of a stock change that comes in at a cost of its own. */
type ValuedEntry = { unitCost?: number; valued?: true }

/** A refund line in base units, with the ingredients that it gives back. */
export interface RefundedCost {
  costTotal: number
  quantity: number
  stockComponents?: readonly FrozenComponent[]
  optionComponents?: readonly FrozenComponent[]
}

/** Cost of a sold unit or an ingredient: the average if the shop keeps one, else the reference. */
export function liveUnitCost(
  state: State,
  item: Item,
  variant: Variant | null,
  storeId: string | null,
  reference: number,
): number {
  if (!storeId || !averageCosting(state)) return reference
  const variantId = pooledAt(item, storeId) ? null : (variant?.id ?? null)
  return recordedCost(state, item.id, storeId, variantId) ?? reference
}

/**
 * Adds the cost at which refunded goods were sold, since they return to the stock at it. Without average costing, adds
 * nothing.
 */
export function costRefundChanges(state: State, changes: readonly StockChange[], line: RefundedCost): StockChange[] {
  if (!averageCosting(state)) return [...changes]
  const options = line.optionComponents ?? []
  const ingredients = [...(line.stockComponents ?? []), ...options]
  const optionCost = sum(options, (part) => (part.unitCost || 0) * (part.quantity || 0))
  const hasCost = line.quantity > 0 && line.costTotal > 0
  const itemCost = hasCost ? Math.max(0, line.costTotal / line.quantity - optionCost) : 0

  const costByType: Record<string, (change: StockChange) => number | undefined> = {
    refund: () => itemCost,
    refund_component: ({ itemId, variantId = null }) =>
      ingredients.find((part) => part.itemId === itemId && (part.variantId ?? null) === variantId)?.unitCost,
  }
  return changes.map((change) => {
    const unitCost = roundUnitCost(costByType[change.type]?.(change) ?? 0)
    const isEntry = !change.absolute && change.delta > 0
    return unitCost > 0 && isEntry ? { ...change, unitCost, valued: true } : change
  })
}

/** Goods keep their average cost when they move to another store. */
export function transferArrivalCost(
  state: State,
  item: Item,
  fromStoreId: string,
  variantId: string | null | undefined,
): ValuedEntry {
  if (!averageCosting(state)) return {}
  const slotVariantId = pooledAt(item, fromStoreId) ? null : (variantId ?? null)
  const unitCost = recordedCost(state, item.id, fromStoreId, slotVariantId) ?? 0
  return unitCost > 0 ? { unitCost, valued: true } : {}
}

const PRICED_DOCUMENTS: readonly string[] = ['reception', 'purchase']

/** Cost at which a received line enters the stock. Empty if it has no price, or the shop doesn't use average costs. */
export function receptionLineCost(state: State, type: string, line: { cost?: unknown }): ValuedEntry {
  if (!averageCosting(state) || !PRICED_DOCUMENTS.includes(type)) return {}
  return typeof line.cost === 'number' && line.cost > 0 ? { unitCost: roundUnitCost(line.cost), valued: true } : {}
}

const CORRECTION_KEYS = ['itemId', 'variantId', 'storeId', 'unitCost', 'reason', 'documentId'] as const

interface CostCorrection {
  itemId: string
  variantId?: string | null
  storeId?: string
  unitCost: number
  reason: string
  documentId?: string | null
}

/** Changes the unit cost of the stock on hand. The movement has quantity 0, and the difference in value. */
export function costCorrectCommand(state: State, command: Command<CostCorrection>): StockMovement {
  const data = allowKeys(command.data, CORRECTION_KEYS, 'data')
  const item = findById(state.items, assertId(data.itemId, 'data.itemId'))
  if (!item) return fail('UNKNOWN_ITEM', 'Unknown item')
  if (item.trackStock === false || item.components?.length) {
    fail('STOCK_NOT_TRACKED', `item "${item.name}" does not track stock`)
  }
  const storeId = assertId(data.storeId ?? MAIN_STORE, 'data.storeId')
  if (!findById(state.stores, storeId)) fail('UNKNOWN_STORE', `unknown store "${storeId}"`)
  const namedVariantId = data.variantId ? requireVariant(item, assertId(data.variantId, 'data.variantId')) : null
  const variantId = slotVariant(item, storeId, namedVariantId)
  const unitCost = assertUnitCost(data.unitCost, 'data.unitCost')
  if (unitCost === 0) fail('INVALID_UNIT_COST', 'data.unitCost must be above 0')
  const reason = assertString(data.reason, 'data.reason', { min: 1, max: 300 })
  const documentId = data.documentId == null ? null : assertId(data.documentId, 'data.documentId')
  if (documentId && !findById(state.documents, documentId)) {
    fail('UNKNOWN_DOCUMENT', `unknown document "${documentId}"`)
  }
  const previous = costOf(state, item, storeId, variantId)
  if (previous.unitCost === unitCost) fail('COST_UNCHANGED', 'The new cost is the current cost')

  const quantity = stockOf(item, storeId, variantId)
  recordCost(state, item.id, storeId, variantId, unitCost)
  const movement: StockMovement = {
    id: `${command.id}:sm${state.stockMovements.length + 1}`,
    type: 'cost_correction',
    itemId: item.id,
    itemName: item.name,
    variantId,
    storeId,
    quantity: 0,
    before: quantity,
    after: quantity,
    reason,
    refType: documentId ? 'document' : command.type,
    refId: documentId ?? command.id,
    ...traceOf(command),
    unitCost,
    value: stockValue(quantity, unitCost - previous.unitCost),
    costBefore: previous.source === 'none' ? null : previous.unitCost,
    costAfter: unitCost,
    costSource: previous.source,
  }
  state.stockMovements.push(movement)
  return movement
}
