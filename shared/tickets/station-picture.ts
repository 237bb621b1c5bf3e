import { sum } from '../core/money.ts'
import { roundQuantity } from '../core/validate.ts'
import type { BasketLine } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import { lineSent } from './kitchen-data.ts'
import type { KitchenOrder, SlipLine, Ticket } from './rows.ts'
import { dishKey, dishOfKey, latestSlip, slipDishes } from './slips.ts'

/** What each station holds of a ticket, also after its dishes went on to another one. */

type Handed = NonNullable<KitchenOrder['left']>[number]

/** What a slip still stands for, without what went on to other tickets. */
function slipPicture({ snapshot, left = [] }: KitchenOrder): SlipLine[] {
  return (snapshot ?? []).flatMap((line) => {
    const gone = sum(
      left.filter(({ key }) => key === line.key),
      ({ quantity }) => quantity,
    )
    const quantity = roundQuantity(line.quantity - gone)
    return quantity > 0 ? { ...line, quantity } : []
  })
}

/** Dishes that were made under another ticket. The next slip of their new one tells the station so. */
function arrivals(state: State, ticketId: string, stationId: string): Array<{ from: string | null; line: SlipLine }> {
  return (state.kitchenOrders ?? []).flatMap((slip) => {
    if (slip.stationId !== stationId || !slip.left) return []
    return slip.left.flatMap(({ key, quantity, to }) => {
      const line = to === ticketId && slip.snapshot.find((row) => row.key === key)
      return line ? { from: slip.ticketId, line: { ...line, quantity } } : []
    })
  })
}

export interface StationPicture {
  lines: SlipLine[]
  /** The ticket from which some of them came since the station's last slip. */
  from: string | null
}

/** All that a station has made, or is making, for the guests of a ticket; each dish once. */
export function stationPicture(state: State, ticketId: string, stationId: string): StationPicture {
  const slip = latestSlip(state, ticketId, stationId)
  const arrived = arrivals(state, ticketId, stationId)
  const byKey = new Map<string, SlipLine>()
  for (const line of [...(slip ? slipPicture(slip) : []), ...arrived.map((row) => row.line)]) {
    const same = byKey.get(line.key)
    byKey.set(line.key, same ? { ...same, quantity: roundQuantity(same.quantity + line.quantity) } : line)
  }
  // What was split off and came back never left, for its station.
  return { lines: [...byKey.values()], from: arrived.find(({ from }) => from !== ticketId)?.from ?? null }
}

/** Whether any station has to do with a ticket. */
export const concerns = (slip: KitchenOrder, ticketId: string): boolean =>
  slip.ticketId === ticketId || slip.left?.some(({ to }) => to === ticketId) === true

/** What each station makes for a ticket. */
export function stationPictures(state: State, ticketId: string): Map<string, SlipLine[]> {
  // Read for each station: months of other tickets' slips are put aside first.
  const kitchenOrders = (state.kitchenOrders ?? []).filter((slip) => concerns(slip, ticketId))
  const table = { ...state, kitchenOrders }
  const stations = new Set(kitchenOrders.map(({ stationId }) => stationId))
  return new Map([...stations].map((id) => [id, stationPicture(table, ticketId, id).lines]))
}

/** Whether a station has had such a dish: its choices were made then, by the menu of then. */
export function wasSent(state: State, ticketId: string, line: BasketLine): boolean {
  const sent = [...stationPictures(state, ticketId).values()].flat().map(({ key }) => dishOfKey(key))
  return slipDishes(state, [line]).some(({ key }) => sent.includes(key))
}

/**
 * Dishes go from one ticket to another, and with them what the stations made: nothing is cooked twice, and nothing that
 * somebody takes back is forgotten. `take` says how many of a dish go, at most what this slip stands for.
 */
function handOver(
  state: State,
  from: string,
  to: string | null,
  take: (stationId: string, key: string, most: number) => number,
): void {
  if (!state.kitchenOrders?.length) return
  const gone = (key: string, quantity: number): Handed => ({ key, quantity, ...(to !== null && { to }) })
  const latest = new Map(
    state.kitchenOrders.filter((slip) => slip.ticketId === from).map((slip) => [slip.stationId, slip]),
  )
  state.kitchenOrders = state.kitchenOrders.map((slip) => {
    const isLatest = latest.get(slip.stationId) === slip
    if (!isLatest && !slip.left?.some((row) => row.to === from)) return slip
    const onTheirWay = (slip.left ?? []).flatMap((row): Handed[] => {
      const going = row.to === from ? take(slip.stationId, row.key, row.quantity) : 0
      const staying = roundQuantity(row.quantity - going)
      return [...(staying > 0 ? [{ ...row, quantity: staying }] : []), ...(going > 0 ? [gone(row.key, going)] : [])]
    })
    const own = (isLatest ? slipPicture(slip) : []).flatMap(({ key, quantity }): Handed[] => {
      const going = take(slip.stationId, key, quantity)
      return going > 0 ? [gone(key, going)] : []
    })
    const left = [...onTheirWay, ...own]
    return left.length ? { ...slip, left } : slip
  })
}

