import { groupBy } from '../core/groups.ts'
import { rowById } from '../core/row-index.ts'
import { findById } from '../core/validate.ts'
import { addSums, getOrCreate, type Sums, zeroSums } from '../receipts/amounts.ts'
import { isSeededReason, type ReasonType, type SeededReason } from '../schemas/reasons.ts'
import type { State } from '../state/model.ts'
import { stateReasons } from '../state/reasons.ts'
import type { SalesBreakdown } from './breakdown.ts'
import type { ControlRow, ControlType } from './control.ts'
import { amountsOf } from './groups.ts'
import { approverOf, inShift, type Person, personOf } from './who.ts'

/** The shop's own words, or the key of a reason that each reader sees in their own language. */
export type ReasonText = { reason: string; reasonKey?: never } | { reasonKey: SeededReason; reason?: never }

/** The shop's own words for a reason; a seeded one is named by its key, for each reader to translate. */
export function reasonText(
  state: State,
  { reasonId, reason }: { reasonId?: string | null; reason?: string },
  type: ReasonType,
): ReasonText {
  const row = findById(stateReasons(state), reasonId)
  if (row?.name) return { reason: row.name }
  const seeded = `${row?.type ?? type}.${row?.key}`
  return isSeededReason(seeded) ? { reasonKey: seeded } : { reason: reason ?? '' }
}

/** One voided sale or deleted ticket, or what one person gave away on a receipt. */
interface ControlEvent {
  type: ControlType
  reasonId: string | null
  reason: string
  amount: number
  /** Who did it, who let them where they had to ask, and who kept the shift that it stands in. */
  doer: string
  approver: string | null
  keeper: string
}

/** Where nobody opens shifts, nobody keeps one. */
function keeperOf(state: State, { ref, shiftId, staffId }: ControlRow): string {
  const keeper = shiftId && (rowById(state.sales, ref)?.staffId ?? rowById(state.shifts, shiftId)?.staffId)
  return keeper || staffId
}

export function controlEvents(state: State, { voids }: SalesBreakdown): ControlEvent[] {
  const given = ({ ref, staffId, promisedAt }: ControlRow) => `${ref} ${staffId} ${promisedAt}`
  return [...groupBy(voids.rows, given).values()].map((rows) => {
    const [first] = rows
    const { type, reasonId, reason, staffId: doer, at, promisedAt = at } = first
    const amount = amountsOf(rows, (row) => row.amount)
    const approver = approverOf(state, doer, promisedAt)
    return { type, reasonId, reason, amount, doer, approver, keeper: keeperOf(state, first) }
  })
}

export function controlGroups(state: State, events: readonly ControlEvent[]) {
  const key = ({ type, reasonId, reason, doer, approver, keeper }: ControlEvent) =>
    [type, reasonId ?? reason, keeper, doer, approver].join('\n')
  return [...groupBy(events, key).values()]
    .map((group) => {
      const { type, doer, approver, keeper } = group[0]
      return {
        type,
        ...reasonText(state, group[0], type),
        ...inShift(state, keeper, doer, approver),
        count: group.length,
        amount: amountsOf(group, (event) => event.amount),
      }
    })
    .sort((a, b) => (a.type === b.type ? b.amount - a.amount : a.type < b.type ? -1 : 1))
}

export type ControlGroup = ReturnType<typeof controlGroups>[number]

const OF_WEEK = ['voids', 'voidAmount', 'comps', 'compAmount', 'differences', 'differenceAmount'] as const
export type WeekRow = Sums<typeof OF_WEEK> & { staff: Person }

/** Seven days by member: what they voided and gave away, and by how much their counts were off. */
export function weekRows(
  state: State,
  events: readonly ControlEvent[],
  counts: ReadonlyArray<{ staffId: string; difference?: number }>,
): WeekRow[] {
  const rows = new Map<string, WeekRow>()
  const of = (id: string) => getOrCreate(rows, id, () => ({ staff: personOf(state, id), ...zeroSums(OF_WEEK) }))
  for (const { type, doer, amount } of events) {
    if (type === 'comp') addSums(of(doer), { comps: 1, compAmount: amount })
    else addSums(of(doer), { voids: 1, voidAmount: amount })
  }
  for (const { staffId, difference } of counts) {
    if (difference) addSums(of(staffId), { differences: 1, differenceAmount: Math.abs(difference) })
  }
  const weight = (row: WeekRow) => row.voidAmount + row.compAmount + row.differenceAmount
  return [...rows.values()].sort((a, b) => weight(b) - weight(a))
}
