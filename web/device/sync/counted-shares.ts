import { sum } from '../../../shared/core/money.ts'
import { rowById } from '../../../shared/core/row-index.ts'
import { findById } from '../../../shared/core/validate.ts'
import { heldPart } from '../../../shared/receipts/held-parts.ts'
import { moved } from '../../../shared/receipts/records.ts'
import type { SaleRow } from '../../../shared/receipts/rows.ts'
import { storeCashRounding } from '../../../shared/sale/cash-rounding.ts'
import type { PaymentInput } from '../../../shared/sale/rows.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import type { State } from '../../../shared/state/model.ts'
import { aboveBillId } from '../../../shared/tickets/payments.ts'
import { isShareElsewhere, isSlipNumber, paymentSlips } from '../../../shared/tickets/same-slip.ts'
import { withData } from '../../../shared/tickets/table-work.ts'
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

/** Whether a sale has a card's slip that its guests may have shown at another till too, and paid a share of that table with. */
export const showsSlip = ({ type, data }: ClientCommand): boolean =>
  type === 'sale.complete' &&
  Boolean(data.ticketId) &&
  paymentSlips({ type, data }).some(({ reference }) => isSlipNumber(reference))

/** Once the server has such a share, the sale that waits here asks no more of its guests than the rest. */
export function withSlipsOnce(envelope: Envelope, there: State): Envelope {
  const { deviceId } = envelope
  const outbox = envelope.outbox.map((command) => {
    if (!showsSlip(command)) return command
    const { ticketId, payments } = command.data as { ticketId: string; payments: PaymentInput[] }
    const isThere = (row: PaymentInput) => !row.tip && isShareElsewhere(there, { deviceId, data: { ...row, ticketId } })
    return withData(command, { payments: payments.filter((row) => !isThere(row)) })
  })
  return { ...envelope, outbox }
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
  const parts = sale.payments.flatMap(({ ticketPaymentId }) => ticketPaymentId ?? [])
  const taken = { saleId: sale.id, ...named, parts, methodId: cash.methodId, amount: cashOf(sale) }
  return { ...envelope, cashTaken: [...(envelope.cashTaken ?? []), taken] }
}

/** Cash that a sale leaves to be settled: a command that the shop would refuse tells of it. */
interface Unsettled {
  type: 'ticket.pay' | 'ticket.refundPayment'
  code: string
  data: ClientCommand['data'] & { id: string }
}

/** Guests paid here what others had paid elsewhere, or owe a share on which this till had counted, and which went back to them. */
function leftBy(sale: SaleRow, { state }: Envelope, { parts, ticketId, methodId, amount }: CashTaken): Unsettled[] {
  const { id, storeId, shiftId } = sale
  const gone = parts.filter((part) => !sale.payments.some((row) => row.ticketPaymentId === part))
  const back = gone.flatMap((paymentId): Unsettled[] => {
    const data = { id: `${paymentId}:gone`, paymentId, saleId: id, storeId, shiftId, methodId }
    return [{ type: 'ticket.refundPayment', code: 'PAYMENT_ALREADY_REFUNDED', data }]
  })
  const over = amount - cashOf(sale) + sum(gone, (part) => rowById(state.ticketPayments, part)?.amount)
  const data = { id: aboveBillId(id), ticketId, storeId, shiftId, methodId, amount: over }
  const { step = 1 } = storeCashRounding(state, storeId) ?? {}
  return over >= step ? [...back, { type: 'ticket.pay', code: 'OVERPAYMENT', data }] : back
}

/** The list of refusals names the cash that such a server has booked, and that isn't what the guests handed over. */
export function withCashOff(envelope: Envelope, at: string): Envelope {
  const { state, deviceId, outbox, rejected = [], cashTaken = [] } = envelope
  const open = [...outbox, ...rejected.filter((row) => !isDecided(row)).map(({ command }) => command)]
  const waits = ({ saleId }: CashTaken) => open.some(({ id, data }) => (data.id ?? id) === saleId)
  const judged = cashTaken.filter((row) => !waits(row))
  if (!judged.length) return envelope
  const left = judged.flatMap((taken) => {
    const sale = saleIn(state, taken.saleId)
    if (!sale) return []
    return leftBy(sale, envelope, taken).map(({ type, code, data }) => {
      const command: ClientCommand = { id: data.id, type, data, actor: sale.actor, deviceId, at: sale.at }
      return { command, code, table: taken.table }
    })
  })
  const next = {
    ...envelope,
    cashTaken: cashTaken.filter(waits),
    outbox: [...outbox, ...left.map((row) => row.command)],
  }
  const refusals = left.map(({ command, code }) => ({ id: command.id, code }))
  // Its table is closed, so nothing else says whose money it is.
  return left.reduce(
    (latest, { command, table }) => marked(latest, new Set([command.id]), { table }),
    quarantine(next, refusals, at),
  )
}
