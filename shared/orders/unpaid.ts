import { fail } from '../core/errors.ts'
import { allowKeys, assertEnum } from '../core/validate.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { isReceiptId } from '../value/new-piece.ts'
import { engagementHeld, isClosed, openEngagements, requireOpenEngagement } from '../value/orders.ts'
import { applyCancellation } from './cancel.ts'
import type { Engagement } from './rows.ts'
import { orderSettings, ordersEnabled, policyDeposit } from './settings.ts'

/**
 * The shop server cancels orders whose deposit wasn't paid in time. It never keeps money: any deposit becomes credit.
 */

export const SERVER_ACTOR = 'server:orders'
export const AUTOCANCEL_CAUSES = ['unpaid'] as const
const REASON = 'Deposit not paid in time'

/** True if an open order's deposit wasn't paid in time, and the shop cancels such orders. */
export function unpaidOverdue(state: State, engagement: Engagement, at: string): boolean {
  const { id, depositDueAt, policy, total } = engagement
  if (!depositDueAt || isClosed(engagement) || !orderSettings(state).unpaidCancelHours) return false
  return Date.parse(at) >= Date.parse(depositDueAt) && engagementHeld(state, id) < policyDeposit(policy, total)
}

export const unpaidEngagements = (state: State, at: string): Engagement[] =>
  ordersEnabled(state) ? openEngagements(state).filter((engagement) => unpaidOverdue(state, engagement, at)) : []

/** The id depends on the order alone, so that it is cancelled once, however often this is sent. */
export const autocancelCommand = ({ id }: Pick<Engagement, 'id'>, at: string): Command => ({
  id: `server:unpaid:${id}`,
  type: 'engagement.autocancel',
  data: { id, cause: 'unpaid' },
  actor: SERVER_ACTOR,
  deviceId: 'server',
  at,
})

interface UnpaidOrder {
  id: string
  cause: (typeof AUTOCANCEL_CAUSES)[number]
}

export function autocancelEngagement(state: State, command: Command<UnpaidOrder>): Engagement {
  const data = allowKeys(command.data, ['id', 'cause'], 'data')
  if (command.actor !== SERVER_ACTOR) {
    fail('SERVER_COMMAND', 'engagement.autocancel is emitted by the server only')
  }
  const auto = assertEnum(data.cause, AUTOCANCEL_CAUSES, 'data.cause')
  const engagement = requireOpenEngagement(state, data.id, 'data.id')
  if (!unpaidOverdue(state, engagement, command.at)) {
    fail('ENGAGEMENT_NOT_OVERDUE', `engagement "${engagement.id}" is paid, or its deposit is not due yet`)
  }
  const outcome = engagementHeld(state, engagement.id) > 0 ? 'credit' : 'refund'
  // A till may have given the command's id to a receipt.
  const refundId = isReceiptId(state, command.id) ? `${command.id}:${command.at}` : command.id
  return applyCancellation(state, command, { reason: REASON, refundId }, engagement, { outcome, override: false, auto })
}
