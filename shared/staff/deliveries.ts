/*
 * Follows a delivery from its announcement to the count by staff, and on to a reopening or a
 * further delivery. An announcement is a row in staffExpectedDeliveries plus a task with the same
 * id, and announceDelivery writes both. Submitting a count writes a reception document, marks the
 * announcement as received and finishes its tasks. If the count is rejected, reopenDelivery undoes
 * those last two steps. If the order still awaits goods, announceRemainder announces the next
 * delivery under a numbered id. Ordered quantities are removed before anything reaches the staff
 * rows.
 */
import { fail } from '../core/errors.ts'
import { clone } from '../core/json.ts'
import { editRow, rowById } from '../core/row-index.ts'
import { allowKeys, assertEnum, assertId, assertISODate, findById } from '../core/validate.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { requireOpenStore } from '../state/require-row.ts'
import type { PurchaseOrder } from '../stock/document-rows.ts'
import { awaitsGoods } from '../stock/purchase-orders.ts'
import { requirePurchaseOrder } from '../stock/purchase-receipts.ts'
import { type ProblemInput, parseDeliveryProblems } from './delivery-problems.ts'
import { type LineInput, parseLines } from './lines.ts'
import type { DeliveryData, ExpectedDelivery } from './rows.ts'
import {
  finishTask,
  newId,
  optionalTask,
  parseProofPhotos,
  requireAuthor,
  requireFeature,
  requireManager,
  trimmedText,
  writeDocument,
} from './staff-documents.ts'

/** Deliveries: a manager announces them, and staff count them without knowing the ordered quantities. */

const DELIVERY_KEYS = [
  'id',
  'storeId',
  'source',
  'origin',
  'supplierId',
  'supplierName',
  'expectedId',
  'reference',
  'lines',
  'anomalies',
  'photos',
  'note',
  'taskId',
] as const
/**
 * Has no origin, source or photos: those describe goods that have arrived.
 */
const EXPECTED_KEYS = [
  'id',
  'storeId',
  'supplierId',
  'supplierName',
  'reference',
  'dueAt',
  'lines',
  'note',
  'purchaseId',
] as const
export const DELIVERY_ORIGINS = ['supplier', 'shop', 'villa', 'unknown'] as const
const MAX_NAME_LENGTH = 120

/**
 * Undefined, null and the empty string give null, while an id without a supplier row is refused.
 */
function optionalSupplierId(state: State, value: unknown): string | null {
  if (value === undefined || value === null || value === '') return null
  return findById(state.suppliers, assertId(value, 'supplierId'))?.id ?? fail('UNKNOWN_SUPPLIER', 'Unknown supplier')
}

function requireExpectedDelivery(state: State, value: unknown, storeId: string): ExpectedDelivery {
  const expected = findById(state.staffExpectedDeliveries, assertId(value, 'expectedId'))
  // An unknown id, another store and a delivery that was already counted all end in the same
  // refusal.
  return expected?.storeId === storeId && expected.status === 'expected'
    ? expected
    : fail('DELIVERY_UNAVAILABLE', 'Expected delivery is closed or belongs to another store')
}

/**
 * A report without a source is a free one, and then origin is required. With the expected source,
 * expectedId is required instead.
 */
interface DeliveryReport {
  id?: string
  storeId: string
  source?: 'free' | 'expected'
  origin?: (typeof DELIVERY_ORIGINS)[number] | null
  supplierId?: string | null
  supplierName?: string | null
  expectedId?: string | null
  reference?: string | null
  lines?: LineInput[]
  anomalies?: ProblemInput[]
  photos?: string[]
  note?: string | null
  taskId?: string | null
}

/**
 * Every value is checked before writeDocument runs, so a refused report leaves the announcement
 * open.
 */
