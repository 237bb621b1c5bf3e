/*
 * Records money that a customer leaves before a sale as a DEPOSIT row, and gives it back through a
 * DEPOSIT_REFUND row. Both commands take the same path: they restrict the keys of the data, settle
 * the id, holder, shop and amount, let the cash functions work out the payments, and return what
 * addPiece makes of the finished row. A refund doesn't write to the deposit here. It points to it
 * by `depositId`, and the deposit's `remaining` limits how much may go back.
 */
import { giveMoney, resolveDrawerShift, takeMoney } from '../cash/outside-sales.ts'
import { fail } from '../core/errors.ts'
import { sum } from '../core/money.ts'
import { allowKeys, assertId, assertMoney, assertString, optionalText } from '../core/validate.ts'
import type { RefundPaymentInput } from '../sale/rows.ts'
import { type Command, traceOf } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { requireDeposit } from '../value/deposits.ts'
import { addPiece, type MoneyTaking, pieceCustomer, pieceId, pieceStore, TAKING_KEYS } from '../value/new-piece.ts'
import { assertEngagementDeposit } from '../value/orders.ts'
import { PREPAID_METHOD_ID } from '../value/payments.ts'
import type { Deposit, DepositRefund } from '../value/rows.ts'

/** Money that a customer leaves with the shop before a sale, and takes back. */

const TAKE_KEYS = [...TAKING_KEYS, 'customerId', 'reference', 'engagementId'] as const
const REFUND_KEYS = ['id', 'depositId', 'amount', 'payments', 'storeId', 'shiftId', 'reason', 'note'] as const

interface DepositTaking extends MoneyTaking {
  customerId: string
  reference?: string | null
  engagementId?: string | null
}

export function takeDeposit(state: State, command: Command<DepositTaking>): Deposit {
  const data = allowKeys(command.data, TAKE_KEYS, 'data')
  const id = pieceId(state, data, command)
  const customer = pieceCustomer(state, data.customerId)
  const store = pieceStore(state, data)
  const amount = assertMoney(data.amount, 'data.amount', { min: 1 })
  const engagementId = data.engagementId == null ? null : assertId(data.engagementId, 'data.engagementId')
  // The check gets the parsed customer and amount, so it must stay below both, and above
  // takeMoney, so that a refusal comes before the payments are worked out.
  if (engagementId) assertEngagementDeposit(state, engagementId, customer.id, amount)
  const money = takeMoney(state, amount, data.payments, command, store.id, data.shiftId)
  return addPiece(state, {
    id,
    type: 'DEPOSIT',
    customerId: customer.id,
    customerName: customer.name,
    storeId: store.id,
    storeName: store.name,
    amount,
    ...money,
    reference: optionalText(data.reference, 'data.reference', { max: 120 }),
    note: optionalText(data.note, 'data.note', { max: 1000 }),
    ...traceOf(command),
    ...(engagementId && { engagementId }),
  })
}

interface DepositReturn {
  id?: string
  depositId: string
  /** Defaults to all that is left of the deposit. */
  amount?: number | null
  payments: RefundPaymentInput[]
  storeId?: string | null
  shiftId?: string | null
  reason: string
  note?: string | null
}

/** The money may also stay with the shop, as credit that the customer spends later. */
export function refundDeposit(state: State, command: Command<DepositReturn>): DepositRefund {
  const data = allowKeys(command.data, REFUND_KEYS, 'data')
  const id = pieceId(state, data, command)
  const deposit = requireDeposit(state, data.depositId, 'data.depositId')
  // A deposit below zero counts as empty, so that the default amount can't become negative.
  const remaining = Math.max(0, deposit.remaining)
  const amount = data.amount == null ? remaining : assertMoney(data.amount, 'data.amount', { min: 1 })
  // The lower bound is for the default amount, which is 0 if nothing is left and never passes
  // through assertMoney. With 30000 left, 30000 is accepted and 30001 fails.
  if (amount < 1 || amount > remaining) {
    fail('DEPOSIT_INSUFFICIENT', `${amount} exceeds the ${remaining} left on deposit "${deposit.id}"`)
  }
  const reason = assertString(data.reason, 'data.reason', { min: 1, max: 300 })
  // Unless the command names a shop, the refund belongs to the shop of the deposit.
  const store = pieceStore(state, { storeId: data.storeId ?? deposit.storeId })
  const payments = giveMoney(state, amount, data.payments, { allowPrepaid: true })
  // The part that stays as credit: if 20000 of a refund of 50000 goes to the prepaid method, 30000
  // leaves as money.
  const credit = sum(payments, (row) => (row.methodId === PREPAID_METHOD_ID ? row.amount : 0))
  // A shift is resolved only if some money leaves. If credit covers the whole amount, the row has
  // no shift and names the actor as its staff.
  const drawer =
    credit < amount
      ? resolveDrawerShift(state, data.shiftId, store.id, command)
      : { shiftId: null, staffId: command.actor }
  // A refund with credit uses its own id as `lotId` too, so the credit can be traced to this row.
  return addPiece(state, {
    id,
    type: 'DEPOSIT_REFUND',
    depositId: deposit.id,
    customerId: deposit.customerId,
    customerName: deposit.customerName,
    storeId: store.id,
    storeName: store.name,
    amount,
    payments,
    ...(credit > 0 && { credit, lotId: id }),
    reason,
    note: optionalText(data.note, 'data.note', { max: 1000 }),
    ...drawer,
    ...traceOf(command),
  })
}
