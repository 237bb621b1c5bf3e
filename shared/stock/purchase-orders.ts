/*
 * Validates purchase orders and works out what their suppliers still have to deliver. Saving an
 * order changes no stock: receipts do that, and they also write the order's progress and
 * deliveries, which are carried over here from the stored record. Once an order is placed its
 * lines, store and supplier are locked, and it can move on to closed or, without deliveries, to
 * cancelled. Progress is keyed by line key and counted in the unit of the order line, so ordered,
 * received and damaged quantities can be subtracted directly.
 */
import { fail } from '../core/errors.ts'
import { assertString, type PlainObject, roundQuantity } from '../core/validate.ts'
import { assertUnitFactor } from '../schemas/units.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { authorship, type DocumentDraft } from './document-draft.ts'
import { type CheckedLine, lineKey } from './document-lines.ts'
import type { OrderLine, PurchaseOrder } from './document-rows.ts'
import { baseQuantity } from './units.ts'

/**
 * The statuses partial and received are missing because they result from deliveries.
 */
const SENDABLE_STATUSES = ['quote', 'draft', 'ordered', 'closed', 'cancelled']
const SHORT_ID_LENGTH = 8

/** A document's reference, else the end of its id, which is too long to read. */
export const referenceOrShortId = ({ reference, id }: { reference?: string | null | undefined; id: string }): string =>
  reference || id.slice(-SHORT_ID_LENGTH)

/**
 * The index starts at 0 and the number at 1, so the first delivery of order PO-1 is PO-1/1.
 */
const deliveryNumber = (order: PurchaseOrder, index: number): string => `${referenceOrShortId(order)}/${index + 1}`

/** The number of an order's next delivery, and the deliveries that its author knows of. */
export const nextDeliveryFields = (order: PurchaseOrder) => ({
  reference: deliveryNumber(order, order.deliveries.length),
  receiptIds: order.deliveries,
})

/**
 * True if the order has deliveries that the author of a new one didn't know of: offline, two people may receive the
 * same goods.
 */
export function hasUnknownDeliveries(order: PurchaseOrder, { receiptIds, reference }: PlainObject): boolean {
  // If the list is missing, an equal number shows that the author didn't know this delivery.
  return order.deliveries.some((id, index) =>
    Array.isArray(receiptIds) ? !receiptIds.includes(id) : reference === deliveryNumber(order, index),
  )
}

export function awaitsGoods(order: Pick<PurchaseOrder, 'status'>): boolean {
  // These two statuses also decide whether the order is locked against changes.
  return order.status === 'ordered' || order.status === 'partial'
}

/**
 * Damaged goods count as delivered: 10 ordered, 6 received and 1 damaged leave 3. A delivery may
 * exceed the order, so the result stops at 0 instead of turning negative.
 */
export function orderRemaining(order: Pick<PurchaseOrder, 'progress'>, line: OrderLine): number {
  const { received = 0, damaged = 0 } = order.progress?.[lineKey(line)] ?? {}
  return Math.max(0, roundQuantity(line.quantity - received - damaged))
}

/** Progress of each line of an order. */
export function purchaseRemaining(order: PurchaseOrder) {
  // A closed or cancelled order expects nothing more. What was missing when it closed is read from
  // notDelivered.
  const isClosed = order.status === 'closed' || order.status === 'cancelled'
  return order.lines.map((line) => {
    const { received = 0, damaged = 0 } = order.progress?.[lineKey(line)] ?? {}
    return {
      itemId: line.itemId,
      variantId: line.variantId ?? null,
      ordered: line.quantity,
      received,
      damaged,
      notDelivered: order.notDelivered?.[lineKey(line)] ?? 0,
      remaining: isClosed ? 0 : orderRemaining(order, line),
    }
  })
}

export type RemainingRow = ReturnType<typeof purchaseRemaining>[number]

/**
 * Fields that were not sent stay absent instead of getting a default, because a receipt must tell
 * a missing factor, which it takes from the order, from an explicit 1.
 */
export function parsePurchaseUnit({ data, path }: CheckedLine): Pick<OrderLine, 'unitFactor' | 'unitName'> {
  return {
    ...(data.unitFactor != null && { unitFactor: assertUnitFactor(data.unitFactor, `${path}.unitFactor`) }),
    ...(data.unitName != null && { unitName: assertString(data.unitName, `${path}.unitName`, { min: 1, max: 20 }) }),
  }
}

