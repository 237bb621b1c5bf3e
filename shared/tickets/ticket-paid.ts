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
import { paidAndOpen, ticketLineVoid } from './voids.ts'

/**
 * What becomes of an open ticket when a sale pays it, also from a till that knew an older copy. An example:
 * `shared/tickets/late-tills.md`.
 */

/** Who paid had the whole amount off. A percentage also holds for those who are still to pay. */
function lessFixedDiscount<Row extends { discount?: DiscountSpec | null }>(state: State, row: Row): Row {
  const { discount, ...rest } = row
  const type = isPlainObject(discount) && (findById(state.discounts, discount.id) ?? discount).type
  return discountKind(type)?.forEachPart ? row : (rest as Row)
}

/** A line of the sale or of a bill, with what tells whether both are the same dish. */
interface Known {
  line: BasketLine
  name: string
  /** What the guests had, whatever its price and note. */
  dish: string
  detail: string
}

function known(line: BasketLine, names: Parameters<typeof firstId>[0]): Known {
  const { id, quantity: _quantity, ...detail } = line
  return { line, name: firstId(names, idText(id)), dish: dishOf(line), detail: JSON.stringify(detail) }
}

type IsIt = (one: Known, other: Known) => boolean
/** The line that the guests had at that till, though somebody changed its note or options since. */
const isLine: IsIt = (one, other) => one.name === other.name && one.dish === other.dish
/** Somebody put a part of the line on another bill: of `c`, that is `b5:c`. The line itself is paid before its parts. */
const isPart: IsIt = (one, other) => one.dish === other.dish && mayBeOf(one.name, [other.name])
/** Another line with the same dish, note, options and price: surer than the dish alone. */
const isAlike: IsIt = (one, other) => one.detail === other.detail
/** The same dish, though noted otherwise. */
const isDish: IsIt = (one, other) => one.dish === other.dish

/** How much of each line the till had on the ticket that it paid; nothing where it doesn't say. */
function copyOfLines({ changedFrom }: SalePayload): Map<string, number> | null {
  const lines = isPlainObject(changedFrom) && Array.isArray(changedFrom.lines) ? changedFrom.lines : null
  return lines && new Map(lines.filter(isPlainObject).map(({ id, quantity }) => [idText(id), Number(quantity) || 0]))
}

/** Other guests pay on bills of their own. Their dishes are out of reach until the function that it gives is called. */
function setAside(rows: readonly Known[], copy: SalePayload['changedFrom']): () => void {
  const apart = objectsIn(isPlainObject(copy) && copy.apart)
  const kept = apart.flatMap(({ id, quantity }) => {
    const row = rows.find(({ name, line }) => line.quantity > 0 && mayBeOf(name, [idText(id)]))
    const theirs = Math.min(row?.line.quantity ?? 0, Number(quantity) || 0)
    if (!row || theirs <= 0) return []
    row.line.quantity = roundQuantity(row.line.quantity - theirs)
    return { row, theirs }
  })
  return () => {
    for (const { row, theirs } of kept) row.line.quantity = roundQuantity(row.line.quantity + theirs)
  }
}

interface Left {
  lines: BasketLine[][]
  /** What guests paid though somebody had taken it off. */
  off: BasketLine[]
  /** What guests paid before the shop heard of its order. */
  unheard: BasketLine[]
}

/**
 * What stays on each bill when a till pays from an older copy. A dish that it paid and nobody finds was paid by others: the
 * shop refuses the sale. What was added during the payment never stood on a bill, and isn't looked for.
 */
