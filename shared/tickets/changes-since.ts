import { ticketsWith } from '../catalogue/as-ordered.ts'
import { fail } from '../core/errors.ts'
import { sameJson } from '../core/json.ts'
import { sum } from '../core/money.ts'
import {
  assertArray,
  assertPlainObject,
  assertQuantity,
  idText,
  isPlainObject,
  type PlainObject,
  roundQuantity,
} from '../core/validate.ts'
import type { BasketLine } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import { stillToCome } from './orders-under-way.ts'
import type { Ticket } from './rows.ts'
import { dishKey } from './slips.ts'
import { firstId, mayBeOf, pricedTicket, ticketLineKey } from './ticket-record.ts'

/**
 * A till without its network takes the cake off table 5 while another one notes a tea there, and both must hold. So what a
 * till changed on its copy of a ticket is laid over the ticket of now.
 */

/** A ticket as a till has it before it changes something: what its save says otherwise is what the till did. */
export const copyOf = (ticket: Ticket): PlainObject => ({
  ...pricedTicket(ticket),
  ...(ticket.name !== undefined && { name: ticket.name }),
})

/** That copy as a till sends it along with its change. */
export const toldOf = (ticket: Ticket): PlainObject => ({
  ...copyOf(ticket),
  ...(ticket.firstIds && { firstIds: ticket.firstIds }),
})

/** Where a stored row has nothing, tills may write an empty text or null. */
export const isSame = (one: unknown, other: unknown): boolean => sameJson(one || null, other || null)

/** How deep changes are told apart: two tills may each change another field of the same plugin. */
const DEPTHS: Readonly<Record<string, number>> = { ext: 2 }

function laidOver(before: unknown, after: unknown, now: unknown, depth: number): unknown {
  if (isSame(after, now)) return after
  if (isSame(before, after)) return now
  return depth ? laidOverMembers(before, after, now, () => depth - 1) : after
}

function laidOverMembers(before: unknown, after: unknown, now: unknown, depthOf: (key: string) => number): PlainObject {
  const [from = {}, to = {}, current = {}] = [before, after, now].map((value) => (isPlainObject(value) ? value : {}))
  const members = Object.keys({ ...current, ...to }).map((key) => [
    key,
    laidOver(from[key], to[key], current[key], depthOf(key)),
  ])
  return Object.fromEntries(members.filter(([, value]) => value !== undefined))
}

const laidOverRow = (before: object | undefined, after: object | undefined, now: object) =>
  laidOverMembers(before, after, now, (key) => DEPTHS[key] ?? 0)

type Lines = ReadonlyMap<string, BasketLine>

/** Lines by the names that they had before any merge. */
const byKey = (lines: readonly BasketLine[], names: Pick<Ticket, 'firstIds'>): Lines =>
  new Map(lines.map((line, index) => [firstId(names, ticketLineKey(line, index)), line]))
const isDish = (one: BasketLine, other: BasketLine) => dishKey(one) === dishKey(other)

function refuse({ id }: Ticket, { itemId }: BasketLine): never {
  return fail(
    'TICKET_REVISION_CONFLICT',
    `Ticket "${id}" changed on another till: ${idText(itemId)} is no longer where it was`,
  )
}

/** Whether that dish is on another line by now, of this ticket or of another: after a split or a merge, say. */
function standsElsewhere(state: State, { id }: Ticket, key: string, dish: BasketLine): boolean {
  const isOther = (bill: Ticket, name: string) => (bill.id !== id || name !== key) && mayBeOf(name, [key])
  // Old lines without an id are called "1", "2" at every table.
  const bills = /^\d+$/.test(key) ? ticketsWith(state, id) : state.tickets
  return bills.some((bill) =>
    bill.lines.some((line) => isDish(line, dish) && line.id !== undefined && isOther(bill, firstId(bill, line.id))),
  )
}

function linesOver(state: State, ticket: Ticket, before: Lines, after: Lines): BasketLine[] {
  const now = byKey(ticket.lines, ticket)
  // A till that knew all lines of now also knows their order.
  const first = [...now.keys()].every((key) => after.has(key)) ? after : now
  return [...new Set([...first.keys(), ...before.keys(), ...after.keys()])].flatMap((key) => {
    const [was, wanted, current] = [before.get(key), after.get(key), now.get(key)]
    if (isSame(was, wanted)) return current ?? []
    if (!was) return current ?? stillToCome(state, wanted ? [wanted] : [])
    const isOther = wanted && !isDish(was, wanted) && current?.quantity !== was.quantity
    if (isOther || (current && !isDish(was, current))) refuse(ticket, was)
    const quantity = roundQuantity((current?.quantity ?? 0) + (wanted?.quantity ?? 0) - was.quantity)
    if ((!current || quantity < 0) && standsElsewhere(state, ticket, key, was)) refuse(ticket, was)
    return quantity > 0
      ? { ...(laidOverRow(was, wanted ?? was, current ?? was) as unknown as BasketLine), quantity }
      : []
  })
}

