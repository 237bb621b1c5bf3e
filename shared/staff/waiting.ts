import { DEPLOYMENT_OWNER } from '../access/owner-key.ts'
import { rowById } from '../core/row-index.ts'
import { findById } from '../core/validate.ts'
import { runsShop } from '../schemas/role-rights.ts'
import type { State } from '../state/model.ts'
import { awaitsGoods } from '../stock/purchase-orders.ts'
import { sessionAssignee } from './counts.ts'
import { assigneeOf } from './declaring.ts'
import type { CountSession, ExpectedDelivery, StaffTransfer, Task } from './rows.ts'

/** What waits for whoever opens the staff's pages. */

/** A session never closes: once it was counted, it is offered for as long as the others may still be at it. */
const STILL_COUNTING = 3 * 24 * 3_600_000

export function managesPapers({ staff }: Pick<State, 'staff'>, actorId: string): boolean {
  return actorId === DEPLOYMENT_OWNER || runsShop(findById(staff, actorId)?.role)
}

export const isOpenTask = ({ status, completedAt }: Task): boolean =>
  !completedAt && status !== 'completed' && status !== 'done' && status !== 'cancelled'

export function personalTasks({ tasks }: Pick<State, 'tasks'>, actorId: string, storeId: string): Task[] {
  const isOwn = (task: Task) => [null, actorId].includes(assigneeOf(task))
  return tasks.filter((task) => (!task.storeId || task.storeId === storeId) && isOwn(task) && isOpenTask(task))
}

export const staffPendingCount = (state: Pick<State, 'tasks'>, actorId: string, storeId: string): number =>
  personalTasks(state, actorId, storeId).length

/** The counts that somebody may join. */
export function offeredSessions(state: State, actorId: string, storeId: string, now: string): CountSession[] {
  const isManager = managesPapers(state, actorId)
  return state.staffSessions.filter((session) => {
    if (session.storeId !== storeId || session.status !== 'open') return false
    if (session.recount && state.staffConfig.recountEnabled === false) return false
    const { lastCountAt } = session
    const task = findById(state.tasks, session.taskId || session.id)
    const isOver =
      lastCountAt && !(task && isOpenTask(task)) && Date.parse(now) - Date.parse(lastCountAt) > STILL_COUNTING
    const assignee = sessionAssignee(state, session)
    return !isOver && (!assignee || assignee === actorId || isManager)
  })
}

/** What the office received itself, or called off, is no longer expected. */
function isOver({ documents }: State, { purchaseId }: ExpectedDelivery): boolean {
  const order = purchaseId ? rowById(documents, purchaseId) : undefined
  return order?.type === 'purchase_order' && !awaitsGoods(order)
}

export const expectedDeliveries = (state: State, storeId: string): ExpectedDelivery[] =>
  state.staffExpectedDeliveries.filter(
    (delivery) => delivery.storeId === storeId && delivery.status === 'expected' && !isOver(state, delivery),
  )

export const destinationOf = ({ destinationStoreId, storeId }: StaffTransfer): string => destinationStoreId || storeId

export const storeTransfers = ({ staffTransfers }: State, storeId: string): StaffTransfer[] =>
  staffTransfers.filter((transfer) => [transfer.sourceStoreId, destinationOf(transfer)].includes(storeId))

/** What waits for a manager of a shop: what its staff reported, and goods that one shop asks of another. */
export function toApprove(state: State, storeId: string) {
  const transfers = state.staffConfig.transfersEnabled === false ? [] : storeTransfers(state, storeId)
  return {
    reports: state.staffDocuments.filter((row) => row.storeId === storeId && row.status === 'submitted'),
    transfers: transfers.filter(({ status }) => status === 'requested'),
  }
}

/** What can be done next with a transfer, by whom and where. */
export function transferStep(transfer: StaffTransfer, storeId: string, isManager: boolean) {
  if (transfer.status === 'requested' && isManager) return 'approve'
  if (transfer.status === 'approved' && transfer.sourceStoreId === storeId) return 'ship'
  return transfer.status === 'shipped' && destinationOf(transfer) === storeId ? 'receive' : null
}
