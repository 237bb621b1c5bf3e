import { approvesByKey } from '../access/owner-key.ts'
import { fail } from '../core/errors.ts'
import { sum } from '../core/money.ts'
import { addDays } from '../core/time.ts'
import { findById } from '../core/validate.ts'
import { refundedSoFar } from '../receipts/refund-status.ts'
import type { EffectiveSale } from '../receipts/rows.ts'
import type { PaymentRow, PricedBasket } from '../sale/rows.ts'
import { roleBase, staffRole } from '../schemas/role-rights.ts'
import type { Command } from '../state/command.ts'
import { isReplayed } from '../state/copies.ts'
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

/** Account payments of sales and refunds: the account, the due date and the credit limit. */

type ChargedSale = Pick<PricedBasket, 'storeId' | 'customerId'>

function assertChargeable(state: State, row: PaymentRow, sale: ChargedSale, path: string): Account {
  const ownAccountId = sale.customerId === null ? null : customerAccountId(sale.customerId)
  const id = row.accountId ?? ownAccountId
  if (accountCustomerId(id) !== null && id !== ownAccountId) {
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

/**
 * Exceeding a credit limit needs an owner, or a manager of the shop other than the one who makes the charge. Returns
 * who approved it.
 */
export function assertOverride(state: State, command: Command, storeId: string): string {
  if (approvesByKey(state, command.approval?.staffId, command.actor)) return command.actor
  const approver = findById(state.staff, command.approval?.staffId)
  // Third-party servers know only the main role here, and would refuse the sale after the guest has left.
  const role = state.thirdParty ? approver?.role : staffRole(state, approver, storeId)
  const base = approver && approver.active !== false ? roleBase(state, role) : null
  const isManager = base === 'manager' && approver?.id !== command.actor
  // Earlier versions accepted managers of other shops.
  if (approver && (base === 'owner' || isManager || isReplayed(state))) return approver.id
  return fail('ACCOUNT_LIMIT_EXCEEDED', 'raising the credit limit needs the approval of a manager')
}

/**
 * Checks the credit limit. The balance shown at the till decides whether approval was needed. If only later charges
 * exceed the limit, that is recorded and not refused: the customer has left with the goods.
 */
function checkLimit(
  state: State,
  account: Account,
  rows: readonly PaymentRow[],
  sale: ChargedSale,
  command: Command,
  replacedAmount: number,
): void {
  const limit = account.creditLimit
  const [first] = rows
  if (!first || !Number.isInteger(limit) || limit === null) return
  const charge = sum(rows, (row) => row.amount)
  const balanceBefore = receivableBalance(state, account.id) - replacedAmount
  const balance = balanceBefore + charge
  if (balance <= limit) return
  const policy = limitPolicyOf(state, account, sale.storeId)
  const balanceShown = rows.find((row) => Number.isInteger(row.balanceSeen))?.balanceSeen
  const balanceSeen = balanceShown === undefined ? balanceBefore : balanceShown - replacedAmount
  const wasSeenOverLimit = balanceSeen + charge > limit
  if (wasSeenOverLimit && policy === 'block' && command.data.limitOverride !== true) {
    fail('ACCOUNT_LIMIT_EXCEEDED', `account "${account.label}": ${balance} exceeds its ${limit} limit`)
  }
  first.overLimit = {
    limit,
    balance,
    policy,
    ...(wasSeenOverLimit && policy === 'block' && { override: assertOverride(state, command, sale.storeId) }),
    ...(!wasSeenOverLimit && { replay: true as const }),
  }
}

/** Shops without accounts, terms and limits keep the older format of receipts. */
function isPlainCharge(state: State, row: PaymentRow, sale: ChargedSale): boolean {
  if (row.accountId || state.accounts) return false
  const customer = findById(state.customers, sale.customerId)
  return !Number.isInteger(customer?.creditLimit) && !Number.isInteger(customer?.termsDays)
}

/**
 * Checks account payments and stores the account's name and the due date on them. A correction passes the rows that it
 * replaces, whose charges no longer count.
 */
export function imputeAccountRows(
  state: State,
  rows: readonly PaymentRow[],
  sale: ChargedSale,
  command: Command,
  replaced: readonly PaymentRow[] = [],
): void {
  const charges = new Map<string, { account: Account; rows: PaymentRow[] }>()
  for (const [index, row] of rows.entries()) {
    if (row.type !== 'account' || isPlainCharge(state, row, sale)) continue
    const account = assertChargeable(state, row, sale, `data.payments[${index}]`)
    if (row.accountId) row.accountName = account.label
    const terms = termsOf(state, account, sale.storeId)
    if (!row.dueAt && terms > 0) row.dueAt = addDays(command.at, terms)
    const charge = charges.get(account.id)
    if (charge) charge.rows.push(row)
    else charges.set(account.id, { account, rows: [row] })
  }
  const replacedAmounts = saleAccountParts({ customerId: sale.customerId, payments: replaced })
  for (const { account, rows: accountRows } of charges.values()) {
    checkLimit(state, account, accountRows, sale, command, replacedAmounts.get(account.id) ?? 0)
  }
}

/** Charges of a sale per account, less earlier refunds. */
function refundableByAccount(state: State, sale: EffectiveSale): Map<string, number> {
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

/**
 * Names the account on each refund to an account, and refuses more than was charged to it. Returns false if the sale
 * named no account: nothing was checked then.
 */
export function refundAccountRows(state: State, sale: EffectiveSale, rows: readonly PaymentRow[]): boolean {
  const accountRows = rows.filter((row) => row.type === 'account')
  const chargedId = sale.payments.find((row) => row.type === 'account' && row.accountId)?.accountId
  if (!chargedId) {
    const ownAccountId = sale.customerId === null ? null : customerAccountId(sale.customerId)
    if (accountRows.some((row) => row.accountId && row.accountId !== ownAccountId)) {
      fail('ACCOUNT_REFUND_EXCEEDS_CHARGE', 'money goes back to the account the receipt charged')
    }
    for (const row of accountRows) delete row.accountId
    return false
  }
  const room = refundableByAccount(state, sale)
  for (const row of accountRows) {
    row.accountId ??= chargedId
    const refundable = Math.max(0, room.get(row.accountId) ?? 0)
    if (row.amount > refundable) {
      fail(
        'ACCOUNT_REFUND_EXCEEDS_CHARGE',
        `refund to account ${row.amount} exceeds the ${refundable} charged to account "${row.accountId}"`,
      )
    }
    room.set(row.accountId, refundable - row.amount)
  }
  return true
}
