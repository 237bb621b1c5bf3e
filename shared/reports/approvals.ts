import { type ActionKey, approvalActionText, type Money, type Translate } from '../access/approval-words.ts'
import type { Shift } from '../cash/rows.ts'
import { groupBy } from '../core/groups.ts'
import { rowById, rowsWhere } from '../core/row-index.ts'
import { findById } from '../core/validate.ts'
import type { ReceiptRow } from '../sale/receipt-rows.ts'
import type { ApprovalAction, ApprovedNeed } from '../state/command.ts'
import type { AuditRow, State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { findEngagement } from '../value/orders.ts'
import { rowOf } from './amounts.ts'
import { staffNameOf } from './control.ts'
import type { Selection } from './groups.ts'
import { labelOrder } from './order-types.ts'
import { approvalDay } from './written.ts'

type Approved = AuditRow & Required<Pick<AuditRow, 'approval'>>

/** Finds the shift of a till at a time; where members share a till and have shifts of their own, the actor's. */
function shiftFinder({ shifts }: Pick<State, 'shifts'>) {
  // Each day is asked for many times, and a shop has the shifts of years.
  const days = new Map<string, Shift[]>()
  const onDay = (day: string) =>
    rowOf(days, day, () =>
      shifts.filter(({ openedAt, closedAt }) => openedAt <= `${day}~` && (!closedAt || closedAt >= day)),
    )
  return ({ deviceId, actor, at }: AuditRow): Shift | undefined => {
    const covering = onDay(at.slice(0, 10)).filter(
      (shift) => shift.deviceId === deviceId && shift.openedAt <= at && (!shift.closedAt || shift.closedAt >= at),
    )
    return covering.find((shift) => shift.staffId === actor) ?? covering[0]
  }
}

/** Why, as it was said for what the manager allowed: it stands on whatever row that wrote. */
function reasonOf(state: State, { id, refId, at }: AuditRow, receipt: ReceiptRow | undefined): string {
  if (receipt?.type === 'REFUND') return receipt.reason ?? ''
  const details = receipt ? [receipt.ticketDiscountDetail, ...receipt.lines.map((line) => line.discountDetail)] : []
  const written: ReadonlyArray<object | undefined> = [
    rowById(state.voids, `${id}:void`),
    receipt && rowById(state.ticketPayments, `${receipt.id}:back1`),
    rowById(state.valueReceipts, refId) ?? rowById(state.valueReceipts, id),
    findEngagement(state, refId)?.log.find((event) => event.at === at),
    rowById(state.ticketPayments, id),
  ]
  const reasons = written.map((row) => (row && 'reason' in row ? String(row.reason ?? '') : ''))
  return details.find((detail) => detail?.name)?.name ?? reasons.find(Boolean) ?? ''
}

function approvalRow(state: State, row: Approved, shiftAt = shiftFinder(state)) {
  const { approval, refId, actor } = row
  // A refund may name only the sale it gives back; what it wrote has the command's own id.
  const receipt = rowById(state.sales, row.id) ?? rowById(state.sales, refId)
  const closed = row.type === 'shift.close' ? findById(state.shifts, refId) : undefined
  const ticket = findById(state.tickets, refId)
  const named = receipt?.shiftId ?? closed?.id ?? ticket?.shiftId
  const covering = named ? undefined : shiftAt(row)
  const shiftId = named ?? covering?.id ?? null
  return {
    id: row.id,
    at: row.at,
    storeId:
      receipt?.storeId ?? ticket?.storeId ?? (covering ?? findById(state.shifts, shiftId))?.storeId ?? MAIN_STORE,
    shiftId,
    type: row.type,
    refId: refId ?? null,
    requesterId: actor,
    requesterName: staffNameOf(state, actor),
    approverId: approval.staffId,
    approverName: staffNameOf(state, approval.staffId),
    actions: (approval.actions as Array<ApprovalAction | ApprovedNeed>).map((action) =>
      typeof action === 'string' ? { action } : { ...action },
    ),
    reason: closed?.differenceReason ?? reasonOf(state, row, receipt),
    deviceId: row.deviceId ?? null,
    offline: approval.offline === true,
    self: approval.self === true || approval.staffId === actor,
  }
}

/** What managers allowed with their PIN. */
export type ApprovalRow = ReturnType<typeof approvalRow>

/** The shop in which a manager approved something; nothing for a row that needed nobody. */
export const approvalShop = (state: State, row: AuditRow): string | null =>
  row.approval ? approvalRow(state, row as Approved).storeId : null

export function approvalSummary(state: State, { nearDay, keep }: Omit<Selection, 'receipts'>) {
  const shiftAt = shiftFinder(state)
  const rows = rowsWhere(state.audit, approvalDay, (day) => day === '' || nearDay(day))
    .map((row) => approvalRow(state, row as Approved, shiftAt))
    .filter(keep)
  const selfOf = (group: readonly ApprovalRow[]) => group.filter((row) => row.self).length
  const approvers = [...groupBy(rows, (row) => row.approverId).values()].map((group) => {
    const { approverId: staffId, approverName: staffName } = group[0]
    return { staffId, staffName, count: group.length, self: selfOf(group) }
  })
  return {
    totals: { count: rows.length, offline: rows.filter((row) => row.offline).length, self: selfOf(rows) },
    byApprover: approvers.sort((one, other) => other.count - one.count || labelOrder(one.staffId, other.staffId)),
    rows: rows.sort((one, other) => Date.parse(other.at) - Date.parse(one.at) || labelOrder(one.id, other.id)),
  }
}

type RowKey = 'approvals.row' | 'approvals.flag.offline' | 'approvals.flag.self'

/** One approval as a line of text; the caller writes the time and the names. */
export function approvalRowText(
  t: Translate<ActionKey | RowKey>,
  money: Money,
  row: Pick<ApprovalRow, 'actions' | 'offline' | 'self'>,
  texts: { time: string; requester: string; approver: string },
): string {
  const flags = (row.offline ? t('approvals.flag.offline') : '') + (row.self ? t('approvals.flag.self') : '')
  const action = row.actions.map((need) => approvalActionText(t, money, need)).join(' + ')
  return t('approvals.row', { ...texts, action, flags })
}
