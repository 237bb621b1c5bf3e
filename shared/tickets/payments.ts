import { withAllOnSale } from '../catalogue/past-orders.ts'
import { fail } from '../core/errors.ts'
import { percentOf } from '../core/money.ts'
import { rowById } from '../core/row-index.ts'
import {
  allowKeys,
  assertBoolean,
  assertId,
  assertMoney,
  assertString,
  findById,
  optionalText,
  type PlainObject,
} from '../core/validate.ts'
import { paymentProof, settleProof } from '../payments/proofs.ts'
import { isConfirmedByCashier } from '../payments/received-money.ts'
import { findOpenTicket, ticketPaid, ticketParts } from '../receipts/held-parts.ts'
import { drawerFields, isDrawerOpen, resolveRefundShift, resolveShift } from '../receipts/shift.ts'
import { cashRoundingFor, storeCashRounding } from '../sale/cash-rounding.ts'
import { assertTip, assertTipMethod, tipsEnabled } from '../sale/payment-tips.ts'
import type { PaymentInput, SalePayload } from '../sale/rows.ts'
import { cashTendered, surchargeRate } from '../sale/settlement.ts'
import { partRefund } from '../sale/shares-back.ts'
import { parseTipStaff } from '../sale/tips.ts'
import { paymentProvider, runHooks } from '../schemas/hooks.ts'
import type { PaymentMethod } from '../schemas/payment-methods.ts'
import { type Command, traceOf } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { requireRow } from '../state/require-row.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { parseGivenReason } from '../value/named-account.ts'
import { oncePerTime, pricingTime } from './open-total.ts'
import type { Ticket, TicketPart, TicketPartRefund, TicketPayment } from './rows.ts'
import { isOrphanedShare } from './same-slip.ts'
import { wasSaved } from './ticket-guards.ts'
import { pricedTicket, ticketTotal } from './ticket-record.ts'
import { partShares } from './ticket-shares.ts'

export const TICKET_PAY_KEYS = [
  'id',
  'ticketId',
  'storeId',
  'methodId',
  'amount',
  'clears',
  'tendered',
  'reference',
  'verified',
  'payer',
  'lineShares',
  'asSeen',
  'shiftId',
  'attemptId',
  'heldTip',
  'tipStaff',
  'proof',
] as const
const REFUND_KEYS = ['id', 'paymentId', 'methodId', 'reason', 'reasonId', 'shiftId', 'storeId'] as const

const MAX_REFERENCE = 120
const MAX_PAYER = 40
const MAX_REASON = 300

/**
 * The higher of today's total and the billed one: a till that doesn't know of the bill asks for today's prices.
 * Third-party servers take no share above today's total.
 */
function highestTotal(state: State, ticket: Ticket, now: string): number {
  const totalAt = oncePerTime((at) => ticketTotal(state, pricedTicket(ticket), at))
  if (state.thirdParty) return totalAt(now)
  return Math.max(totalAt(now), totalAt(pricingTime(state, ticket, now, totalAt)))
}

/**
 * The total of an open ticket, with what is paid and what is due, also if a dish was switched off since. Null if the
 * ticket isn't open.
 */
export function ticketDue(state: State, ticketId: string, at = new Date().toISOString()) {
  const ticket = findById(state.tickets, ticketId)
  if (!ticket) return null
  const total = highestTotal(withAllOnSale(state), ticket, at)
  const paid = ticketPaid(state, ticketId)
  return { total, paid, due: Math.max(0, total - paid), parts: ticketParts(state, ticketId) }
}

/** Id of the part of a share that the ticket doesn't owe: if 72.000 were paid for a due of 41.000, that is 31.000. */
export const surplusId = (shareId: string): string => `${shareId}:over`

/** Turns a share into one for its surplus. Tip and rounding stay with the original. */
export function surplusShare<Share extends { id: string; clears?: unknown; heldTip?: unknown; tipStaff?: unknown }>(
  share: Share,
  amount: number,
) {
  const { clears: _coins, heldTip: _tip, tipStaff: _staff, ...rest } = share
  return { ...rest, id: surplusId(share.id), amount }
}

/** Id of what guests are owed because their table was closed without counting their share. */
export const owedShareId = (shareId: string): string => `${shareId}:owed`
export const shareIdFromOwedId = (id = ''): string | undefined => /^(.+):owed$/.exec(id)?.[1]

/** No other payment or receipt may have the id: money sent twice is refused. */
function assertNewPaymentId(state: State, command: Command): string {
  const id = assertId(command.data.id ?? command.id, 'data.id')
  if (rowById(state.ticketPayments, id) || rowById(state.sales, id)) {
    fail('PAYMENT_EXISTS', `data.id: payment "${id}" already exists`)
  }
  return id
}

