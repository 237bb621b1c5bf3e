import { fail } from '../core/errors.ts'
import { rowById } from '../core/row-index.ts'
import { assertId, findById, type PlainObject } from '../core/validate.ts'
import type { PaymentInput } from '../sale/rows.ts'
import type { Customer } from '../schemas/people.ts'
import type { Store } from '../schemas/stores.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { requireOpenStore } from '../state/require-row.ts'
import { MAIN_STORE } from '../state/shops.ts'
import type { ValueReceipt } from './rows.ts'

/** Shared steps of all commands that add rows to `valueReceipts`. */

/** Data that all commands for money outside sales share. */
export interface MoneyTaking {
  id?: string
  amount: number
  payments: PaymentInput[]
  storeId?: string
  shiftId?: string | null
  note?: string | null
}

export const TAKING_KEYS = ['id', 'amount', 'payments', 'storeId', 'shiftId', 'note'] as const

/**
 * True if a receipt, settlement or piece has this id already. They are looked up together, so no two may have the same.
 */
export const isReceiptId = (state: State, id: string): boolean =>
  [state.valueReceipts, state.sales, state.accountPayments].some((rows) => rowById<{ id: string }>(rows, id))

export function pieceId(state: State, data: PlainObject, command: Command): string {
  const id = assertId(data.id ?? command.id, 'data.id')
  if (isReceiptId(state, id)) fail('VALUE_RECEIPT_EXISTS', `data.id: "${id}" already exists`)
  return id
}

export const pieceStore = (state: State, { storeId }: PlainObject): Store =>
  requireOpenStore(state, storeId ?? MAIN_STORE)

export function pieceCustomer(state: State, customerId: unknown): Customer {
  const customer = findById(state.customers, assertId(customerId, 'data.customerId'))
  if (customer && customer.active !== false) return customer
  return fail('UNKNOWN_CUSTOMER', `data.customerId references unknown customer "${customerId}"`)
}

export function addPiece<Piece extends ValueReceipt>(state: State, piece: Piece): Piece {
  state.valueReceipts ??= []
  state.valueReceipts.push(piece)
  return piece
}
