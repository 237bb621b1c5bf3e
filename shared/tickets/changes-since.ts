import { ticketsWithDishesOf } from '../catalogue/past-orders.ts'
import { fail } from '../core/errors.ts'
import { isEqualJson } from '../core/json.ts'
import { sum } from '../core/money.ts'
import {
  assertArray,
  assertPlainObject,
  assertQuantity,
  idText,
  isPlainObject,
  MAX_QUANTITY,
  type PlainObject,
  roundQuantity,
} from '../core/validate.ts'
import type { BasketLine } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import { withoutSettledDishes } from './orders-under-way.ts'
import type { Ticket } from './rows.ts'
import { dishKey } from './slips.ts'
import { firstId, isLineOrPart, pricedTicket, ticketLineKey } from './ticket-record.ts'

/**
 * Rebases a till's changes onto the current ticket. One till, offline, removes the cake from table 5 while another adds
 * a tea: both changes must hold. So a save brings the copy that it was made from (`changedFrom`), and only the
 * difference is applied.
 */

/** The fields of a ticket that a save may change: the base of the next comparison. */
export const copyOf = (ticket: Ticket): PlainObject => ({
  ...pricedTicket(ticket),
  ...(ticket.name !== undefined && { name: ticket.name }),
})

/** The copy in the form that commands carry as `changedFrom`. */
export const copyToSend = (ticket: Ticket): PlainObject => ({
  ...copyOf(ticket),
  ...(ticket.firstIds && { firstIds: ticket.firstIds }),
})

/** Tills may send an empty string or null where the stored row has no value. */
export const isSameValue = (a: unknown, b: unknown): boolean => isEqualJson(a || null, b || null)

/**
 * Levels of a field whose members are merged one by one: two tills may each change another field of one plugin.
 * Anything deeper is replaced whole.
 */
const MERGE_DEPTH: Readonly<Record<string, number>> = { ext: 2 }

/**
 * Applies the change from `before` to `after` to the current value, `now`. Members are merged one by one down to
 * `depth`.
 */
function rebaseValue(before: unknown, after: unknown, now: unknown, depth: number): unknown {
  if (isSameValue(after, now)) return after
  if (isSameValue(before, after)) return now
  return depth ? rebaseMembers(before, after, now, () => depth - 1) : after
}

function rebaseMembers(before: unknown, after: unknown, now: unknown, depthOf: (key: string) => number): PlainObject {
  const [from = {}, to = {}, current = {}] = [before, after, now].map((value) => (isPlainObject(value) ? value : {}))
  const members = Object.keys({ ...current, ...to }).map((key) => [
    key,
    rebaseValue(from[key], to[key], current[key], depthOf(key)),
  ])
  return Object.fromEntries(members.filter(([, value]) => value !== undefined))
}

const rebaseRow = (before: object | undefined, after: object | undefined, now: object) =>
  rebaseMembers(before, after, now, (key) => MERGE_DEPTH[key] ?? 0)

type Lines = ReadonlyMap<string, BasketLine>

const linesByFirstId = (lines: readonly BasketLine[], ticketOrCopy: Pick<Ticket, 'firstIds'>): Lines =>
  new Map(lines.map((line, index) => [firstId(ticketOrCopy, ticketLineKey(line, index)), line]))
const isSameDish = (a: BasketLine, b: BasketLine) => dishKey(a) === dishKey(b)

function failConflict({ id }: Ticket, { itemId }: BasketLine): never {
  return fail(
    'TICKET_REVISION_CONFLICT',
    `Ticket "${id}" changed on another till: ${idText(itemId)} is no longer where it was`,
  )
}

/** True if a split or a merge has moved the dish to another line, on this ticket or another. */
function hasMoved(state: State, { id }: Ticket, key: string, dish: BasketLine): boolean {
  const isOtherLine = (bill: Ticket, name: string) => (bill.id !== id || name !== key) && isLineOrPart(name, [key])
  // Old lines without an id are called "1", "2" on every ticket.
  const bills = /^\d+$/.test(key) ? ticketsWithDishesOf(state, id) : state.tickets
  return bills.some((bill) =>
    bill.lines.some(
      (line) => isSameDish(line, dish) && line.id !== undefined && isOtherLine(bill, firstId(bill, line.id)),
    ),
  )
}

function rebaseLines(state: State, ticket: Ticket, before: Lines, after: Lines): BasketLine[] {
  const now = linesByFirstId(ticket.lines, ticket)
  // A till that knew all current lines also decides their order.
  const ordered = [...now.keys()].every((key) => after.has(key)) ? after : now
  return [...new Set([...ordered.keys(), ...before.keys(), ...after.keys()])].flatMap((key) => {
    const [was, wanted, current] = [before.get(key), after.get(key), now.get(key)]
    if (isSameValue(was, wanted)) return current ?? []
    if (!was) return current ?? withoutSettledDishes(state, wanted ? [wanted] : [])
    const becomesOtherDish = wanted && !isSameDish(was, wanted) && current?.quantity !== was.quantity
    if (becomesOtherDish || (current && !isSameDish(was, current))) failConflict(ticket, was)
    const quantity = roundQuantity((current?.quantity ?? 0) + (wanted?.quantity ?? 0) - was.quantity)
    if ((!current || quantity < 0) && hasMoved(state, ticket, key, was)) failConflict(ticket, was)
    return quantity > 0 ? { ...(rebaseRow(was, wanted ?? was, current ?? was) as unknown as BasketLine), quantity } : []
  })
}

