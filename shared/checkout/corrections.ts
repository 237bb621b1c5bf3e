/*
 * Changes how a completed sale counts as paid, by appending a correction and leaving the sale
 * itself alone. `repaySale` first checks that the sale and its drawer still allow it, then settles
 * the new payments against the old total and compares them with the current ones. Current payments
 * and customer come from the effective sale, so a second correction starts where the first one
 * ended.
 */
import { fail, nullIfRefused } from '../core/errors.ts'
import { clone } from '../core/json.ts'
import { sum } from '../core/money.ts'
import { rowById } from '../core/row-index.ts'
import {
  allowKeys,
  assertArray,
  assertId,
  assertString,
  isPlainObject,
  optionalText,
  wholeOr0,
} from '../core/validate.ts'
import { heldPart } from '../receipts/held-parts.ts'
import { effectivePayments, effectiveSale } from '../receipts/records.ts'
import { refundedSoFar } from '../receipts/refund-status.ts'
import type { PaymentCorrection, SaleRow } from '../receipts/rows.ts'
import { isDrawerOpen } from '../receipts/shift.ts'
import { storeCashRounding } from '../sale/cash-rounding.ts'
import type { PaymentInput, PaymentRow, SaleSettlement } from '../sale/rows.ts'
import { MAX_PAYMENTS, settlePayments } from '../sale/settlement.ts'
import { saleTipTotal } from '../sale/tips.ts'
import { type Command, traceOf } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { parseReasonId } from '../state/reasons.ts'
import { requireReceipt } from '../state/require-row.ts'
import { imputeAccountRows } from '../value/charges.ts'
import { rowAccount } from '../value/ledger.ts'
import { isChargeSettled } from '../value/paid-charges.ts'

export const REPAY_KEYS = ['id', 'saleId', 'payments', 'reason', 'reasonId', 'note'] as const

const MAX_REASON_LENGTH = 300

/** Ignores the order of the payments. */
export function paymentKey(rows: ReadonlyArray<Pick<PaymentRow, 'methodId' | 'amount'>>): string {
  // Without a comparator, `sort` orders the pairs by their text, which is enough to give equal
  // sets the same key. Rows aren't merged: cash of 10,000 and 15,000 differs from cash of 25,000.
  // Tendered cash isn't part of the key.
  return JSON.stringify(rows.map(({ methodId, amount }) => [methodId, amount]).sort())
}

/**
 * Returns a sale whose payments can be corrected. Refuses others, such as refunded ones and those whose debt was paid.
 */
function requireCorrectableSale(state: State, value: unknown): SaleRow {
  const refuse = (detail: string) => fail('REPAY_NOT_ALLOWED', detail)
  const sale = requireReceipt(state, value)
  if (sale.archived) return refuse('an archived receipt keeps its payments')
  // The `return` matters to the types: TypeScript doesn't treat a call of this arrow function as
  // the end of the path, so only the `return` narrows the receipt to a `SaleRow` for the lines
  // below.
  if (sale.type !== 'SALE') return refuse('only a sale receipt can change its payment method')
  if (sale.system) refuse('nobody paid this receipt: the shop kept money that it held')
  if (refundedSoFar(state, sale.id).length) refuse('this receipt was refunded or voided: refund it instead')
  if (sale.payments.some(heldPart)) refuse('parts of this receipt were paid on its open ticket, in their own shifts')
  if (sale.valueLines?.length || sale.payments.some((row) => row.redeem !== undefined)) {
    refuse('this receipt sold or used prepaid value: refund it instead')
  }
  // An earlier correction may have moved the debt to an account, or away from it, so the payments
  // in force are checked and not those on the sale row. The charge is still looked up by the id of
  // the sale.
  const current = effectiveSale(state, sale)
  const isSettled = current.payments.some((row) => {
    const account = row.type === 'account' ? rowAccount(current, row) : null
    return account !== null && isChargeSettled(state, account, sale.id)
  })
  if (isSettled) refuse('what this receipt charged to an account was settled since: refund it instead')
  if (sale.tip || saleTipTotal(state, sale) !== 0) refuse('this receipt carries a tip: refund it instead')
  return sale
}

/**
 * Answers only for the sale itself. The drawer and the day aren't checked here, so `repaySale` can
 * still refuse with `REPAY_SHIFT_CLOSED`.
 */
export const isCorrectable = (state: State, saleId: string): boolean =>
  nullIfRefused(() => requireCorrectableSale(state, saleId)) !== null

/** Payments can't be corrected after their drawer was counted, or their day is over. */
function assertStillOpen(state: State, sale: SaleRow, at: string): void {
  if (isDrawerOpen(state, sale, at)) return
  fail(
    'REPAY_SHIFT_CLOSED',
    sale.shiftId
      ? 'the shift of this receipt is closed: refund it instead'
      : 'only a receipt of today can change its payment method',
  )
}

