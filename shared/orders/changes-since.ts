import { isEqualJson } from '../core/json.ts'
import { allowKeys, type PlainObject, roundQuantity } from '../core/validate.ts'
import { assertLines, isSameValue } from '../tickets/changes-since.ts'
import type { Engagement, EngagementLine } from './rows.ts'

/** Rebases a till's changes onto the current order: if two tills change it, both changes hold, and no line is lost. */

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
export type OrderLineInput = Partial<
  Omit<Pick<EngagementLine, (typeof LINE_MEMBERS)[number]>, 'toOrder' | 'documentId'>
> & {
  discount?: unknown
  /** Null removes the stored quantity. */
  toOrder?: number | null
  documentId?: string | null
}

/** Repeats a stored line in a save, so that it stays as it was ordered. */
export const unchangedLine = (line: EngagementLine): OrderLineInput =>
  Object.fromEntries(LINE_MEMBERS.flatMap((name) => (line[name] === undefined ? [] : [[name, line[name]]])))

/** The order as a till had it before its change, as sent in `changedFrom`. */
export interface OrderCopy extends Partial<Pick<Engagement, (typeof ORDER_MEMBERS)[number]>> {
  lines: OrderLineInput[]
}

export const orderCopy = (order: Engagement): OrderCopy => ({
  ...Object.fromEntries(ORDER_MEMBERS.flatMap((name) => (order[name] === undefined ? [] : [[name, order[name]]]))),
  lines: order.lines.map(unchangedLine),
})

const hasSameGoodsAndOptions = (a: OrderLineInput, b: OrderLineInput): boolean =>
  a.itemId === b.itemId &&
  isSameValue(a.variantId, b.variantId) &&
  isEqualJson(a.modifierIds ?? [], b.modifierIds ?? [])

/** Members that a save leaves out are unchanged. */
const isUntouched = (copy: OrderLineInput, inputLine: OrderLineInput): boolean =>
  hasSameGoodsAndOptions(copy, inputLine) &&
  copy.quantity === inputLine.quantity &&
  inputLine.discount == null &&
  (!inputLine.note || inputLine.note === copy.note) &&
  (['toOrder', 'documentId'] as const).every(
    (name) => inputLine[name] === undefined || isSameValue(inputLine[name], copy[name]),
  )

/** Applies the change of a line to `current`, the line as it is now. Empty if no quantity is left. */
function rebaseLine(
  copy: OrderLineInput,
  inputLine: OrderLineInput | undefined,
  current: OrderLineInput | undefined,
): OrderLineInput[] {
  const quantity = roundQuantity((current?.quantity ?? 0) + (inputLine?.quantity ?? 0) - (copy.quantity ?? 0))
  const { id: _id, toOrder, ...goods } = inputLine ?? current ?? copy
  // Anything but a number is refused later, with the rest of the line.
  const stillToOrder = typeof toOrder === 'number' ? Math.min(toOrder, quantity) : toOrder
  const line = { ...goods, quantity, ...(stillToOrder !== undefined && { toOrder: stillToOrder }) }
  return quantity > 0 ? [{ ...line, ...(current?.id && { id: current.id }) }] : []
}

function rebaseLines(
  copies: readonly OrderLineInput[],
  inputLines: readonly OrderLineInput[],
  stored: readonly EngagementLine[],
) {
  const isSameLine = (line: EngagementLine, copy: OrderLineInput) =>
    line.id === copy.id && hasSameGoodsAndOptions(line, copy)
  const isInCopy = ({ id }: OrderLineInput) => id !== undefined && copies.some((line) => line.id === id)
  const current = new Map(stored.map((line) => [line.id, [unchangedLine(line)]]))
  const added: OrderLineInput[] = []
  for (const copy of copies) {
    const inputLine = inputLines.find(({ id }) => id === copy.id)
    if (inputLine && isUntouched(copy, inputLine)) continue
    // A line that somebody else has changed has another id by now, and that of a removed line may have been used again.
    const storedLine =
      stored.find((line) => isSameLine(line, copy)) ??
      stored.find((line) => hasSameGoodsAndOptions(line, copy) && !copies.some((other) => isSameLine(line, other)))
    const lines = rebaseLine(copy, inputLine, storedLine && current.get(storedLine.id)?.[0])
    if (storedLine) current.set(storedLine.id, lines)
    else added.push(...lines)
  }
  const newLines = inputLines.filter((line) => !isInCopy(line)).map(({ id: _id, ...line }) => line)
  return [...[...current.values()].flat(), ...added, ...newLines]
}

/** Applies a save to the current order. Without `changedFrom`, the save stays as it is. */
export function rebaseOrderSave<Data extends { lines?: unknown; changedFrom?: unknown }>(
  stored: Engagement | null,
  { changedFrom, ...input }: Data,
): Omit<Data, 'changedFrom'> {
  if (!stored || changedFrom === undefined) return input
  const copy = allowKeys(changedFrom, [...ORDER_MEMBERS, 'lines'], 'data.changedFrom')
  const data: PlainObject = input
  const untouched = ORDER_MEMBERS.filter((name) => isSameValue(copy[name], data[name]))
  const copiedLines = assertLines<OrderLineInput>(copy.lines, 'data.changedFrom.lines')
  const lines = rebaseLines(copiedLines, assertLines(input.lines, 'data.lines'), stored.lines)
  return { ...input, ...Object.fromEntries(untouched.map((name) => [name, stored[name]])), lines }
}
