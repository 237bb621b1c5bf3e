import { getOrCreate } from '../core/groups.ts'
import { addSums, type Sums, safeAdd, storedAmount, storedSignedAmount, zeroSums } from '../receipts/amounts.ts'
import { type CurrentMethod, currentMethod } from '../receipts/names.ts'
import type { EffectiveSale, RefundRow } from '../receipts/rows.ts'
import type { PaymentRow } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import { findAccount } from '../value/account.ts'
import { accountTitle } from '../value/describe-move.ts'
import { rowAccount, settlementRefundsInShift, settlementsInShift } from '../value/ledger.ts'
import { compareLabels } from './order-types.ts'
import { addTurnover, TURNOVER } from './turnover.ts'

/** Payments, account charges and settlements of a shift. */

/** Sums of a shift, in the order of its report. */
export const SHIFT_SUMS = [
  'cashPayments',
  'receipts',
  'refundCount',
  'salesTotal',
  'refunds',
  /** Sales less refunds, taxes and service included. */
  'netSales',
  'tax',
  /** Excludes comps, which are in `control`. */
  'discounts',
  'serviceCharge',
  'pb1',
  'surcharges',
  'accountSales',
  'rounding',
  'voidCount',
  'voids',
] as const
export type ShiftTotals = Sums<typeof SHIFT_SUMS>

const METHOD_SUMS = [...TURNOVER, 'surcharge'] as const
const SETTLEMENT_SUMS = ['amount', 'surcharge'] as const

/** Money that one payment method took and gave back in a shift. */
interface ShiftMethodRow extends Sums<typeof METHOD_SUMS>, CurrentMethod {
  /** Rounding of cash that was refunded by this method. */
  rounding?: number
  provider?: string
}

/** Charges to one account in the shift. */
interface ImputationRow {
  accountId: string | null
  count: number
  amount: number
  kind: string
  label: string
}

type Receipt = EffectiveSale | RefundRow
type MoneyRow = Pick<
  PaymentRow,
  'methodId' | 'name' | 'type' | 'amount' | 'surcharge' | 'rounding' | 'attemptId' | 'provider'
>

/** Adds up payments by method, and those in cash and on account in `totals`. */
export function createShiftMoney({ paymentMethods }: State, totals: ShiftTotals) {
  const methods = new Map<string, ShiftMethodRow>()

  function add(row: MoneyRow, label: string, sign: number): void {
    const { type, attemptId, provider } = row
    const createRow = (): ShiftMethodRow => ({ ...currentMethod(paymentMethods, row), ...zeroSums(METHOD_SUMS) })
    const method = getOrCreate(methods, row.methodId, createRow)
    const amount = storedAmount(row.amount, `${label}.amount`)
    addTurnover(method, amount, sign)
    // The surcharge may be negative: voids can give back more money than a method took, but fewer fees.
    addSums(method, { surcharge: storedSignedAmount(row.surcharge, `${label}.surcharge`) }, sign)
    if (row.rounding && type !== 'cash') {
      method.rounding = safeAdd(method.rounding ?? 0, sign * storedSignedAmount(row.rounding, `${label}.rounding`))
    }
    if (attemptId && provider) method.provider = provider
    if (type === 'cash') addSums(totals, { cashPayments: amount }, sign)
    if (type === 'account') addSums(totals, { accountSales: amount }, sign)
  }

  const rows = () => [...methods.values()].sort((a, b) => b.net - a.net)
  return { add, rows }
}

/**
 * Nets the payments of voided sales and their voids by method. Most cancel out, and have no row. What remains is a
 * share that was paid in an earlier shift, or money that went back by another method.
 */
export function netVoidPayments(
  rows: ReadonlyArray<readonly [PaymentRow, 1 | -1]>,
): Array<readonly [PaymentRow, 1 | -1]> {
  const methods = new Map<string, { row: PaymentRow; amount: number; surcharge: number; rounding: number }>()
  for (const [row, sign] of rows) {
    const method = getOrCreate(methods, row.methodId, () => ({ row, amount: 0, surcharge: 0, rounding: 0 }))
    method.amount += sign * row.amount
    method.surcharge += sign * (row.surcharge ?? 0)
    method.rounding += sign * (row.rounding ?? 0)
  }
  return [...methods.values()].flatMap(({ row, amount, surcharge, rounding }) => {
    if (!amount && !surcharge && !rounding) return []
    const sign = amount < 0 || (amount === 0 && surcharge < 0) ? -1 : 1
    return [[{ ...row, amount: sign * amount, surcharge: sign * surcharge, rounding: sign * rounding }, sign]] as const
  })
}

/** Adds up what was charged to each account. */
export function createImputations(state: State) {
  const rows = new Map<string | null, ImputationRow>()

  function add(sale: Receipt, row: PaymentRow): void {
    const accountId = rowAccount(sale, row)
    const account = findAccount(state, accountId)
    const imputation = getOrCreate(rows, accountId, () => ({
      accountId,
      count: 0,
      amount: 0,
      kind: account?.kind ?? 'customer',
      label: accountTitle(state, accountId) || accountId || '',
    }))
    if (sale.type === 'SALE') addSums(imputation, { count: 1, amount: row.amount })
    else addSums(imputation, { amount: row.amount }, -1)
  }
  const result = () => [...rows.values()].sort((a, b) => b.amount - a.amount || compareLabels(a.label, b.label))
  return { add, result }
}

/** Payments of what accounts owe. Amounts by method are net of refunds, and `settlementsTotal` isn't. */
export function shiftSettlements(state: State, shiftId: string) {
  const methods = new Map<string, CurrentMethod & Sums<typeof SETTLEMENT_SUMS>>()
  const [rows, refundRows] = [settlementsInShift(state, shiftId), settlementRefundsInShift(state, shiftId)]
  const total = (list: ReadonlyArray<{ amount: number }>) =>
    list.reduce((subtotal, { amount }) => safeAdd(subtotal, storedAmount(amount, 'settlement.amount')), 0)
  let cashSettlements = 0
  const addPayments = ({ payments = [] }: { payments?: ReadonlyArray<Partial<PaymentRow>> }, sign: 1 | -1) => {
    for (const { methodId = '', ...row } of payments) {
      const createRow = () => ({
        ...currentMethod(state.paymentMethods, { ...row, methodId }),
        ...zeroSums(SETTLEMENT_SUMS),
      })
      const amount = storedAmount(row.amount, 'payment.amount')
      addSums(
        getOrCreate(methods, methodId, createRow),
        { amount, surcharge: storedAmount(row.surcharge, 'payment.surcharge') },
        sign,
      )
      if (row.type === 'cash') cashSettlements = safeAdd(cashSettlements, sign * amount)
    }
  }
  for (const row of rows) addPayments(row, 1)
  for (const row of refundRows) addPayments(row, -1)
  return {
    settlementCount: rows.length,
    settlementsTotal: total(rows),
    cashSettlements,
    settlements: [...methods.values()].sort((a, b) => b.amount - a.amount),
    ...(refundRows.length && { settlementsBack: { count: refundRows.length, amount: total(refundRows) } }),
  }
}
