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
import type { AccessRule, Sending, ShopsOf, Way } from '../state/command-table.ts'
import type { OpaqueRow, State } from '../state/model.ts'
import { MAIN_STORE, receiptShop } from '../state/shops.ts'
import type { Ticket } from '../tickets/rows.ts'
import { isDrawerOf, isOpenShift, keeper } from './predicates.ts'
import { staffInStore } from './write-stores.ts'

/** The rules that the commands' rows name. */

const inOwnName: AccessRule = ({ data, actorId }) => (data.staffId && data.staffId !== actorId ? 'operatorSelf' : null)

/** The shift that the engine will take when the command names none. */
function guessedShift({ state, deviceId }: Sending, storeId: unknown): Shift | undefined {
  const open = rowsOf<Shift>(state, 'shifts').filter(
    (shift) => shift.status === 'open' && shift.storeId === (storeId || MAIN_STORE),
  )
  return open.length === 1 ? open[0] : open.find((shift) => shift.deviceId === deviceId)
}

/** Where no shift is needed, money may name none: it then goes into no drawer, whoever has one open. */
const namesNoDrawer = ({ state }: Sending, shiftId: unknown) =>
  shiftId === null && (state.settings as Settings | undefined)?.requireShift === false

/** A cashier takes and returns money in their own drawer only. */
function inOwnDrawer(sending: Sending, { storeId, shiftId }: PlainObject) {
  const { state, actorId, deviceId } = sending
  const named = findById(rowsOf<Shift>(state, 'shifts'), shiftId)
  const shift = shiftId || namesNoDrawer(sending, shiftId) ? named : guessedShift(sending, storeId)
  if (!shift || isDrawerOf(state, shift, actorId, deviceId)) return null
  return named ? 'ownShift' : 'ownShiftSale'
}

function ofOwnShift({ data, state, actorId }: Sending) {
  const shift = findById(rowsOf<Shift>(state, 'shifts'), data.id)
  return shift && keeper(shift) !== actorId ? 'ownShift' : null
}

export const WAYS: Readonly<Record<Exclude<Way, AccessRule>, AccessRule>> = {
  free: () => null,
  self: inOwnName,
  shift: (sending) => inOwnName(sending) ?? ofOwnShift(sending),
  money: (sending) => inOwnName(sending) ?? inOwnDrawer(sending, sending.data),
  reviewed: () => 'stockReview',
}

/** Cashiers write the customers' names and numbers, as `decide` has it, and no other rows. */
export const nothingElse: AccessRule = () => 'roleDenied'

/** A refund names no shop: its money leaves a drawer of the shop that sold. */
export const fromOwnDrawer: AccessRule = (sending) => {
  const { data, state } = sending
  const storeId = receiptShop(state, data.saleId) ?? data.storeId
  return inOwnName(sending) ?? inOwnDrawer(sending, { ...data, storeId })
}

/** An order takes money only with its deposit. */
export const depositIntoOwnDrawer: AccessRule = (sending) => {
  const { deposit, storeId } = sending.data
  const money = () => (isPlainObject(deposit) ? inOwnDrawer(sending, { storeId, shiftId: deposit.shiftId }) : null)
  return inOwnName(sending) ?? money()
}

/** Staff submit evidence for the shop that they stand in. */
export const fromOwnShop: AccessRule = ({ data, bound }) => (bound && data.storeId !== bound ? 'otherShop' : null)

/** What concerns one shop's day is set from that shop's own till. */
export const fromOtherShop: AccessRule = ({ data, shop }) => (shop && data.storeId !== shop ? 'otherShop' : null)

/** Staff of some shops write no stock of the others, from whatever till or office. */
export const inOwnShops =
  (shopsOf: ShopsOf): AccessRule =>
  ({ data, state, actorId }) => {
    const member = findById(rowsOf<State['staff'][number]>(state, 'staff'), actorId)
    const mayWrite = (storeId: string | undefined) => {
      const there = staffRole(state, member, storeId)
      const ownRole = there === (member?.role ?? null)
      return staffInStore(state, member, storeId) && (ownRole || roleCan(state, there, 'stock.write'))
    }
    return shopsOf(data, state).every(mayWrite) ? null : 'stockOtherShop'
  }