function requirePayableTicket(state: State, value: unknown, store: unknown): Ticket & { storeId: string } {
  const id = assertId(value, 'data.ticketId')
  const ticket = findOpenTicket(state, id)
  if (!ticket) return fail(wasSaved(state, id) ? 'TICKET_CLOSED' : 'UNKNOWN_TICKET', `Ticket "${id}" is not open`)
  const storeId = ticket.storeId ?? MAIN_STORE
  if (store !== undefined && assertId(store, 'data.storeId') !== storeId) {
    fail('TICKET_MISMATCH', `Ticket "${id}" belongs to store "${storeId}"`)
  }
  return { ...ticket, storeId }
}

function requireShareMethod(state: State, value: unknown): PaymentMethod {
  const method = requireRow('payment method', state.paymentMethods, value, 'data.methodId')
  if (method.active === false) fail('PAYMENT_METHOD_INACTIVE', `payment method "${method.name}" is inactive`)
  if (method.type === 'account') {
    fail('TICKET_PAY_ACCOUNT', 'An account charge is made when the ticket is paid in full, not as a part')
  }
  return method
}

function drawerTrace(state: State, command: Command, storeId: string) {
  const shift = resolveShift(state, command.data.shiftId, storeId, command.deviceId)
  return { ...drawerFields(shift, command), ...traceOf(command) }
}

/** Slip number, confirmation, proof and payer of a share. */
function partNotes(method: PaymentMethod, data: PlainObject) {
  const { reference, verified } = data
  const slip = reference !== undefined && {
    reference: assertString(reference, 'data.reference', { max: MAX_REFERENCE }),
  }
  const confirmed = verified !== undefined && assertBoolean(verified, 'data.verified')
  const proof = paymentProof(method, data, 'data')
  const payer = optionalText(data.payer, 'data.payer', { max: MAX_PAYER }).trim()
  return {
    ...slip,
    ...(confirmed && { verified: true as const }),
    ...proof,
    ...(payer && { payer }),
  }
}

function storePayment<T extends TicketPayment>(state: State, row: T): T {
  state.ticketPayments ??= []
  state.ticketPayments.push(row)
  return row
}

export interface TicketPaying {
  id?: string
  ticketId: string
  storeId?: string
  methodId: string
  amount: number
  /** The share paid all that its till knew to be due, so it was rounded for cash. Others may have ordered since. */
  clears?: boolean
  tendered?: number
  reference?: string
  verified?: boolean
  payer?: string | null
  lineShares?: Array<{ lineId: string; quantity: number }>
  /** Leaves out dishes of `lineShares` that others have paid meanwhile, instead of refusing the share. */
  asSeen?: boolean
  shiftId?: string | null
  attemptId?: string
  /** A tip paid with the share: the sale that closes the ticket takes it over. */
  heldTip?: number
  tipStaff?: SalePayload['tipStaff']
  /** Taken with the share, since its guest has left when the ticket is closed. */
  proof?: PaymentInput['proof']
}

/** A card can't be charged again for its tip, so the share holds it. Cash tips are given with the last payment. */
function partTip(
  state: State,
  { heldTip, tipStaff }: PlainObject,
  method: PaymentMethod,
  { ticket, total, staffId }: { ticket: Ticket; total: number; staffId: string },
): Pick<TicketPart, 'tip' | 'tipStaff'> {
  const amount = heldTip === undefined ? 0 : assertTip(heldTip, 'data.heldTip')
  if (!amount) return {}
  if (!tipsEnabled(state, ticket.storeId)) fail('TIP_INVALID', 'data.heldTip: tips are off in this store')
  assertTipMethod(method, 'data.heldTip: ')
  if (method.type === 'cash') fail('TIP_INVALID', 'data.heldTip: a tip in cash is taken with the sale')
  if (amount > total) fail('TIP_TOO_HIGH', `the ${amount} tip is above the ${total} of the ticket`)
  const waiter = findById(state.staff, ticket.createdBy)?.id ?? staffId
  return { tip: amount, tipStaff: parseTipStaff(state, tipStaff, amount, 'data.tipStaff', waiter) }
}

/** `ticket.pay`: takes a share of an open ticket, at most what is due. */
export function payTicket(state: State, command: Command<TicketPaying>): TicketPart {
  const data = allowKeys(command.data, TICKET_PAY_KEYS, 'data')
  const id = assertNewPaymentId(state, command)
  const ticket = requirePayableTicket(state, data.ticketId, data.storeId)
  const { storeId } = ticket
  const method = requireShareMethod(state, data.methodId)
  const amount = assertMoney(data.amount, 'data.amount', { min: 1 })
  const total = highestTotal(state, ticket, command.at)
  const due = Math.max(0, total - ticketPaid(state, ticket.id))
  if (amount > due) fail('TICKET_OVERPAID', `${amount} exceeds the ${due} still due on ticket "${ticket.id}"`)

  // Only the share that pays the rest is rounded for cash.
  const clears = amount === due || (data.clears !== undefined && assertBoolean(data.clears, 'data.clears'))
  const rounding = clears ? cashRoundingFor(amount, [method], storeCashRounding(state, storeId)) : 0
  const collected = amount + rounding
  const tendered = cashTendered(data.tendered, method, collected, 'data.tendered')
  const asSeen = data.asSeen !== undefined && assertBoolean(data.asSeen, 'data.asSeen')
  const lineShares = data.lineShares === undefined ? null : partShares(state, ticket, data.lineShares, asSeen)
  const trace = drawerTrace(state, command, storeId)
  const rate = surchargeRate(method)
  const notes = partNotes(method, data)
  const row = {
    id,
    kind: 'payment' as const,
    ticketId: String(data.ticketId),
    storeId,
    methodId: method.id,
    name: method.name,
    type: method.type,
    amount,
    ...(rounding !== 0 && { rounding }),
    ...(data.tendered !== undefined && { tendered, change: tendered - collected }),
    ...(rate > 0 && { surchargeRate: rate, surcharge: percentOf(amount, rate) }),
    ...notes,
    ...settleProof(state, data, method, 'data', { storeId, proofs: true }),
    ...(lineShares?.length && { lineShares }),
  }
  runHooks('payment.validate', state, row, {
    storeId,
    method,
    provider: paymentProvider(method),
    payment: data,
    path: 'data',
  })
  return storePayment(state, { ...row, ...partTip(state, data, method, { ticket, total, ...trace }), ...trace })
}

