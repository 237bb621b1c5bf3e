import { isEqualJson } from '../core/json.ts'
import { allowKeys, type PlainObject, roundQuantity } from '../core/validate.ts'
import { assertLines, isSameValue } from '../tickets/changes-since.ts'
import type { Engagement, EngagementLine } from './rows.ts'

/** What a till changed on its copy of an order, laid over the order as it is now: both changes hold, and no line is lost. */

export const ORDER_MEMBERS = ['dueAt', 'mode', 'address', 'note', 'pickupBy'] as const
export const LINE_MEMBERS = [
  'id',
  'itemId',
  'variantId',
  'modifierIds',
  'quantity',
  'note',
  'toOrder',
  'documentId',
] as const satisfies ReadonlyArray<keyof EngagementLine>

/** A line as a save sends it. */
export type SentLine = Partial<Omit<Pick<EngagementLine, (typeof LINE_MEMBERS)[number]>, 'toOrder' | 'documentId'>> & {
  discount?: unknown
  /** Null takes it back. */
  toOrder?: number | null
  documentId?: string | null
}

/** A line that goes on as it was ordered. */
export const unchangedLine = (line: EngagementLine): SentLine =>
  Object.fromEntries(LINE_MEMBERS.flatMap((name) => (line[name] === undefined ? [] : [[name, line[name]]])))

/** What a till tells of the order that it changed. */
export interface ToldOrder extends Partial<Pick<Engagement, (typeof ORDER_MEMBERS)[number]>> {
  lines: SentLine[]
}

export const toldOrder = (order: Engagement): ToldOrder => ({
  ...Object.fromEntries(ORDER_MEMBERS.flatMap((name) => (order[name] === undefined ? [] : [[name, order[name]]]))),
  lines: order.lines.map(unchangedLine),
})

const isGoods = (a: SentLine, b: SentLine): boolean =>
  a.itemId === b.itemId &&
  isSameValue(a.variantId, b.variantId) &&
  isEqualJson(a.modifierIds ?? [], b.modifierIds ?? [])

/** What a save leaves out of a line stays as it is. */
const isUntouched = (was: SentLine, wanted: SentLine): boolean =>
  isGoods(was, wanted) &&
  was.quantity === wanted.quantity &&
  wanted.discount == null &&
  (!wanted.note || wanted.note === was.note) &&
  (['toOrder', 'documentId'] as const).every(
    (name) => wanted[name] === undefined || isSameValue(wanted[name], was[name]),
  )

/** A changed line, where the order has `now` in its place; nothing once all of it is gone. */
function changedLine(was: SentLine, wanted: SentLine | undefined, now: SentLine | undefined): SentLine[] {
  const quantity = roundQuantity((now?.quantity ?? 0) + (wanted?.quantity ?? 0) - (was.quantity ?? 0))
  const { id: _known, toOrder, ...goods } = wanted ?? now ?? was
  // What is no number is judged with the rest of the line.
  const wants = typeof toOrder === 'number' ? Math.min(toOrder, quantity) : toOrder
  const line = { ...goods, quantity, ...(wants !== undefined && { toOrder: wants }) }
  return quantity > 0 ? [{ ...line, ...(now?.id && { id: now.id }) }] : []
}

function linesOver(told: readonly SentLine[], sent: readonly SentLine[], stored: readonly EngagementLine[]) {
  const isTold = ({ id }: SentLine) => id !== undefined && told.some((line) => line.id === id)
  const now = new Map(stored.map((line) => [line.id, [unchangedLine(line)]]))
  const added: SentLine[] = []
  for (const was of told) {
    const wanted = sent.find(({ id }) => id === was.id)
    if (wanted && isUntouched(was, wanted)) continue
    // One that somebody changed meanwhile has another number.
    const line = stored.find(({ id }) => id === was.id) ?? stored.find((other) => !isTold(other) && isGoods(other, was))
    const lines = changedLine(was, wanted, line && now.get(line.id)?.[0])
    if (line) now.set(line.id, lines)
    else added.push(...lines)
  }
  const others = sent.filter((line) => !isTold(line)).map(({ id: _unknown, ...line }) => line)
  return [...[...now.values()].flat(), ...added, ...others]
}

/** A save as it holds on the order of now; as it stands where it doesn't say which copy it changed. */
export function orderSavedOver<Data extends { lines?: unknown; changedFrom?: unknown }>(
  stored: Engagement | null,
  { changedFrom, ...sent }: Data,
): Omit<Data, 'changedFrom'> {
  if (!stored || changedFrom === undefined) return sent
  const before = allowKeys(changedFrom, [...ORDER_MEMBERS, 'lines'], 'data.changedFrom')
  const data: PlainObject = sent
  const untouched = ORDER_MEMBERS.filter((name) => isSameValue(before[name], data[name]))
  const told = assertLines<SentLine>(before.lines, 'data.changedFrom.lines')
  const lines = linesOver(told, assertLines(sent.lines, 'data.lines'), stored.lines)
  return { ...sent, ...Object.fromEntries(untouched.map((name) => [name, stored[name]])), lines }
}
