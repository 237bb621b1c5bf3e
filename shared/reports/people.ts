import { OWNER_KEYS } from '../access/owner-key.ts'
import { newestWith } from '../core/row-index.ts'
import { findById } from '../core/validate.ts'
import { approvalDay, utcDayOrEmpty } from '../receipts/written.ts'
import type { Trace } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { findEngagement } from '../value/orders.ts'

/** People whom reports name for a row: who did it, who approved it, and whose shift it was. */

interface AuthoredRow {
  actor?: string
  staffId?: string | null
  archived?: boolean
}

/**
 * Staff id of who wrote the row. On rows about money, `staffId` is the keeper of the drawer; on a receipt of an earlier
 * system, its author.
 */
export const doerOf = ({ actor, staffId, archived }: AuthoredRow): string =>
  (archived ? staffId : (actor ?? staffId)) ?? 'unknown'

export const staffNameOf = (state: State, id: string | null | undefined) => findById(state.staff, id)?.name ?? null

export function personOf(state: State, id: string | null | undefined) {
  const name = staffNameOf(state, id)
  // The owner's access key is no member of the staff.
  return { id: id ?? null, name, ownerKey: name === null && OWNER_KEYS.includes(id ?? '') }
}

export type Person = ReturnType<typeof personOf>

/**
 * `staff` kept the shift, `by` acted, and `agreed` approved it. The last two are given only if they are other people.
 */
export interface ShiftPeople {
  staff: Person
  by: Person | null
  agreed?: Person
}

export const shiftPeople = (state: State, keeper: string, doer: string, approver: string | null): ShiftPeople => ({
  staff: personOf(state, keeper),
  by: doer === keeper ? null : personOf(state, doer),
  ...(approver && { agreed: personOf(state, approver) }),
})

/** Returns the staff id of who approved the command that `doer` sent at `at`, or null if nobody else did. */
export function approverOf(state: State, doer: string, at: string): string | null {
  for (const { actor, at: time, approval } of newestWith(state.audit ?? [], approvalDay, utcDayOrEmpty(at))) {
    if (actor === doer && time === at && approval) return approval.staffId === doer ? null : approval.staffId
  }
  return null
}

/**
 * Finds who gave a line of an order its comp, and when: whoever created the order, unless it was given later. Others
 * may have changed the order's day or another line since, or handed the order over.
 */
export function findCompAuthor(
  state: State,
  { engagementId }: { engagementId?: string },
  { engagementLineId }: { engagementLineId?: number },
): Pick<Trace, 'actor' | 'at'> | undefined {
  const order = engagementLineId === undefined ? null : findEngagement(state, engagementId)
  return order?.lines.find(({ id }) => id === engagementLineId)?.given ?? order?.log[0]
}
