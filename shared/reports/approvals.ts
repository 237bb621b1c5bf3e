import { type ActionKey, approvalActionText, type Money, type Translate } from '../access/approval-words.ts'
import type { Shift } from '../cash/rows.ts'
import { groupBy } from '../core/groups.ts'
import { rowById, rowsWhere } from '../core/row-index.ts'
import type { Engagement } from '../orders/rows.ts'
import { getOrCreate } from '../receipts/amounts.ts'
import type { ReceiptRow } from '../receipts/rows.ts'
import { approvalDay } from '../receipts/written.ts'
import type { ApprovalAction, ApprovedNeed } from '../state/command.ts'
import type { AuditRow, State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { findEngagement } from '../value/orders.ts'
import type { Selection } from './groups.ts'
import { labelOrder } from './order-types.ts'
import { staffNameOf } from './who.ts'

type Approved = AuditRow & Required<Pick<AuditRow, 'approval'>>

/** Finds the shift of a till at a time; where members share a till and have shifts of their own, the actor's. */
function shiftFinder({ shifts }: Pick<State, 'shifts'>) {
  // Each day is asked for many times, and a shop has the shifts of years.
  const days = new Map<string, Shift[]>()
  const onDay = (day: string) =>
    getOrCreate(days, day, () =>
      shifts.filter(({ openedAt, closedAt }) => openedAt <= `${day}~` && (!closedAt || closedAt >= day)),
    )
  return ({ deviceId, actor, at }: AuditRow): Shift | undefined => {
    const covering = onDay(at.slice(0, 10)).filter(
      (shift) => shift.deviceId === deviceId && shift.openedAt <= at && (!shift.closedAt || shift.closedAt >= at),
    )
    return covering.find((shift) => shift.staffId === actor) ?? covering[0]
  }
}

/** What was taken off a receipt or an order at that time. */
function discountsAt(at: string, receipt: ReceiptRow | undefined, order: Engagement | null) {
  if (receipt?.type === 'SALE' && receipt.at === at) {
    return [receipt.ticketDiscountDetail, ...receipt.lines.map((line) => line.discountDetail)]
  }
  return order && (order.updatedAt ?? order.createdAt) === at ? order.lines.map((line) => line.discountDetail) : []
}

const TAKEN_OFF: readonly unknown[] = ['discount', 'comp', 'restricted']

/** A row of any list, as far as it says where it was written, and why. */
interface Written {
  at: string
  storeId?: string
  shiftId?: string | null
  reasonId?: string | null
  reason?: string
}

/**
 * What the command wrote that a manager allowed. Rows of another time, though about the same receipt or order, have reasons of
 * their own.
 */
function writtenWith(state: State, { id, refId, at }: AuditRow, receipt?: ReceiptRow): Written[] {
  const { voids, ticketPayments, valueReceipts, cashMovements, drawerOpenings, paymentCorrections } = state
  // A row has the command's id, or one that its till chose for it.
  const made = [valueReceipts, ticketPayments, cashMovements, drawerOpenings, paymentCorrections].map(
    (list: ReadonlyArray<{ id: string }> | undefined) => rowById(list, id) ?? rowById(list, refId),
  )
  const rows = [
    receipt?.type === 'REFUND' ? receipt : null,
    rowById(voids, `${id}:void`),
    receipt && rowById(ticketPayments, `${receipt.id}:back1`),
    ...made,
    findEngagement(state, refId)?.log.find((event) => event.at === at),
  ] as ReadonlyArray<Written | null | undefined>
  return rows.filter((row) => row?.at === at) as Written[]
}

/** Why, as it was said for what the manager allowed. */
function reasonOf(
  state: State,
  { refId, at }: AuditRow,
  actions: readonly ApprovedNeed[],
  written: readonly Written[],
  receipt?: ReceiptRow,
) {
  const [discount] = actions.filter(({ action }) => TAKEN_OFF.includes(action))
  const detail =
    discount &&
    discountsAt(at, receipt, findEngagement(state, refId)).find(
      (row) => row?.name && Boolean(row.comp) === (discount.action === 'comp'),
    )
  const row = written.find(({ reason }) => reason)
  return { reasonId: (detail ?? row)?.reasonId ?? null, reason: detail?.name ?? row?.reason ?? '' }
}

function approvalRow(state: State, row: Approved, shiftAt = shiftFinder(state)) {
  const { approval, refId, actor } = row
  // A refund may name only the sale it gives back; what it wrote has the command's own id.
  const receipt = rowById(state.sales, row.id) ?? rowById(state.sales, refId)
  const closed = row.type === 'shift.close' ? rowById(state.shifts, refId) : undefined
  const ticket = rowById(state.tickets, refId)
  const written = writtenWith(state, row, receipt)
  // A waiter's phone has no shift: the dish that they took off a table stands in that of the till.
  const place = written.find((each) => each.shiftId)
  const named = receipt?.shiftId ?? closed?.id ?? place?.shiftId ?? ticket?.shiftId
  const covering = named ? undefined : shiftAt(row)
  const shiftId = named ?? covering?.id ?? null
  const actions = (approval.actions as Array<ApprovalAction | ApprovedNeed>).map(
    (action): ApprovedNeed => (typeof action === 'string' ? { action } : { ...action }),
  )
  return {
    id: row.id,
    at: row.at,
    storeId:
      receipt?.storeId ??
      ticket?.storeId ??
      written.find((each) => each.storeId)?.storeId ??
      (covering ?? rowById(state.shifts, shiftId))?.storeId ??
      MAIN_STORE,
    shiftId,
    type: row.type,
    refId: refId ?? null,
    requesterId: actor,
    requesterName: staffNameOf(state, actor),
    approverId: approval.staffId,
    approverName: staffNameOf(state, approval.staffId),
    actions,
    ...(closed?.differenceReason === undefined
      ? reasonOf(state, row, actions, written, receipt)
      : { reasonId: null, reason: closed.differenceReason }),
    deviceId: row.deviceId ?? null,
    offline: approval.offline === true,
    self: approval.self === true || approval.staffId === actor,
  }
}

/** What managers allowed with their PIN. */
export type ApprovalRow = ReturnType<typeof approvalRow>

/** The shop and the shift in which a manager approved something; nothing for a row that needed nobody. */
export const approvalPlace = (state: State, row: AuditRow): Pick<ApprovalRow, 'storeId' | 'shiftId'> | null =>
  row.approval ? approvalRow(state, row as Approved) : null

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
    byApprover: approvers.sort((a, b) => b.count - a.count || labelOrder(a.staffId, b.staffId)),
    rows: rows.sort((a, b) => Date.parse(b.at) - Date.parse(a.at) || labelOrder(a.id, b.id)),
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
