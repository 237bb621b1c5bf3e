import { omitEmpty } from '../core/json.ts'
import { rowById } from '../core/row-index.ts'
import type { SimilarSlip } from '../payments/rows.ts'
import { findOpenTicket, returnedParts, ticketParts } from '../receipts/held-parts.ts'
import { amountWithExtras } from '../receipts/records.ts'
import type { PaymentInput, PaymentRow } from '../sale/rows.ts'
import type { ClientCommand } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { findDuplicateReceipt, receiptsOfTable } from './paid-anyway.ts'
import type { TicketPart } from './rows.ts'

/**
 * Finds card payments that were entered at two tills: the first till lost its network, and the guest showed the slip at
 * another.
 */

type PaymentCommand = Pick<ClientCommand, 'id' | 'type' | 'data' | 'at'> & Partial<Pick<ClientCommand, 'deviceId'>>
type Slip = Partial<Pick<PaymentInput, 'methodId' | 'amount' | 'reference'>>

/** A payment on an open ticket, or on the receipt `number`. */
interface BookedSlip extends PaymentRow {
  at: string
  deviceId: string
  number?: string
}

/** A till that was off may return the next day with older payments. */
const MAX_OFFLINE_MS = 36 * 60 * 60_000

/** Payments for the same table in shares and receipts, without those of the command itself. */
function otherPayments(state: State, { id, data, at }: PaymentCommand): BookedSlip[] {
  // The surplus of share `s` has the id `s:over` (`surplusId`).
  const isOwn = (name?: string) => `${data.id ?? id}:`.startsWith(`${name}:`)
  const shares = ticketParts(state, findOpenTicket(state, data.ticketId)?.id).filter((part) => !isOwn(part.id))
  const receipts = [...receiptsOfTable(state, data.ticketId, Date.parse(at) - MAX_OFFLINE_MS)].filter(
    (sale) => !isOwn(sale.id),
  )
  const paid = receipts.flatMap(({ payments, number, at: soldAt, deviceId: soldBy }) =>
    payments
      .filter((row) => !isOwn(row.ticketPaymentId))
      .map((row) => {
        const { deviceId = soldBy } = rowById(state.ticketPayments, row.ticketPaymentId) ?? {}
        return { at: soldAt, ...row, deviceId, ...(number && { number }) }
      }),
  )
  return [...shares, ...paid]
}

/** True if the table was closed by a till that didn't know of this share. */
export function isOrphanedShare(state: State, { id, ticketId, at }: TicketPart): boolean {
  const receipts = [...receiptsOfTable(state, ticketId, Date.parse(at) - MAX_OFFLINE_MS)]
  const isCounted = receipts.some(({ payments }) => payments.some((row) => row.ticketPaymentId === id))
  return receipts.length > 0 && !isCounted && !findOpenTicket(state, ticketId)
}

export const paymentSlips = ({ type, data }: Pick<ClientCommand, 'type' | 'data'>): Slip[] =>
  type === 'ticket.pay' ? [data] : ((data.payments ?? []) as Slip[])

/**
 * Another payment for the table by the same method, which may be the same slip with a typing error. People compare the
 * two numbers. Includes refunded payments.
 */
export function similarSlip(state: State, command: PaymentCommand): (SimilarSlip & { at: string }) | null {
  const { data, deviceId } = command
  const returned: BookedSlip[] = returnedParts(state, data.ticketId).filter((part) => part.deviceId !== deviceId)
  const booked = [...otherPayments(state, command), ...returned].filter(({ type }) => type !== 'cash')
  const pairs = paymentSlips(command).flatMap(({ methodId, reference: here }) =>
    booked.filter((row) => row.methodId === methodId).map((row) => ({ here, row })),
  )
  // Prefer the payment with the same number.
  const closestPair = pairs.find(({ here, row }) => here === row.reference) ?? pairs[0]
  if (!closestPair) return null
  const { at, methodId, reference: there, number } = closestPair.row
  return {
    at,
    ...omitEmpty({
      here: closestPair.here,
      there,
      number,
      booked: { methodId, amount: amountWithExtras(closestPair.row) },
    }),
  }
}

/** Requires six digits that aren't all equal: some cashiers enter "BCA" or 000000 for every card. */
export const isSlipNumber = (reference = ''): boolean => /(?!(\d)\1+$)\d{6}/.test(reference)

const isSameSlip = (a: Slip, b: Slip): boolean =>
  isSlipNumber(a.reference) && a.reference === b.reference && a.methodId === b.methodId

/** Excludes the till of the command: two equal payments there are two guests. */
const paymentsAtOtherTills = (state: State, command: PaymentCommand): BookedSlip[] =>
  otherPayments(state, command).filter(({ deviceId }) => deviceId !== command.deviceId)

/**
 * True if another till has booked a slip of this payment. Ignores the amount, since the table may have owed less there.
 */
export const isSlipAtOtherTill = (state: State, command: PaymentCommand): boolean =>
  paymentsAtOtherTills(state, command).some((row) => paymentSlips(command).some((slip) => isSameSlip(row, slip)))

/** True if another till has booked the slip as a share of an open ticket. */
export function isShareAtOtherTill(
  state: State,
  { data, deviceId }: Pick<PaymentCommand, 'data' | 'deviceId'>,
): boolean {
  const shares = ticketParts(state, findOpenTicket(state, data.ticketId)?.id)
  return shares.some((row) => row.deviceId !== deviceId && isSameSlip(row, data) && row.amount === data.amount)
}

/** True if other tills have booked all slips of a refused payment: then nothing is owed to the guest. */
export function isPaidAtOtherTill(state: State, command: PaymentCommand): boolean {
  const slips = paymentSlips(command)
  const isNumbered = slips.length > 0 && slips.every(({ reference }) => isSlipNumber(reference))
  if (!isNumbered || (command.type !== 'ticket.pay' && !findDuplicateReceipt(state, command))) return false
  const booked = paymentsAtOtherTills(state, command)
  return slips.every((slip) => {
    const index = booked.findIndex((row) => isSameSlip(row, slip) && row.amount === slip.amount)
    return index >= 0 && booked.splice(index, 1).length > 0
  })
}
