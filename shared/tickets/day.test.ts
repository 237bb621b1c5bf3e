import { expect, it } from 'vitest'
import { shiftExpected, shiftMethodExpected } from '../cash/expected.ts'
import { EngineError } from '../core/errors.ts'
import { percentOf, sum } from '../core/money.ts'
import { ticketParts } from '../sale/held-parts.ts'
import type { ReceiptRow, SaleRow } from '../sale/receipt-rows.ts'
import type { BasketLine, PaymentInput } from '../sale/rows.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { busyShop, dice } from '../testing/random-day.ts'
import { NOON, run } from '../testing/shop.ts'
import { closeDrawer, collect, type Drawer, FLOAT, nextStep, openDrawer, type Till } from '../testing/table-day.ts'
import { latestSlip } from './slips.ts'

/**
 * Days on which three tills share their tables. Whatever they do, and whatever is refused, every dish is on a table, sold
 * or voided, and every drawer holds what was put into it.
 */

const STEPS = 200
const CARD_FEE = 2.3
const minute = (step: number) => new Date(Date.parse(NOON) + step * 60_000).toISOString()

const COMMANDS = [
  ...['cash.move', 'kitchen.send', 'sale.complete', 'sale.refund', 'shift.close', 'shift.open', 'ticket.claim'],
  ...['ticket.delete', 'ticket.lines.add', 'ticket.merge', 'ticket.pay', 'ticket.refundPayment', 'ticket.save'],
  'ticket.split',
]

/** The others are often ahead of a till, or it has no open drawer; anything else refused here is a fault. */
const REFUSALS: readonly string[] = [
  ...['INVALID_SPLIT', 'KITCHEN_NO_CHANGES', 'PAYMENT_ALREADY_REFUNDED', 'REFUND_EXCEEDS_SOLD', 'SHIFT_ALREADY_OPEN'],
  ...['SHIFT_CLOSED', 'TICKET_CLAIMED', 'TICKET_CLOSED', 'TICKET_HAS_PAYMENTS', 'TICKET_OVERPAID'],
  ...['TICKET_REVISION_CONFLICT', 'TICKET_REVISION_REQUIRED', 'TICKET_TOTAL_BELOW_PAID', 'UNKNOWN_SHIFT'],
  'UNKNOWN_TICKET',
]

type Dishes = Map<string, number>
type Served = ReadonlyArray<Pick<BasketLine, 'itemId' | 'quantity'> & { variantId?: string | null }>

function add(dishes: Dishes, lines: Served, sign = 1): Dishes {
  for (const { itemId, variantId, quantity } of lines) {
    const dish = `${itemId} ${variantId ?? ''}`
    dishes.set(dish, (dishes.get(dish) ?? 0) + sign * quantity)
  }
  return dishes
}

const dishesOf = (rows: ReadonlyArray<{ lines: Served }>): Dishes =>
  rows.reduce((dishes, { lines }) => add(dishes, lines), new Map())
const counted = (dishes: Dishes) => [...dishes].filter(([, quantity]) => quantity !== 0).sort()

/** What happened, kept apart from the engine's own books. */
interface Books {
  drawers: Drawer[]
  /** What the guests asked for and did not take back in time. */
  ordered: Dishes
  /** Tickets that a sale paid, wholly or in part: the stations no longer hold what was eaten. */
  paid: Set<string>
  /** The last change of each ticket that a station knows of: it holds the ticket as it stood then. */
  told: Map<string, string | undefined>
}

interface Money {
  amount: number
  surcharge?: number
  rounding?: number
}
const handed = ({ amount, surcharge = 0, rounding = 0 }: Money) => amount + surcharge + rounding

/** The money that changed hands, as the people at the till saw it. */
function moveMoney({ drawer }: Till, { type, data }: Command, after: State): void {
  const put = (methodId: string, amount: number) => {
    drawer[methodId as 'cash' | 'card' | 'bank'] += amount
  }
  const take = ({ methodId, amount }: PaymentInput) =>
    put(methodId, amount + (methodId === 'card' ? percentOf(amount, CARD_FEE) : 0))
  const giveBack = (row: Money & { methodId: string }) => put(row.methodId, -handed(row))

  const { amount, tendered } = data as { amount: number; tendered?: number }
  const part = after.ticketPayments?.at(-1)
  const receipt = after.sales.at(-1)
  if (type === 'cash.move') put('cash', data.type === 'in' ? amount : -amount)
  if (type === 'ticket.pay' && part?.kind === 'payment') {
    if (tendered) put('cash', tendered - (part.change ?? 0))
    else take(data as unknown as PaymentInput)
  }
  if (type === 'ticket.refundPayment' && part) giveBack(part)
  if (type === 'sale.complete') {
    for (const payment of data.payments as PaymentInput[]) take(payment)
    put('cash', -(receipt as SaleRow).change)
  }
  if (type === 'sale.refund') for (const row of receipt?.payments ?? []) giveBack(row)
}

