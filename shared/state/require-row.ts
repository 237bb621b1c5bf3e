/*
 * Turns an id from a command into the row that it names, or refuses the command with a code for
 * that kind of row. The id is checked before the search, so a malformed one fails differently from
 * an unknown one.
 */
import { type ErrorCode, fail } from '../core/errors.ts'
import { rowById } from '../core/row-index.ts'
import { assertId, findById } from '../core/validate.ts'
import type { ReceiptRow } from '../receipts/rows.ts'
import type { Store } from '../schemas/stores.ts'
import type { State } from './model.ts'

/** Functions that return the row with an id from a command, or refuse the command. */

const UNKNOWN_CODES = {
  customer: 'UNKNOWN_CUSTOMER',
  item: 'UNKNOWN_ITEM',
  'order type': 'UNKNOWN_ORDER_TYPE',
  'payment method': 'UNKNOWN_PAYMENT_METHOD',
  store: 'UNKNOWN_STORE',
} as const satisfies Record<string, ErrorCode>

export function requireRow<T extends { id: string }>(
  kind: keyof typeof UNKNOWN_CODES,
  rows: readonly T[],
  value: unknown,
  path: string,
): T {
  const id = assertId(value, path)
  return findById(rows, id) ?? fail(UNKNOWN_CODES[kind], `${path} references unknown ${kind} "${id}"`)
}

/**
 * Finds the receipt through the id index of `rowById` instead of `findById`, which the other
 * functions use on their lists.
 */
export function requireReceipt(state: State, value: unknown): ReceiptRow {
  const id = assertId(value, 'data.saleId')
  return rowById(state.sales, id) ?? fail('UNKNOWN_SALE', `data.saleId references unknown sale "${id}"`)
}

/** Also accepts stores that were closed since. */
export function requireAnyStore(state: State, value: unknown): Store {
  return findById(state.stores, assertId(value, 'data.storeId')) ?? fail('UNKNOWN_STORE', 'Unknown store')
}

export function requireOpenStore(state: State, value: unknown, path = 'data.storeId'): Store {
  const store = findById(state.stores, assertId(value, path))
  // A store without an `active` field counts as open, since only an explicit false closes it.
  return store && store.active !== false ? store : fail('UNKNOWN_STORE', 'Unknown or inactive store')
}