/** The lines of a save, or of the copy that it changed. */
export function givenLines<Line>(value: unknown, path: string): Line[] {
  const lines = assertArray(value, path)
  const isLine = (line: unknown) => isPlainObject(line) && Number.isFinite(line.quantity)
  if (!lines.every(isLine)) fail('INVALID_LINE', `${path}: each line has a quantity`)
  return lines as Line[]
}

function linesOf(data: PlainObject, path: string, names: PlainObject = data): Lines {
  const lines = givenLines<BasketLine>(data.lines, `${path}.lines`)
  const isNamed = ({ id, itemId, variantId, unitId }: BasketLine) =>
    [id, itemId, variantId, unitId].every((name) => typeof (name ?? '') === 'string')
  if (!lines.every(isNamed)) fail('INVALID_LINE', `${path}.lines: an id is text`)
  return byKey(lines, names)
}

/** What came to a ticket since the copy that somebody deleted. */
export function linesSince(state: State, ticket: Ticket, changedFrom: unknown): BasketLine[] {
  const before = assertPlainObject(changedFrom, 'data.changedFrom')
  return linesOver(state, ticket, linesOf(before, 'data.changedFrom'), new Map())
}

/**
 * The dishes that a till split off its copy of a ticket: on which bill they stand by now, in which lines, and how many are left.
 * `names` has what that till calls them, since it goes on with the new bill. Of two coffees `c` it moved one to `b5`: that is
 * `b5:c`, also where the other coffee is paid by now.
 */
export function dividedSince(state: State, data: PlainObject) {
  const copy = assertPlainObject(data.changedFrom, 'data.changedFrom')
  const before = linesOf(copy, 'data.changedFrom')
  const whole = Array.isArray(data.lineIds) && data.lineIds.map((lineId) => ({ lineId, quantity: undefined }))
  const moved = (whole || assertArray(data.lines, 'data.lines').filter(isPlainObject)).map(({ lineId, quantity }) => {
    const key = firstId(copy, idText(lineId))
    const dish = before.get(key) ?? fail('INVALID_SPLIT', `Unknown ticket line ${idText(lineId)}`)
    const part = quantity == null ? dish.quantity : assertQuantity(quantity, 'data.lines[].quantity')
    return { key, dish, quantity: part, name: part < dish.quantity ? `${idText(data.newId)}:${key}` : key }
  })
  const [first] = moved
  if (!first || sum(moved, (row) => row.quantity) >= sum([...before.values()], (line) => line.quantity)) {
    fail('INVALID_SPLIT', 'Select some, but not all, ticket lines')
  }
  const bills = ticketsWith(state, data.id)
  for (const source of bills) {
    const now = byKey(source.lines, source)
    const names = new Map<string, string>()
    const lines = moved.flatMap(({ key, dish, quantity, name }) => {
      const line = now.get(key)
      if (!line || !isDish(line, dish)) return []
      const lineId = ticketLineKey(line, source.lines.indexOf(line))
      names.set(lineId, name)
      return { lineId, quantity: Math.min(quantity, line.quantity) }
    })
    if (lines.length) return { source, lines, names }
  }
  return bills[0] ? refuse(bills[0], first.dish) : fail('UNKNOWN_TICKET', 'Unknown open ticket')
}

/** A save laid over the ticket of now. Without `changedFrom`, the save replaces that ticket as it is. */
export function savedOver<Data extends PlainObject>(state: State, ticket: Ticket | undefined, data: Data): Data {
  const { changedFrom, ...sent } = data
  if (!ticket || changedFrom === undefined) return sent as unknown as Data
  const copy = assertPlainObject(changedFrom, 'data.changedFrom')
  const { firstIds: _names, ...before } = copy
  assertArray(sent.lines, 'data.lines', { min: 1 })
  // An older till leaves these out, since it doesn't know them: it changed nothing there.
  const unknown = ['ext', 'orderTypeId'].filter((key) => sent[key] === undefined)
  const known = Object.fromEntries(unknown.map((key) => [key, before[key]]))
  const lines = linesOver(state, ticket, linesOf(copy, 'data.changedFrom'), linesOf(sent, 'data', copy))
  return { ...laidOverRow(before, { ...sent, ...known }, copyOf(ticket)), lines } as unknown as Data
}