function settleCorrection(state: State, sale: SaleRow, value: unknown): SaleSettlement {
  const path = 'data.payments'
  const payments = assertArray(value, path, { min: 1, max: MAX_PAYMENTS })
  // Only cash may exceed the total, because it gives change: cash of 50,000 for 25,000 passes
  // here, but 25,001 by QRIS doesn't. The rows aren't validated yet, hence the test for plain
  // objects. An unknown method counts as non-cash.
  const nonCash = payments.filter(
    (payment) => isPlainObject(payment) && rowById(state.paymentMethods, payment.methodId)?.type !== 'cash',
  ) as Array<{ amount?: unknown }>
  if (sum(nonCash, ({ amount }) => wholeOr0(amount)) > sale.total) {
    fail('REPAY_TOTAL_MISMATCH', `the payments exceed the ${sale.total} of the receipt`)
  }
  const rounding = storeCashRounding(state, sale.storeId)
  const settlement = settlePayments(state, sale.total, payments, path, rounding, sale.lines, sale.storeId)
  // Payments of 20,000 for a receipt of 25,000 leave 5,000 due and end here. A correction can't
  // leave a sale partly paid.
  if (settlement.due > 0) {
    fail('REPAY_TOTAL_MISMATCH', `the payments cover ${settlement.paid} of the ${sale.total} of the receipt`)
  }
  return settlement
}

/**
 * The shape of the payload. `payments` is typed here but still passes through `settleCorrection`
 * as an unknown value.
 */
interface PaymentChange {
  id?: string
  saleId: string
  payments: PaymentInput[]
  reason: string
  reasonId?: string | null
  note?: string | null
}

/** `sale.repay`: corrects the payment methods of a receipt. The row of the sale never changes. */
export function repaySale(state: State, command: Command<PaymentChange>): PaymentCorrection {
  const data = allowKeys(command.data, REPAY_KEYS, 'data')
  const id = data.id == null ? command.id : assertId(data.id, 'data.id')
  if (rowById(state.paymentCorrections, id)) fail('CORRECTION_EXISTS', `data.id: correction "${id}" already exists`)
  const sale = requireCorrectableSale(state, data.saleId)
  assertStillOpen(state, sale, command.at)
  const reason = assertString(data.reason, 'data.reason', { min: 1, max: MAX_REASON_LENGTH }).trim()
  // A reason of blanks alone has a length, so it must be checked again once it is trimmed.
  if (!reason) fail('INVALID_STRING', 'data.reason is required')
  const reasonId = parseReasonId(state, data.reasonId, reason, 'void')
  const note = optionalText(data.note, 'data.note', { max: 1000 })

  const { payments: to, tendered, change, surcharge, rounding } = settleCorrection(state, sale, data.payments)
  // If the customer was corrected, too, the new one owes what is charged now.
  const current = effectiveSale(state, sale)
  // A row that names its own account needs no customer. The others charge the customer whom the
  // sale has now, who may differ from the one on the sale row.
  if (to.some((row) => row.type === 'account' && !row.accountId) && !current.customerId) {
    fail('ACCOUNT_CUSTOMER_REQUIRED', 'An account payment needs a customer attached to the sale')
  }
  // Copied so that the correction shares no objects with the sale or with an earlier correction,
  // whose rows must stay as they are.
  const from = clone(effectivePayments(state, sale))
  imputeAccountRows(state, to, current, command, from)
  // The comparison is with the payments in force. After a change from cash to card, going back to
  // cash is therefore a valid correction, but sending the card again isn't.
  if (paymentKey(from) === paymentKey(to)) fail('REPAY_UNCHANGED', 'these are already the payments of the receipt')

  // Optional fields are left out when they have no value, and a surcharge or rounding of 0 is left
  // out too. `shiftId` is kept as null, so that a sale without a shift stays recognizable.
  const row: PaymentCorrection = {
    id,
    saleId: sale.id,
    storeId: sale.storeId,
    ...(sale.number !== undefined && { number: sale.number }),
    total: sale.total,
    from,
    to,
    tendered,
    change,
    ...(surcharge && { surcharge }),
    ...(rounding && { rounding }),
    reason,
    ...(reasonId && { reasonId }),
    ...(note && { note }),
    shiftId: sale.shiftId ?? null,
    ...traceOf(command),
  }
  // The list doesn't exist until the first correction. New rows go at the end, so the order of the
  // list is the order of the corrections.
  state.paymentCorrections ??= []
  state.paymentCorrections.push(row)
  return row
}
