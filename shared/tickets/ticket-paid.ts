import { isNextOrder, ticketsWith } from '../catalogue/as-ordered.ts'
import { fail } from '../core/errors.ts'
import { sum } from '../core/money.ts'
import { editRow, rowsWith } from '../core/row-index.ts'
import { findById, idText, isPlainObject, linesWithout, objectsIn, roundQuantity } from '../core/validate.ts'
import { billOf, settledWith } from '../sale/held-parts.ts'
import type { SaleRow } from '../sale/receipt-rows.ts'
import type { BasketLine, DiscountSpec, SalePayload } from '../sale/rows.ts'
import { discountKind } from '../schemas/discount-kinds.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { forgetPaid } from './hand-over.ts'
import { wasDeletedWith } from './late-order.ts'
import { paidAndOpen } from './lost-dishes.ts'
import { neverHeard, noteGone } from './orders-under-way.ts'
import type { Ticket } from './rows.ts'
import { assertCoversParts, assertNoParts, isVersion } from './ticket-guards.ts'
import {
  ancestors,
  dishOf,
  firstId,
  keptFirstIds,
  leaveTrace,
  lineAuthor,
  lineAuthors,
  mayBeOf,
  pricedTicket,
  ticketLineKey,
  ticketStamp,
} from './ticket-record.ts'
import { ticketLineVoid } from './voids.ts'

/**
 * What becomes of an open ticket when a sale pays it, also from a till that knew an older copy. An example:
 * `shared/tickets/late-tills.md`.
 */

/** Without its discount, if that is an amount: the guests who paid had all of it. A percentage stays for the others. */
function lessFixedDiscount<Row extends { discount?: DiscountSpec | null }>(state: State, row: Row): Row {
  const { discount, ...rest } = row
  const type = isPlainObject(discount) && (findById(state.discounts, discount.id) ?? discount).type
  return discountKind(type)?.forEachPart ? row : (rest as Row)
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
  return { line, name: firstId(names, idText(id)), dish: dishOf(line), detail: JSON.stringify(detail) }
}

/** How much of each line the till had on the ticket that it paid; nothing where it doesn't say. */
function copyOfLines({ changedFrom }: SalePayload): Map<string, number> | null {
  const lines = isPlainObject(changedFrom) && Array.isArray(changedFrom.lines) ? changedFrom.lines : null
  return lines && new Map(lines.filter(isPlainObject).map(({ id, quantity }) => [idText(id), Number(quantity) || 0]))
}

/** What those lines were called at first. */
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

/** Any that may hold dishes of these guests. */
function onAnyBill(isIt: IsIt): Step {
  return ({ payable, due }) => pay(isIt, payable, due)
}

/** Another till may have noted the dish there. Guests who joined them, or pay apart, keep their own. */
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
const explained = <Line extends Dish>(
  due: ReadonlyArray<{ name: string; line: Line }>,
  missing: (name: string) => Dish,
) =>
  due.flatMap(({ name, line }) => {
    const dish = missing(name)
    const quantity = Math.min(line.quantity, dish.quantity)
    line.quantity = roundQuantity(line.quantity - quantity)
    return quantity > 0 ? { ...line, ...dish, quantity } : []
  })

/** What somebody took off meanwhile, these guests have paid: they pay no like dish of others. */
const takenOff: Step = (search) => {
  const off = ({ takenOff = {} }: Ticket, name: string) =>
    sum(Object.entries(takenOff), ([id, quantity]) => (mayBeOf(name, [id]) ? quantity : 0))
  const most = (name: string) => Math.max(0, ...search.bills.map(({ ticket }) => off(ticket, name)))
  if (copyOfLines(search.sale)) search.off = explained(search.due, (name) => ({ quantity: most(name) }))
}

/** Its order is still on the way to the shop. */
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
 * What goes from each bill, and what stays, when a till pays from an older copy. A dish that nobody finds was paid by others:
 * the shop refuses the sale.
 */
function findDishes(state: State, tickets: readonly Ticket[], command: Command) {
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
  return { ...search, bills }
}

/** The amount off and the points went with the sale. */
const withoutGiven = (state: State, { redeemedPoints: _spent, ...ticket }: Ticket): Ticket =>
  lessFixedDiscount(state, ticket)

/** The shares that guests had paid before are on this receipt now, and pay nothing of what is still open. */
function settleShares(state: State, data: SalePayload): void {
  const known = settledWith(data)
  for (const bill of state.tickets) {
    const { id, joined = [] } = bill
    const left = joined.filter((table) => (known ? !known.includes(table) : id !== data.ticketId))
    const last = id === data.ticketId ? rowsWith(state.ticketPayments, 'ticketId', id).at(-1) : undefined
    if (left.length === joined.length && !last) continue
    Object.assign(editRow(state.tickets, bill), { joined: left, ...(last && { settledPart: last.id }) })
  }
}

/** A ticket goes on with what a sale left on it, if anything. */
function goOn(state: State, ticket: Ticket, lines: BasketLine[], command: Command): void {
  state.tickets = state.tickets.flatMap((row) => {
    if (row.id !== ticket.id) return row
    if (!lines.length) return []
    const authors = ticket.lineAuthors && { lineAuthors: lineAuthors(lines, (key) => lineAuthor(ticket, key)) }
    return { ...ticket, lines, ...authors, ...keptFirstIds(ticket, lines), ...ticketStamp(ticket, command) }
  })
}

