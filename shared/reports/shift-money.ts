import {
  addSums,
  getOrCreate,
  type Sums,
  safeAdd,
  storedAmount,
  storedSignedAmount,
  zeroSums,
} from '../receipts/amounts.ts'
import { type CurrentMethod, currentMethod } from '../receipts/names.ts'
import type { EffectiveSale, RefundRow } from '../receipts/rows.ts'
import type { PaymentRow } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import { findAccount } from '../value/account.ts'
import { accountTitle } from '../value/describe-move.ts'
import { rowAccount, settlementRefundsInShift, settlementsInShift } from '../value/ledger.ts'
import { labelOrder } from './order-types.ts'
import { addTurnover, TURNOVER } from './turnover.ts'

/** The money that one shift took and gave back, by method. */

/** The sums of a shift, in the order of its report. */
export const OF_SHIFT = [
  'cashPayments',
  'receipts',
  'refundCount',
  'salesTotal',
  'refunds',
  /** Sales less refunds, taxes and service included. */
  'netSales',
  'tax',
  /** Comps stand in `control`. */
  'discounts',
  'serviceCharge',
  'pb1',
  'surcharges',
  'accountSales',
  'rounding',
  'voidCount',
  'voids',
] as const
export type ShiftTotals = Sums<typeof OF_SHIFT>

const OF_METHOD = [...TURNOVER, 'surcharge'] as const
const SETTLED = ['amount', 'surcharge'] as const

/** What one payment method took and gave back in a shift. */
interface ShiftMethodRow extends Sums<typeof OF_METHOD>, CurrentMethod {
  /** Of rounded cash that went back by this method. */
  rounding?: number
  provider?: string
}

/** What was charged to one account in the shift. */
interface ImputationRow {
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

/** The money of a shift, by method. */
export function createShiftMoney({ paymentMethods }: State, totals: ShiftTotals) {
  const methods = new Map<string, ShiftMethodRow>()

  function add(row: Money, label: string, sign: number): void {
    const { type, attemptId, provider } = row
    const make = (): ShiftMethodRow => ({ ...currentMethod(paymentMethods, row), ...zeroSums(OF_METHOD) })
    const method = getOrCreate(methods, row.methodId, make)
    const amount = storedAmount(row.amount, `${label}.amount`)
    addTurnover(method, amount, sign)
    // Voids together may have given back money by a method, and fewer fees than it took.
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
 * What a void gave back beyond what its sale took in this shift, by method: a share that was paid in an earlier shift, or
 * money that went back another way. All else cancels out and is in no row.
 */
export function voidMoney(rows: ReadonlyArray<readonly [PaymentRow, 1 | -1]>): Array<readonly [PaymentRow, 1 | -1]> {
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
  const result = () => [...rows.values()].sort((a, b) => b.amount - a.amount || labelOrder(a.label, b.label))
  return { add, result }
}

/** Money received against what accounts owe; each way to pay without what was taken back of it. */
export function shiftSettlements(state: State, shiftId: string) {
  const methods = new Map<string, CurrentMethod & Sums<typeof SETTLED>>()
  const [rows, back] = [settlementsInShift(state, shiftId), settlementRefundsInShift(state, shiftId)]
  const total = (list: ReadonlyArray<{ amount: number }>) =>
    list.reduce((before, { amount }) => safeAdd(before, storedAmount(amount, 'settlement.amount')), 0)
  let cashSettlements = 0
  const add = ({ payments = [] }: { payments?: ReadonlyArray<Partial<PaymentRow>> }, sign: 1 | -1) => {
    for (const { methodId = '', ...row } of payments) {
      const make = () => ({ ...currentMethod(state.paymentMethods, { ...row, methodId }), ...zeroSums(SETTLED) })
      const amount = storedAmount(row.amount, 'payment.amount')
      addSums(
        getOrCreate(methods, methodId, make),
        { amount, surcharge: storedAmount(row.surcharge, 'payment.surcharge') },
        sign,
      )
      if (row.type === 'cash') cashSettlements = safeAdd(cashSettlements, sign * amount)
    }
  }
  for (const row of rows) add(row, 1)
  for (const row of back) add(row, -1)
  return {
    settlementCount: rows.length,
    settlementsTotal: total(rows),
    cashSettlements,
    settlements: [...methods.values()].sort((a, b) => b.amount - a.amount),
    ...(back.length && { settlementsBack: { count: back.length, amount: total(back) } }),
  }
}
