import { isNextOrderId, ticketsWithDishesOf } from '../catalogue/past-orders.ts'
import { fail } from '../core/errors.ts'
import { sum } from '../core/money.ts'
import { findById, idText, isPlainObject, linesWithout, objectsIn, roundQuantity } from '../core/validate.ts'
import type { BasketLine, DiscountSpec, SalePayload } from '../sale/rows.ts'
import { discountKind } from '../schemas/discount-kinds.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { unreceivedDishes } from './orders-under-way.ts'
import type { Ticket } from './rows.ts'
import { dishKey } from './slips.ts'
import { firstId, isLineOrPart, ticketLineKey } from './ticket-record.ts'

/**
 * Finds the dishes of a sale that paid an older copy of its table, after others have split, merged or paid that table.
 * Example: `shared/tickets/late-tills.md`.
 */

/** The sale used a fixed discount whole; a percentage also applies to the rest. */
export function withoutFixedDiscount<Row extends { discount?: DiscountSpec | null }>(state: State, row: Row): Row {
  const { discount, ...rest } = row
  const type = isPlainObject(discount) && (findById(state.discounts, discount.id) ?? discount).type
  return discountKind(type)?.appliesToParts ? row : (rest as Row)
}

/**
 * The tickets that may have dishes of a sale: those of its table, and those with a line that its till knew, since that
 * till may have merged tables while it was offline.
 */
export function ticketsOfSale(state: State, sale: SalePayload): Ticket[] {
  const tableTickets = ticketsWithDishesOf(state, sale.ticketId)
  // Old lines without an id are called "1", "2" on every ticket.
  const copyNames = copyLineNames(sale).filter((name) => !/^\d*$/.test(name))
  const holds = (ticket: Ticket) => ticket.lines.some(({ id }) => id && isLineOrPart(firstId(ticket, id), copyNames))
  return [
    ...tableTickets,
    ...state.tickets.filter((ticket) => !tableTickets.includes(ticket) && copyNames.length && holds(ticket)),
  ]
}

/** A line of the sale or of a ticket, with the keys to compare them by. */
interface MatchableLine {
  line: BasketLine
  name: string
  dish: string
  detail: string
}

function matchableLine(line: BasketLine, ticketOrCopy: Parameters<typeof firstId>[0]): MatchableLine {
  const { id, quantity: _quantity, ...detail } = line
  return { line, name: firstId(ticketOrCopy, idText(id)), dish: dishKey(line), detail: JSON.stringify(detail) }
}

/** Quantities of the paid copy by line id; null if the sale has no copy. */
export function copyQuantities({ changedFrom }: SalePayload): Map<string, number> | null {
  const lines = isPlainObject(changedFrom) && Array.isArray(changedFrom.lines) ? changedFrom.lines : null
  return lines && new Map(lines.filter(isPlainObject).map(({ id, quantity }) => [idText(id), Number(quantity) || 0]))
}

const copyLineNames = (sale: SalePayload): string[] =>
  [...(copyQuantities(sale)?.keys() ?? [])].map((id) => firstId(sale.changedFrom ?? {}, id))

/** The state of the search. Each step subtracts what it finds from the sale (`due`) and from the tickets. */
function startSearch(state: State, tickets: readonly Ticket[], { data, at: paidAt }: Command) {
  const sale = data as unknown as SalePayload
  const copy = copyQuantities(sale)
  // Dishes added during the payment were never on a ticket.
  const due = sale.lines.map((line) => {
    const quantity = Math.min(line.quantity, copy ? (copy.get(idText(line.id)) ?? 0) : line.quantity)
    return matchableLine({ ...line, quantity }, sale.changedFrom ?? {})
  })
  const copyNames = copyLineNames(sale)
  const ownTickets = ticketsWithDishesOf(state, sale.ticketId)
  const bills = tickets.map((ticket) => {
    // Dishes ordered after the payment are still due, even if the same ones were paid.
    const isLater = copy && ((ticket.updatedAt ?? '') > paidAt || isNextOrderId(ticket.id, String(sale.ticketId)))
    // Lines without an id are known by their index, which changes once others are paid.
    const rows = ticket.lines.map((line, index) => matchableLine({ ...line, id: ticketLineKey(line, index) }, ticket))
    const payable = rows.filter(
      ({ name }) => (!isLater && ownTickets.includes(ticket)) || isLineOrPart(name, copyNames),
    )
    return { ticket, rows, payable }
  })
  const payable = bills.flatMap((bill) => bill.payable)
  return { state, sale, due, bills, payable, removed: [] as BasketLine[], unreceived: [] as BasketLine[] }
}

type Search = ReturnType<typeof startSearch>
type Step = (search: Search) => void
type Dish = Pick<BasketLine, 'id' | 'quantity'>
type Matches = (row: MatchableLine, sold: MatchableLine) => boolean

