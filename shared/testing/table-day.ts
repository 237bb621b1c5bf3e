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

/** Random commands of several tills with shared tickets. Each till decides by the state that it last received. */

export const TABLE_FLOAT = 2_000_000

/** Money of a shift: the cash, and the total of each terminal. Without a shift, it's a purse. */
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
  /** The state of this till with its own changes. Other tills may have changed the shop since. */
  seen: State
  /** Its commands wait until it's online. */
  offline?: boolean
}

/** Draws a command, or returns null if the till has nothing to apply it to. */
type Step = (till: Till, draw: Dice, at: string) => Command | null

const WARES: ReadonlyArray<Omit<BasketLine, 'quantity'>> = [
  { itemId: 'coffee' },
  { itemId: 'coffee', modifierIds: ['oat'], note: 'Hot' },
  { itemId: 'cake', discount: { type: 'percent', value: 7.5, name: 'Regular' } },
  { itemId: 'break' },
  { itemId: 'shirt', variantId: 'm' },
]
const voidReason = { reason: 'Changed their mind' }

const drawLines = ({ below, pick }: Dice): BasketLine[] =>
  Array.from({ length: 1 + below(3) }, () => ({ ...pick(WARES), quantity: 1 + below(4) }))

const clockTime = (at: string) => at.slice(11, 16)

function tillCommand({ deviceId, actor }: Till, type: string, data: object, at: string): Command {
  return command(type, { ...data }, { at, actor, deviceId })
}

/** Only the latest tickets are used, so that tills often change the same ones. */
const MAX_TICKETS = 3
const onRandomTicket =
  (step: (till: Till, ticket: Ticket, draw: Dice, at: string) => Command | null): Step =>
  (till, draw, at) => {
    const tickets = till.seen.tickets.slice(-MAX_TICKETS)
    return tickets.length ? step(till, draw.pick(tickets), draw, at) : null
  }

const openTable: Step = (till, draw, at) => {
  const id = `table-${clockTime(at)}`
  return tillCommand(till, draw.pick(['ticket.save', 'ticket.lines.add']), { id, name: id, lines: drawLines(draw) }, at)
}

const addLines = onRandomTicket((till, { id }, draw, at) =>
  tillCommand(till, 'ticket.lines.add', { id, lines: drawLines(draw) }, at),
)

const changeTable = onRandomTicket((till, ticket, draw, at) => {
  const changed = ticket.lines.map((line) => ({ ...line, quantity: line.quantity + draw.below(4) - 2 }))
  const lines = [...changed.filter((line) => line.quantity > 0), ...(draw.chance(0.4) ? drawLines(draw) : [])]
  if (!lines.length) return null
  const { name, revision, version } = ticket
  const expectedState = { expectedRevision: revision, expectedVersion: version }
  return tillCommand(till, 'ticket.save', { ...pricedTicket(ticket), name, lines, voidReason, ...expectedState }, at)
})

const splitTable = onRandomTicket((till, { id, lines, revision, version }, draw, at) => {
  const { id: lineId, quantity } = draw.pick(lines)
  const moved = draw.chance(0.3) ? { lineIds: [lineId] } : { lines: [{ lineId, quantity: 1 + draw.below(quantity) }] }
  const newId = `half-${clockTime(at)}`
  const expectedState = { expectedRevision: revision, expectedVersion: version }
  return tillCommand(till, 'ticket.split', { id, newId, ...expectedState, ...moved }, at)
})

const mergeTables = onRandomTicket((till, { id }, draw, at) => {
  const ids = [id, draw.pick(till.seen.tickets).id]
  if (ids[0] === ids[1]) return null
  return tillCommand(till, 'ticket.merge', { ids, targetId: draw.pick(ids) }, at)
})

const claimTable = onRandomTicket((till, { id }, draw, at) =>
  tillCommand(till, 'ticket.claim', { id, minutes: 1 + draw.below(8) }, at),
)

const deleteTable = onRandomTicket((till, { id }, _draw, at) =>
  tillCommand(till, 'ticket.delete', { id, voidReason }, at),
)

const sendToKitchen = onRandomTicket((till, { id }, draw, at) =>
  tillCommand(till, 'kitchen.send', { ticketId: id, stationId: draw.pick(['kitchen', 'bar']) }, at),
)

