import { roundQuantity } from '../../core/validate.ts'
import type { SlipLine } from '../../tickets/rows.ts'
import { dishKey, dishOfKey, optionsOfKey } from '../../tickets/slips.ts'
import { countSent, groupMadeTogether, type SentDish } from '../../tickets/station-picture.ts'
import type { RoutedPart } from './routing.ts'

/** What of a line a station has begun stays with it, whatever became of its route; the rest goes where it is made now. */

interface Begun extends SentDish {
  /** How much of it no line has claimed yet. */
  left: number
}

interface Open extends RoutedPart {
  /** How much of it the stations of its route are still to make. */
  rest: number
}

interface BegunOptions {
  /** Lines that wait claim what was begun last. */
  isWaiting(lineIndex: number): boolean
  /** A station that is switched off hears of no new note. */
  isOff(stationId: string): boolean
}

const least = (...amounts: number[]): number => Math.max(0, roundQuantity(Math.min(...amounts)))

/** What no station has under these very words: new, or sent before its note changed. */
function unheard(open: readonly Open[], got: readonly SentDish[]): Map<string, number> {
  const asked = new Map<string, number>()
  for (const { part, rest } of open) asked.set(part.key, (asked.get(part.key) ?? 0) + rest)
  for (const { stationId, line } of got) {
    const routed = open.find(({ part, stations }) => part.key === line.key && stations.includes(stationId))
    if (routed) asked.set(line.key, (asked.get(line.key) ?? 0) - line.quantity)
  }
  return asked
}

function stayingPart({ stationId, together }: Begun, line: SlipLine, quantity: number) {
  const { stationIds: _route, ...part } = line
  const stationIds = together && together.length > 1 && [...together]
  return { part: { ...part, ...(stationIds && { stationIds }), quantity }, stations: [stationId] }
}

const leftOf = (group: readonly Begun[]): number => Math.max(...group.map(({ left }) => left))

/**
 * Options follow their dish. Where a station of their own prepared them, it keeps them; where none did as the dish was
 * begun, they were made with it.
 */
function withOptions(
  open: readonly Open[],
  got: readonly SentDish[],
  begun: readonly Begun[],
  staying: RoutedPart[],
): void {
  const keys = new Set(open.map(({ part }) => part.key))
  for (const dish of begun) {
    const { key } = dish.line
    if (keys.has(key) || !optionsOfKey(key)) continue
    for (const { part, lineIndex } of open) {
      const quantity = part.key === dishOfKey(key) ? least(dish.left, part.quantity) : 0
      if (quantity <= 0) continue
      dish.left = roundQuantity(dish.left - quantity)
      staying.push({ ...stayingPart(dish, dish.line, quantity), lineIndex, also: true })
    }
  }
  const made = countSent(
    begun.map((dish) => ({ ...dish, line: { ...dish.line, quantity: dish.line.quantity - dish.waiting } })),
    ({ key }) => key,
  )
  const apart = countSent(got, ({ key }) => key)
  for (const key of keys) {
    if (!optionsOfKey(key)) continue
    let along = (made.get(dishOfKey(key)) ?? 0) - (apart.get(key) ?? 0)
    for (const target of open.filter(({ part }) => part.key === key)) {
      const quantity = least(along, target.rest)
      target.rest = roundQuantity(target.rest - quantity)
      along -= quantity
    }
  }
}

export function withBegun(
  parts: readonly RoutedPart[],
  got: readonly SentDish[],
  { isWaiting, isOff }: BegunOptions,
): RoutedPart[] {
  const begun: Begun[] = got.flatMap((dish) => {
    const left = roundQuantity(dish.line.quantity - dish.waiting)
    return left > 0 ? { ...dish, left } : []
  })
  if (!begun.length) return [...parts]
  const open: Open[] = parts.map((row) => ({ ...row, rest: row.part.quantity }))
  const inOrder = open.toSorted((a, b) => Number(isWaiting(a.lineIndex)) - Number(isWaiting(b.lineIndex)))
  const staying: RoutedPart[] = []

  const routedTo = ({ stations }: Open, group: readonly Begun[]) =>
    group.some(({ stationId }) => stations.includes(stationId))

  /** The stations of a group keep so much of a line; those of its route make the less, unless they are among them. */
  function stay(group: readonly Begun[], target: Open, quantity: number): void {
    const isRouted = routedTo(target, group)
    for (const dish of group) {
      const own = Math.min(quantity, dish.left)
      dish.left = roundQuantity(dish.left - own)
      if (own <= 0 || target.stations.includes(dish.stationId)) continue
      const line = isOff(dish.stationId) ? dish.line : target.part
      staying.push({ ...stayingPart(dish, line, own), lineIndex: target.lineIndex, ...(isRouted && { also: true }) })
    }
    if (!isRouted) target.rest = roundQuantity(target.rest - quantity)
  }

  const groups = [...new Set(begun.map(({ line }) => line.key))].flatMap((key) =>
    groupMadeTogether(begun.filter(({ line }) => line.key === key)),
  )
  for (const group of groups) {
    const key = group[0]?.line.key
    for (const target of inOrder.filter(({ part }) => part.key === key)) {
      const quantity = least(leftOf(group), target.rest)
      if (quantity > 0) stay(group, target, quantity)
    }
  }
  withOptions(inOrder, got, begun, staying)

  // A dish that was begun keeps its station when its note changes.
  const fresh = unheard(open, got)
  for (const group of groups) {
    const [first] = group
    if (!first) continue
    const isIt = ({ part }: Open) =>
      part.key !== first.line.key &&
      dishKey(part) === dishKey(first.line) &&
      optionsOfKey(part.key) === optionsOfKey(first.line.key)
    for (const target of inOrder.filter(isIt)) {
      const { key } = target.part
      const quantity = least(leftOf(group), target.rest, fresh.get(key) ?? 0)
      if (quantity <= 0 || routedTo(target, group)) continue
      stay(group, target, quantity)
      fresh.set(key, (fresh.get(key) ?? 0) - quantity)
    }
  }
  return [
    ...open.flatMap(({ rest, ...row }): RoutedPart[] => {
      if (rest === row.part.quantity) return [row]
      return rest > 0 ? [{ ...row, part: { ...row.part, quantity: rest } }] : []
    }),
    ...staying,
  ]
}