/** The same line, though its note, options or price may have changed. */
const isSameLine: Matches = (row, sold) => row.name === sold.name && row.dish === sold.dish
/** A part of the line that was split off: of `c`, that is `b5:c`. */
const isPartOfLine: Matches = (row, sold) => row.dish === sold.dish && isLineOrPart(row.name, [sold.name])
/** Another line with the same dish, note, options and price. */
const isEqualLine: Matches = (row, sold) => row.detail === sold.detail
/** Another line with the same dish. */
const isSameDish: Matches = (row, sold) => row.dish === sold.dish

/** Subtracts dishes that match from both: from the lines of tickets (`rows`) and from what is still `due`. */
function payMatching(matches: Matches, rows: readonly MatchableLine[], due: readonly MatchableLine[]): void {
  for (const sold of due) {
    for (const row of rows) {
      const quantity = Math.min(row.line.quantity, sold.line.quantity)
      if (quantity <= 0 || !matches(row, sold)) continue
      row.line.quantity = roundQuantity(row.line.quantity - quantity)
      sold.line.quantity = roundQuantity(sold.line.quantity - quantity)
    }
  }
}

function onAnyBill(matches: Matches): Step {
  return ({ payable, due }) => payMatching(matches, payable, due)
}

/**
 * Searches the sale's own table, where another till may have entered the dish. Dishes of guests who pay apart are left
 * out.
 */
function onOwnTable(matches: Matches): Step {
  return ({ sale, bills, payable, due }) => {
    const reservations = objectsIn(isPlainObject(sale.changedFrom) && sale.changedFrom.apart).flatMap(
      ({ id, quantity }) => {
        const row = payable.find(({ name, line }) => line.quantity > 0 && isLineOrPart(name, [idText(id)]))
        const theirs = Math.min(row?.line.quantity ?? 0, Number(quantity) || 0)
        if (!row || theirs <= 0) return []
        row.line.quantity = roundQuantity(row.line.quantity - theirs)
        return { row, theirs }
      },
    )
    payMatching(
      matches,
      bills.find(({ ticket }) => ticket.id === sale.ticketId && !ticket.cameFrom)?.payable ?? [],
      due,
    )
    for (const { row, theirs: count } of reservations) row.line.quantity = roundQuantity(row.line.quantity + count)
  }
}

/** Subtracts from `due` the dishes that `missing` has an explanation for, and returns them. */
export const subtractKnown = <Line extends Dish>(
  due: ReadonlyArray<{ name: string; line: Line }>,
  missing: (name: string) => Dish,
) =>
  due.flatMap(({ name, line }) => {
    const dish = missing(name)
    const quantity = Math.min(line.quantity, dish.quantity)
    line.quantity = roundQuantity(line.quantity - quantity)
    return quantity > 0 ? { ...line, ...dish, quantity } : []
  })

/** Dishes that were removed meanwhile: the sale must not pay equal ones of other guests instead. */
const removedMeanwhile: Step = (search) => {
  const removed = ({ takenOff = {} }: Ticket, name: string) =>
    sum(Object.entries(takenOff), ([id, quantity]) => (isLineOrPart(name, [id]) ? quantity : 0))
  const mostRemoved = (name: string) => Math.max(0, ...search.bills.map(({ ticket }) => removed(ticket, name)))
  if (copyQuantities(search.sale))
    search.removed = subtractKnown(search.due, (name) => ({ quantity: mostRemoved(name) }))
}

/** Dishes whose order hasn't reached the shop yet. */
const notYetReceived: Step = (search) => {
  search.unreceived = subtractKnown(search.due, unreceivedDishes(search.state, search.sale.changedFrom))
}

/** The most certain matches come first. `late-tills.md` explains the order. */
const STEPS: readonly Step[] = [
  onAnyBill(isSameLine),
  onAnyBill(isPartOfLine),
  removedMeanwhile,
  onOwnTable(isEqualLine),
  onOwnTable(isSameDish),
  notYetReceived,
  onAnyBill(isEqualLine),
  onAnyBill(isSameDish),
]

/**
 * Divides the tickets into lines that a sale from an older copy pays and lines that stay. `removed` and `unreceived`
 * are paid dishes that somebody took off, or whose order is still to arrive. A dish that isn't found was paid by
 * others: the sale is refused.
 */
export function findDishes(state: State, tickets: readonly Ticket[], command: Command) {
  const search = startSearch(state, tickets, command)
  for (const step of STEPS) step(search)
  const missing = search.due.find(({ line }) => line.quantity > 0)?.line
  if (missing) {
    const dish = `${missing.quantity} × ${missing.itemId}`
    fail(
      'TICKET_REVISION_CONFLICT',
      `Ticket "${tickets[0]?.id}" changed on another till: ${dish} of what was paid is no longer on it`,
    )
  }
  const bills = search.bills.map(({ ticket, rows }) => {
    const kept = rows.flatMap(({ line }, index) => {
      if (line.quantity === ticket.lines[index]?.quantity) return line
      return line.quantity > 0 ? withoutFixedDiscount(state, line) : []
    })
    return { ticket, kept, gone: linesWithout(ticket.lines, (_, index) => rows[index]?.line.quantity ?? 0) }
  })
  return { bills, removed: search.removed, unreceived: search.unreceived }
}
