import { roundQuantity } from '../core/validate.ts'
import type { KitchenOrder, SlipLine } from './rows.ts'

/**
 * Removed dishes are sent as negative quantities. Cooks see them struck out on the slip that ordered them; this finds
 * that slip, even if the guests have paid or merged tables since.
 */

export interface StruckOut {
  /** The cancelled quantity of a line. */
  quantityOf(line: SlipLine): number
  /** The slips where a negative line is struck out; empty if not all of it was found. */
  slipsOf(line: SlipLine): readonly KitchenOrder[]
}

/** True if the station itself had cancelled the dish, and needn't be told. */
export function stationCancelled(struck: StruckOut, line: SlipLine): boolean {
  const slips = struck.slipsOf(line)
  return slips.length > 0 && slips.every(({ status }) => status === 'cancelled')
}

const guestsId = ({ ticketId, saleId }: KitchenOrder): string | undefined => ticketId ?? saleId

/** Lines on a slip of the pass name the station that makes the dish. */
type Dish = Pick<SlipLine, 'key' | 'stationId'>

const passLineKey = ({ sendId }: KitchenOrder, pass: string, { key, stationId }: Dish): string =>
  [sendId, pass, stationId, key].join(' ')

const isBegun = ({ statusHistory }: KitchenOrder, at: string): boolean =>
  statusHistory.some(({ status, at: since }) => status !== 'new' && since <= at)

const wasCancelled = ({ status, closedAt = '', answered }: KitchenOrder, at: string): boolean =>
  status === 'cancelled' && closedAt <= at && !(answered?.again && answered.at <= at)

/**
 * The slips that may have a dish removed `at` that time, the likeliest first: those that the station had cancelled,
 * those not begun, then the others. Leaves out slips that were done by then.
 */
function likeliestFirst(slips: readonly KitchenOrder[], at: string): KitchenOrder[] {
  const latest = slips.toReversed()
  const open = latest.filter(({ closedAt }) => !closedAt || closedAt > at)
  return [
    ...latest.filter((slip) => wasCancelled(slip, at)),
    ...open.filter((slip) => !isBegun(slip, at)),
    ...open.filter((slip) => isBegun(slip, at)),
  ]
}

/** Finds the lines on which removed dishes are struck out. `slips` must be in the order in which they were written. */
export function findStruckOut(slips: readonly KitchenOrder[]): StruckOut {
  // Kitchen screens call this often, and usually nothing is cancelled.
  if (!slips.some(({ lines }) => lines.some(({ quantity }) => quantity < 0)))
    return { quantityOf: () => 0, slipsOf: () => [] }
  const struck = new Map<SlipLine, number>()
  const slipsByLine = new Map<SlipLine, readonly KitchenOrder[]>()
  const passes = new Set(slips.flatMap(({ kind, stationId }) => (kind === 'expo' ? stationId : [])))
  const slipsByPassLine = new Map<string, readonly KitchenOrder[]>()
  const slipsByGuests = new Map<string, KitchenOrder[]>()
  const arrivalsByGuests = new Map<string, Array<{ stationId: string; from: string; key: string; quantity: number }>>()
  for (const { stationId, ticketId, left = [] } of slips) {
    for (const { to, saleId, key, quantity } of left) {
      const guests = to ?? saleId
      if (!guests || !ticketId) continue
      arrivalsByGuests.set(guests, [
        ...(arrivalsByGuests.get(guests) ?? []),
        { stationId, from: ticketId, key, quantity },
      ])
    }
  }
  const quantityOf = (line: SlipLine) => struck.get(line) ?? 0

  /** Strikes out up to `limit` of a dish, and returns how many were found. */
  function strike(candidates: readonly KitchenOrder[], dish: Dish, limit: number, found: Set<KitchenOrder>): number {
    let remaining = limit
    for (const slip of candidates) {
      for (const line of slip.lines) {
        const matches = line.key === dish.key && (line.stationId ?? slip.stationId) === dish.stationId
        const taken = matches ? Math.min(remaining, roundQuantity(line.quantity - quantityOf(line))) : 0
        if (taken <= 0) continue
        struck.set(line, roundQuantity(quantityOf(line) + taken))
        found.add(slip)
        remaining = roundQuantity(remaining - taken)
      }
    }
    return roundQuantity(limit - remaining)
  }

  /**
   * Strikes out a line on a `board`: its station's or that of a pass. Searches the guests' own slips, then those of the
   * tickets that their dishes came from, there for as many as came.
   */
  function strikeLine(slip: KitchenOrder, line: SlipLine, board: string): void {
    const { stationId, createdAt } = slip
    const { key, quantity } = line
    const found = new Set<KitchenOrder>()
    const sources = [{ guests: guestsId(slip) ?? '', limit: -quantity }]
    const visited = new Set<string>()
    let remaining = -quantity
    for (const { guests, limit } of sources) {
      if (visited.has(guests) || remaining <= 0) continue
      visited.add(guests)
      const ordered = slipsByGuests.get(guests)?.filter((other) => other.stationId === board) ?? []
      const candidates = likeliestFirst(ordered, createdAt)
      remaining = roundQuantity(remaining - strike(candidates, { key, stationId }, Math.min(remaining, limit), found))
      for (const row of arrivalsByGuests.get(guests) ?? []) {
        if (row.stationId === stationId && row.key === key)
          sources.push({ guests: row.from, limit: Math.min(limit, row.quantity) })
      }
    }
    if (remaining) return
    if (board === stationId) slipsByLine.set(line, [...found])
    else slipsByPassLine.set(passLineKey(slip, board, { key, stationId }), [...found])
  }

  for (const slip of slips) {
    const guests = guestsId(slip)
    if (!guests) continue
    for (const line of slip.lines) {
      if (line.quantity >= 0) continue
      // The pass follows what the station's own slip strikes out.
      if (line.stationId) slipsByLine.set(line, slipsByPassLine.get(passLineKey(slip, slip.stationId, line)) ?? [])
      else for (const board of [slip.stationId, ...passes]) strikeLine(slip, line, board)
    }
    const before = slipsByGuests.get(guests)
    if (before) before.push(slip)
    else slipsByGuests.set(guests, [slip])
  }
  return { quantityOf, slipsOf: (line) => slipsByLine.get(line) ?? [] }
}