/** Tasks that end by their own submission, never by ticking them off. */
const WORKFLOW_TASKS: ReadonlyArray<Task['type']> = ['inventory', 'recount', 'delivery']

export const ownTask: AccessRule = ({ data, state, actorId, bound }) => {
  const task = findById(rowsOf<Task>(state, 'tasks'), data.id)
  if (!task) return null
  const assignee = task.assigneeId || task.assignedTo
  if (assignee && assignee !== actorId) return 'taskOtherStaff'
  if (task.storeId && bound && task.storeId !== bound) return 'taskOtherShop'
  return task.refId && WORKFLOW_TASKS.includes(task.type) ? 'taskSubmission' : null
}

/** A tip is added while the shift of its sale is still open, by whoever takes money into it. */
export const whileOwnShiftIsOpen: AccessRule = ({ data, state, actorId, deviceId }) => {
  const sale = rowById(rowsOf<ReceiptRow>(state, 'sales'), data.saleId)
  if (!sale) return null
  const shift = findById(rowsOf<Shift>(state, 'shifts'), sale.shiftId)
  return shift && isOpenShift(shift) && isDrawerOf(state, shift, actorId, deviceId) ? null : 'ownShift'
}

/** Terms that a cashier may not set when opening an account. */
const ACCOUNT_TERMS = ['creditLimit', 'limitPolicy', 'termsDays', 'overdraftToReceivable', 'parentId', 'routes']

export const withoutTerms: AccessRule = ({ data }) =>
  ACCOUNT_TERMS.some((key) => isGiven(data[key])) ? 'roleDenied' : null

export const withoutCarryOver: AccessRule = ({ data }) => (isGiven(data.carryTo) ? 'roleDenied' : null)

/** A cashier returns the deposits of an order out of their own drawer; keeping them is a manager's decision. */
export const withDepositBack: AccessRule = (sending) => {
  const { id, outcome, override, payments, shiftId, ...data } = sending.data
  if (outcome === 'keep' || override === true) return 'roleDenied'
  const storeId = data.storeId ?? findById(rowsOf<Engagement>(sending.state, 'engagements'), id)?.storeId
  return inOwnName(sending) ?? (isGiven(payments) ? inOwnDrawer(sending, { storeId, shiftId }) : null)
}

/** A sale of a closed shift is counted: it is refunded, never voided. */
export const voidOfClosedShift: AccessRule = ({ data, state }) => {
  if (data.void !== true) return null
  const sale = rowById(rowsOf<ReceiptRow>(state, 'sales'), data.saleId)
  const shift = findById(rowsOf<Shift>(state, 'shifts'), sale?.shiftId)
  return shift && !isOpenShift(shift) ? 'voidClosedShift' : null
}

/** Some shops leave the copies of a bill already given to their managers. */
export const billCopyForManagers: AccessRule = (sending) => {
  const { data, state } = sending
  if (runsShop(sending.base) || typeof data.ticketId !== 'string') return null
  const bills = rowsOf<OpaqueRow>(state, 'bills').filter((bill) => bill.ticketId === data.ticketId)
  if (!bills.some((bill) => bill.revision === data.revision)) return null
  const ticket = findById(rowsOf<Ticket>(state, 'tickets'), data.ticketId)
  const storeId = ticket?.storeId || bills.at(-1)?.storeId || MAIN_STORE
  return findById(rowsOf<Store>(state, 'stores'), storeId)?.billReprintRole === 'manager' ? 'billReprint' : null
}

/** A price typed on a line, unless the stored ticket, whose id stands under this key, carries that very price already. */
export const typedPrice =
  (ticketKey: 'id' | 'ticketId') =>
  (data: PlainObject, state: Rows): 'price.override' | null => {
    if (!Array.isArray(data.lines)) return null
    const stored = findById(rowsOf<Ticket>(state, 'tickets'), data[ticketKey])?.lines ?? []
    const typed = data.lines
      .filter(isPlainObject)
      .some(
        (line) =>
          isGiven(line.price) &&
          !stored.some((before) => before.id !== undefined && before.id === line.id && before.price === line.price),
      )
    return typed ? 'price.override' : null
  }
