import { approvesByKey } from '../access/owner-key.ts'
import { fail } from '../core/errors.ts'
import { sum } from '../core/money.ts'
import { addDays } from '../core/time.ts'
import { findById } from '../core/validate.ts'
import { refundedSoFar } from '../receipts/refund-status.ts'
import type { EffectiveSale } from '../receipts/rows.ts'
import type { PaymentRow, PricedBasket } from '../sale/rows.ts'
import { roleBase } from '../schemas/role-rights.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import {
  type Account,
  accountCustomerId,
  customerAccountId,
  findAccount,
  limitPolicyOf,
  servesStore,
  termsOf,
} from './account.ts'
import { receivableBalance, rowAccount, saleAccountParts } from './ledger.ts'

/** Account payments of sales and refunds: whom they charge, when that falls due, and how much the account may owe. */

type ChargedSale = Pick<PricedBasket, 'storeId' | 'customerId'>

function chargedAccount(state: State, row: PaymentRow, sale: ChargedSale, path: string): Account {
  const own = sale.customerId === null ? null : customerAccountId(sale.customerId)
  const id = row.accountId ?? own
  if (accountCustomerId(id) !== null && id !== own) {
    fail('INVALID_PAYMENT', `${path}.accountId: a customer account is the sale's customer`)
  }
  const account = findAccount(state, id)
  if (!account) return fail('UNKNOWN_ACCOUNT', `${path}.accountId references unknown account "${id}"`)
  if (account.status === 'closed') fail('ACCOUNT_CLOSED', `${path}: account "${account.label}" is closed`)
  if (!servesStore(account, sale.storeId)) {
    fail('ACCOUNT_STORE_DENIED', `${path}: account "${account.label}" is not open to this shop`)
  }
  return account
}

/** Raising a credit limit takes an owner or a manager, and never the manager who makes the charge. */
export function assertOverride(state: State, command: Command): string {
  if (approvesByKey(state, command.approval?.staffId, command.actor)) return command.actor
  const approver = findById(state.staff, command.approval?.staffId)
  const base = approver && approver.active !== false ? roleBase(state, approver.role) : null
  const allowed = base === 'owner' || (base === 'manager' && approver?.id !== command.actor)
  if (!approver || !allowed) {
    return fail('ACCOUNT_LIMIT_EXCEEDED', 'raising the credit limit needs the approval of a manager')
  }
  return approver.id
}

/**
 * Judges what an account owes after this sale. The balance that the till showed decides whether somebody had to approve;
 * an excess that only came to light since then is noted and never refused, as the customer has already left.
 */
function checkLimit(
  state: State,
  account: Account,
  rows: readonly PaymentRow[],
  sale: ChargedSale,
  command: Command,
  replaced: number,
): void {
  const limit = account.creditLimit
  const [first] = rows
  if (!first || !Number.isInteger(limit) || limit === null) return
  const charged = sum(rows, (row) => row.amount)
  const before = receivableBalance(state, account.id) - replaced
  const balance = before + charged
  if (balance <= limit) return
  const policy = limitPolicyOf(state, account, sale.storeId)
  const shown = rows.find((row) => Number.isInteger(row.balanceSeen))?.balanceSeen
  const seen = shown === undefined ? before : shown - replaced
  const seenAbove = seen + charged > limit
  if (seenAbove && policy === 'block' && command.data.limitOverride !== true) {
    fail('ACCOUNT_LIMIT_EXCEEDED', `account "${account.label}": ${balance} exceeds its ${limit} limit`)
  }
  first.overLimit = {
    limit,
    balance,
    policy,
    ...(seenAbove && policy === 'block' && { override: assertOverride(state, command) }),
    ...(!seenAbove && { replay: true as const }),
  }
}

/** A shop that uses neither accounts nor terms and limits keeps its receipts as they always were. */
function plainCharge(state: State, row: PaymentRow, sale: ChargedSale): boolean {
  if (row.accountId || state.accounts) return false
  const customer = findById(state.customers, sale.customerId)
  return !Number.isInteger(customer?.creditLimit) && !Number.isInteger(customer?.termsDays)
}

/**
 * Checks each account row and freezes on it the account's name and when the charge falls due. A correction says which
 * rows it replaces: what the account owes for them goes.
 */
export function imputeAccountRows(
  state: State,
  rows: readonly PaymentRow[],
  sale: ChargedSale,
  command: Command,
  replaced: readonly PaymentRow[] = [],
): void {
  const charged = new Map<string, { account: Account; rows: PaymentRow[] }>()
  for (const [index, row] of rows.entries()) {
    if (row.type !== 'account' || plainCharge(state, row, sale)) continue
    const account = chargedAccount(state, row, sale, `data.payments[${index}]`)
    if (row.accountId) row.accountName = account.label
    const terms = termsOf(state, account, sale.storeId)
    if (!row.dueAt && terms > 0) row.dueAt = addDays(command.at, terms)
    const known = charged.get(account.id)
    if (known) known.rows.push(row)
    else charged.set(account.id, { account, rows: [row] })
  }
  const before = saleAccountParts({ customerId: sale.customerId, payments: replaced })
  for (const { account, rows: own } of charged.values()) {
    checkLimit(state, account, own, sale, command, before.get(account.id) ?? 0)
  }
}

/** What each account that a sale charged may still get back, less what earlier refunds gave it. */
function chargedRoom(state: State, sale: EffectiveSale): Map<string, number> {
  const room = new Map<string, number>()
  const add = (rows: readonly PaymentRow[], sign: 1 | -1) => {
    for (const row of rows) {
      const account = row.type === 'account' ? rowAccount(sale, row) : null
      if (account) room.set(account, (room.get(account) ?? 0) + sign * row.amount)
    }
  }
  add(sale.payments, 1)
  for (const refund of refundedSoFar(state, sale.id)) add(refund.payments, -1)
  return room
}

/** Sends money back to the accounts that a sale charged; true when it named any. */
export function refundAccountRows(state: State, sale: EffectiveSale, rows: readonly PaymentRow[]): boolean {
  const refunded = rows.filter((row) => row.type === 'account')
  const first = sale.payments.find((row) => row.type === 'account' && row.accountId)?.accountId
  if (!first) {
    const own = sale.customerId === null ? null : customerAccountId(sale.customerId)
    if (refunded.some((row) => row.accountId && row.accountId !== own)) {
      fail('ACCOUNT_REFUND_EXCEEDS_CHARGE', 'money goes back to the account the receipt charged')
    }
    for (const row of refunded) delete row.accountId
    return false
  }
  const room = chargedRoom(state, sale)
  for (const row of refunded) {
    row.accountId ??= first
    const left = Math.max(0, room.get(row.accountId) ?? 0)
    if (row.amount > left) {
      fail(
        'ACCOUNT_REFUND_EXCEEDS_CHARGE',
        `refund to account ${row.amount} exceeds the ${left} charged to account "${row.accountId}"`,
      )
    }
    room.set(row.accountId, left - row.amount)
  }
  return true
}
