import { refundStatus } from '../receipts/refund-status.ts'
import { computeBasket } from '../sale/basket.ts'
import type { BasketLine, PaymentInput } from '../sale/rows.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { ticketDue } from '../tickets/payments.ts'
import type { Ticket } from '../tickets/rows.ts'
import { pricedTicket } from '../tickets/ticket-record.ts'
import type { Dice } from './random-day.ts'
import { command } from './shop.ts'

/** What several tills do with the tables they share, each from what it last saw of them. */

export const TABLE_FLOAT = 2_000_000

/** What lies in the drawer of a shift: the cash, and the slips of each terminal. Without a shift it is a purse. */
export interface Drawer {
  shiftId: string | null
  cash: number
  card: number
  bank: number
}

export interface Till {
  deviceId: string
  actor: string
  drawer: Drawer
  /** The shop as this till knows it, its own changes on top; the others go on meanwhile. */
  seen: State
  /** What it does waits for its network. */
  offline?: boolean
}

/** One thing a till may do; nothing when there is nothing to do it with. */
type Step = (till: Till, draw: Dice, at: string) => Command | null

const WARES: ReadonlyArray<Omit<BasketLine, 'quantity'>> = [
  { itemId: 'coffee' },
  { itemId: 'coffee', modifierIds: ['oat'], note: 'Hot' },
  { itemId: 'cake', discount: { type: 'percent', value: 7.5, name: 'Regular' } },
  { itemId: 'break' },
  { itemId: 'shirt', variantId: 'm' },
]
const voidReason = { reason: 'Changed their mind' }

const order = ({ below, pick }: Dice): BasketLine[] =>
  Array.from({ length: 1 + below(3) }, () => ({ ...pick(WARES), quantity: 1 + below(4) }))

const clock = (at: string) => at.slice(11, 16)

function send({ deviceId, actor }: Till, type: string, data: object, at: string): Command {
  return command(type, { ...data }, { at, actor, deviceId })
}

/** Everybody is busy with the same few tables. */
const BUSY = 3
const onTable =
  (step: (till: Till, ticket: Ticket, draw: Dice, at: string) => Command | null): Step =>
  (till, draw, at) => {
    const tickets = till.seen.tickets.slice(-BUSY)
    return tickets.length ? step(till, draw.pick(tickets), draw, at) : null
  }

const openTable: Step = (till, draw, at) => {
  const id = `table-${clock(at)}`
  return send(till, draw.pick(['ticket.save', 'ticket.lines.add']), { id, name: id, lines: order(draw) }, at)
}

const addLines = onTable((till, { id }, draw, at) => send(till, 'ticket.lines.add', { id, lines: order(draw) }, at))

const changeTable = onTable((till, ticket, draw, at) => {
  const changed = ticket.lines.map((line) => ({ ...line, quantity: line.quantity + draw.below(4) - 2 }))
  const lines = [...changed.filter((line) => line.quantity > 0), ...(draw.chance(0.4) ? order(draw) : [])]
  if (!lines.length) return null
  const { name, revision, version } = ticket
  const built = { expectedRevision: revision, expectedVersion: version }
  return send(till, 'ticket.save', { ...pricedTicket(ticket), name, lines, voidReason, ...built }, at)
})

const splitTable = onTable((till, { id, lines, revision, version }, draw, at) => {
  const { id: lineId, quantity } = draw.pick(lines)
  const moved = draw.chance(0.3) ? { lineIds: [lineId] } : { lines: [{ lineId, quantity: 1 + draw.below(quantity) }] }
  const newId = `half-${clock(at)}`
  const built = { expectedRevision: revision, expectedVersion: version }
  return send(till, 'ticket.split', { id, newId, ...built, ...moved }, at)
})

const mergeTables = onTable((till, { id }, draw, at) => {
  const ids = [id, draw.pick(till.seen.tickets).id]
  if (ids[0] === ids[1]) return null
  return send(till, 'ticket.merge', { ids, targetId: draw.pick(ids) }, at)
})

const claimTable = onTable((till, { id }, draw, at) =>
  send(till, 'ticket.claim', { id, minutes: 1 + draw.below(8) }, at),
)

const deleteTable = onTable((till, { id }, _draw, at) => send(till, 'ticket.delete', { id, voidReason }, at))

const tellKitchen = onTable((till, { id }, draw, at) =>
  send(till, 'kitchen.send', { ticketId: id, stationId: draw.pick(['kitchen', 'bar']) }, at),
)

