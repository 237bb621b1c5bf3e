import { expect, it } from 'vitest'
import { shiftExpected, shiftMethodExpected } from '../cash/expected.ts'
import { EngineError } from '../core/errors.ts'
import { percentOf, sum } from '../core/money.ts'
import { ticketParts } from '../receipts/held-parts.ts'
import type { ReceiptRow, SaleRow } from '../receipts/rows.ts'
import type { PaymentInput } from '../sale/rows.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { createDishBook } from '../testing/dish-book.ts'
import { busyShop, dice } from '../testing/random-day.ts'
import { NOON, run } from '../testing/shop.ts'
import {
  closeTillShift,
  type Drawer,
  nextStep,
  payTicket,
  TABLE_FLOAT,
  type Till,
  toggleItem,
} from '../testing/table-day.ts'

/**
 * Days on which three tills share their tables, each with a network that fails for a while. Whatever they do, and whatever
 * is refused, every dish is on a table, sold once or voided, and every drawer holds what was put into it.
 */

const STEPS = 400
const CARD_FEE = 2.3
const minute = (step: number) => new Date(Date.parse(NOON) + step * 60_000).toISOString()

const COMMANDS = [
  ...[
    'cash.move',
    'entity.upsert',
    'kitchen.send',
    'sale.complete',
    'sale.refund',
    'shift.close',
    'shift.open',
    'ticket.claim',
  ],
  ...['ticket.delete', 'ticket.lines.add', 'ticket.merge', 'ticket.pay', 'ticket.refundPayment', 'ticket.save'],
  'ticket.split',
]

/** What was switched off is ordered no more, and asked of no station; all that is on a table goes on. */
const OFF = ['ITEM_INACTIVE', 'MENU_CHOICE_UNAVAILABLE', 'COMPONENT_UNAVAILABLE', 'KITCHEN_ITEM_UNAVAILABLE']
const ORDERS = ['ticket.save', 'ticket.lines.add', 'kitchen.send']

/** The others are often ahead of a till, or it has no open drawer; anything else refused here is a fault. */
const REFUSALS: readonly string[] = [
  ...['INVALID_SPLIT', 'KITCHEN_NO_CHANGES', 'PAYMENT_ALREADY_REFUNDED', 'REFUND_EXCEEDS_SOLD', 'SHIFT_ALREADY_OPEN'],
  ...['SHIFT_CLOSED', 'TICKET_CLAIMED', 'TICKET_CLOSED', 'TICKET_HAS_PAYMENTS', 'TICKET_OVERPAID'],
  ...['TICKET_REVISION_CONFLICT', 'TICKET_TOTAL_BELOW_PAID', 'UNKNOWN_SHIFT'],
  ...['UNKNOWN_PAYMENT', 'UNKNOWN_SALE', 'UNKNOWN_TICKET'],
]

interface Money {
  amount: number
  surcharge?: number
  rounding?: number
}
const handed = ({ amount, surcharge = 0, rounding = 0 }: Money) => amount + surcharge + rounding

const emptyDrawer = (shiftId: string | null): Drawer => ({ shiftId, cash: 0, card: 0, bank: 0 })
const content = ({ cash, card, bank }: Drawer) => cash + card + bank

