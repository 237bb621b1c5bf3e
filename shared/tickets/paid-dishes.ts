import { isNextOrder, ticketsWith } from '../catalogue/as-ordered.ts'
import { fail } from '../core/errors.ts'
import { sum } from '../core/money.ts'
import { findById, idText, isPlainObject, linesWithout, objectsIn, roundQuantity } from '../core/validate.ts'
import type { BasketLine, DiscountSpec, SalePayload } from '../sale/rows.ts'
import { discountKind } from '../schemas/discount-kinds.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { neverHeard } from './orders-under-way.ts'
import type { Ticket } from './rows.ts'
import { dishKey } from './slips.ts'
import { firstId, mayBeOf, ticketLineKey } from './ticket-record.ts'

/**
 * Whose dish is it? A late sale pays an older copy of its table, and others have split, joined or paid that table since: where its
 * own dishes are by now. An example: `shared/tickets/late-tills.md`.
 */

/** A row without a fixed discount: the guests who paid had all of it. A percentage stays for the others. */
export function lessFixedDiscount<Row extends { discount?: DiscountSpec | null }>(state: State, row: Row): Row {
  const { discount, ...rest } = row
  const type = isPlainObject(discount) && (findById(state.discounts, discount.id) ?? discount).type
  return discountKind(type)?.forEachPart ? row : (rest as Row)
}

/**
 * The tickets on which dishes of a sale may stand: those of its table, and any other with a line that its till had there. That till
 * may have joined two tables, and no other till has heard of it.
 */
export function ticketsOfSale(state: State, sale: SalePayload): Ticket[] {
  const own = ticketsWith(state, sale.ticketId)
  // Old lines without an id are called "1", "2" at every table.
  const named = namesOfCopy(sale).filter((name) => !/^\d*$/.test(name))
  const holds = (ticket: Ticket) => ticket.lines.some(({ id }) => id && mayBeOf(firstId(ticket, id), named))
  return [...own, ...state.tickets.filter((ticket) => !own.includes(ticket) && named.length && holds(ticket))]
}

/** A line of the sale or of a bill, with what tells whether both are the same dish. */
interface Known {
  line: BasketLine
  name: string
  /** Item, variant and unit. */
  dish: string
  detail: string
}

function known(line: BasketLine, names: Parameters<typeof firstId>[0]): Known {
  const { id, quantity: _quantity, ...detail } = line
  return { line, name: firstId(names, idText(id)), dish: dishKey(line), detail: JSON.stringify(detail) }
}

/** How much of each line the till had on the ticket that it paid; nothing where it doesn't say. */
export function copyOfLines({ changedFrom }: SalePayload): Map<string, number> | null {
  const lines = isPlainObject(changedFrom) && Array.isArray(changedFrom.lines) ? changedFrom.lines : null
  return lines && new Map(lines.filter(isPlainObject).map(({ id, quantity }) => [idText(id), Number(quantity) || 0]))
}

/** The first names of the lines in that copy. */
const namesOfCopy = (sale: SalePayload): string[] =>
  [...(copyOfLines(sale)?.keys() ?? [])].map((id) => firstId(sale.changedFrom ?? {}, id))

/** The dishes that a late sale paid, and the bills on which they may be. Each step takes what it finds off both. */
function searchFor(state: State, tickets: readonly Ticket[], { data, at: paidAt }: Command) {
  const sale = data as unknown as SalePayload
  const copy = copyOfLines(sale)
  // What was added during the payment never stood on a bill, and isn't looked for.
  const due = sale.lines.map((line) => {
    const quantity = Math.min(line.quantity, copy ? (copy.get(idText(line.id)) ?? 0) : line.quantity)
    return known({ ...line, quantity }, sale.changedFrom ?? {})
  })
  const copied = namesOfCopy(sale)
  const own = ticketsWith(state, sale.ticketId)
  const bills = tickets.map((ticket) => {
    // What guests ordered after they paid is still to be paid, though they had the same before.
    const isLater = copy && ((ticket.updatedAt ?? '') > paidAt || isNextOrder(ticket.id, String(sale.ticketId)))
    // A line that never had an id is known by its place, which changes once others are paid.
    const rows = ticket.lines.map((line, index) => known({ ...line, id: ticketLineKey(line, index) }, ticket))
    const payable = rows.filter(({ name }) => (!isLater && own.includes(ticket)) || mayBeOf(name, copied))
    return { ticket, rows, payable }
  })
  const payable = bills.flatMap((bill) => bill.payable)
  return { state, sale, due, bills, payable, off: [] as BasketLine[], unheard: [] as BasketLine[] }
}

type Search = ReturnType<typeof searchFor>
type Step = (search: Search) => void
type Dish = Pick<BasketLine, 'id' | 'quantity'>
type IsIt = (row: Known, sold: Known) => boolean

