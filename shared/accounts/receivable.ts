import { sum } from '../core/money.ts'
import { isPlainObject } from '../core/validate.ts'
import type { EffectiveSale, RefundRow } from '../sale/receipt-rows.ts'
import { effectiveSale } from '../sale/records.ts'
import type { PaymentRow } from '../sale/rows.ts'
import { rowsOf } from '../schemas/fields.ts'
import type { State } from '../state/model.ts'
import { customerAccountId } from './model.ts'

/** What each account owes, read from records that never change: no balance is ever written down. */

/** Positive where the account owes more. */
export interface ReceivableMove {
  accountId: string
  id: string
  kind: 'charge' | 'refund' | 'settlement' | 'post' | 'transfer' | 'carry' | 'writeoff'
  amount: number
  saleId: string | null
  storeId: string | null
  at: string
}

/** Money received against what an account owes. */
export interface SettlementRow {
  id: string
  accountId?: string | null
  customerId?: string | null
  storeId?: string
  amount: number
  payments?: PaymentRow[]
  shiftId?: string | null
  at: string
}

/** What else the account books hold: charges from outside, transfers and write-offs. */
interface EntryRow {
  id: string
  type?: string
  accountId?: string
  bucket?: string
  kind?: ReceivableMove['kind']
  amount: number
  saleId?: string
  storeId?: string
  at: string
}

type Charged = EffectiveSale | RefundRow

/** The account that a payment "on account" charges. */
export function rowAccount(sale: Pick<Charged, 'customerId'>, row: Pick<PaymentRow, 'accountId'>): string | null {
  return row.accountId ?? (sale.customerId ? customerAccountId(sale.customerId) : null)
}

/** What a receipt charged to each account, or a refund gave back to it. */
export function saleAccountParts(sale: Pick<Charged, 'customerId' | 'payments'>): Map<string, number> {
  const parts = new Map<string, number>()
  for (const row of sale.payments ?? []) {
    const charge = row.type === 'account' ? row.amount : row.overdraft
    const account = rowAccount(sale, row.type === 'account' ? row : {})
    if (charge && account) parts.set(account, (parts.get(account) ?? 0) + charge)
  }
  return parts
}

/** Settlements written by customer, and those written by account; one that was copied counts once. */
export function settlements(state: State): SettlementRow[] {
  const byCustomer = rowsOf<SettlementRow>(state, 'accountPayments')
  const known = new Set(byCustomer.map((row) => row.id))
  const pieces = rowsOf<SettlementRow & { type: string }>(state, 'valueReceipts')
  return [...byCustomer, ...pieces.filter((row) => row.type === 'SETTLEMENT' && !known.has(row.id))]
}

function saleMoves(state: State): ReceivableMove[] {
  const corrected = new Set(state.paymentCorrections?.map((row) => row.saleId))
  return state.sales.flatMap((row) => {
    // Few receipts are charged to an account, when they are made or afterwards.
    const charges = corrected.has(row.id) || row.payments?.some((paid) => paid.type === 'account' || paid.overdraft)
    if (!charges) return []
    const sale = effectiveSale(state, row)
    const { id, storeId, at } = sale
    const refund = sale.type === 'REFUND'
    return [...saleAccountParts(sale)].map(
      ([accountId, amount]): ReceivableMove => ({
        accountId,
        id,
        kind: refund ? 'refund' : 'charge',
        amount: refund ? -amount : amount,
        saleId: refund ? (sale.originalSaleId ?? id) : id,
        storeId,
        at,
      }),
    )
  })
}

function entryMove(row: EntryRow, kind: ReceivableMove['kind']): ReceivableMove[] {
  const { accountId, id, amount, saleId = null, storeId = null, at } = row
  return accountId ? [{ accountId, id, kind, amount, saleId, storeId, at }] : []
}

/** Balances of the receipts that a till's window leaves out. */
function carries({ history }: State): ReceivableMove[] {
  const at = typeof history?.from === 'string' ? history.from : ''
  const carry = isPlainObject(history?.accountCarry) ? history.accountCarry : {}
  return Object.entries(carry).flatMap(([customerId, amount]) =>
    typeof amount === 'number' && amount !== 0
      ? {
          accountId: customerAccountId(customerId),
          id: `carry:${customerId}`,
          kind: 'carry',
          amount,
          saleId: null,
          storeId: null,
          at,
        }
      : [],
  )
}

/** Every change of what accounts owe. */
export function receivableMoves(state: State): ReceivableMove[] {
  const settled = settlements(state).flatMap(({ accountId, customerId, amount, ...row }) =>
    entryMove(
      { ...row, amount: -amount, accountId: accountId ?? (customerId ? customerAccountId(customerId) : '') },
      'settlement',
    ),
  )
  const posted = rowsOf<EntryRow>(state, 'valueReceipts').filter((row) => row.type === 'ACCOUNT_POST')
  const entries = rowsOf<EntryRow>(state, 'valueEntries').filter((row) => row.bucket === 'receivable')
  return [
    ...saleMoves(state),
    ...settled,
    ...posted.flatMap((row) => entryMove(row, 'post')),
    ...entries.flatMap((row) => entryMove(row, row.kind ?? 'transfer')),
    ...carries(state),
  ]
}

/** What an account owes now. */
export function receivableBalance(state: State, accountId: string): number {
  return sum(receivableMoves(state), (move) => (move.accountId === accountId ? move.amount : 0))
}