function parseOrderLine(line: CheckedLine): OrderLine {
  const { item, variantId, quantity, cost, note, data, path } = line
  if (data.damaged != null || data.serials != null) {
    fail('UNKNOWN_FIELD', `${path}: damaged and serials belong to a receipt`)
  }
  const unit = parsePurchaseUnit(line)
  // Called for its check alone; the order keeps the quantity in purchase units.
  baseQuantity(item, quantity, unit.unitFactor, `${path}.quantity`)
  return {
    itemId: item.id,
    ...(variantId && { variantId }),
    quantity,
    ...(cost !== undefined && { cost }),
    ...unit,
    ...(note && { note }),
  }
}

/** Once an order is placed, the supplier relies on its lines, store and status. */
function assertAllowedChange(
  stored: PurchaseOrder,
  draft: DocumentDraft<PurchaseOrder>,
  lines: readonly OrderLine[],
): void {
  const { status, storeId, merged } = draft
  // Compares the lines as text, so the order of lines and of their fields counts, as do cost and
  // note. The fields must keep the order in which parseOrderLine writes them, or an unchanged
  // order would look changed.
  const isSame =
    JSON.stringify(stored.lines) === JSON.stringify(lines) &&
    stored.storeId === storeId &&
    (stored.supplierId ?? null) === (merged.supplierId ?? null)
  if (!isSame) fail('PURCHASE_LINES_LOCKED', 'An ordered purchase keeps its lines, store and supplier')
  if (status === 'quote' || status === 'draft') {
    fail('PURCHASE_ALREADY_ORDERED', 'An ordered purchase cannot go back to a quote')
  }
  if (status === 'cancelled' && stored.deliveries.length) {
    fail('PURCHASE_HAS_DELIVERIES', 'A purchase with deliveries is closed, not cancelled')
  }
}

/** Validates an order, and returns the record to store. */
export function purchaseOrder(_state: State, command: Command, draft: DocumentDraft<PurchaseOrder>): PurchaseOrder {
  const { id, stored, status, storeId } = draft
  // Null for a new order, and for a stored one that isn't placed yet.
  const openOrder = stored && awaitsGoods(stored) ? stored : null
  // Partial is accepted if the stored order has that status already, so a command may repeat it
  // but can't set it.
  if (!SENDABLE_STATUSES.includes(status) && status !== openOrder?.status) {
    fail('INVALID_ENUM', 'data.status must be quote, draft, ordered, closed or cancelled')
  }
  const lines = draft.lines.map(parseOrderLine)
  if (openOrder) assertAllowedChange(openOrder, draft, lines)
  else if (status === 'closed') fail('PURCHASE_NOT_ORDERED', 'Only an ordered purchase can be closed')
  if ((openOrder || status === 'ordered') && !draft.merged.supplierId) {
    fail('PURCHASE_SUPPLIER_REQUIRED', 'An ordered purchase names its supplier')
  }

  // Takes the reason out of the merged fields, so that it is stored only when the order is closed,
  // after its check below.
  const { closeReason, ...merged } = draft.merged
  const isClosed = status === 'closed' || status === 'cancelled'
  // An open order keeps its stored status unless it is closed or cancelled: sending ordered for a
  // partial order leaves it partial. Progress and deliveries come from the stored record, not from
  // the command.
  const order: PurchaseOrder = {
    ...merged,
    id,
    type: 'purchase_order',
    status: openOrder && !isClosed ? openOrder.status : (status as PurchaseOrder['status']),
    storeId,
    lines,
    progress: stored?.progress ?? {},
    deliveries: stored?.deliveries ?? [],
    stockApplied: status === 'closed',
    final: isClosed,
    ...authorship(command, stored),
  }
  // Keeps the first time of ordering when the order is saved again.
  if (status === 'ordered' && !order.orderedAt) order.orderedAt = command.at
  if (status !== 'closed') return order
  // Lines that were delivered in full are filtered out below. With 10 ordered, 6 received and 1
  // damaged, the entry of the line is 3.
  const notDelivered = lines.map((line): [string, number] => [lineKey(line), orderRemaining(order, line)])
  return {
    ...order,
    closeReason: assertString(closeReason, 'data.closeReason', { min: 1, max: 300 }),
    closedAt: command.at,
    notDelivered: Object.fromEntries(notDelivered.filter(([, remaining]) => remaining > 0)),
  }
}
