import type { Shift } from '../cash/rows.ts'
import { rowById } from '../core/row-index.ts'
import { findById, isGiven, isPlainObject, type PlainObject } from '../core/validate.ts'
import type { Engagement } from '../orders/rows.ts'
import type { ReceiptRow } from '../receipts/rows.ts'
import { type Rows, rowsOf } from '../schemas/fields.ts'
import { roleCan, runsShop, staffRole } from '../schemas/role-rights.ts'
import type { Settings } from '../schemas/settings.ts'
import type { Store } from '../schemas/stores.ts'
import type { Task } from '../staff/rows.ts'
import type { AccessMode, AccessRule, SentCommand, ShopsOf } from '../state/command-table.ts'
import type { OpaqueRow, State } from '../state/model.ts'
import { MAIN_STORE, receiptShop } from '../state/shops.ts'
import type { Ticket } from '../tickets/rows.ts'
import { canUseDrawer, isOpenShift, shiftKeeper } from './predicates.ts'
import { staffInStore } from './write-stores.ts'

/**
 * Access rules that commands refer to. Each returns the reason to refuse a command, or null. `require…` rules refuse it
 * unless the condition holds.
 */

const requireOwnStaffId: AccessRule = ({ data, actorId }) =>
  data.staffId && data.staffId !== actorId ? 'operatorSelf' : null

/** The shift that the engine uses if the command names none. */
function findDefaultShift({ state, deviceId }: SentCommand, storeId: unknown): Shift | undefined {
  const open = rowsOf<Shift>(state, 'shifts').filter(
    (shift) => shift.status === 'open' && shift.storeId === (storeId || MAIN_STORE),
  )
  return open.length === 1 ? open[0] : open.find((shift) => shift.deviceId === deviceId)
}

/** If shifts are optional, `shiftId: null` means that the money goes into no drawer. */
const isWithoutDrawer = ({ state }: SentCommand, shiftId: unknown) =>
  shiftId === null && (state.settings as Settings | undefined)?.requireShift === false

/**
 * Refuses money in a drawer that the member can't use. If the command names no shift, checks the one that the engine
 * would use. Without one, the engine decides.
 */
function requireOwnDrawer(command: SentCommand, { storeId, shiftId }: PlainObject) {
  const { state, actorId, deviceId } = command
  const namedShift = findById(rowsOf<Shift>(state, 'shifts'), shiftId)
  const shift = shiftId || isWithoutDrawer(command, shiftId) ? namedShift : findDefaultShift(command, storeId)
  if (!shift || canUseDrawer(state, shift, actorId, deviceId)) return null
  return namedShift ? 'ownShift' : 'ownShiftSale'
}

function requireOwnShift({ data, state, actorId }: SentCommand) {
  const shift = findById(rowsOf<Shift>(state, 'shifts'), data.id)
  return shift && shiftKeeper(shift) !== actorId ? 'ownShift' : null
}

export const MODE_RULES: Readonly<Record<Exclude<AccessMode, AccessRule>, AccessRule>> = {
  free: () => null,
  self: requireOwnStaffId,
  shift: (command) => requireOwnStaffId(command) ?? requireOwnShift(command),
  money: (command) => requireOwnStaffId(command) ?? requireOwnDrawer(command, command.data),
  reviewed: () => 'stockReview',
}

/** For entities: cashiers may write only customers, which `decide` allows before it asks this rule. */
export const refuseAlways: AccessRule = () => 'roleDenied'

/** Refunds name no shop: the money leaves a drawer of the shop that made the sale. */
export const requireRefundFromOwnDrawer: AccessRule = (command) => {
  const { data, state } = command
  const storeId = receiptShop(state, data.saleId) ?? data.storeId
  return requireOwnStaffId(command) ?? requireOwnDrawer(command, { ...data, storeId })
}

/** Orders take money only if they have a deposit. */
export const requireDepositIntoOwnDrawer: AccessRule = (command) => {
  const { deposit, storeId } = command.data
  const checkDrawer = () =>
    isPlainObject(deposit) ? requireOwnDrawer(command, { storeId, shiftId: deposit.shiftId }) : null
  return requireOwnStaffId(command) ?? checkDrawer()
}

/** Staff may submit counts, deliveries and transfers only for the shop of their till. */
export const requireOwnShop: AccessRule = ({ data, bound }) => (bound && data.storeId !== bound ? 'otherShop' : null)

/** Data of a single shop can be changed only on its own tills, or on devices without a shop. */
export const refuseOtherShop: AccessRule = ({ data, shop }) => (shop && data.storeId !== shop ? 'otherShop' : null)

/**
 * Staff can write the stock only of their assigned shops, on any device. If they have another role in a shop than the
 * one that the command is judged by, it must allow that, too.
 */
