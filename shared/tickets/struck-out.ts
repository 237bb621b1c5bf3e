import { roundQuantity } from '../core/validate.ts'
import type { KitchenOrder, SlipLine } from './rows.ts'

/**
 * A dish that is taken off gets a slip with a negative quantity. Cooks want to see it struck out on the slip that ordered it: this
 * finds that one, also where its guests joined another table or paid meanwhile.
 */

export interface StruckOut {
  /** How much of a line was cancelled later. */
  of(line: SlipLine): number
  /** The slips on which a negative line is struck out; none where they don't have all of it. */
  struckOn(line: SlipLine): readonly KitchenOrder[]
}

/** Whether a line only takes off what its station had cancelled itself, and needn't hear of. */
export function stationKnows(off: StruckOut, line: SlipLine): boolean {
  const on = off.struckOn(line)
  return on.length > 0 && on.every(({ status }) => status === 'cancelled')
}

/** Whose dishes a slip is about: those of a table, or of a sale. */
const tableOrSale = ({ ticketId, saleId }: KitchenOrder): string | undefined => ticketId ?? saleId

/** On the slip of a pass, each line names the station that makes it. */
type Dish = Pick<SlipLine, 'key' | 'stationId'>

const onPass = ({ sendId }: KitchenOrder, pass: string, { key, stationId }: Dish): string =>
  [sendId, pass, stationId, key].join(' ')

const isBegun = ({ statusHistory }: KitchenOrder, at: string): boolean =>
  statusHistory.some(({ status, at: since }) => status !== 'new' && since <= at)

/** The station itself had said that it doesn't make it. */
const wasTurnedDown = ({ status, closedAt = '', answered }: KitchenOrder, at: string): boolean =>
  status === 'cancelled' && closedAt <= at && !(answered?.again && answered.at <= at)

/** Slips from which a dish is struck out, in this order: those that their station had cancelled, those not begun, the others. */
function likeliest(slips: readonly KitchenOrder[], at: string): KitchenOrder[] {
  const latest = slips.toReversed()
  const open = latest.filter(({ closedAt }) => !closedAt || closedAt > at)
  return [
    ...latest.filter((slip) => wasTurnedDown(slip, at)),
    ...open.filter((slip) => !isBegun(slip, at)),
    ...open.filter((slip) => isBegun(slip, at)),
  ]
}

/** The slips must be in the order in which they were written. */
export function struckOut(slips: readonly KitchenOrder[]): StruckOut {
  // Mostly nothing is cancelled, and kitchen screens ask all the time.
  if (!slips.some(({ lines }) => lines.some(({ quantity }) => quantity < 0))) return { of: () => 0, struckOn: () => [] }
  const off = new Map<SlipLine, number>()
  const places = new Map<SlipLine, readonly KitchenOrder[]>()
  const passes = new Set(slips.flatMap(({ kind, stationId }) => (kind === 'expo' ? stationId : [])))
  const onPasses = new Map<string, readonly KitchenOrder[]>()
  const written = new Map<string, KitchenOrder[]>()
  const arrived = new Map<string, Array<{ stationId: string; from: string; key: string; quantity: number }>>()
  for (const { stationId, ticketId, left = [] } of slips) {
    for (const { to, saleId, key, quantity } of left) {
      const guests = to ?? saleId
      if (!guests || !ticketId) continue
      arrived.set(guests, [...(arrived.get(guests) ?? []), { stationId, from: ticketId, key, quantity }])
    }
  }
  const of = (line: SlipLine) => off.get(line) ?? 0

  /** Strikes out up to `most` of a dish on these slips, and tells how many it found. */
  function strike(from: readonly KitchenOrder[], dish: Dish, most: number, found: Set<KitchenOrder>): number {
    let due = most
    for (const slip of from) {
      for (const line of slip.lines) {
        const isIt = line.key === dish.key && (line.stationId ?? slip.stationId) === dish.stationId
        const taken = isIt ? Math.min(due, roundQuantity(line.quantity - of(line))) : 0
        if (taken <= 0) continue
        off.set(line, roundQuantity(of(line) + taken))
        found.add(slip)
        due = roundQuantity(due - taken)
      }
    }
    return roundQuantity(most - due)
  }

  /**
   * Strikes a line out on a `board`, its station's own or that of a pass: on the slips of these guests, then on those of the tickets
   * from which their dishes came, as many as came.
   */
  function cancel(slip: KitchenOrder, line: SlipLine, board: string): void {
    const { stationId, createdAt } = slip
    const { key, quantity } = line
    const found = new Set<KitchenOrder>()
    const ways = [{ guests: tableOrSale(slip) ?? '', most: -quantity }]
    const known = new Set<string>()
    let due = -quantity
    for (const { guests, most } of ways) {
      if (known.has(guests) || due <= 0) continue
      known.add(guests)
      const ordered = written.get(guests)?.filter((other) => other.stationId === board) ?? []
      const theirs = likeliest(ordered, createdAt)
      due = roundQuantity(due - strike(theirs, { key, stationId }, Math.min(due, most), found))
      for (const row of arrived.get(guests) ?? []) {
        if (row.stationId === stationId && row.key === key)
          ways.push({ guests: row.from, most: Math.min(most, row.quantity) })
      }
    }
    if (due) return
    if (board === stationId) places.set(line, [...found])
    else onPasses.set(onPass(slip, board, { key, stationId }), [...found])
  }

  for (const slip of slips) {
    const guests = tableOrSale(slip)
    if (!guests) continue
    for (const line of slip.lines) {
      if (line.quantity >= 0) continue
      // A pass is told too, but there the slip of the station itself strikes the dish out.
      if (line.stationId) places.set(line, onPasses.get(onPass(slip, slip.stationId, line)) ?? [])
      else for (const board of [slip.stationId, ...passes]) cancel(slip, line, board)
    }
    const before = written.get(guests)
    if (before) before.push(slip)
    else written.set(guests, [slip])
  }
  return { of, struckOn: (line) => places.get(line) ?? [] }
}