const payPart = onTable((till, { id }, draw, at) => {
  const due = ticketDue(till.seen, id, at)?.due
  if (!due) return null
  const amount = draw.chance(0.2) ? due : 1 + draw.below(due)
  const methodId = draw.pick(['cash', 'card', 'bank'])
  const tendered = methodId === 'cash' && { tendered: amount + 50_000 }
  return send(till, 'ticket.pay', { ticketId: id, methodId, amount, ...tendered, shiftId: till.drawer.shiftId }, at)
})

const returnPart: Step = (till, draw, at) => {
  const parts = till.seen.ticketPayments?.filter((row) => row.kind === 'payment') ?? []
  if (!parts.length) return null
  const data = { paymentId: draw.pick(parts).id, reason: 'Pays for all', shiftId: till.drawer.shiftId }
  return send(till, 'ticket.refundPayment', data, at)
}

/** Takes what is still due on a table as this till knows it; what came since is for the next bill. */
export function collect(till: Till, ticket: Ticket, lines: BasketLine[], draw: Dice, at: string): Command {
  const { id, ...basket } = pricedTicket(ticket)
  const expectedPaid = ticketDue(till.seen, id, at)?.paid ?? 0
  const sale = { ...basket, lines, ticketId: id, expectedVersion: ticket.version, expectedPaid }
  const due = computeBasket(till.seen, sale, { at }).total - expectedPaid
  const card = due > 1_000 && draw.chance(0.5) ? 1 + draw.below(due) : 0
  const payments: PaymentInput[] = [
    ...(card > 0 ? [{ methodId: 'card', amount: card }] : []),
    ...(due > card ? [{ methodId: 'cash', amount: due - card + 20_000 }] : []),
  ]
  const { shiftId } = till.drawer
  return send(till, 'sale.complete', { ...sale, payments, voidReason, shiftId }, at)
}

/** Some guests send a dish back when the bill comes. */
const collectTable = onTable((till, ticket, draw, at) => {
  const { lines } = ticket
  return collect(till, ticket, lines.length > 1 && draw.chance(0.2) ? lines.slice(1) : lines, draw, at)
})

/** The kitchen ran out of something, or has it again. */
export function switchWare(till: Till, draw: Dice, at: string): Command {
  const id = draw.pick(['coffee', 'cake', 'break', 'milk', 'water'])
  return { ...send(till, 'entity.upsert', { id, active: draw.chance(0.6) }, at), entity: 'items' }
}

const refund: Step = (till, draw, at) => {
  const sales = till.seen.sales.filter((row) => row.type === 'SALE')
  if (!sales.length) return null
  const { id: saleId } = draw.pick(sales)
  const { lineId, sold } = draw.pick(refundStatus(till.seen, saleId)?.lines ?? [])
  const lines = [{ lineId, quantity: 1 + draw.below(sold) }]
  return send(till, 'sale.refund', { saleId, lines, reason: 'Cold', shiftId: till.drawer.shiftId }, at)
}

export function openDrawer(till: Till, at: string): Command {
  return send(till, 'shift.open', { id: `shift-${clock(at)}`, startingCash: TABLE_FLOAT }, at)
}

const moveCash: Step = (till, draw, at) => {
  if (!till.drawer.shiftId) return null
  const data = { shiftId: till.drawer.shiftId, type: draw.pick(['in', 'out']), amount: 1 + draw.below(90_000) }
  return send(till, 'cash.move', data, at)
}

/** Counts what lies in the drawer; a terminal that gave back more than it took has no total to enter. */
export function closeDrawer(till: Till, at: string): Command {
  const { shiftId, cash, card, bank } = till.drawer
  const counts = [
    { methodId: 'card', actual: card },
    { methodId: 'bank', actual: bank },
  ].filter(({ actual }) => actual >= 0)
  return send(till, 'shift.close', { id: shiftId, actualCash: cash, counts }, at)
}

const openShift: Step = (till, _draw, at) => openDrawer(till, at)
/** Money that waits for the network is counted later. */
const closeShift: Step = (till, _draw, at) => (till.drawer.shiftId && !till.offline ? closeDrawer(till, at) : null)

/** Each as often as it stands here. */
const STEPS: readonly Step[] = [
  ...[openTable, openTable, openTable, addLines, addLines, changeTable, changeTable, changeTable],
  ...[splitTable, splitTable, mergeTables, mergeTables, claimTable, deleteTable],
  ...[tellKitchen, tellKitchen, tellKitchen, payPart, payPart, payPart, returnPart],
  ...[collectTable, collectTable, collectTable, collectTable, refund, moveCash],
  ...[openShift, openShift, closeShift],
]

export function nextStep(till: Till, draw: Dice, at: string): Command {
  return draw.pick(STEPS)(till, draw, at) ?? (openTable(till, draw, at) as Command)
}