const payPart = onRandomTicket((till, { id }, draw, at) => {
  const due = ticketDue(till.seen, id, at)?.due
  if (!due) return null
  const amount = draw.chance(0.2) ? due : 1 + draw.below(due)
  const methodId = draw.pick(['cash', 'card', 'bank'])
  const tendered = methodId === 'cash' && { tendered: amount + 50_000 }
  return tillCommand(
    till,
    'ticket.pay',
    { ticketId: id, methodId, amount, ...tendered, shiftId: till.drawer.shiftId },
    at,
  )
})

const returnPart: Step = (till, draw, at) => {
  const parts = till.seen.ticketPayments?.filter((row) => row.kind === 'payment') ?? []
  if (!parts.length) return null
  const data = { paymentId: draw.pick(parts).id, reason: 'Pays for all', shiftId: till.drawer.shiftId }
  return tillCommand(till, 'ticket.refundPayment', data, at)
}

/** Pays what is due on a ticket as this till knows it. Dishes that others added since stay open. */
export function payTicket(till: Till, ticket: Ticket, lines: BasketLine[], draw: Dice, at: string): Command {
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
  return tillCommand(till, 'sale.complete', { ...sale, payments, voidReason, shiftId }, at)
}

/** Some guests return a dish when they pay. */
const payTable = onRandomTicket((till, ticket, draw, at) => {
  const { lines } = ticket
  return payTicket(till, ticket, lines.length > 1 && draw.chance(0.2) ? lines.slice(1) : lines, draw, at)
})

/** Deactivates or activates an item, as if the kitchen ran out of it or has it again. */
export function toggleItem(till: Till, draw: Dice, at: string): Command {
  const id = draw.pick(['coffee', 'cake', 'break', 'milk', 'water'])
  return { ...tillCommand(till, 'entity.upsert', { id, active: draw.chance(0.6) }, at), entity: 'items' }
}

const refund: Step = (till, draw, at) => {
  const sales = till.seen.sales.filter((row) => row.type === 'SALE')
  if (!sales.length) return null
  const { id: saleId } = draw.pick(sales)
  const { lineId, sold } = draw.pick(refundStatus(till.seen, saleId)?.lines ?? [])
  const lines = [{ lineId, quantity: 1 + draw.below(sold) }]
  return tillCommand(till, 'sale.refund', { saleId, lines, reason: 'Cold', shiftId: till.drawer.shiftId }, at)
}

function openTillShift(till: Till, at: string): Command {
  return tillCommand(till, 'shift.open', { id: `shift-${clockTime(at)}`, startingCash: TABLE_FLOAT }, at)
}

const moveCash: Step = (till, draw, at) => {
  if (!till.drawer.shiftId) return null
  const data = { shiftId: till.drawer.shiftId, type: draw.pick(['in', 'out']), amount: 1 + draw.below(90_000) }
  return tillCommand(till, 'cash.move', data, at)
}

/** Closes the shift with the money that is there. A terminal with a negative total has none to enter. */
export function closeTillShift(till: Till, at: string): Command {
  const { shiftId, cash, card, bank } = till.drawer
  const counts = [
    { methodId: 'card', actual: card },
    { methodId: 'bank', actual: bank },
  ].filter(({ actual }) => actual >= 0)
  return tillCommand(till, 'shift.close', { id: shiftId, actualCash: cash, counts }, at)
}

const openShift: Step = (till, _draw, at) => openTillShift(till, at)
/** An offline till closes its shift later, since its money isn't booked yet. */
const closeShift: Step = (till, _draw, at) => (till.drawer.shiftId && !till.offline ? closeTillShift(till, at) : null)

/** Each is drawn as often as it's listed. */
const STEPS: readonly Step[] = [
  ...[openTable, openTable, openTable, addLines, addLines, changeTable, changeTable, changeTable],
  ...[splitTable, splitTable, mergeTables, mergeTables, claimTable, deleteTable],
  ...[sendToKitchen, sendToKitchen, sendToKitchen, payPart, payPart, payPart, returnPart],
  ...[payTable, payTable, payTable, payTable, refund, moveCash],
  ...[openShift, openShift, closeShift],
]

export function nextStep(till: Till, draw: Dice, at: string): Command {
  return draw.pick(STEPS)(till, draw, at) ?? (openTable(till, draw, at) as Command)
}
