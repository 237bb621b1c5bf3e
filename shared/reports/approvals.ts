import { type ActionKey, approvalActionText, type Money, type Translate } from '../access/approval-words.ts'
import type { Shift } from '../cash/rows.ts'
import { getOrCreate, groupBy } from '../core/groups.ts'
import { rowById, rowsWhere } from '../core/row-index.ts'
import type { Engagement } from '../orders/rows.ts'
import type { ReceiptRow } from '../receipts/rows.ts'
import { approvalDay } from '../receipts/written.ts'
import type { ApprovalAction, ApprovedNeed } from '../state/command.ts'
import type { AuditRow, State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { findEngagement } from '../value/orders.ts'
import type { Selection } from './groups.ts'
import { compareLabels } from './order-types.ts'
import { staffNameOf } from './people.ts'

/** Lists whose rows tell where something was approved. What this file reads to find the place belongs here. */
export const APPROVED_LISTS = [
  'tickets',
  'shifts',
  'voids',
  'ticketPayments',
  'cashMovements',
  'drawerOpenings',
  'paymentCorrections',
  'valueReceipts',
  'engagements',
  'engagementArchive',
] as const satisfies ReadonlyArray<keyof State>

type ApprovedAuditRow = AuditRow & Required<Pick<AuditRow, 'approval'>>

/**
 * Finds the shift that was open on a row's till at its time. If members share the till, each with a shift, it is the
 * actor's.
 */
function createShiftFinder({ shifts }: Pick<State, 'shifts'>) {
  // Cached by day: many rows share one, and a shop has years of shifts.
  const shiftsByDay = new Map<string, Shift[]>()
  const shiftsOnDay = (day: string) =>
    getOrCreate(shiftsByDay, day, () =>
      shifts.filter(({ openedAt, closedAt }) => openedAt <= `${day}~` && (!closedAt || closedAt >= day)),
    )
  return ({ deviceId, actor, at }: AuditRow): Shift | undefined => {
    const openShifts = shiftsOnDay(at.slice(0, 10)).filter(
      (shift) => shift.deviceId === deviceId && shift.openedAt <= at && (!shift.closedAt || shift.closedAt >= at),
    )
    return openShifts.find((shift) => shift.staffId === actor) ?? openShifts[0]
  }
}

/** Discounts that were written to a receipt or an order at exactly that time. */
function discountsAt(at: string, receipt: ReceiptRow | undefined, order: Engagement | null) {
  if (receipt?.type === 'SALE' && receipt.at === at) {
    return [receipt.ticketDiscountDetail, ...receipt.lines.map((line) => line.discountDetail)]
  }
  return order && (order.updatedAt ?? order.createdAt) === at ? order.lines.map((line) => line.discountDetail) : []
}

const DISCOUNT_ACTIONS: readonly unknown[] = ['discount', 'comp', 'restricted']

/** Fields of any stored row that say when, where and why it was written. */
interface WrittenRow {
  at: string
  storeId?: string
  shiftId?: string | null
  reasonId?: string | null
  reason?: string
}

/**
 * Rows that an approved command wrote, and that may have its reason, such as a refund, a void or a cash movement. Rows
 * of another time, even about the same receipt or order, have reasons of their own.
 */
function findWrittenRows(state: State, { id, refId, at }: AuditRow, receipt?: ReceiptRow): WrittenRow[] {
  const { voids, ticketPayments, valueReceipts, cashMovements, drawerOpenings, paymentCorrections } = state
  // A row has the command's id, or one that its till chose for it.
  const rowsWithId = [valueReceipts, ticketPayments, cashMovements, drawerOpenings, paymentCorrections].map(
    (list: ReadonlyArray<{ id: string }> | undefined) => rowById(list, id) ?? rowById(list, refId),
  )
  const candidates = [
    receipt?.type === 'REFUND' ? receipt : null,
    rowById(voids, `${id}:void`),
    receipt && rowById(ticketPayments, `${receipt.id}:back1`),
    ...rowsWithId,
    findEngagement(state, refId)?.log.find((event) => event.at === at),
  ] as ReadonlyArray<WrittenRow | null | undefined>
  return candidates.filter((row) => row?.at === at) as WrittenRow[]
}

/** The reason that was given for the approved operation. */
function approvalReason(
  state: State,
  { refId, at }: AuditRow,
  actions: readonly ApprovedNeed[],
  writtenRows: readonly WrittenRow[],
  receipt?: ReceiptRow,
) {
  const [discount] = actions.filter(({ action }) => DISCOUNT_ACTIONS.includes(action))
  const detail =
    discount &&
    discountsAt(at, receipt, findEngagement(state, refId)).find(
      (row) => row?.name && Boolean(row.comp) === (discount.action === 'comp'),
    )
  const row = writtenRows.find(({ reason }) => reason)
  return { reasonId: (detail ?? row)?.reasonId ?? null, reason: detail?.name ?? row?.reason ?? '' }
}

function approvalRow(state: State, row: ApprovedAuditRow, findShift: ReturnType<typeof createShiftFinder>) {
  const { approval, refId, actor } = row
  // The `refId` of a refund may be its sale's id; the refund itself has the command's.
  const receipt = rowById(state.sales, row.id) ?? rowById(state.sales, refId)
  const closedShift = row.type === 'shift.close' ? rowById(state.shifts, refId) : undefined
  const ticket = rowById(state.tickets, refId)
  const writtenRows = findWrittenRows(state, row, receipt)
  // A waiter's phone has no shift: a dish that they void is booked in the till's.
  const rowInShift = writtenRows.find((writtenRow) => writtenRow.shiftId)
  const recordedShiftId = receipt?.shiftId ?? closedShift?.id ?? rowInShift?.shiftId ?? ticket?.shiftId
  const tillShift = recordedShiftId ? undefined : findShift(row)
  const shiftId = recordedShiftId ?? tillShift?.id ?? null
  const actions = (approval.actions as Array<ApprovalAction | ApprovedNeed>).map(
    (action): ApprovedNeed => (typeof action === 'string' ? { action } : { ...action }),
  )
  return {
    id: row.id,
    at: row.at,
    storeId:
      receipt?.storeId ??
      ticket?.storeId ??
      writtenRows.find((writtenRow) => writtenRow.storeId)?.storeId ??
      (tillShift ?? rowById(state.shifts, shiftId))?.storeId ??
      MAIN_STORE,
    shiftId,
    type: row.type,
    refId: refId ?? null,
    requesterId: actor,
    requesterName: staffNameOf(state, actor),
    approverId: approval.staffId,
    approverName: staffNameOf(state, approval.staffId),
    actions,
    ...(closedShift?.differenceReason === undefined
      ? approvalReason(state, row, actions, writtenRows, receipt)
      : { reasonId: null, reason: closedShift.differenceReason }),
    deviceId: row.deviceId ?? null,
    offline: approval.offline === true,
    self: approval.self === true || approval.staffId === actor,
  }
}

/** An operation that a manager approved with their PIN. */
export type ApprovalRow = ReturnType<typeof approvalRow>

type ApprovalPlace = Pick<ApprovalRow, 'storeId' | 'shiftId'>

/** Returns a function that finds shop and shift of an approved operation; null if the audit row has no approval. */
export function createApprovalPlaces(state: State): (row: AuditRow) => ApprovalPlace | null {
  const findShift = createShiftFinder(state)
  return (row) => (row.approval ? approvalRow(state, row as ApprovedAuditRow, findShift) : null)
}

export function approvalSummary(state: State, { isNearbyDay, isSelected }: Omit<Selection, 'receipts'>) {
  const findShift = createShiftFinder(state)
  const rows = rowsWhere(state.audit, approvalDay, (day) => day === '' || isNearbyDay(day))
    .map((row) => approvalRow(state, row as ApprovedAuditRow, findShift))
    .filter(isSelected)
  const countSelfApproved = (group: readonly ApprovalRow[]) => group.filter((row) => row.self).length
  const approvers = [...groupBy(rows, (row) => row.approverId).values()].map((group) => {
    const { approverId: staffId, approverName: staffName } = group[0]
    return { staffId, staffName, count: group.length, self: countSelfApproved(group) }
  })
  return {
    totals: { count: rows.length, offline: rows.filter((row) => row.offline).length, self: countSelfApproved(rows) },
    byApprover: approvers.sort((a, b) => b.count - a.count || compareLabels(a.staffId, b.staffId)),
    rows: rows.sort((a, b) => Date.parse(b.at) - Date.parse(a.at) || compareLabels(a.id, b.id)),
  }
}

type RowKey = 'approvals.row' | 'approvals.flag.offline' | 'approvals.flag.self'

/** Describes an approval in one line. The caller formats the time and the names. */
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