/** As many of each dish as `asked` says, wherever the station has them from. */
function upTo(asked: (key: string, stationId: string) => number) {
  const taken = new Map<string, number>()
  return (stationId: string, key: string, most: number): number => {
    const row = `${stationId} ${key}`
    const before = taken.get(row) ?? 0
    const now = Math.min(most, roundQuantity(asked(key, stationId) - before))
    taken.set(row, roundQuantity(before + now))
    return now
  }
}

/** All that stations have of these lines, with the options that another one prepares. */
function allOf(state: State, lines: readonly BasketLine[]) {
  const dishes = new Map(slipDishes(state, lines).map(({ key, quantity }) => [key, quantity]))
  return (key: string): number => dishes.get(dishOfKey(key)) ?? 0
}

interface Parted {
  gone: readonly BasketLine[]
  kept: readonly BasketLine[]
}

/**
 * The dishes that leave a ticket, as the cook knows them. A note or options may have changed since one was sent: then it is
 * one that no line left behind asks for.
 */
function asSent(state: State, made: readonly SlipLine[], { gone, kept }: Parted): (key: string) => number {
  const sent = new Map<string, SlipLine>()
  for (const line of made) {
    const key = dishOfKey(line.key)
    if (line.quantity > (sent.get(key)?.quantity ?? 0)) sent.set(key, line)
  }
  const stillAsked = allOf(state, kept)
  const dishes = slipDishes(state, gone)
  const leaving = new Map(dishes.map(({ key, quantity }) => [key, quantity]))
  for (const dish of dishes) {
    let unknown = dish.quantity - (sent.get(dish.key)?.quantity ?? 0)
    for (const [key, line] of sent) {
      if (dishKey(line) !== dishKey(dish)) continue
      const known = leaving.get(key) ?? 0
      const changed = Math.max(0, Math.min(unknown, line.quantity - known - stillAsked(key)))
      leaving.set(key, roundQuantity(known + changed))
      unknown -= changed
    }
  }
  return (key) => leaving.get(dishOfKey(key)) ?? 0
}

/**
 * Some guests pay for themselves: what was sent of their lines goes along, and what the others have no use for. Where
 * lines don't remember what they sent, those who leave were served first.
 */
export function takeFromStations(state: State, source: Ticket, newId: string, lines: Parted): void {
  const made = stationPictures(state, source.id)
  const going = asSent(state, [...made.values()].flat(), lines)
  const staying = allOf(state, lines.kept)
  const sent = lines.gone.flatMap((line) => lineSent(line)?.parts ?? [])
  const remembered = (key: string, stationId: string): number => {
    const own = sum(sent, (part) => (part.key === key && part.stationIds.includes(stationId) ? part.quantity : 0))
    const had = made.get(stationId)?.find((line) => line.key === key)?.quantity ?? 0
    return Math.min(going(key), Math.max(own, had - staying(key)))
  }
  handOver(state, source.id, newId, upTo(source.lines.some(lineSent) ? remembered : going))
}

/** What was paid is eaten: no station has to cancel it. */
export function forgetPaid(state: State, ticketId: string, lines: Parted): void {
  const made = [...stationPictures(state, ticketId).values()].flat()
  if (made.length) handOver(state, ticketId, null, upTo(asSent(state, made, lines)))
}

/** Tables become one: the stations made it all for the one that stays. */
export function joinAtStations(state: State, targetId: string, tickets: readonly Ticket[]): void {
  for (const { id } of tickets) if (id !== targetId) handOver(state, id, targetId, (_station, _key, most) => most)
}

/** The slips just written say whose dishes they are now. */
export function settleArrivals(state: State, ticketId: string, stationIds: readonly string[]): void {
  state.kitchenOrders = (state.kitchenOrders ?? []).map((slip) => {
    if (!stationIds.includes(slip.stationId) || !slip.left?.some(({ to }) => to === ticketId)) return slip
    return { ...slip, left: slip.left.map(({ to, ...row }) => (to && to !== ticketId ? { ...row, to } : row)) }
  })
}