function linesLeft(state: State, tickets: readonly Ticket[], { data, at: paidAt }: Command): Left {
  const sale = data as unknown as SalePayload
  const copy = copyOfLines(sale)
  // A line that never had an id is known by its place, which changes once others are paid.
  const left = tickets.map(({ lines }) => lines.map((line, index) => ({ ...line, id: ticketLineKey(line, index) })))
  const names = sale.changedFrom ?? {}
  const due = sale.lines.map((line) => {
    const quantity = Math.min(line.quantity, copy ? (copy.get(idText(line.id)) ?? 0) : line.quantity)
    return known({ ...line, quantity }, names)
  })
  const seen = [...(copy?.keys() ?? [])].map((id) => firstId(names, id))
  const own = ticketsWith(state, sale.ticketId)
  const payable = tickets.flatMap((ticket, at) => {
    // What guests ordered after they paid is still to be paid, though they had the same before.
    const isLater = copy && ((ticket.updatedAt ?? '') > paidAt || isNextOrder(ticket.id, String(sale.ticketId)))
    const rows = (left[at] ?? []).map((line) => known(line, ticket))
    return rows.filter(({ name }) => (!isLater && own.includes(ticket)) || mayBeOf(name, seen))
  })
  const pay = (isIt: IsIt, rows = payable) => {
    for (const sold of due) {
      for (const row of rows) {
        const quantity = Math.min(row.line.quantity, sold.line.quantity)
        if (quantity <= 0 || !isIt(row, sold)) continue
        row.line.quantity = roundQuantity(row.line.quantity - quantity)
        sold.line.quantity = roundQuantity(sold.line.quantity - quantity)
      }
    }
  }
  pay(isLine)
  pay(isPart)
  /** What is on no bill, and why is known: nobody looks for that much of a dish. */
  const explain = (known: (name: string) => Pick<BasketLine, 'id' | 'quantity'>) =>
    due.flatMap(({ name, line }) => {
      const found = known(name)
      const quantity = Math.min(line.quantity, found.quantity)
      line.quantity = roundQuantity(line.quantity - quantity)
      return quantity > 0 ? { ...line, ...found, quantity } : []
    })
  const lostFromBills = (name: string) => {
    const taken = tickets.map(({ takenOff = {} }) => Object.entries(takenOff).filter(([id]) => mayBeOf(name, [id])))
    return { quantity: Math.max(0, ...taken.map((rows) => sum(rows, ([, quantity]) => quantity))) }
  }
  // What somebody took off meanwhile, these guests have paid: they pay no like dish of others.
  const off = copy ? explain(lostFromBills) : []
  // Another till may have noted the same dish at their table. Guests who joined them, or pay apart, keep their own.
  const theirs = tickets.findIndex(({ id, cameFrom }) => id === sale.ticketId && !cameFrom)
  const atTheirs = payable.filter(({ line }) => left[theirs]?.some((row) => row === line))
  const giveBack = setAside(payable, sale.changedFrom)
  pay(isAlike, atTheirs)
  pay(isDish, atTheirs)
  const unheard = explain(neverHeard(state, sale.changedFrom))
  giveBack()
  pay(isAlike)
  pay(isDish)
  const gone = due.find(({ line }) => line.quantity > 0)?.line
  if (gone) {
    const dish = `${gone.quantity} × ${gone.itemId}`
    fail(
      'TICKET_REVISION_CONFLICT',
      `Ticket "${tickets[0]?.id}" changed on another till: ${dish} of what was paid is no longer on it`,
    )
  }
  const lines = left.map((rows, at) =>
    rows.flatMap((line, index) => {
      if (line.quantity === tickets[at]?.lines[index]?.quantity) return line
      return line.quantity > 0 ? lessFixedDiscount(state, line) : []
    }),
  )
  return { lines, off, unheard }
}

/** The dishes that were paid, where a sale leaves these on the ticket. */
const linesTaken = ({ lines }: Ticket, left: readonly BasketLine[]): BasketLine[] =>
  linesWithout(lines, (line, index) => left.find(({ id }) => id === ticketLineKey(line, index))?.quantity ?? 0)

/** The amount off and the points went with the sale. */
const withoutGiven = (state: State, { redeemedPoints: _spent, ...ticket }: Ticket): Ticket =>
  lessFixedDiscount(state, ticket)

/** Shares that guests had paid before are on this receipt now: they pay nothing of what is still open. */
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

/** Its guests may want that money back: whoever opens the receipt reads it. */
function noteTakenOff(state: State, sale: SaleRow, command: Command, off: BasketLine[]): void {
  const takenOff = off.map(({ itemId, variantId = null, note = '', quantity }) => {
    return { itemId, variantId, note, quantity }
  })
  if (off.length) leaveTrace(state, command, 'off', sale.id, { takenOff })
}