/** What the guests changed. A dish they take off is theirs to cancel, unless a station already had it: then it is void. */
function moveDishes(
  { ordered, told, paid }: Books,
  till: Till,
  { type, data }: Command,
  before: State,
  after: State,
): void {
  const id = String(data.ticketId ?? data.id)
  const find = ({ tickets }: State) => tickets.find((ticket) => ticket.id === id)
  if (type === 'kitchen.send') told.set(id, find(after)?.updatedAt)
  if (type === 'ticket.lines.add') add(ordered, data.lines as BasketLine[])
  if (type !== 'ticket.save' && type !== 'sale.complete') return

  const stood = find(type === 'ticket.save' ? till.seen : before)
  // What a sale leaves open was neither sold nor taken off.
  const rest = type === 'sale.complete' ? (find(after)?.lines ?? []) : []
  if (type === 'sale.complete') paid.add(id)
  const voided = dishesOf(after.voids.slice(before.voids.length))
  for (const [dish, change] of add(
    add(new Map(), [...(data.lines as BasketLine[]), ...rest]),
    stood?.lines ?? [],
    -1,
  )) {
    const lost = voided.get(dish) ?? 0
    const takenOff = Math.max(0, -change)
    if (told.get(id) === stood?.updatedAt) expect([dish, lost]).toEqual([dish, takenOff])
    expect(lost).toBeLessThanOrEqual(takenOff)
    ordered.set(dish, (ordered.get(dish) ?? 0) + change + lost)
  }
}

function checkBooks({ drawers, ordered }: Books, state: State): void {
  const { tickets, voids, sales, shifts, cashMovements } = state
  const sold = sales.filter((row) => row.type === 'SALE')
  expect(counted(dishesOf([...tickets, ...voids, ...sold]))).toEqual(counted(ordered))

  const expected = shifts.map((shift) => ({
    shiftId: shift.id,
    cash: shiftExpected(state, shift),
    card: shiftMethodExpected(state, shift, 'card'),
    bank: shiftMethodExpected(state, shift, 'bank'),
  }))
  expect(expected).toEqual(drawers)

  // All that lies in the drawers is on a receipt, or held on a table that is still open.
  const receipts = (rows: readonly ReceiptRow[]) => sum(rows, (row) => handed({ ...row, amount: row.total }))
  const taken = receipts(sold) - receipts(sales.filter((row) => row.type === 'REFUND'))
  const held = sum(tickets, (ticket) => sum(ticketParts(state, ticket.id), handed))
  const moved = sum(cashMovements, ({ type, amount }) => (type === 'in' ? amount : -amount))
  expect(sum(drawers, ({ cash, card, bank }) => cash + card + bank)).toBe(drawers.length * FLOAT + moved + taken + held)
}

/** Every part paid on a table ended on one receipt, or went back to the guest. */
function checkParts({ ticketPayments = [], sales }: State): void {
  const settled = [
    ...sales.flatMap((sale) => sale.payments.flatMap((row) => row.ticketPaymentId ?? [])),
    ...ticketPayments.flatMap((row) => (row.kind === 'refund' ? row.refundOf : [])),
  ]
  expect(settled.sort()).toEqual(ticketPayments.flatMap((row) => (row.kind === 'payment' ? row.id : [])).sort())
}

/** What a station was told, slip after slip, adds up to what it holds, until it is paid. */
function checkSlips(state: State, paid: ReadonlySet<string>): void {
  for (const { ticketId, stationId } of state.kitchenOrders) {
    if (!ticketId || paid.has(ticketId)) continue
    const slips = state.kitchenOrders.filter((slip) => slip.ticketId === ticketId && slip.stationId === stationId)
    const held = latestSlip(state, ticketId, stationId)?.snapshot ?? []
    expect(counted(dishesOf(slips))).toEqual(counted(add(new Map(), held)))
  }
}

/** Between them, these days meet stale saves and sales, tables closed meanwhile and dishes cancelled at a station. */
it.each([5, 15, 45])('a day of shared tables adds up (seed %i)', (seed) => {
  const draw = dice(seed)
  const staff = ['ana', 'ben', 'cici'].map((id) => ({ id, name: id, role: 'cashier', active: true }))
  let state: State = { ...busyShop('average'), shifts: [], staff }
  const books: Books = { drawers: [], ordered: new Map(), paid: new Set(), told: new Map() }
  const tills = staff.map(({ id }): Till => {
    const drawer = { shiftId: 'none', cash: 0, card: 0, bank: 0 }
    return { deviceId: `till-${id}`, actor: id, drawer, seen: state }
  })
  const accepted = new Set<string>()

  const apply = (till: Till, record: Command) => {
    const after = run(state, record)
    if (record.type === 'shift.open') {
      till.drawer = { shiftId: String(record.data.id), cash: FLOAT, card: 0, bank: 0 }
      books.drawers.push(till.drawer)
    }
    moveMoney(till, record, after)
    moveDishes(books, till, record, state, after)
    checkBooks(books, after)
    accepted.add(record.type)
    state = after
  }

  for (let step = 0; step < STEPS; step++) {
    const till = draw.pick(tills)
    try {
      apply(till, nextStep(till, draw, minute(step), state))
    } catch (error) {
      if (!(error instanceof EngineError) || !REFUSALS.includes(error.code)) throw error
    }
    till.seen = state
  }
  expect([...accepted].sort()).toEqual(COMMANDS)

  const isOpen = ({ drawer }: Till) => state.shifts.some((row) => row.id === drawer.shiftId && row.status === 'open')
  const closing = minute(STEPS)
  const last = tills.find(isOpen) ?? draw.pick(tills)
  if (!isOpen(last)) apply(last, openDrawer(last, closing))
  for (const ticket of state.tickets) apply(last, collect(last, ticket, ticket.lines, draw, closing, state))
  for (const till of tills.filter(isOpen)) apply(till, closeDrawer(till, closing))

  expect(state.tickets).toEqual([])
  for (const { status, difference, methodCounts = [] } of state.shifts) {
    expect([status, difference, methodCounts.filter((row) => row.difference !== 0)]).toEqual(['closed', 0, []])
  }
  checkParts(state)
  checkSlips(state, books.paid)
})
