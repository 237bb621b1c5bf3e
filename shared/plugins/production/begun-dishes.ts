import { roundQuantity } from '../../core/validate.ts'
import type { SlipLine } from '../../tickets/rows.ts'
import { dishKey, dishOfKey, optionsOfKey } from '../../tickets/slips.ts'
import { countSent, groupMadeTogether, type SentDish } from '../../tickets/station-picture.ts'
import type { RoutedPart } from './routing.ts'

/**
 * Keeps dishes at the station that began them, even if their route has changed since. Only the others follow the new
 * route.
 */

interface BegunDish extends SentDish {
  /** Begun quantity that no line has claimed yet. */
  unclaimed: number
}

interface OpenPart extends RoutedPart {
  /** Quantity that the stations of the route still have to make. */
  remaining: number
}

interface BegunOptions {
  /** Held lines are the last to claim begun dishes. */
  isWaiting(lineIndex: number): boolean
  /** Stations that are switched off keep the dish with its old note. */
  isOff(stationId: string): boolean
}

/** Never below 0. */
const minQuantity = (...amounts: number[]): number => Math.max(0, roundQuantity(Math.min(...amounts)))

/**
 * Quantities by key that no station of the route has: new dishes, and those whose note has changed since they were
 * sent.
 */
function newDishQuantities(open: readonly OpenPart[], received: readonly SentDish[]): Map<string, number> {
  const quantities = new Map<string, number>()
  for (const { part, remaining } of open) quantities.set(part.key, (quantities.get(part.key) ?? 0) + remaining)
  for (const { stationId, line } of received) {
    const routedPart = open.find(({ part, stations }) => part.key === line.key && stations.includes(stationId))
    if (routedPart) quantities.set(line.key, (quantities.get(line.key) ?? 0) - line.quantity)
  }
  return quantities
}

function stayingPart({ stationId, together }: BegunDish, line: SlipLine, quantity: number) {
  const { stationIds: _route, ...part } = line
  const stationIds = together && together.length > 1 && [...together]
  return { part: { ...part, ...(stationIds && { stationIds }), quantity }, stations: [stationId] }
}

const maxUnclaimed = (group: readonly BegunDish[]): number => Math.max(...group.map(({ unclaimed }) => unclaimed))

/**
 * Options of begun dishes aren't ordered again. If another station began them, it keeps them, even if it no longer has
 * a route. If there was none when the dish was begun, they were made together with it.
 */
function keepBegunOptions(
  open: readonly OpenPart[],
  received: readonly SentDish[],
  begun: readonly BegunDish[],
  staying: RoutedPart[],
): void {
  const keys = new Set(open.map(({ part }) => part.key))
  for (const dish of begun) {
    const { key } = dish.line
    if (keys.has(key) || !optionsOfKey(key)) continue
    for (const { part, lineIndex } of open) {
      const quantity = part.key === dishOfKey(key) ? minQuantity(dish.unclaimed, part.quantity) : 0
      if (quantity <= 0) continue
      dish.unclaimed = roundQuantity(dish.unclaimed - quantity)
      staying.push({ ...stayingPart(dish, dish.line, quantity), lineIndex, isCountedElsewhere: true })
    }
  }
  const madeQuantities = countSent(
    begun.map((dish) => ({ ...dish, line: { ...dish.line, quantity: dish.line.quantity - dish.waiting } })),
    ({ key }) => key,
  )
  const separateQuantities = countSent(received, ({ key }) => key)
  for (const key of keys) {
    if (!optionsOfKey(key)) continue
    let madeWithDish = (madeQuantities.get(dishOfKey(key)) ?? 0) - (separateQuantities.get(key) ?? 0)
    for (const target of open.filter(({ part }) => part.key === key)) {
      const quantity = minQuantity(madeWithDish, target.remaining)
      target.remaining = roundQuantity(target.remaining - quantity)
      madeWithDish -= quantity
    }
  }
}

/** Returns the parts with begun dishes moved to the stations that began them. */
export function keepBegunDishes(
  parts: readonly RoutedPart[],
  received: readonly SentDish[],
  { isWaiting, isOff }: BegunOptions,
): RoutedPart[] {
  const begun: BegunDish[] = received.flatMap((dish) => {
    const unclaimed = roundQuantity(dish.line.quantity - dish.waiting)
    return unclaimed > 0 ? { ...dish, unclaimed } : []
  })
  if (!begun.length) return [...parts]
  const open: OpenPart[] = parts.map((row) => ({ ...row, remaining: row.part.quantity }))
  const claimOrder = open.toSorted((a, b) => Number(isWaiting(a.lineIndex)) - Number(isWaiting(b.lineIndex)))
  const staying: RoutedPart[] = []

  const isRoutedTo = ({ stations }: OpenPart, group: readonly BegunDish[]) =>
    group.some(({ stationId }) => stations.includes(stationId))

  /**
   * Leaves a quantity of a line with the stations that began it. The route's stations make that much less, unless they
   * are among them.
   */
  function keepAtStations(group: readonly BegunDish[], target: OpenPart, quantity: number): void {
    const isRouted = isRoutedTo(target, group)
    for (const dish of group) {
      const keptQuantity = Math.min(quantity, dish.unclaimed)
      dish.unclaimed = roundQuantity(dish.unclaimed - keptQuantity)
      if (keptQuantity <= 0 || target.stations.includes(dish.stationId)) continue
      const line = isOff(dish.stationId) ? dish.line : target.part
      staying.push({
        ...stayingPart(dish, line, keptQuantity),
        lineIndex: target.lineIndex,
        ...(isRouted && { isCountedElsewhere: true }),
      })
    }
    if (!isRouted) target.remaining = roundQuantity(target.remaining - quantity)
  }

  const groups = [...new Set(begun.map(({ line }) => line.key))].flatMap((key) =>
    groupMadeTogether(begun.filter(({ line }) => line.key === key)),
  )
  for (const group of groups) {
    const key = group[0]?.line.key
    for (const target of claimOrder.filter(({ part }) => part.key === key)) {
      const quantity = minQuantity(maxUnclaimed(group), target.remaining)
      if (quantity > 0) keepAtStations(group, target, quantity)
    }
  }
  keepBegunOptions(claimOrder, received, begun, staying)

  // A dish that was begun keeps its station when its note changes.
  const newQuantities = newDishQuantities(open, received)
  for (const group of groups) {
    const [first] = group
    if (!first) continue
    const hasOtherNote = ({ part }: OpenPart) =>
      part.key !== first.line.key &&
      dishKey(part) === dishKey(first.line) &&
      optionsOfKey(part.key) === optionsOfKey(first.line.key)
    for (const target of claimOrder.filter(hasOtherNote)) {
      const { key } = target.part
      const quantity = minQuantity(maxUnclaimed(group), target.remaining, newQuantities.get(key) ?? 0)
      if (quantity <= 0 || isRoutedTo(target, group)) continue
      keepAtStations(group, target, quantity)
      newQuantities.set(key, (newQuantities.get(key) ?? 0) - quantity)
    }
  }
  return [
    ...open.flatMap(({ remaining, ...row }): RoutedPart[] => {
      if (remaining === row.part.quantity) return [row]
      return remaining > 0 ? [{ ...row, part: { ...row.part, quantity: remaining } }] : []
    }),
    ...staying,
  ]
}