export const requireOwnShops =
  (shopsOf: ShopsOf): AccessRule =>
  ({ data, state, actorId, role }) => {
    const member = findById(rowsOf<State['staff'][number]>(state, 'staff'), actorId)
    const canWrite = (storeId: string) => {
      const localRole = staffRole(state, member, storeId)
      return staffInStore(state, member, storeId) && (localRole === role || roleCan(state, localRole, 'stock.write'))
    }
    const storeIds = member ? shopsOf(data, state) : []
    return storeIds.every((storeId) => storeId === undefined || canWrite(storeId)) ? null : 'stockOtherShop'
  }

/** Tasks that are finished by submitting their result, and can't be ticked off. */
const WORKFLOW_TASKS: ReadonlyArray<Task['type']> = ['inventory', 'recount', 'delivery']

/** Staff may finish tasks that are assigned to them or to nobody, in the shop of their till. */
export const requireOwnTask: AccessRule = ({ data, state, actorId, bound }) => {
  const task = findById(rowsOf<Task>(state, 'tasks'), data.id)
  if (!task) return null
  const assignee = task.assigneeId || task.assignedTo
  if (assignee && assignee !== actorId) return 'taskOtherStaff'
  if (task.storeId && bound && task.storeId !== bound) return 'taskOtherShop'
  return task.refId && WORKFLOW_TASKS.includes(task.type) ? 'taskSubmission' : null
}

/** Tips can be added only while the sale's shift is open, by somebody who uses its drawer. */
export const requireOpenOwnShift: AccessRule = ({ data, state, actorId, deviceId }) => {
  const sale = rowById(rowsOf<ReceiptRow>(state, 'sales'), data.saleId)
  if (!sale) return null
  const shift = findById(rowsOf<Shift>(state, 'shifts'), sale.shiftId)
  return shift && isOpenShift(shift) && canUseDrawer(state, shift, actorId, deviceId) ? null : 'ownShift'
}

/** Terms that a cashier may not set when opening an account. */
const ACCOUNT_TERMS = ['creditLimit', 'limitPolicy', 'termsDays', 'overdraftToReceivable', 'parentId', 'routes']

export const refuseAccountTerms: AccessRule = ({ data }) =>
  ACCOUNT_TERMS.some((key) => isGiven(data[key])) ? 'roleDenied' : null

/** Only managers may close an account by moving its debt to another one. */
export const refuseCarryOver: AccessRule = ({ data }) => (isGiven(data.carryTo) ? 'roleDenied' : null)

/**
 * Cashiers may return an order's deposits, from their own drawer. Only managers may keep them for the shop, or decide
 * against the order's terms.
 */
export const requireDepositRefund: AccessRule = (command) => {
  const { id, outcome, override, payments, shiftId, ...data } = command.data
  if (outcome === 'keep' || override === true) return 'roleDenied'
  const storeId = data.storeId ?? findById(rowsOf<Engagement>(command.state, 'engagements'), id)?.storeId
  return requireOwnStaffId(command) ?? (isGiven(payments) ? requireOwnDrawer(command, { storeId, shiftId }) : null)
}

/** Refuses to void a sale of a closed shift, since it is already counted. It can be refunded. */
export const voidOfClosedShift: AccessRule = ({ data, state }) => {
  if (data.void !== true) return null
  const sale = rowById(rowsOf<ReceiptRow>(state, 'sales'), data.saleId)
  const shift = findById(rowsOf<Shift>(state, 'shifts'), sale?.shiftId)
  return shift && !isOpenShift(shift) ? 'voidClosedShift' : null
}

/** In some shops, only managers may reprint a bill. */
export const refuseBillCopy: AccessRule = (command) => {
  const { data, state } = command
  if (runsShop(command.base) || typeof data.ticketId !== 'string') return null
  const bills = rowsOf<OpaqueRow>(state, 'bills').filter((bill) => bill.ticketId === data.ticketId)
  if (!bills.some((bill) => bill.revision === data.revision)) return null
  const ticket = findById(rowsOf<Ticket>(state, 'tickets'), data.ticketId)
  const storeId = ticket?.storeId || bills.at(-1)?.storeId || MAIN_STORE
  return findById(rowsOf<Store>(state, 'stores'), storeId)?.billReprintRole === 'manager' ? 'billReprint' : null
}

/**
 * Returns a check that gives the permission for typed prices if a line has one that isn't on the stored ticket yet,
 * else null. `ticketKey` is the member with the ticket's id.
 */
export const typedPrice =
  (ticketKey: 'id' | 'ticketId') =>
  (data: PlainObject, state: Rows): 'price.override' | null => {
    if (!Array.isArray(data.lines)) return null
    const stored = findById(rowsOf<Ticket>(state, 'tickets'), data[ticketKey])?.lines ?? []
    const hasTypedPrice = data.lines
      .filter(isPlainObject)
      .some(
        (line) =>
          isGiven(line.price) &&
          !stored.some(
            (storedLine) => storedLine.id !== undefined && storedLine.id === line.id && storedLine.price === line.price,
          ),
      )
    return hasTypedPrice ? 'price.override' : null
  }
