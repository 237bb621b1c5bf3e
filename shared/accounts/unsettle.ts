import { giveMoney, resolveDrawerShift } from '../cash/outside-sales.ts'
import type { Shift } from '../cash/rows.ts'
import { fail } from '../core/errors.ts'
import { prorate } from '../core/money.ts'
import { allowKeys, assertId, assertMoney, findById } from '../core/validate.ts'
import { drawerFields } from '../receipts/shift.ts'
import type { PaymentRow, RefundPaymentInput } from '../sale/rows.ts'
import { type Command, traceOf } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { findAccount } from '../value/account.ts'
import { receivableBalance, type Settlement, settledAccount, settlementById } from '../value/ledger.ts'
import { type GivenReason, parseGivenReason } from '../value/named-account.ts'
import { addPiece, isReceiptId, pieceId } from '../value/new-piece.ts'
import { markReopened } from './moves.ts'
import { rowsOfPayment, settlementRemaining, settlementRowRemaining } from './open-settlements.ts'
import type { SettlementRefund } from './rows.ts'
import { splitPayments } from './settle.ts'

/**
 * Reverses payments of accounts that were too high, recorded on the wrong account, or handed out again. A new charge
 * would give the same balance, but the receipts that had been paid would get a later due date.
 */

/** Cuts a range out of the paid amount. Fees are prorated so that several partial refunds add up to the whole fee. */
function slicePayments(payments: readonly PaymentRow[], from: number, to: number): SettlementRefund['payments'] {
  let start = 0
  return payments.flatMap(({ methodId, name, type, amount, surcharge = 0 }) => {
    const [first, last] = [from, to].map((at) => Math.min(amount, Math.max(0, at - start))) as [number, number]
    start += amount
    const fee = prorate(surcharge, last, amount) - prorate(surcharge, first, amount)
    return last > first ? [{ methodId, name, type, amount: last - first, ...(fee && { surcharge: fee }) }] : []
  })
}

/**
 * The shift that received the money, if it is still open. If it was closed, its count has already shown the difference.
 */
function receivingShift(state: State, { shiftId }: Settlement): Shift | null {
  const shift = findById(state.shifts, shiftId)
  return shift?.status === 'open' ? shift : null
}

interface SettlementRefundData extends GivenReason {
  id?: string
  /** The settlement to reverse. */
  saleId: string
  /** The remaining amount if omitted. */
  amount?: number | null
  /**
   * Payments by which the money is handed out. If omitted, it was never received, and leaves the drawer that had
   * recorded it.
   */
  payments?: RefundPaymentInput[] | null
  shiftId?: string | null
}

const KEYS = ['id', 'saleId', 'amount', 'payments', 'shiftId', 'reason', 'reasonId'] as const

/** `account.unsettle` */
export function refundSettlement(state: State, command: Command<SettlementRefundData>): SettlementRefund[] {
  const data = allowKeys(command.data, KEYS, 'data')
  const id = pieceId(state, data, command)
  const saleId = assertId(data.saleId, 'data.saleId')
  const settlement = settlementById(state, saleId)
  if (!settlement) return fail('UNKNOWN_SALE', `data.saleId references unknown settlement "${saleId}"`)
  const refundable = settlementRemaining(state, saleId)
  const amount = data.amount == null ? refundable : assertMoney(data.amount, 'data.amount', { min: 1 })
  if (amount < 1 || amount > refundable) {
    fail('SETTLEMENT_TAKEN_BACK', `${amount} exceeds the ${refundable} left of settlement "${saleId}"`)
  }
  const why = parseGivenReason(data)
  const payments = data.payments == null ? null : giveMoney(state, amount, data.payments)
  const shift = receivingShift(state, settlement)
  const drawer = payments
    ? resolveDrawerShift(state, data.shiftId, settlement.storeId, command)
    : drawerFields(shift, command)

  let remaining = amount
  // If a whole group was paid for, the named account is refunded first.
  const otherRows = rowsOfPayment(state, settlement).filter((row) => row.id !== saleId)
  const parts = [settlement, ...otherRows].flatMap((row) => {
    const rowRemaining = settlementRowRemaining(state, row)
    const share = Math.min(remaining, rowRemaining)
    remaining -= share
    return share > 0 ? [{ row, rowRemaining, share }] : []
  })
  const paymentParts =
    payments &&
    splitPayments(
      payments,
      parts.map(({ share }) => share),
    )
  return parts.map(({ row, rowRemaining, share }, index) => {
    const accountId = settledAccount(row) as string
    const account = findAccount(state, accountId)
    const balance = receivableBalance(state, accountId)
    const rowId = index === 0 ? id : `${id}:${index + 1}`
    if (index > 0 && isReceiptId(state, rowId)) fail('VALUE_RECEIPT_EXISTS', `data.id: "${rowId}" already exists`)
    // An account that owes money again must be open.
    if (account?.status === 'closed') markReopened(state, account, why.reason, command)
    return addPiece<SettlementRefund>(state, {
      id: rowId,
      type: 'SETTLEMENT_REFUND',
      settlementId: row.id,
      accountId,
      accountName: account?.label ?? '',
      customerId: row.customerId,
      customerName: row.customerName,
      storeId: row.storeId,
      storeName: row.storeName,
      amount: share,
      payments: paymentParts?.[index] ?? slicePayments(row.payments, rowRemaining - share, rowRemaining),
      balanceBefore: balance,
      balanceAfter: balance + share,
      ...why,
      ...drawer,
      ...traceOf(command),
    })
  })
}