/** The money that changed hands, as the people at the till saw it: in the drawer that was open there. */
function moveMoney(drawer: Drawer, { type, data }: Command, after: State): void {
  const put = (methodId: string, amount: number) => {
    drawer[methodId as 'cash' | 'card' | 'bank'] += amount
  }
  const take = ({ methodId, amount }: PaymentInput) =>
    put(methodId, amount + (methodId === 'card' ? percentOf(amount, CARD_FEE) : 0))
  const giveBack = (row: Money & { methodId: string }) => put(row.methodId, -handed(row))

  const { amount, tendered } = data as { amount: number; tendered?: number }
  const part = after.ticketPayments?.at(-1)
  const receipt = after.sales.at(-1)
  if (type === 'shift.open') put('cash', TABLE_FLOAT)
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

function checkMoney(drawers: readonly Drawer[], purse: Drawer, state: State): void {
  const { tickets, sales, shifts, cashMovements } = state
  const expected = shifts.map((shift) => ({
    shiftId: shift.id,
    cash: shiftExpected(state, shift),
    card: shiftMethodExpected(state, shift, 'card'),
    bank: shiftMethodExpected(state, shift, 'bank'),
  }))
  expect(expected).toEqual(drawers)

  // All that was taken is on a receipt, or held on a table that is still open.
  const receipts = (type: ReceiptRow['type']) =>
    sum(sales, (row) => (row.type === type ? handed({ ...row, amount: row.total }) : 0))
  const held = sum(tickets, (ticket) => sum(ticketParts(state, ticket.id), handed))
  const moved = sum(cashMovements, ({ type, amount }) => (type === 'in' ? amount : -amount))
  const taken = receipts('SALE') - receipts('REFUND') + held
  expect(sum([...drawers, purse], content)).toBe(drawers.length * TABLE_FLOAT + moved + taken)
}

/** Every part paid on a table ended on one receipt, or went back to the guest. */
function checkParts({ ticketPayments = [], sales }: State): void {
  const settled = [
    ...sales.flatMap((sale) => sale.payments.flatMap((row) => row.ticketPaymentId ?? [])),
    ...ticketPayments.flatMap((row) => (row.kind === 'refund' ? row.refundOf : [])),
  ]
  expect(settled.sort()).toEqual(ticketPayments.flatMap((row) => (row.kind === 'payment' ? row.id : [])).sort())
}

/** A till whose changes reach the shop at its next turn, or once its network is back. */
type DayTill = Till & { queue: Array<{ record: Command; seen: State }> }

/** Each of these days has a paid table that opens again, dishes switched off, and sales that leave open what came since. */
it.each([
  [111, false],
  [408, false],
  [712, false],
  [408, true],
])(
  'dishes, payments and drawers match after a simulated day of three tills (seed %i, stations: %s)',
  (seed, enabled) => {
    const draw = dice(seed)
    const staff = ['ana', 'ben', 'cici'].map((id) => ({ id, name: id, role: 'cashier', active: true }))
    const start = busyShop('average')
    const plugins = { production: { enabled } } as unknown as NonNullable<State['settings']['plugins']>
    let state: State = { ...start, shifts: [], staff, settings: { ...start.settings, requireShift: false, plugins } }
    const dishes = createDishBook()
    const drawers: Drawer[] = []
    const purse = emptyDrawer(null)
    const tills = staff.map(({ id }): DayTill => {
      return { deviceId: `till-${id}`, actor: id, drawer: purse, seen: state, queue: [] }
    })
    const accepted = new Set<string>()

    /** The state after a command; nothing where it is refused, as a till that is behind may be. */
    function accept(before: State, record: Command): State | null {
      try {
        return run(before, record)
      } catch (error) {
        const { code = '' } = error instanceof EngineError ? error : {}
        if (REFUSALS.includes(code) || (OFF.includes(code) && ORDERS.includes(record.type))) return null
        // The dishes of a table that others have moved are no longer on it: it is refused for that too.
        const items = before.items.map((item) => ({ ...item, active: true }))
        if (OFF.includes(code) && !accept({ ...before, items }, record)) return null
        throw error
      }
    }

    function arrive(record: Command, seen: State): void {
      const after = accept(state, record)
      if (!after) return
      const { type, data } = record
      if (type === 'shift.open') drawers.push(emptyDrawer(String(data.id)))
      const shiftId = type.startsWith('shift.') ? data.id : data.shiftId
      moveMoney(drawers.find((drawer) => drawer.shiftId === shiftId) ?? purse, record, after)
      dishes.recordCommand(seen, record, state, after)
      dishes.checkDishes(after)
      checkMoney(drawers, purse, after)
      accepted.add(type)
      state = after
    }

    function synchronize(till: DayTill): void {
      for (const { record, seen } of till.queue.splice(0)) arrive(record, seen)
      till.seen = state
      const isOpen = state.shifts.some((row) => row.id === till.drawer.shiftId && row.status === 'open')
      till.drawer = (isOpen && drawers.find((drawer) => drawer.shiftId === till.drawer.shiftId)) || purse
    }

    function work(till: DayTill, record: Command): void {
      const { seen } = till
      const after = accept(seen, record)
      if (!after) return
      till.seen = after
      till.queue.push({ record, seen })
      if (record.type === 'shift.open') till.drawer = emptyDrawer(String(record.data.id))
      if (record.type === 'shift.close') till.drawer = purse
    }

    for (let step = 0; step < STEPS; step++) {
      const till = draw.pick(tills)
      if (draw.chance(0.1)) till.offline = !till.offline
      if (!till.offline) synchronize(till)
      work(till, (draw.chance(0.04) ? toggleItem : nextStep)(till, draw, minute(step)))
    }
    for (const till of tills) synchronize(till)
    expect([...accepted].sort()).toEqual(COMMANDS)

    // Whatever the kitchen ran out of, the last guests pay what they had.
    const closing = minute(STEPS)
    const [last] = tills as [DayTill]
    for (const ticket of state.tickets) {
      synchronize(last)
      work(last, payTicket(last, ticket, ticket.lines, draw, closing))
    }
    for (const till of tills) {
      synchronize(till)
      if (till.drawer.shiftId) work(till, closeTillShift(till, closing))
      synchronize(till)
    }

    expect(state.tickets).toEqual([])
    for (const { status, difference, methodCounts = [] } of state.shifts) {
      expect([status, difference, methodCounts.filter((row) => row.difference !== 0)]).toEqual(['closed', 0, []])
    }
    checkParts(state)
    dishes.checkSlips(state)
  },
)
