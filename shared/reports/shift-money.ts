import { accountTitle } from '../accounts/about-line.ts'
import { rowAccount, settledInShift, unsettledInShift } from '../accounts/ledger.ts'
import { findAccount } from '../accounts/model.ts'
import { sum } from '../core/money.ts'
import type { EffectiveSale, RefundRow } from '../sale/receipt-rows.ts'
import type { PaymentRow } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import { amountOf, plus, rowOf, signedAmountOf } from './amounts.ts'
import { nameToday } from './names.ts'
import { labelOrder } from './order-types.ts'

/** The money that one shift took and gave back, by method. */

/** What one payment method took and gave back in a shift. */
export interface ShiftMethodRow {
  methodId: string
  name: string
  type: string
  sales: number
  refunds: number
  net: number
  surcharge: number
  /** Of rounded cash that went back by this method. */
  rounding?: number
  provider?: string
}

export interface SettlementMethodRow {
  methodId: string
  name: string
  type: string
  amount: number
  surcharge: number
}

/** What was charged to one account in the shift. */
export interface ImputationRow {
  accountId: string | null
  count: number
  amount: number
  kind: string
  label: string
}

type Receipt = EffectiveSale | RefundRow
type Money = Pick<
  PaymentRow,
  'methodId' | 'name' | 'type' | 'amount' | 'surcharge' | 'rounding' | 'attemptId' | 'provider'
>

export function emptyTotals() {
  return {
    cashPayments: 0,
    receipts: 0,
    refundCount: 0,
    salesTotal: 0,
    refunds: 0,
    /** Sales less refunds, taxes and service included. */
    netSales: 0,
    tax: 0,
    /** Comps stand in `control`. */
    discounts: 0,
    serviceCharge: 0,
    pb1: 0,
    surcharges: 0,
    accountSales: 0,
    rounding: 0,
    voidCount: 0,
    voids: 0,
  }
}

/** The sums of a shift, in the order of its report. */
export type ShiftTotals = ReturnType<typeof emptyTotals>

/** The money of a shift, by method. */
export function createShiftMoney({ paymentMethods }: State, totals: ShiftTotals) {
  const methods = new Map<string, ShiftMethodRow>()

  function add(row: Money, label: string, sign: number): void {
    const { methodId, name, type, attemptId, provider } = row
    const method = rowOf(
      methods,
      methodId,
      (): ShiftMethodRow => ({
        methodId,
        name: nameToday(paymentMethods, methodId, name),
        type: type || 'other',
        sales: 0,
        refunds: 0,
        net: 0,
        surcharge: 0,
      }),
    )
    const amount = amountOf(row.amount, `${label}.amount`)
    if (sign > 0) method.sales = plus(method.sales, amount)
    else method.refunds = plus(method.refunds, amount)
    method.net = method.sales - method.refunds
    // Voids together may have given back money by a method, and fewer fees than it took.
    method.surcharge = plus(method.surcharge, sign * signedAmountOf(row.surcharge, `${label}.surcharge`))
    if (row.rounding && type !== 'cash') {
      method.rounding = plus(method.rounding ?? 0, sign * signedAmountOf(row.rounding, `${label}.rounding`))
    }
    if (attemptId && provider) method.provider = provider
    if (type === 'cash') totals.cashPayments = plus(totals.cashPayments, sign * amount)
    if (type === 'account') totals.accountSales = plus(totals.accountSales, sign * amount)
  }

  const rows = () => [...methods.values()].sort((one, other) => other.net - one.net)
  return { add, rows }
}

/**
 * What a void gave back beyond what its sale took in this shift, by method: a share that was paid in an earlier shift, or
 * money that went back another way. All else cancels out and is in no row.
 */
export function voidMoney(rows: ReadonlyArray<readonly [PaymentRow, 1 | -1]>): Array<readonly [PaymentRow, 1 | -1]> {
  const methods = new Map<string, { row: PaymentRow; amount: number; surcharge: number; rounding: number }>()
  for (const [row, sign] of rows) {
    const method = rowOf(methods, row.methodId, () => ({ row, amount: 0, surcharge: 0, rounding: 0 }))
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

export function createImputations(state: State) {
  const rows = new Map<string | null, ImputationRow>()

  function add(sale: Receipt, row: PaymentRow): void {
    const accountId = rowAccount(sale, row)
    const account = findAccount(state, accountId)
    const imputation = rowOf(rows, accountId, () => ({
      accountId,
      count: 0,
      amount: 0,
      kind: account?.kind ?? 'customer',
      label: accountTitle(state, accountId) || accountId || '',
    }))
    if (sale.type === 'SALE') imputation.count += 1
    imputation.amount = plus(imputation.amount, (sale.type === 'SALE' ? 1 : -1) * row.amount)
  }
  const result = () =>
    [...rows.values()].sort((one, other) => other.amount - one.amount || labelOrder(one.label, other.label))
  return { add, result }
}

/** Money received against what accounts owe, less what was taken back of it. */
export function shiftSettlements(state: State, shiftId: string) {
  const methods = new Map<string, SettlementMethodRow>()
  const [rows, back] = [settledInShift(state, shiftId), unsettledInShift(state, shiftId)]
  let [settlementsTotal, cashSettlements] = [0, 0]
  const add = (settled: { amount: number; payments?: ReadonlyArray<Partial<PaymentRow>> }, sign: 1 | -1) => {
    settlementsTotal = plus(settlementsTotal, sign * amountOf(settled.amount, 'settlement.amount'))
    for (const { methodId = '', name, type, ...row } of settled.payments ?? []) {
      const make = () => ({
        methodId,
        name: nameToday(state.paymentMethods, methodId, name),
        type: type || 'other',
        amount: 0,
        surcharge: 0,
      })
      const method = rowOf(methods, methodId, make)
      const amount = sign * amountOf(row.amount, 'payment.amount')
      method.amount = plus(method.amount, amount)
      method.surcharge = plus(method.surcharge, sign * amountOf(row.surcharge, 'payment.surcharge'))
      if (type === 'cash') cashSettlements = plus(cashSettlements, amount)
    }
  }
  for (const row of rows) add(row, 1)
  for (const row of back) add(row, -1)
  return {
    settlementCount: rows.length,
    settlementsTotal,
    cashSettlements,
    settlements: [...methods.values()].sort((one, other) => other.amount - one.amount),
    ...(back.length && { settlementsBack: { count: back.length, amount: sum(back, ({ amount }) => amount) } }),
  }
}
