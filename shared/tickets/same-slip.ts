import { billOf, ticketParts } from '../sale/held-parts.ts'
import type { PaymentInput } from '../sale/rows.ts'
import type { ClientCommand } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { paidElsewhere, receiptsOf } from './paid-anyway.ts'

/** A guest shows their slip again where the first till has no battery left: the money of one slip may be told of twice. */

type Slip = Partial<Pick<PaymentInput, 'methodId' | 'amount' | 'reference'>>

/** A payment that is on the books, with its receipt once there is one. */
interface BookedSlip extends Slip {
  type: string
  at: string
  number?: string
}

/** What was paid for the table of a command, in shares and on receipts, beside what that command itself had booked. */
function paidBeside(state: State, { id, data }: Pick<ClientCommand, 'id' | 'data'>): BookedSlip[] {
  // What was above the bill has the name of its share, and more.
  const isOwn = (name?: string) => `${data.id ?? id}:`.startsWith(`${name}:`)
  const shares = ticketParts(state, billOf(state, data.ticketId)?.id).filter((part) => !isOwn(part.id))
  const receipts = [...receiptsOf(state, data.ticketId)].filter((sale) => !isOwn(sale.id))
  const paid = receipts.flatMap(({ payments, number, at }) =>
    payments.filter((row) => !isOwn(row.ticketPaymentId)).map((row) => ({ at, ...row, ...(number && { number }) })),
  )
  return [...shares, ...paid]
}

const slipsOf = ({ type, data }: Pick<ClientCommand, 'type' | 'data'>): Slip[] =>
  type === 'ticket.pay' ? [data as Slip] : ((data.payments ?? []) as Slip[])

/** A slip of a command, and another of its table in the same way: they may be one, whose number was typed in two ways. */
export function slipLike(
  state: State,
  command: Pick<ClientCommand, 'id' | 'type' | 'data'>,
): { here: Slip; there: BookedSlip } | null {
  const booked = paidBeside(state, command)
  for (const here of slipsOf(command)) {
    const there = booked.find(({ methodId, type }) => methodId === here.methodId && type !== 'cash')
    if (there) return { here, there }
  }
  return null
}

/** Some cashiers type the same word for every card: only a long number proves that two slips are one. */
const isSame = (one: Slip, other: Slip): boolean =>
  /\d{6}/.test(one.reference ?? '') &&
  one.reference === other.reference &&
  one.methodId === other.methodId &&
  one.amount === other.amount

/** Whether each slip of a refused payment is on the books of its table all the same: then nothing is left to settle. */
export function isBookedElsewhere(state: State, command: Pick<ClientCommand, 'id' | 'type' | 'data' | 'at'>): boolean {
  const slips = slipsOf(command)
  if (!slips.some(({ reference }) => reference) || (command.type !== 'ticket.pay' && !paidElsewhere(state, command)))
    return false
  const booked = paidBeside(state, command)
  return slips.every((slip) => {
    const place = booked.findIndex((row) => isSame(row, slip))
    return place >= 0 && booked.splice(place, 1).length > 0
  })
}
