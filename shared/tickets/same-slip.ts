import { present } from '../core/json.ts'
import { rowById } from '../core/row-index.ts'
import type { LikeSlip } from '../payments/rows.ts'
import { billOf, ticketParts } from '../sale/held-parts.ts'
import { moved } from '../sale/records.ts'
import type { PaymentInput, PaymentRow } from '../sale/rows.ts'
import type { ClientCommand } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { paidElsewhere, receiptsOf } from './paid-anyway.ts'
import type { TicketPart } from './rows.ts'

/** A guest shows their slip again where the first till has no battery left: the money of one slip may be told of twice. */

type Paying = Pick<ClientCommand, 'id' | 'type' | 'data' | 'at'> & Partial<Pick<ClientCommand, 'deviceId'>>
type Slip = Partial<Pick<PaymentInput, 'methodId' | 'amount' | 'reference'>>

/** A payment that is on the books, with its receipt once there is one. */
interface BookedSlip extends PaymentRow {
  at: string
  deviceId: string
  number?: string
}

/** A till that was off may come back the next day. */
export const TILL_IS_BACK = 36 * 60 * 60_000

/** What was paid for the table of a command, in shares and on receipts, beside what that command itself had booked. */
function paidBeside(state: State, { id, data, at }: Paying): BookedSlip[] {
  // What was above the bill has the id of its share, with an end of its own (`aboveBillId`).
  const isOwn = (name?: string) => `${data.id ?? id}:`.startsWith(`${name}:`)
  const shares = ticketParts(state, billOf(state, data.ticketId)?.id).filter((part) => !isOwn(part.id))
  const receipts = [...receiptsOf(state, data.ticketId, Date.parse(at) - TILL_IS_BACK)].filter(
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

/** A till that had not heard of this share has closed its table without it. */
export function isLeftOver(state: State, { id, ticketId, at }: TicketPart): boolean {
  const receipts = [...receiptsOf(state, ticketId, Date.parse(at) - TILL_IS_BACK)]
  const isCounted = receipts.some(({ payments }) => payments.some((row) => row.ticketPaymentId === id))
  return receipts.length > 0 && !isCounted && !billOf(state, ticketId)
}

export const paymentSlips = ({ type, data }: Pick<ClientCommand, 'type' | 'data'>): Slip[] =>
  type === 'ticket.pay' ? [data as Slip] : ((data.payments ?? []) as Slip[])

/** Of its table, what came in the same way as a slip of this command: it may be that slip, typed in another way. */
export function slipLike(state: State, command: Paying): (LikeSlip & { at: string }) | null {
  const booked = paidBeside(state, command).filter(({ type }) => type !== 'cash')
  const pairs = paymentSlips(command).flatMap(({ methodId, reference: here }) =>
    booked.filter((row) => row.methodId === methodId).map((row) => ({ here, row })),
  )
  // Other guests of that table may have held their cards to the same terminal.
  const like = pairs.find(({ here, row }) => here === row.reference) ?? pairs[0]
  if (!like) return null
  const { at, methodId, reference: there, number } = like.row
  return { at, ...present({ here: like.here, there, number, booked: { methodId, amount: moved(like.row) } }) }
}

/** Some cashiers type the same word, or 000000, for every card: only a long number proves that two slips are one. */
export const isSlipNumber = (reference = ''): boolean => /(?!(\d)\1+$)\d{6}/.test(reference)

const isSameSlip = (one: Slip, other: Slip): boolean =>
  isSlipNumber(one.reference) && one.reference === other.reference && one.methodId === other.methodId

/** Two guests of one till have each held their own card to it. */
const bookedElsewhere = (state: State, command: Paying): BookedSlip[] =>
  paidBeside(state, command).filter(({ deviceId }) => deviceId !== command.deviceId)

/** Whether another till has booked a slip of this payment, perhaps with another sum: the table owed less there. */
export const isShownAgain = (state: State, command: Paying): boolean =>
  bookedElsewhere(state, command).some((row) => paymentSlips(command).some((slip) => isSameSlip(row, slip)))

/** Whether each slip of a refused payment is on the books of its table all the same: then nothing is left to settle. */
export function isBookedElsewhere(state: State, command: Paying): boolean {
  const slips = paymentSlips(command)
  if (!slips.some(({ reference }) => reference) || (command.type !== 'ticket.pay' && !paidElsewhere(state, command)))
    return false
  const booked = bookedElsewhere(state, command)
  return slips.every((slip) => {
    const place = booked.findIndex((row) => isSameSlip(row, slip) && row.amount === slip.amount)
    return place >= 0 && booked.splice(place, 1).length > 0
  })
}