/** Fails if the share was returned before. If its ticket is closed, also fails unless the share `isOrphaned`. */
function requireReturnableShare(state: State, value: unknown, isOrphaned = (_part: TicketPart) => false): TicketPart {
  const id = assertId(value, 'data.paymentId')
  const rows = state.ticketPayments ?? []
  const part = rows.find((row): row is TicketPart => row.id === id && row.kind === 'payment')
  if (!part) return fail('UNKNOWN_PAYMENT', 'data.paymentId references no part paid on a ticket')
  if (rows.some((row) => row.kind === 'refund' && row.refundOf === id)) {
    fail('PAYMENT_ALREADY_REFUNDED', `part "${id}" was already given back`)
  }
  const ticket = findOpenTicket(state, part.ticketId)
  if (!(ticket && ticketParts(state, ticket.id).includes(part)) && !isOrphaned(part)) {
    fail('TICKET_CLOSED', `Ticket "${part.ticketId}" is closed: refund its receipt instead`)
  }
  return part
}

function requireReturnMethod(state: State, value: unknown): PaymentMethod {
  const method = requireRow('payment method', state.paymentMethods, value, 'data.methodId')
  if (method.type === 'qris') {
    const detail = `data.methodId "${method.id}" is a QRIS method, which cannot return money`
    fail('REFUND_METHOD_NOT_REFUNDABLE', detail)
  }
  if (method.type === 'account') fail('TICKET_PAY_ACCOUNT', 'A part is not given back to an account')
  return method
}

interface PartReturn {
  id?: string
  paymentId: string
  methodId?: string | null
  reason: string
  reasonId?: string | null
  shiftId?: string | null
  storeId?: string
}

type PartUndoing = Pick<PartReturn, 'paymentId' | 'reason' | 'shiftId' | 'storeId'>

/**
 * `ticket.unseePayment`: removes a share that a cashier had confirmed by mistake, or that is counted elsewhere. No
 * money is returned.
 */
export function unseeTicketPayment(state: State, command: Command<PartUndoing>): TicketPartRefund {
  const data = allowKeys(command.data, ['paymentId', 'reason', 'shiftId', 'storeId'], 'data')
  const part = requireReturnableShare(state, data.paymentId, (share) => isOrphanedShare(state, share))
  if (!isConfirmedByCashier(part))
    fail('REFUND_METHOD_NOT_REFUNDABLE', `part "${part.id}" stands on nobody's word alone`)
  // The share is subtracted from the shift that counted it, whoever corrects the mistake.
  const isUncounted = isDrawerOpen(state, part, command.at)
  const shift = resolveRefundShift(state, part, isUncounted, data.shiftId, command.deviceId)
  return storePayment(state, {
    id: assertNewPaymentId(state, { ...command, data: {} }),
    kind: 'refund',
    refundOf: part.id,
    ticketId: part.ticketId,
    storeId: part.storeId,
    ...partRefund(part, { id: part.methodId, name: part.name, type: part.type }),
    reason: assertString(data.reason, 'data.reason', { min: 1, max: MAX_REASON }),
    ...drawerFields(shift, command),
    ...traceOf(command),
  })
}

/** `ticket.refundPayment`: returns a whole share while its ticket is open. */
export function refundTicketPayment(state: State, command: Command<PartReturn>): TicketPartRefund {
  const data = allowKeys(command.data, REFUND_KEYS, 'data')
  const id = assertNewPaymentId(state, command)
  const part = requireReturnableShare(state, data.paymentId)
  const method = requireReturnMethod(state, data.methodId ?? part.methodId)
  return storePayment(state, {
    id,
    kind: 'refund',
    refundOf: part.id,
    ticketId: part.ticketId,
    storeId: part.storeId,
    ...partRefund(part, method),
    ...parseGivenReason(data),
    ...drawerTrace(state, command, part.storeId),
  })
}
