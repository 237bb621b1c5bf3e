import { giveMoney, shiftOfMoney } from '../cash/outside-sales.ts'
import type { Shift } from '../cash/rows.ts'
import { fail } from '../core/errors.ts'
import { prorate } from '../core/money.ts'
import { allowKeys, assertId, assertMoney, findById } from '../core/validate.ts'
import { ofDrawer } from '../receipts/shift.ts'
import type { PaymentRow, RefundPaymentInput } from '../sale/rows.ts'
import { type Command, traceOf } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { findAccount } from '../value/account.ts'
import { receivableBalance, type Settlement, settledAccount, settlementById } from '../value/ledger.ts'
import { type GivenReason, reasonGiven } from '../value/named-account.ts'
import { addPiece, isReceiptId, pieceId } from '../value/new-piece.ts'
import { storeReopened } from './moves.ts'
import type { SettlementRefund } from './rows.ts'
import { splitPayments } from './settle.ts'
import { leftOfRow, leftOfSettlement, rowsOfPayment } from './taken-back.ts'

/**
 * Takes back money that an account had paid: typed too high, put down to somebody else, or handed out again. A new charge of
 * the same amount would do for the sum, but what the payment had paid would fall due later than its own receipts say.
 */

/** The payments between two sums of all that was paid. The parts of a fee add up to it, however often some is taken back. */
function paidBetween(payments: readonly PaymentRow[], from: number, to: number): SettlementRefund['payments'] {
  let start = 0
  return payments.flatMap(({ methodId, name, type, amount, surcharge = 0 }) => {
    const [first, last] = [from, to].map((at) => Math.min(amount, Math.max(0, at - start))) as [number, number]
    start += amount
    const fee = prorate(surcharge, last, amount) - prorate(surcharge, first, amount)
    return last > first ? [{ methodId, name, type, amount: last - first, ...(fee && { surcharge: fee }) }] : []
  })
}

/** The drawer that the money came into. Once it was counted, the count has shown that the money was missing. */
function ownShift(state: State, { shiftId }: Settlement): Shift | null {
  const shift = findById(state.shifts, shiftId)
  return shift?.status === 'open' ? shift : null
}

interface SettlementReturn extends GivenReason {
  id?: string
  /** The payment. */
  saleId: string
  /** All that is left of it, where none is named. */
  amount?: number | null
  /** How it is handed out now. Without them the money had never come: it leaves the drawer that was said to have it. */
  payments?: RefundPaymentInput[] | null
  shiftId?: string | null
}

const KEYS = ['id', 'saleId', 'amount', 'payments', 'shiftId', 'reason', 'reasonId'] as const

/** `account.unsettle` */
export function unsettle(state: State, command: Command<SettlementReturn>): SettlementRefund[] {
  const data = allowKeys(command.data, KEYS, 'data')
  const id = pieceId(state, data, command)
  const saleId = assertId(data.saleId, 'data.saleId')
  const settlement = settlementById(state, saleId)
  if (!settlement) return fail('UNKNOWN_SALE', `data.saleId references unknown settlement "${saleId}"`)
  const left = leftOfSettlement(state, saleId)
  const amount = data.amount == null ? left : assertMoney(data.amount, 'data.amount', { min: 1 })
  if (amount < 1 || amount > left) {
    fail('SETTLEMENT_TAKEN_BACK', `${amount} exceeds the ${left} left of settlement "${saleId}"`)
  }
  const why = reasonGiven(data)
  const given = data.payments == null ? null : giveMoney(state, amount, data.payments)
  const shift = ownShift(state, settlement)
  const drawer = given ? shiftOfMoney(state, data.shiftId, settlement.storeId, command) : ofDrawer(shift, command)

  let rest = amount
  // Of what was paid for a whole group, the account that somebody looks at comes first.
  const others = rowsOfPayment(state, settlement).filter((row) => row.id !== saleId)
  const parts = [settlement, ...others].flatMap((row) => {
    const open = leftOfRow(state, row)
    const share = Math.min(rest, open)
    rest -= share
    return share > 0 ? [{ row, open, share }] : []
  })
  const handedOut =
    given &&
    splitPayments(
      given,
      parts.map(({ share }) => share),
    )
  return parts.map(({ row, open, share }, index) => {
    const accountId = settledAccount(row) as string
    const account = findAccount(state, accountId)
    const before = receivableBalance(state, accountId)
    const rowId = index === 0 ? id : `${id}:${index + 1}`
    if (index > 0 && isReceiptId(state, rowId)) fail('VALUE_RECEIPT_EXISTS', `data.id: "${rowId}" already exists`)
    // Whoever owes again has an account to pay on.
    if (account?.status === 'closed') storeReopened(state, account, why.reason, command)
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
      payments: handedOut?.[index] ?? paidBetween(row.payments, open - share, open),
      balanceBefore: before,
      balanceAfter: before + share,
      ...why,
      ...drawer,
      ...traceOf(command),
    })
  })
}
