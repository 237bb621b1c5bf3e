import { present } from '../core/json.ts'
import { rowById } from '../core/row-index.ts'
import type { LikeSlip } from '../payments/rows.ts'
import { billOf, returnedParts, ticketParts } from '../receipts/held-parts.ts'
import { moved } from '../receipts/records.ts'
import type { PaymentInput, PaymentRow } from '../sale/rows.ts'
import type { ClientCommand } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { paidElsewhere, receiptsOfTable } from './paid-anyway.ts'
import type { TicketPart } from './rows.ts'

/** A card's slip may be typed twice: the first till has no battery left, and its guest shows the slip at another one. */

type Paying = Pick<ClientCommand, 'id' | 'type' | 'data' | 'at'> & Partial<Pick<ClientCommand, 'deviceId'>>
type Slip = Partial<Pick<PaymentInput, 'methodId' | 'amount' | 'reference'>>

/** A payment that counts, as a share of its table or on the receipt with this number. */
interface BookedSlip extends PaymentRow {
  at: string
  deviceId: string
  number?: string
}

/** How long a till may have been off, and come back with money of before: until the next day. */
const TILL_IS_BACK = 36 * 60 * 60_000

/** All that was paid for the table of a command, in shares and on receipts, without what that command itself has paid. */
function paidBeside(state: State, { id, data, at }: Paying): BookedSlip[] {
  // The surplus of a share `s` is called `s:over` (`aboveBillId`).
  const isOwn = (name?: string) => `${data.id ?? id}:`.startsWith(`${name}:`)
  const shares = ticketParts(state, billOf(state, data.ticketId)?.id).filter((part) => !isOwn(part.id))
  const receipts = [...receiptsOfTable(state, data.ticketId, Date.parse(at) - TILL_IS_BACK)].filter(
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

/** Whether a till has closed the table of a share without it, since it hadn't heard of that share. */
export function isLeftOver(state: State, { id, ticketId, at }: TicketPart): boolean {
  const receipts = [...receiptsOfTable(state, ticketId, Date.parse(at) - TILL_IS_BACK)]
  const isCounted = receipts.some(({ payments }) => payments.some((row) => row.ticketPaymentId === id))
  return receipts.length > 0 && !isCounted && !billOf(state, ticketId)
}

export const paymentSlips = ({ type, data }: Pick<ClientCommand, 'type' | 'data'>): Slip[] =>
  type === 'ticket.pay' ? [data] : ((data.payments ?? []) as Slip[])

/**
 * Another payment of that table by the same way to pay: it may be the slip of this command, typed otherwise. Only people can tell,
 * and read both numbers. Its guest may even have had its money back at that till.
 */
export function slipLike(state: State, command: Paying): (LikeSlip & { at: string }) | null {
  const { data, deviceId } = command
  const returned: BookedSlip[] = returnedParts(state, data.ticketId).filter((part) => part.deviceId !== deviceId)
  const booked = [...paidBeside(state, command), ...returned].filter(({ type }) => type !== 'cash')
  const pairs = paymentSlips(command).flatMap(({ methodId, reference: here }) =>
    booked.filter((row) => row.methodId === methodId).map((row) => ({ here, row })),
  )
  // Where several guests paid by card, the one with the same number comes first.
  const like = pairs.find(({ here, row }) => here === row.reference) ?? pairs[0]
  if (!like) return null
  const { at, methodId, reference: there, number } = like.row
  return { at, ...present({ here: like.here, there, number, booked: { methodId, amount: moved(like.row) } }) }
}

/** Whether it is a number of six digits or more. Some cashiers type "BCA" or 000000 for every card, which proves nothing. */
export const isSlipNumber = (reference = ''): boolean => /(?!(\d)\1+$)\d{6}/.test(reference)

const isSameSlip = (one: Slip, other: Slip): boolean =>
  isSlipNumber(one.reference) && one.reference === other.reference && one.methodId === other.methodId

/** Without payments of the same till: those are two guests, each with a card of their own. */
const bookedElsewhere = (state: State, command: Paying): BookedSlip[] =>
  paidBeside(state, command).filter(({ deviceId }) => deviceId !== command.deviceId)

/** Whether another till has the same slip, perhaps with another sum, since the table owed less there. */
export const isShownAgain = (state: State, command: Paying): boolean =>
  bookedElsewhere(state, command).some((row) => paymentSlips(command).some((slip) => isSameSlip(row, slip)))

/** Whether another till has taken the same slip as a share of a table that is still open. */
export function isShareElsewhere(state: State, { data, deviceId }: Pick<Paying, 'data' | 'deviceId'>): boolean {
  const shares = ticketParts(state, billOf(state, data.ticketId)?.id)
  return shares.some((row) => row.deviceId !== deviceId && isSameSlip(row, data) && row.amount === data.amount)
}

/** Whether all slips of a refused payment count for its table already, by another till: then nobody is owed anything. */
export function isBookedElsewhere(state: State, command: Paying): boolean {
  const slips = paymentSlips(command)
  const isNumbered = slips.length > 0 && slips.every(({ reference }) => isSlipNumber(reference))
  if (!isNumbered || (command.type !== 'ticket.pay' && !paidElsewhere(state, command))) return false
  const booked = bookedElsewhere(state, command)
  return slips.every((slip) => {
    const place = booked.findIndex((row) => isSameSlip(row, slip) && row.amount === slip.amount)
    return place >= 0 && booked.splice(place, 1).length > 0
  })
}
