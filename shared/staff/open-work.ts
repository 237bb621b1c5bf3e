import { DEPLOYMENT_OWNER } from '../access/owner-key.ts'
import { staffInStore } from '../access/write-stores.ts'
import { rowById } from '../core/row-index.ts'
import { findById, isActive } from '../core/validate.ts'
import type { Staff } from '../schemas/people.ts'
import { runsShop } from '../schemas/role-rights.ts'
import type { State } from '../state/model.ts'
import { awaitsGoods } from '../stock/purchase-orders.ts'
import { sessionAssignee } from './counts.ts'
import type { CountSession, ExpectedDelivery, StaffTransfer, Task } from './rows.ts'
import { assigneeOf } from './staff-documents.ts'

/** Open work on the staff pages: tasks, counts, deliveries, transfers and approvals. */

/**
 * Sessions never close. After a count, a session is still offered for this long, since colleagues may still be
 * counting. So are sessions and deliveries whose task was marked as done without a count.
 */
const MAX_IDLE_MS = 3 * 24 * 3_600_000

export function isShopManager({ staff }: Pick<State, 'staff'>, actorId: string): boolean {
  return actorId === DEPLOYMENT_OWNER || runsShop(findById(staff, actorId)?.role)
}

export const isOpenTask = ({ status, completedAt }: Task): boolean =>
  !completedAt && status !== 'completed' && status !== 'done' && status !== 'cancelled'

type TaskState = Pick<State, 'tasks' | 'staffExpectedDeliveries' | 'documents'>

/** True if the task is to count a delivery whose order is closed. */
export function isDeliveryOver(state: TaskState, { type, refId }: Task): boolean {
  const delivery = type === 'delivery' ? findById(state.staffExpectedDeliveries, refId) : undefined
  return delivery !== undefined && isOrderClosed(state, delivery)
}

export const openTasks = (state: TaskState): Task[] =>
  state.tasks.filter((task) => isOpenTask(task) && !isDeliveryOver(state, task))

/** Open tasks of this person, and those of the whole team. */
export function personalTasks(state: TaskState, actorId: string, storeId: string): Task[] {
  const isForActor = (task: Task) => [null, actorId].includes(assigneeOf(task))
  return openTasks(state).filter((task) => (!task.storeId || task.storeId === storeId) && isForActor(task))
}

/** Active members who work in the store: others could neither see nor finish what they are asked to do there. */
export const storeTeam = (state: State, storeId: string | null | undefined): Staff[] =>
  state.staff.filter((member) => isActive(member) && staffInStore(state, member, storeId))

/** Counts the open tasks of this person and of the whole team. */
export const staffPendingCount = (state: TaskState, actorId: string, storeId: string): number =>
  personalTasks(state, actorId, storeId).length

/** True if the task of a session or delivery is done, and nobody has counted for days. */
function isAbandoned(
  { tasks }: Pick<State, 'tasks'>,
  { taskId, lastCountAt }: Pick<CountSession, 'taskId' | 'lastCountAt'>,
  now: string,
): boolean {
  const task = findById(tasks, taskId)
  const endedAt = lastCountAt ?? task?.completedAt
  if (!endedAt || (task && isOpenTask(task))) return false
  return Date.parse(now) - Date.parse(endedAt) > MAX_IDLE_MS
}

/**
 * Count sessions that this person may join: those for them or the whole team, and for managers also those of others.
 * Leaves out sessions whose task is done and that had no count for days.
 */
export function offeredSessions(state: State, actorId: string, storeId: string, now: string): CountSession[] {
  const isManager = isShopManager(state, actorId)
  return state.staffSessions.filter((session) => {
    if (session.storeId !== storeId || session.status !== 'open') return false
    if (session.recount && state.staffConfig.recountEnabled === false) return false
    const isOver = isAbandoned(state, { ...session, taskId: session.taskId || session.id }, now)
    const assignee = sessionAssignee(state, session)
    return !isOver && (!assignee || assignee === actorId || isManager)
  })
}

/** True if the office has already received or cancelled the order of a delivery. */
function isOrderClosed({ documents }: Pick<State, 'documents'>, { purchaseId }: ExpectedDelivery): boolean {
  const order = purchaseId ? rowById(documents, purchaseId) : undefined
  return order?.type === 'purchase_order' && !awaitsGoods(order)
}

/** A delivery without an order that never comes is left out some days after its task was marked as done. */
export const expectedDeliveries = (state: State, storeId: string, now: string): ExpectedDelivery[] =>
  state.staffExpectedDeliveries.filter(
    (delivery) =>
      delivery.storeId === storeId &&
      delivery.status === 'expected' &&
      !(delivery.purchaseId ? isOrderClosed(state, delivery) : isAbandoned(state, { taskId: delivery.id }, now)),
  )

export const destinationOf = ({ destinationStoreId, storeId }: StaffTransfer): string => destinationStoreId || storeId

/** Transfers out of this shop, and into it. */
export const storeTransfers = ({ staffTransfers }: State, storeId: string): StaffTransfer[] =>
  staffTransfers.filter((transfer) => [transfer.sourceStoreId, destinationOf(transfer)].includes(storeId))

/** Staff reports and transfer requests that wait for a manager of this shop. */
export function pendingApprovals(state: State, storeId: string) {
  const transfers = state.staffConfig.transfersEnabled === false ? [] : storeTransfers(state, storeId)
  return {
    reports: state.staffDocuments.filter((row) => row.storeId === storeId && row.status === 'submitted'),
    transfers: transfers.filter(({ status }) => status === 'requested'),
  }
}

/** The next step of a transfer that this person can do in this shop, if any. */
export function transferStep(transfer: StaffTransfer, storeId: string, isManager: boolean) {
  if (transfer.status === 'requested' && isManager) return 'approve'
  if (transfer.status === 'approved' && transfer.sourceStoreId === storeId) return 'ship'
  return transfer.status === 'shipped' && destinationOf(transfer) === storeId ? 'receive' : null
}
