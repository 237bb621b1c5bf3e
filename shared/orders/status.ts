/*
 * Moves an open order to another open status and records the move in the order's log. The order is
 * looked up first, because the check of the settings needs its kind and stored row. The editable
 * row is requested after the checks, so a refused command doesn't get as far as changing the
 * order.
 */
import { fail } from '../core/errors.ts'
import { editRow } from '../core/row-index.ts'
import { allowKeys, assertEnum } from '../core/validate.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { parseGivenReason } from '../value/named-account.ts'
import { OPEN_STATUSES, requireOpenEngagement } from '../value/orders.ts'
import { eventTrace } from './record.ts'
import type { Engagement, OpenStatus } from './rows.ts'
import { assertOrdersEnabled } from './settings.ts'

interface OrderMark {
  id: string
  status: OpenStatus
  reason?: string | null
  reasonId?: string | null
}

/** Open orders may change from any open status to any other. */
export function setEngagementStatus(state: State, command: Command<OrderMark>): Engagement {
  const data = allowKeys(command.data, ['id', 'status', 'reason', 'reasonId'], 'data')
  const stored = requireOpenEngagement(state, data.id, 'data.id')
  assertOrdersEnabled(state, stored.kind, stored)
  const status = assertEnum(data.status, OPEN_STATUSES, 'data.status')
  // Exactly at the due time the mark is accepted.
  if (status === 'no_show' && Date.parse(command.at) < Date.parse(stored.dueAt)) {
    fail('NO_SHOW_TOO_EARLY', `engagement "${stored.id}" is due at ${stored.dueAt}`)
  }
  // Without a reason the log entry has no reason fields, and a `reasonId` sent alone isn't
  // recorded.
  const reasonData = data.reason == null ? {} : parseGivenReason(data)
  const engagement = editRow(state.engagements ?? [], stored)
  engagement.status = status
  engagement.log.push({ status, ...eventTrace(command), ...reasonData })
  return engagement
}