/** The line that their till had, though somebody may have changed its note, options or price since. */
const isLine: IsIt = (row, sold) => row.name === sold.name && row.dish === sold.dish
/** A part of that line, which somebody put on another bill: of `c`, that is `b5:c`. */
const isPart: IsIt = (row, sold) => row.dish === sold.dish && mayBeOf(row.name, [sold.name])
/** Another line that says the same: dish, note, options and price. */
const isAlike: IsIt = (row, sold) => row.detail === sold.detail
/** Another line with the same dish, but another note, option or price. */
const isDish: IsIt = (row, sold) => row.dish === sold.dish

function pay(isIt: IsIt, rows: readonly Known[], due: readonly Known[]): void {
  for (const sold of due) {
    for (const row of rows) {
      const quantity = Math.min(row.line.quantity, sold.line.quantity)
      if (quantity <= 0 || !isIt(row, sold)) continue
      row.line.quantity = roundQuantity(row.line.quantity - quantity)
      sold.line.quantity = roundQuantity(sold.line.quantity - quantity)
    }
  }
}

/** Looks on all bills that may hold dishes of these guests. */
function onAnyBill(isIt: IsIt): Step {
  return ({ payable, due }) => pay(isIt, payable, due)
}

/** Looks at their table, where another till may have noted the dish. Guests who joined it keep their own, as do those `apart`. */
function atTheirTable(isIt: IsIt): Step {
  return ({ sale, bills, payable, due }) => {
    const kept = objectsIn(isPlainObject(sale.changedFrom) && sale.changedFrom.apart).flatMap(({ id, quantity }) => {
      const row = payable.find(({ name, line }) => line.quantity > 0 && mayBeOf(name, [idText(id)]))
      const theirs = Math.min(row?.line.quantity ?? 0, Number(quantity) || 0)
      if (!row || theirs <= 0) return []
      row.line.quantity = roundQuantity(row.line.quantity - theirs)
      return { row, theirs }
    })
    pay(isIt, bills.find(({ ticket }) => ticket.id === sale.ticketId && !ticket.cameFrom)?.payable ?? [], due)
    for (const { row, theirs } of kept) row.line.quantity = roundQuantity(row.line.quantity + theirs)
  }
}

/** What is missing on all bills for a known reason: nobody looks for that much of a dish any more. */
export const explained = <Line extends Dish>(
  due: ReadonlyArray<{ name: string; line: Line }>,
  missing: (name: string) => Dish,
) =>
  due.flatMap(({ name, line }) => {
    const dish = missing(name)
    const quantity = Math.min(line.quantity, dish.quantity)
    line.quantity = roundQuantity(line.quantity - quantity)
    return quantity > 0 ? { ...line, ...dish, quantity } : []
  })

/** Dishes that somebody took off meanwhile: these guests have paid them, and pay no like dish of others. */
const takenOff: Step = (search) => {
  const off = ({ takenOff = {} }: Ticket, name: string) =>
    sum(Object.entries(takenOff), ([id, quantity]) => (mayBeOf(name, [id]) ? quantity : 0))
  const most = (name: string) => Math.max(0, ...search.bills.map(({ ticket }) => off(ticket, name)))
  if (copyOfLines(search.sale)) search.off = explained(search.due, (name) => ({ quantity: most(name) }))
}

/** Dishes whose order is still on the way to the shop. */
const notHeardOf: Step = (search) => {
  search.unheard = explained(search.due, neverHeard(search.state, search.sale.changedFrom))
}

/** The surest place first: each step looks only for what those before it haven't found. `late-tills.md` tells them too. */
const STEPS: readonly Step[] = [
  onAnyBill(isLine),
  onAnyBill(isPart),
  takenOff,
  atTheirTable(isAlike),
  atTheirTable(isDish),
  notHeardOf,
  onAnyBill(isAlike),
  onAnyBill(isDish),
]

/**
 * What goes from each bill, and what stays, when a till pays from an older copy; and what it pays of dishes that somebody took
 * `off`, or of which the shop is yet to hear. A dish that nobody finds was paid by others: the shop refuses the sale.
 */
export function findDishes(state: State, tickets: readonly Ticket[], command: Command) {
  const search = searchFor(state, tickets, command)
  for (const step of STEPS) step(search)
  const gone = search.due.find(({ line }) => line.quantity > 0)?.line
  if (gone) {
    const dish = `${gone.quantity} × ${gone.itemId}`
    fail(
      'TICKET_REVISION_CONFLICT',
      `Ticket "${tickets[0]?.id}" changed on another till: ${dish} of what was paid is no longer on it`,
    )
  }
  const bills = search.bills.map(({ ticket, rows }) => {
    const kept = rows.flatMap(({ line }, index) => {
      if (line.quantity === ticket.lines[index]?.quantity) return line
      return line.quantity > 0 ? lessFixedDiscount(state, line) : []
    })
    return { ticket, kept, gone: linesWithout(ticket.lines, (_, index) => rows[index]?.line.quantity ?? 0) }
  })
  return { bills, off: search.off, unheard: search.unheard }
}
