/*
 * Turns commands for stock adjustments and transfers into lists of stock changes, and hands them
 * to the ledger, which writes them to the state. Input is checked before that call, so a command
 * refused here leaves the stock as it was. An adjustment gives one signed change, while each line
 * of a transfer gives two that cancel out in quantity.
 */
import { fail } from '../core/errors.ts'
import {
  allowKeys,
  assertArray,
  assertId,
  assertQuantity,
  assertString,
  findById,
  type QuantityRules,
} from '../core/validate.ts'
import type { Item } from '../schemas/items.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { parseReason } from '../state/reasons.ts'
import { requireOpenStore } from '../state/require-row.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { transferArrivalCost } from './costing.ts'
import { applyStockChanges, assertReason } from './ledger.ts'
import type { StockChange } from './rows.ts'

/**
 * Fields outside these lists are refused, so a new field of a command must be added here as well
 * as to its interface.
 */
const ADJUST_KEYS = ['itemId', 'storeId', 'quantity', 'variantId', 'reason', 'reasonId'] as const
const TRANSFER_KEYS = ['fromStoreId', 'toStoreId', 'lines', 'note'] as const
const TRANSFER_LINE_KEYS = ['itemId', 'quantity', 'variantId'] as const

function requireItem(state: State, value: unknown, path: string): Item {
  return findById(state.items, assertId(value, path)) ?? fail('UNKNOWN_ITEM', 'Unknown item')
}

/**
 * Items not sold by weight take whole numbers only. Rules are spread last, so a caller could
 * override even that.
 */
function assertItemQuantity(item: Item, value: unknown, path: string, rules: QuantityRules = {}): number {
  return assertQuantity(value, path, { integer: !item.soldByWeight, ...rules })
}

/** Pooled slots need no variant, so an empty id counts as none. */
function optionalVariantId(value: unknown, path: string): string | null {
  // Undefined, null and 0 also end as null, before assertId sees them.
  return value ? assertId(value, path) : null
}

interface StockAdjusting {
  itemId: string
  storeId?: string
  variantId?: string | null
  /** Change of the stock; below 0, goods leave. */
  quantity: number
  reason: string
  reasonId?: string | null
}

export function adjustStock(state: State, command: Command<StockAdjusting>): void {
  const data = allowKeys(command.data, ADJUST_KEYS, 'data')
  const item = requireItem(state, data.itemId, 'data.itemId')
  // Unlike transfers, adjustments accept a sign: -1.5 takes 1.5 out.
  const delta = assertItemQuantity(item, data.quantity, 'data.quantity', { allowNegative: true })
  const reason = assertString(data.reason, 'data.reason', { min: 1, max: 300 })
  const { reasonId } = data
  // Both null and a missing id skip this check. With an id, the text must also meet the limits of
  // parseReason, which are tighter than the 300 characters above.
  const parsedReason = reasonId == null ? null : parseReason(state, { reasonId, reason }, 'adjustment', 'data')
  // The store is not required to be open, so stock left in a closed one can still be corrected.
  const change: StockChange = {
    itemId: item.id,
    storeId: assertId(data.storeId ?? MAIN_STORE, 'data.storeId'),
    variantId: optionalVariantId(data.variantId, 'data.variantId'),
    delta,
    type: 'adjustment',
    reason,
  }
  const [movement] = applyStockChanges(state, [change], command)
  // The change carries no reason id, so it is set on the row that the ledger returns. Without an
  // id, the row lacks the field instead of holding null.
  if (movement && parsedReason?.reasonId) movement.reasonId = parsedReason.reasonId
}

interface StockTransfer {
  fromStoreId: string
  toStoreId: string
  lines: Array<{ itemId: string; quantity: number; variantId?: string | null }>
  note?: string
}

/** Moves goods in one step. All lines are validated together, so a transfer succeeds or fails as a whole. */
export function transferStock(state: State, command: Command<StockTransfer>): void {
  const data = allowKeys(command.data, TRANSFER_KEYS, 'data')
  // This compares the raw values, so a command that lacks both stores is refused here too.
  if (data.fromStoreId === data.toStoreId) fail('SAME_STORE', 'Transfer needs two different stores')
  const from = requireOpenStore(state, data.fromStoreId, 'data.fromStoreId').id
  const to = requireOpenStore(state, data.toStoreId, 'data.toStoreId').id
  // All lines are converted before any is applied, so each arrival cost is read from the state as
  // it was before the transfer.
  const changes = assertArray(data.lines, 'data.lines', { min: 1 }).flatMap((entry): StockChange[] => {
    const line = allowKeys(entry, TRANSFER_LINE_KEYS, 'data.lines[]')
    const item = requireItem(state, line.itemId, 'itemId')
    // Negative quantities aren't allowed here, because the direction comes from the pair of
    // changes: 2 becomes -2 at the source and 2 at the target.
    const quantity = assertItemQuantity(item, line.quantity, 'quantity')
    const variantId = optionalVariantId(line.variantId, 'variantId')
    // Both rows share these fields, and the note of the whole transfer serves as the reason of
    // each.
    const goods = { itemId: item.id, variantId, reason: assertReason(data.note, 'data.note') }
    return [
      { ...goods, storeId: from, delta: -quantity, type: 'transfer_out' },
      {
        ...goods,
        storeId: to,
        delta: quantity,
        type: 'transfer_in',
        ...transferArrivalCost(state, item, from, variantId),
      },
    ]
  })
  // A single call for all lines is what keeps the transfer whole: if the second line lacks stock,
  // the first must not have moved.
  applyStockChanges(state, changes, command)
}
