import { OWNER_KEYS } from '../access/owner-key.ts'
import { newestWith } from '../core/row-index.ts'
import { findById } from '../core/validate.ts'
import { approvalDay, utcDayOrEmpty } from '../receipts/written.ts'
import type { Trace } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { findEngagement } from '../value/orders.ts'

/** Whom reports name for a row: who did it, who let them, and who kept the shift that it stands in. */

interface Signed {
  actor?: string
  staffId?: string | null
  archived?: boolean
}

/** Who did what a row tells. On money, `staffId` is the keeper of its drawer; on a receipt of an earlier system, its author. */
export const doerOf = ({ actor, staffId, archived }: Signed): string =>
  (archived ? staffId : (actor ?? staffId)) ?? 'unknown'

export const staffNameOf = (state: State, id: string | null | undefined) => findById(state.staff, id)?.name ?? null

export function personOf(state: State, id: string | null | undefined) {
  const name = staffNameOf(state, id)
  // The owner's access key is no member of the staff.
  return { id: id ?? null, name, ownerKey: name === null && OWNER_KEYS.includes(id ?? '') }
}

export type Person = ReturnType<typeof personOf>

/** What happened in a shift: `staff` kept it, `by` did it, and whoever had to agree, the last two where that is another person. */
export interface InShift {
  staff: Person
  by: Person | null
  agreed?: Person
}

export const inShift = (state: State, keeper: string, doer: string, approver: string | null): InShift => ({
  staff: personOf(state, keeper),
  by: doer === keeper ? null : personOf(state, doer),
  ...(approver && { agreed: personOf(state, approver) }),
})

/** Who let somebody do something, where that is another person: what a command wrote has its time and its author. */
export function approverOf(state: State, doer: string, at: string): string | null {
  for (const { actor, at: time, approval } of newestWith(state.audit ?? [], approvalDay, utcDayOrEmpty(at))) {
    if (actor === doer && time === at && approval) return approval.staffId === doer ? null : approval.staffId
  }
  return null
}

/** Who promised a line of an order at its price: nobody who changes its day or another line, or hands it over, gave it away. */
export function promisedBy(
  state: State,
  { engagementId }: { engagementId?: string },
  { engagementLineId }: { engagementLineId?: number },
): Pick<Trace, 'actor' | 'at'> | undefined {
  const order = engagementLineId === undefined ? null : findEngagement(state, engagementId)
  return order?.lines.find(({ id }) => id === engagementLineId)?.given ?? order?.log[0]
}