export function submitDelivery(state: State, command: Command<DeliveryReport>): void {
  const data = allowKeys(command.data, DELIVERY_KEYS, 'data')
  requireFeature(state, 'receptionEnabled')
  const storeId = requireOpenStore(state, data.storeId).id
  const source = assertEnum(data.source || 'free', ['free', 'expected'], 'source')
  if (source === 'free') requireFeature(state, 'freeReceptionEnabled')
  // An announced delivery stores null here, even if the report names an origin.
  const origin = source === 'free' ? assertEnum(data.origin, DELIVERY_ORIGINS, 'origin') : null
  const expected = source === 'expected' ? requireExpectedDelivery(state, data.expectedId, storeId) : null
  // The supplier named in the report wins over the announced one.
  const supplierId = optionalSupplierId(state, data.supplierId) ?? expected?.supplierId ?? null
  const photos = parseProofPhotos(data.photos, 'photos', { required: state.staffConfig.receptionPhotoRequired })
  const anomalies = parseDeliveryProblems(state, data.anomalies)
  // An item may have stopped tracking its stock after the announcement. Passing the announced item
  // ids lets staff still count it.
  const untracked = expected?.lines.map(({ itemId }) => itemId)
  // Zero and an empty list are allowed, as a delivery may consist of problems alone. The next
  // check refuses a report with neither lines nor problems.
  const lines = parseLines(state, command, { allowZero: true, allowEmpty: true, ...(untracked && { untracked }) })
  if (!lines.length && !anomalies.length) fail('EMPTY_DELIVERY', 'Count an item or report a delivery problem')
  const id = newId(state.staffDocuments, command)
  const task = optionalTask(state, data.taskId, storeId, requireAuthor(state, command))
  writeDocument<'reception'>(state, command, {
    id,
    type: 'reception',
    storeId,
    lines,
    photos,
    note: trimmedText(data.note, 'note'),
    taskId: task?.id ?? null,
    data: {
      source,
      origin,
      expectedId: expected?.id ?? null,
      supplierId,
      supplierName: trimmedText(data.supplierName, 'supplierName', MAX_NAME_LENGTH) || expected?.supplierName || '',
      reference: trimmedText(data.reference, 'reference', MAX_NAME_LENGTH) || expected?.reference || '',
      anomalies,
    },
  })
  // Once the status is received, requireExpectedDelivery refuses a second report. The document id
  // is kept so that reopenDelivery can tell which count closed the delivery.
  if (expected) {
    const received = { status: 'received', receivedAt: command.at, receiptDocumentId: id } as const
    Object.assign(editRow(state.staffExpectedDeliveries, expected), received)
    // Walks over a copy, because finishTask edits the tasks while the loop runs. Tasks are matched
    // by refId, so the report needn't name the delivery's task.
    for (const { id: taskId, type, refId, status } of [...state.tasks]) {
      if (type === 'delivery' && refId === expected.id && status !== 'completed') finishTask(state, command, taskId)
    }
  }
  if (task) finishTask(state, command, task.id)
}

/** Adds an expected delivery and the task to count it. The task names no quantities. */
function announceDelivery(state: State, delivery: ExpectedDelivery): void {
  // The task gets the id of the delivery, so callers must make sure that it is free in both lists.
  const { id, storeId, supplierId, supplierName, reference, note, dueAt, createdAt } = delivery
  // A typed name goes before the name in the supplier's row. Empty parts drop out of the title, so
  // without a supplier it reads "Reception · PO-7".
  const supplier = supplierName || findById(state.suppliers, supplierId)?.name
  state.staffExpectedDeliveries.push(delivery)
  state.tasks.push({
    id,
    type: 'delivery',
    storeId,
    title: ['Reception', supplier, reference].filter(Boolean).join(' · '),
    description: note,
    refId: id,
    assigneeId: null,
    assignedTo: null,
    dueAt,
    status: 'pending',
    createdAt,
  })
}

function requireAwaitedOrder(state: State, value: unknown, storeId: string): PurchaseOrder {
  const order = requirePurchaseOrder(state, assertId(value, 'purchaseId'))
  if (!awaitsGoods(order)) {
    // Tells an order that was not placed yet, a quote or a draft, from one that is past waiting
    // for goods.
    const code = order.status === 'quote' || order.status === 'draft' ? 'PURCHASE_NOT_ORDERED' : 'PURCHASE_FINAL'
    fail(code, 'This purchase is not awaiting a delivery')
  }
  if (order.storeId !== storeId) {
    fail('PURCHASE_STORE_MISMATCH', 'A delivery is received in the store of its purchase')
  }
  return order
}

interface DeliveryNotice {
  id?: string
  storeId: string
  supplierId?: string | null
  supplierName?: string | null
  reference?: string | null
  dueAt?: string | null
  lines?: LineInput[]
  note?: string | null
  purchaseId?: string | null
}

/**
 * Takes its lines either from a purchase order or from the command, never from both.
 */