/** The tables whose dishes a sale may hold. A till that took one off without its network finds the receipt by them. */
export function tablesPaid(state: State, { type, data }: Command): { tables: string[] } | null {
  if (type !== 'sale.complete' || typeof data.ticketId !== 'string') return null
  const ticket = billOf(state, data.ticketId)
  return { tables: ticket ? ancestors([ticket]) : [data.ticketId] }
}

/**
 * Guests pay what their till had on the table, on whatever bill it stands by now. What was ordered since stays open, and
 * money that others gave for that stays with it.
 */
function payWhatItKnew(state: State, sale: SaleRow, command: Command, tickets: readonly Ticket[]): void {
  const data = command.data as unknown as SalePayload
  const { lines, off, unheard } = linesLeft(state, tickets, command)
  noteGone(state, command, unheard)
  noteTakenOff(state, sale, command, off)
  for (const [at, kept] of lines.entries()) {
    const ticket = tickets[at] as Ticket
    const gone = linesTaken(ticket, kept)
    const isOwn = ticket.id === data.ticketId
    if (!isOwn && !gone.length) continue
    if (kept.length) assertCoversParts(state, ticket, { ...pricedTicket(ticket), lines: kept }, command)
    else assertNoParts(state, ticket)
    forgetPaid(state, ticket, sale.id, { gone, kept })
    goOn(state, isOwn ? withoutGiven(state, ticket) : ticket, kept, command)
  }
}

/**
 * The tickets on which dishes of a sale may stand: those of its table, and any to which one came that its till had there. Two
 * tables may have been joined at that till alone.
 */
function ticketsOfSale(state: State, sale: SalePayload): Ticket[] {
  const own = ticketsWith(state, sale.ticketId)
  const seen = [...(copyOfLines(sale)?.keys() ?? [])].map((id) => firstId(sale.changedFrom ?? {}, id))
  // A mere position tells nothing of other tables.
  const named = seen.filter((name) => !/^\d*$/.test(name))
  const holds = (ticket: Ticket) => ticket.lines.some(({ id }) => id && mayBeOf(firstId(ticket, id), named))
  return [...own, ...state.tickets.filter((ticket) => !own.includes(ticket) && named.length && holds(ticket))]
}

/** A paid ticket is gone, and what the stations had received and the sale lacks is recorded as lost. */
export function payOpenTicket(state: State, sale: SaleRow, command: Command): void {
  const data = command.data as unknown as SalePayload
  const { ticketId, lines, voidReason, expectedVersion, changedFrom } = data
  if (!ticketId) {
    if (changedFrom?.deleted && wasDeletedWith(state, changedFrom.deleted, lines)) {
      noteTakenOff(state, sale, command, lines)
    }
    // Its table never came to be: the order that was to open it may still come.
    const never = neverHeard(state, changedFrom)
    const gone = (changedFrom?.lines ?? []).flatMap((line) => {
      const ordered = never(firstId(changedFrom ?? {}, line.id ?? ''))
      const quantity = Math.min(line.quantity, ordered.quantity)
      return quantity > 0 ? { ...ordered, quantity } : []
    })
    noteGone(state, command, gone)
    return
  }
  // Whoever knows that some guests pay apart doesn't pay for them: only a till that could not know tells what it knew.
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
  // One of its dishes was switched off, and its order came without that: the guests have paid it all the same.
  const copy = copyOfLines(data)
  const isHere = (id: string) => ticket.lines.some((line, index) => ticketLineKey(line, index) === id)
  const missing = lines.flatMap(({ id, quantity }) =>
    id && copy?.has(id) && !isHere(id) ? { id: firstId(changedFrom ?? {}, id), quantity } : [],
  )
  noteGone(state, command, missing)
  ticketLineVoid(state, command, ticket, lines, voidReason)
  // What was voided is still to be cancelled there.
  forgetPaid(state, ticket, sale.id, { gone: lines, kept: [] })
  state.tickets = state.tickets.filter((row) => row !== ticket)
}