export function assertLines<Line>(value: unknown, path: string): Line[] {
  const lines = assertArray(value, path)
  const isQuantity = (quantity: unknown) => typeof quantity === 'number' && quantity >= 0 && quantity <= MAX_QUANTITY
  const isLine = (line: unknown) => isPlainObject(line) && isQuantity(line.quantity)
  if (!lines.every(isLine)) fail('INVALID_LINE', `${path}: each line has a quantity`)
  return lines as Line[]
}

function parseLines(data: PlainObject, path: string, ticketOrCopy: PlainObject = data): Lines {
  const lines = assertLines<BasketLine>(data.lines, `${path}.lines`)
  const hasTextIds = ({ id, itemId, variantId, unitId }: BasketLine) =>
    [id, itemId, variantId, unitId].every((id) => typeof (id ?? '') === 'string')
  if (!lines.every(hasTextIds)) fail('INVALID_LINE', `${path}.lines: an id is text`)
  return linesByFirstId(lines, ticketOrCopy)
}

/** Lines that others have added since a till took the copy that it deletes. */
export function linesAddedSince(state: State, ticket: Ticket, changedFrom: unknown): BasketLine[] {
  const before = assertPlainObject(changedFrom, 'data.changedFrom')
  return rebaseLines(state, ticket, parseLines(before, 'data.changedFrom'), new Map())
}

/**
 * Finds the dishes of a split that was made on an older copy: the bill that has them now, their lines, and how many are
 * left. `names` maps line ids to what the sending till calls them: if one of two coffees `c` moves to bill `b5`, that
 * is `b5:c`, even if the other coffee has been paid since.
 */
export function findSplitDishes(state: State, data: PlainObject) {
  const copy = assertPlainObject(data.changedFrom, 'data.changedFrom')
  const before = parseLines(copy, 'data.changedFrom')
  const wholeLines = Array.isArray(data.lineIds) && data.lineIds.map((lineId) => ({ lineId, quantity: undefined }))
  const moved = (wholeLines || assertArray(data.lines, 'data.lines').filter(isPlainObject)).map(
    ({ lineId, quantity }) => {
      const key = firstId(copy, idText(lineId))
      const dish = before.get(key) ?? fail('INVALID_SPLIT', `Unknown ticket line ${idText(lineId)}`)
      const moving = quantity == null ? dish.quantity : assertQuantity(quantity, 'data.lines[].quantity')
      return { key, dish, quantity: moving, name: moving < dish.quantity ? `${idText(data.newId)}:${key}` : key }
    },
  )
  const [first] = moved
  if (!first || sum(moved, (row) => row.quantity) >= sum([...before.values()], (line) => line.quantity)) {
    fail('INVALID_SPLIT', 'Select some, but not all, ticket lines')
  }
  const bills = ticketsWithDishesOf(state, data.id)
  for (const source of bills) {
    const now = linesByFirstId(source.lines, source)
    const names = new Map<string, string>()
    const lines = moved.flatMap(({ key, dish, quantity, name }) => {
      const line = now.get(key)
      if (!line || !isSameDish(line, dish)) return []
      const lineId = ticketLineKey(line, source.lines.indexOf(line))
      names.set(lineId, name)
      return { lineId, quantity: Math.min(quantity, line.quantity) }
    })
    if (lines.length) return { source, lines, names }
  }
  return bills[0] ? failConflict(bills[0], first.dish) : fail('UNKNOWN_TICKET', 'Unknown open ticket')
}

/** Applies a save to the current ticket. Without `changedFrom`, the save replaces the ticket. */
export function rebaseSave<Data extends PlainObject>(state: State, ticket: Ticket | undefined, data: Data): Data {
  const { changedFrom, ...sent } = data
  if (!ticket || changedFrom === undefined) return sent as unknown as Data
  const copy = assertPlainObject(changedFrom, 'data.changedFrom')
  const { firstIds: _names, ...before } = copy
  assertArray(sent.lines, 'data.lines', { min: 1 })
  // Older tills don't know these fields: a missing one is unchanged.
  const omittedKeys = ['ext', 'orderTypeId'].filter((key) => sent[key] === undefined)
  const unchangedValues = Object.fromEntries(omittedKeys.map((key) => [key, before[key]]))
  const lines = rebaseLines(state, ticket, parseLines(copy, 'data.changedFrom'), parseLines(sent, 'data', copy))
  return { ...rebaseRow(before, { ...sent, ...unchangedValues }, copyOf(ticket)), lines } as unknown as Data
}