export function expectDelivery(state: State, command: Command<DeliveryNotice>): void {
  const data = allowKeys(command.data, EXPECTED_KEYS, 'data')
  requireManager(state, command)
  const storeId = requireOpenStore(state, data.storeId).id
  requireFeature(state, 'receptionEnabled')
  const id = newId(state.staffExpectedDeliveries, command)
  // newId has checked the expected deliveries only, and the task will use the same id.
  if (findById(state.tasks, id)) fail('TASK_EXISTS', 'A task with this delivery id already exists')
  const supplierId = optionalSupplierId(state, data.supplierId)
  const order = data.purchaseId == null ? null : requireAwaitedOrder(state, data.purchaseId, storeId)
  // Even an empty list is refused here, since the lines of the order would silently replace it.
  if (order && data.lines !== undefined) fail('INVALID_LINE', 'An announced purchase brings its own lines')
  if (order && supplierId && supplierId !== order.supplierId) {
    fail('PURCHASE_SUPPLIER_MISMATCH', 'A delivery comes from the supplier of its purchase')
  }
  // Copies just the item and its variant. Quantity and cost stay behind, which keeps the later
  // count a blind one.
  const orderedItems = order?.lines.map(({ itemId, variantId }) => ({ itemId, ...(variantId && { variantId }) }))
  // Lines may lack a quantity because the order's was just removed. An order line may also name no
  // variant, so anyVariant is set for orders only.
  const rules = { allowZero: true, allowNoQuantity: true, untracked: true, anyVariant: Boolean(order) } as const
  // Nothing has been counted yet, so countedAt is taken off each line.
  const lines = parseLines(state, command, rules, orderedItems ?? data.lines).map(({ countedAt, ...line }) => line)
  // The supplier falls back to that of the order. A blank reference becomes the order's reference,
  // or its id if it has none.
  announceDelivery(state, {
    id,
    storeId,
    supplierId: supplierId ?? order?.supplierId ?? null,
    supplierName: trimmedText(data.supplierName, 'supplierName', MAX_NAME_LENGTH),
    reference: trimmedText(data.reference, 'reference', MAX_NAME_LENGTH) || (order ? order.reference || order.id : ''),
    dueAt: data.dueAt == null ? null : assertISODate(data.dueAt, 'dueAt'),
    lines,
    note: trimmedText(data.note, 'note'),
    status: 'expected',
    createdAt: command.at,
    actor: command.actor,
    ...(order && { purchaseId: order.id }),
  })
}

/** Expects a delivery again after its count was rejected, and reopens its task. */
export function reopenDelivery(state: State, { at }: Command, { expectedId }: DeliveryData, documentId: string): void {
  const expected = findById(state.staffExpectedDeliveries, expectedId)
  // Rejecting a document reopens the delivery only if that same document closed it. If another
  // count has closed it since, or the report was a free one, nothing changes.
  if (expected?.status !== 'received' || expected.receiptDocumentId !== documentId) return
  const expectedFields = { status: 'expected', receivedAt: null, receiptDocumentId: null } as const
  Object.assign(editRow(state.staffExpectedDeliveries, expected), expectedFields)
  for (const task of [...state.tasks]) {
    // Only completed tasks go back to pending, so a cancelled one stays cancelled.
    if (task.type !== 'delivery' || task.refId !== expected.id || task.status !== 'completed') continue
    const pendingFields = { status: 'pending', completedAt: null, completedBy: null, updatedAt: at } as const
    Object.assign(editRow(state.tasks, task), pendingFields)
  }
}

/** Announces another delivery if the order still awaits goods. */
export function announceRemainder(
  state: State,
  command: Command,
  delivery: ExpectedDelivery,
  order: PurchaseOrder,
): void {
  // Reads the order again from the state, because the one passed in may date from before the
  // receipt was booked.
  const current = rowById(state.documents, order.id) as PurchaseOrder
  if (!awaitsGoods(current)) return
  // Numbers always build on the first delivery, so exp-2 is followed by exp-3 and not by exp-2-2.
  // The base is cut to 56 characters before the number is added.
  const firstId = (delivery.deliveryOf ?? delivery.id).slice(0, 56)
  const isTaken = (id: string) => findById(state.staffExpectedDeliveries, id) ?? findById(state.tasks, id)
  // With one delivery booked the search starts at 2. It moves on while an expected delivery or a
  // task holds the id, since announceDelivery uses it for both.
  let number = current.deliveries.length + 1
  while (isTaken(`${firstId}-${number}`)) number += 1
  const { storeId, supplierId, supplierName, reference, lines, note } = delivery
  // Lists all lines of the earlier delivery again, not just the items still owed. They are cloned
  // so that the two rows share no line objects, and purchaseId keeps the tie to the order.
  announceDelivery(state, {
    id: `${firstId}-${number}`,
    storeId,
    supplierId,
    supplierName,
    reference,
    dueAt: null,
    lines: clone(lines),
    note,
    status: 'expected',
    createdAt: command.at,
    actor: command.actor,
    purchaseId: order.id,
    deliveryOf: firstId,
  })
}