/** Guests paid for dishes that somebody had taken off, and may want that money back: their receipt says so. */
function noteTakenOff(state: State, sale: SaleRow, command: Command, off: BasketLine[]): void {
  const takenOff = off.map(({ itemId, variantId = null, note = '', quantity }) => {
    return { itemId, variantId, note, quantity }
  })
  if (off.length) leaveTrace(state, command, 'off', sale.id, { takenOff })
}

/** The tables whose dishes a sale may have. By them, a till that took such a dish off finds the receipt. */
export function tablesPaid(state: State, { type, data }: Command): { tables: string[] } | null {
  if (type !== 'sale.complete' || typeof data.ticketId !== 'string') return null
  const ticket = billOf(state, data.ticketId)
  return { tables: ticket ? ancestors([ticket]) : [data.ticketId] }
}

/**
 * Guests pay the dishes that their till had on the table, on whatever bill these stand by now. What was ordered since stays open,
 * with the shares that others paid for it.
 */
function payWhatItKnew(state: State, sale: SaleRow, command: Command, tickets: readonly Ticket[]): void {
  const data = command.data as unknown as SalePayload
  const { bills, off, unheard } = findDishes(state, tickets, command)
  noteGone(state, command, unheard)
  noteTakenOff(state, sale, command, off)
  for (const { ticket, kept, gone } of bills) {
    const isOwn = ticket.id === data.ticketId
    if (!isOwn && !gone.length) continue
    if (kept.length) assertCoversParts(state, ticket, { ...pricedTicket(ticket), lines: kept }, command)
    else assertNoParts(state, ticket)
    forgetPaid(state, ticket, sale.id, { gone, kept })
    goOn(state, isOwn ? withoutGiven(state, ticket) : ticket, kept, command)
  }
}

/**
 * The tickets on which dishes of a sale may stand: those of its table, and any other with a line that its till had there. That till
 * may have joined two tables, and no other till has heard of it.
 */
function ticketsOfSale(state: State, sale: SalePayload): Ticket[] {
  const own = ticketsWith(state, sale.ticketId)
  // Old lines without an id are called "1", "2" at every table.
  const named = namesOfCopy(sale).filter((name) => !/^\d*$/.test(name))
  const holds = (ticket: Ticket) => ticket.lines.some(({ id }) => id && mayBeOf(firstId(ticket, id), named))
  return [...own, ...state.tickets.filter((ticket) => !own.includes(ticket) && named.length && holds(ticket))]
}

/** Closes the ticket that a sale pays. Dishes that a station had got, and the sale lacks, are recorded as voided. */
export function payOpenTicket(state: State, sale: SaleRow, command: Command): void {
  const data = command.data as unknown as SalePayload
  const { ticketId, lines, voidReason, expectedVersion, changedFrom } = data
  if (!ticketId) {
    if (changedFrom?.deleted && wasDeletedWith(state, changedFrom.deleted, lines)) {
      noteTakenOff(state, sale, command, lines)
    }
    // The order that was to open their table never came to the shop. It may still do, without the dishes that are paid here.
    const paid = (changedFrom?.lines ?? []).map((line) => {
      return { name: firstId(changedFrom ?? {}, line.id ?? ''), line: { ...line } }
    })
    noteGone(state, command, explained(paid, neverHeard(state, changedFrom)))
    return
  }
  // Only a till that tells its copy may have missed a split, and find its dishes on other bills.
  const isIt = ({ id, storeId = MAIN_STORE }: Ticket) =>
    storeId === sale.storeId && (id === ticketId || changedFrom !== undefined)
  const find = () => ticketsOfSale(state, data).filter(isIt)
  const tickets = find()
  const ticket = tickets.find(({ id }) => id === ticketId)
  if (!tickets.length) fail('UNKNOWN_TICKET', 'Original ticket is unavailable')
  if (!ticket || !isVersion(ticket, expectedVersion)) {
    const bill = billOf(state, ticketId)
    if (bill) ticketLineVoid(state, command, bill, paidAndOpen(state, bill, data), voidReason)
    settleShares(state, data)
    payWhatItKnew(state, sale, command, find())
    return
  }
  // A dish was switched off, so its order came without it. The guests have paid it: it must not come later.
  const copy = copyOfLines(data)
  const isHere = (id: string) => ticket.lines.some((line, index) => ticketLineKey(line, index) === id)
  const missing = lines.flatMap(({ id, quantity }) =>
    id && copy?.has(id) && !isHere(id) ? { id: firstId(changedFrom ?? {}, id), quantity } : [],
  )
  noteGone(state, command, missing)
  ticketLineVoid(state, command, ticket, lines, voidReason)
  // Dishes that the sale lacks are still to be cancelled at the stations.
  forgetPaid(state, ticket, sale.id, { gone: lines, kept: [] })
  state.tickets = state.tickets.filter((row) => row !== ticket)
}
