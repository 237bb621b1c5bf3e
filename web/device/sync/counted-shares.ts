import { sum } from '../../../shared/core/money.ts'
import { rowById } from '../../../shared/core/row-index.ts'
import { findById } from '../../../shared/core/validate.ts'
import { heldPart } from '../../../shared/sale/held-parts.ts'
import type { SaleRow } from '../../../shared/sale/receipt-rows.ts'
import { moved } from '../../../shared/sale/records.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import type { State } from '../../../shared/state/model.ts'
import { aboveBillId } from '../../../shared/tickets/payments.ts'
import type { PushAnswer, Refusal } from '../../../shared/wire/exchange.ts'
import { type CashTaken, type Envelope, isDecided, isOwnServer } from '../envelope.ts'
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

const cashAmong = ({ payments }: SaleRow) => payments.filter((row) => row.type === 'cash' && !heldPart(row))
const cashOf = (sale: SaleRow): number => sum(cashAmong(sale), moved)

function saleIn({ sales }: State, id: unknown): SaleRow | undefined {
  const sale = rowById(sales, String(id))
  return sale?.type === 'SALE' ? sale : undefined
}

/** The cash that guests hand over for a table, as this till knows it: nobody could tell later. */
export function withCashTaken(envelope: Envelope, before: State, { id, type, data }: ClientCommand): Envelope {
  if (type !== 'sale.complete' || isOwnServer(envelope)) return envelope
  const [table, sale] = [findById(before.tickets, data.ticketId), saleIn(envelope.state, data.id ?? id)]
  const [cash] = sale ? cashAmong(sale) : []
  if (!table || !sale || !cash) return envelope
  const named = { ticketId: table.id, table: table.name || `#${sale.number}` }
  const taken = { saleId: sale.id, ...named, methodId: cash.methodId, amount: cashOf(sale) }
  return { ...envelope, cashTaken: [...(envelope.cashTaken ?? []), taken] }
}

/** Guests paid here what others had paid elsewhere: the list of refusals names the cash that no receipt counts. */
export function withPaidTwice(envelope: Envelope, at: string): Envelope {
  const { state, deviceId, outbox, rejected = [], cashTaken = [] } = envelope
  const open = [...outbox, ...rejected.filter((row) => !isDecided(row)).map(({ command }) => command)]
  const waits = ({ saleId }: CashTaken) => open.some(({ id, data }) => (data.id ?? id) === saleId)
  const judged = cashTaken.filter((row) => !waits(row))
  if (!judged.length) return envelope
  const paid = judged.flatMap(({ saleId, table, amount, ...more }) => {
    const sale = saleIn(state, saleId)
    const over = sale ? amount - cashOf(sale) : 0
    if (!sale || over <= 0) return []
    const { storeId, shiftId, actor } = sale
    const id = aboveBillId(saleId)
    const data = { ...more, id, storeId, shiftId, amount: over }
    const share: ClientCommand = { id, type: 'ticket.pay', data, actor, deviceId, at: sale.at }
    return { share, table }
  })
  const shares = paid.map(({ share }) => share)
  const refusals = shares.map(({ id }) => ({ id, code: 'OVERPAYMENT' }))
  const next = { ...envelope, cashTaken: cashTaken.filter(waits), outbox: [...outbox, ...shares] }
  // Its table is closed, so nothing else says whose money it is.
  return paid.reduce(
    (latest, { share, table }) => marked(latest, new Set([share.id]), { table }),
    quarantine(next, refusals, at),
  )
}
