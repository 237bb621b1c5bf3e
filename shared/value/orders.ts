/*
 * Looks up customers' orders in two lists of the state, the current ones and the archive, and
 * works out how much deposit money stands behind an order. Nothing is stored here: amounts held
 * are summed anew from the deposits at each call, so they follow whatever the deposit lookup
 * reports. The guards at the end build on these reads and fail before a new deposit is accepted
 * for a closed order, for another customer or above the order's total.
 */
import { fail } from '../core/errors.ts'
import { sum } from '../core/money.ts'
import { rowById, rowsWith } from '../core/row-index.ts'
import { assertId } from '../core/validate.ts'
import type { Engagement, OpenStatus } from '../orders/rows.ts'
import type { State } from '../state/model.ts'
import { deposits, findDeposit, type HeldDeposit } from './deposits.ts'
import type { Deposit } from './rows.ts'

/** Customers' orders, open and archived, and the deposits held for them. */

export const OPEN_STATUSES = ['to_make', 'ready', 'no_show'] as const satisfies readonly OpenStatus[]
export const CLOSED_STATUSES = ['picked_up', 'cancelled'] as const

export const openEngagements = ({ engagements = [] }: State): readonly Engagement[] => engagements
export const archivedEngagements = ({ engagementArchive = [] }: State): readonly Engagement[] => engagementArchive
export const allEngagements = (state: State): Engagement[] => [...openEngagements(state), ...archivedEngagements(state)]

/**
 * Current orders are searched before the archive, so a current row wins if an id is in both.
 */
export const findEngagement = (state: State, id: unknown): Engagement | null =>
  rowById(state.engagements, id) ?? rowById(state.engagementArchive, id) ?? null

/**
 * The status decides, not the list: an order with a closed status that is still among the current
 * ones counts as closed.
 */
export const isClosed = ({ status }: Pick<Engagement, 'status'>): boolean =>
  (CLOSED_STATUSES as readonly string[]).includes(status)

/** True if the last open status was `to_make`, also after the order was closed. */
export const wasToMake = (engagement: Engagement | null): boolean =>
  engagement?.log.findLast(({ status }) => (OPEN_STATUSES as readonly string[]).includes(status))?.status === 'to_make'

/**
 * The archive is searched too, so an archived closed order is reported as closed and not as
 * unknown.
 */
export function requireOpenEngagement(state: State, value: unknown, path: string): Engagement {
  const id = assertId(value, path)
  const engagement = findEngagement(state, id)
  if (!engagement) return fail('UNKNOWN_ENGAGEMENT', `${path} references unknown engagement "${id}"`)
  if (isClosed(engagement)) fail('ENGAGEMENT_CLOSED', `${path}: engagement "${id}" is "${engagement.status}"`)
  return engagement
}

/**
 * The index yields rows by order id alone, whatever their type. Those for which `findDeposit` has
 * no result drop out through the empty array.
 */
export const engagementDeposits = (state: State, id: string): HeldDeposit[] =>
  rowsWith(state.valueReceipts as Deposit[] | undefined, 'engagementId', id).flatMap(
    (row) => findDeposit(state, row.id) ?? [],
  )

/**
 * Clamped for each deposit before summing, so one below zero doesn't reduce what the others hold:
 * 50 and -20 give 50, not 30.
 */
const remainingAmount = ({ remaining }: HeldDeposit) => Math.max(0, remaining)

/** `engagementHeld` is what is left of the deposits, `engagementPaid` what was paid in. */
export const engagementHeld = (state: State, id: string): number => sum(engagementDeposits(state, id), remainingAmount)
export const engagementPaid = (state: State, id: string): number =>
  sum(engagementDeposits(state, id), ({ amount }) => amount)

/** @public */
export function paymentStatus(
  state: State,
  { id, total }: Pick<Engagement, 'id' | 'total'>,
): 'none' | 'deposit' | 'paid' {
  // Goes by what is left, not by what was paid in. For a total of 100, 40 held gives `deposit` and
  // 100 gives `paid`. With nothing held the result is `none`, even if the total is 0.
  const heldAmount = engagementHeld(state, id)
  if (heldAmount <= 0) return 'none'
  return heldAmount >= total ? 'paid' : 'deposit'
}

/** @public */
export const depositLiability = (state: State): number => sum(deposits(state), remainingAmount)

/** A deposit must belong to the order's customer, and all deposits together may not exceed its total. */
export function assertEngagementDeposit(state: State, engagementId: string, customerId: string, amount: number): void {
  const { total, ...engagement } = requireOpenEngagement(state, engagementId, 'data.engagementId')
  if (engagement.customerId !== customerId) {
    fail('DEPOSIT_CUSTOMER_MISMATCH', `data.engagementId: engagement "${engagementId}" belongs to another customer`)
  }
  const heldAmount = engagementHeld(state, engagementId)
  // Reaching the total exactly is allowed: with 60 held of 100, another 40 passes and 41 fails.
  if (heldAmount + amount > total) {
    fail('DEPOSIT_EXCEEDS_TOTAL', `${heldAmount} held + ${amount} exceeds the ${total} of engagement "${engagementId}"`)
  }
}
