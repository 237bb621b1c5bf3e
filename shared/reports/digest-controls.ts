import { getOrCreate, groupBy } from '../core/groups.ts'
import { rowById } from '../core/row-index.ts'
import { findById } from '../core/validate.ts'
import { addSums, type Sums, zeroSums } from '../receipts/amounts.ts'
import { isSeededReason, type ReasonType, type SeededReason } from '../schemas/reasons.ts'
import type { State } from '../state/model.ts'
import { stateReasons } from '../state/reasons.ts'
import type { SalesBreakdown } from './breakdown.ts'
import type { ControlRow, ControlType } from './control.ts'
import { sumAmounts } from './groups.ts'
import { approverOf, type Person, personOf, shiftPeople } from './people.ts'

/** The shop's own words, or the key of a reason that each reader sees in their own language. */
export type ReasonText = { reason: string; reasonKey?: never } | { reasonKey: SeededReason; reason?: never }

/** The shop's name for a reason, the key of one that every shop has, or else the typed text. */
export function reasonTextOrKey(
  state: State,
  { reasonId, reason }: { reasonId?: string | null; reason?: string },
  type: ReasonType,
): ReasonText {
  const row = findById(stateReasons(state), reasonId)
  if (row?.name) return { reason: row.name }
  const seededReason = `${row?.type ?? type}.${row?.key}`
  return isSeededReason(seededReason) ? { reasonKey: seededReason } : { reason: reason ?? '' }
}

/** A void, or the comps of one person on a receipt. */
interface ControlEvent {
  type: ControlType
  reasonId: string | null
  reason: string
  amount: number
  /** Staff ids. `approver` is null unless somebody else approved it, and `keeper` is whose shift it was. */
  doer: string
  approver: string | null
  keeper: string
}

/** Staff id of the shift's keeper or, without a shift, of who made the void or comp. */
function keeperOf(state: State, { ref, shiftId, staffId }: ControlRow): string {
  const keeper = shiftId && (rowById(state.sales, ref)?.staffId ?? rowById(state.shifts, shiftId)?.staffId)
  return keeper || staffId
}

/** Joins the lines that one person voided or comped on one receipt. */
export function controlEvents(state: State, { voids }: SalesBreakdown): ControlEvent[] {
  const eventKey = ({ ref, staffId, promisedAt }: ControlRow) => `${ref} ${staffId} ${promisedAt}`
  return [...groupBy(voids.rows, eventKey).values()].map((rows) => {
    const [first] = rows
    const { type, reasonId, reason, staffId: doer, at, promisedAt = at } = first
    const amount = sumAmounts(rows, (row) => row.amount)
    const approver = approverOf(state, doer, promisedAt)
    return { type, reasonId, reason, amount, doer, approver, keeper: keeperOf(state, first) }
  })
}

/** Adds up events with the same reason and the same people. */
export function controlGroups(state: State, events: readonly ControlEvent[]) {
  const groupKey = ({ type, reasonId, reason, doer, approver, keeper }: ControlEvent) =>
    [type, reasonId ?? reason, keeper, doer, approver].join('\n')
  return [...groupBy(events, groupKey).values()]
    .map((group) => {
      const { type, doer, approver, keeper } = group[0]
      return {
        type,
        ...reasonTextOrKey(state, group[0], type),
        ...shiftPeople(state, keeper, doer, approver),
        count: group.length,
        amount: sumAmounts(group, (event) => event.amount),
      }
    })
    .sort((a, b) => (a.type === b.type ? b.amount - a.amount : a.type < b.type ? -1 : 1))
}

export type ControlGroup = ReturnType<typeof controlGroups>[number]

const WEEK_SUMS = ['voids', 'voidAmount', 'comps', 'compAmount', 'differences', 'differenceAmount'] as const
export type WeekRow = Sums<typeof WEEK_SUMS> & { staff: Person }

/** Voids, comps and cash differences of a week, by staff member. */
export function weekRows(
  state: State,
  events: readonly ControlEvent[],
  closedShifts: ReadonlyArray<{ staffId: string; difference?: number }>,
): WeekRow[] {
  const rows = new Map<string, WeekRow>()
  const memberRow = (id: string) =>
    getOrCreate(rows, id, () => ({ staff: personOf(state, id), ...zeroSums(WEEK_SUMS) }))
  for (const { type, doer, amount } of events) {
    if (type === 'comp') addSums(memberRow(doer), { comps: 1, compAmount: amount })
    else addSums(memberRow(doer), { voids: 1, voidAmount: amount })
  }
  for (const { staffId, difference } of closedShifts) {
    if (difference) addSums(memberRow(staffId), { differences: 1, differenceAmount: Math.abs(difference) })
  }
  const totalAmount = (row: WeekRow) => row.voidAmount + row.compAmount + row.differenceAmount
  return [...rows.values()].sort((a, b) => totalAmount(b) - totalAmount(a))
}
