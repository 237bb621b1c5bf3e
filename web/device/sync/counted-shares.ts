import { sum } from '../../../shared/core/money.ts'
import { rowById } from '../../../shared/core/row-index.ts'
import { findById } from '../../../shared/core/validate.ts'
import { heldPart } from '../../../shared/sale/held-parts.ts'
import type { SaleRow } from '../../../shared/sale/receipt-rows.ts'
import { moved } from '../../../shared/sale/records.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import type { State } from '../../../shared/state/model.ts'
import { aboveBillId } from '../../../shared/tickets/payments.ts'
import type { Ticket } from '../../../shared/tickets/rows.ts'
import type { PushAnswer, Refusal } from '../../../shared/wire/exchange.ts'
import type { Envelope } from '../envelope.ts'
import { marked, quarantine } from '../refused/quarantine.ts'

/**
 * Which shares of its table a sale counts on. Our own server is told, and refuses a sale whose till was wrong. One that somebody
 * else wrote can't be: it would book more change than the guests got, or less. So the till looks after them itself.
 */

/** A till that took a share of a table before it sold that asked its guests for the rest. */
const countsOn = (sale: ClientCommand, share: ClientCommand): boolean =>
  sale.type === 'sale.complete' && share.type === 'ticket.pay' && share.data.ticketId === sale.data.ticketId

/** As much of a batch as such a server may judge at once: the shares that a sale counts on come first. */
export function upToShares(batch: readonly ClientCommand[]): ClientCommand[] {
  const end = batch.findIndex((sale, at) => batch.slice(0, at).some((share) => countsOn(sale, share)))
  return batch.slice(0, end < 0 ? undefined : end)
}

/** The sales that counted on a share that was refused now. */
export function lackingShares(
  outbox: readonly ClientCommand[],
  batch: readonly ClientCommand[],
  { rejected }: PushAnswer,
): Refusal[] {
  const shares = batch.filter(({ id }) => rejected.some((row) => row.id === id))
  const lacking = outbox.filter((sale) => shares.some((share) => countsOn(sale, share)))
  return lacking.map(({ id }) => ({ id, code: 'TICKET_REVISION_CONFLICT' }))
}

const cashOf = ({ payments }: SaleRow): number =>
  sum(
    payments.filter((row) => row.type === 'cash' && !heldPart(row)),
    moved,
  )

/**
 * Guests paid here what others had paid elsewhere: the list of refusals names the cash that no receipt counts. `tickets` are those
 * that were open when the till last heard of the others.
 */
export function withPaidTwice(envelope: Envelope, before: State, tickets: readonly Ticket[], at: string): Envelope {
  const { state, deviceId, outbox } = envelope
  const paid = state.sales.flatMap((sale) => {
    if (sale.type !== 'SALE' || sale.deviceId !== deviceId) return []
    const here = rowById(before.sales, sale.id)
    if (here?.type !== 'SALE' || here === sale) return []
    const amount = cashOf(here) - cashOf(sale)
    const cash = here.payments.find(({ type }) => type === 'cash')
    const { ticketId } = rowById(state.ticketPayments, sale.payments.find(heldPart)?.ticketPaymentId) ?? {}
    if (!ticketId || !cash || amount <= 0) return []
    const { storeId, shiftId, actor, number } = sale
    const id = aboveBillId(sale.id)
    const data = { id, ticketId, storeId, shiftId, methodId: cash.methodId, amount }
    const share: ClientCommand = { id, type: 'ticket.pay', data, actor, deviceId, at: here.at }
    // Its table is closed: otherwise the receipt says whose money it is.
    return { share, table: findById(tickets, ticketId)?.name || `#${number}` }
  })
  const shares = paid.map(({ share }) => share)
  const refusals = shares.map(({ id }) => ({ id, code: 'OVERPAYMENT' }))
  const listed = quarantine({ ...envelope, outbox: [...outbox, ...shares] }, refusals, at)
  return paid.reduce((latest, { share, table }) => marked(latest, new Set([share.id]), { table }), listed)
}
