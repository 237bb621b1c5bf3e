import { fail } from '../core/errors.ts'
import { sum } from '../core/money.ts'
import { rowById, rowsWith } from '../core/row-index.ts'
import { assertId } from '../core/validate.ts'
import type { Engagement, OpenStatus } from '../orders/rows.ts'
import type { State } from '../state/model.ts'
import { deposits, findDeposit, type HeldDeposit } from './deposits.ts'
import type { Deposit } from './rows.ts'

/** Customers' orders as everybody reads them: the open ones, the closed ones, and the money held for each. */

export const OPEN_STATUSES = ['to_make', 'ready', 'no_show'] as const satisfies readonly OpenStatus[]
export const CLOSED_STATUSES = ['picked_up', 'cancelled'] as const

export const openEngagements = ({ engagements = [] }: State): readonly Engagement[] => engagements
export const archivedEngagements = ({ engagementArchive = [] }: State): readonly Engagement[] => engagementArchive
export const allEngagements = (state: State): Engagement[] => [...openEngagements(state), ...archivedEngagements(state)]

export const findEngagement = (state: State, id: unknown): Engagement | null =>
  rowById(state.engagements, id) ?? rowById(state.engagementArchive, id) ?? null

export const isClosed = ({ status }: Pick<Engagement, 'status'>): boolean =>
  (CLOSED_STATUSES as readonly string[]).includes(status)

/** Whether somebody still had to make it when it was last looked at, also once it is closed. */
export const wasToMake = (engagement: Engagement | null): boolean =>
  engagement?.log.findLast(({ status }) => (OPEN_STATUSES as readonly string[]).includes(status))?.status === 'to_make'

export function openEngagement(state: State, value: unknown, path: string): Engagement {
  const id = assertId(value, path)
  const engagement = findEngagement(state, id)
  if (!engagement) return fail('UNKNOWN_ENGAGEMENT', `${path} references unknown engagement "${id}"`)
  if (isClosed(engagement)) fail('ENGAGEMENT_CLOSED', `${path}: engagement "${id}" is "${engagement.status}"`)
  return engagement
}

export const engagementDeposits = (state: State, id: string): HeldDeposit[] =>
  rowsWith(state.valueReceipts as Deposit[] | undefined, 'engagementId', id).flatMap(
    (row) => findDeposit(state, row.id) ?? [],
  )

const left = ({ remaining }: HeldDeposit) => Math.max(0, remaining)

/** What its deposits still hold, and what was paid into them. */
export const engagementHeld = (state: State, id: string): number => sum(engagementDeposits(state, id), left)
export const engagementPaid = (state: State, id: string): number =>
  sum(engagementDeposits(state, id), ({ amount }) => amount)

/** @public */
export function paymentStatus(
  state: State,
  { id, total }: Pick<Engagement, 'id' | 'total'>,
): 'none' | 'deposit' | 'paid' {
  const held = engagementHeld(state, id)
  if (held <= 0) return 'none'
  return held >= total ? 'paid' : 'deposit'
}

/**
 * All that customers paid ahead, for an order or not.
 * @public
 */
export const depositLiability = (state: State): number => sum(deposits(state), left)

/** What a deposit must keep to so that an order holds it. */
export function assertEngagementDeposit(state: State, engagementId: string, customerId: string, amount: number): void {
  const { total, ...engagement } = openEngagement(state, engagementId, 'data.engagementId')
  if (engagement.customerId !== customerId) {
    fail('DEPOSIT_CUSTOMER_MISMATCH', `data.engagementId: engagement "${engagementId}" belongs to another customer`)
  }
  const held = engagementHeld(state, engagementId)
  if (held + amount > total) {
    fail('DEPOSIT_EXCEEDS_TOTAL', `${held} held + ${amount} exceeds the ${total} of engagement "${engagementId}"`)
  }
}
