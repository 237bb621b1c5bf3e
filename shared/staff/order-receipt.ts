import { fail } from '../core/errors.ts'
import { editRow, rowById } from '../core/row-index.ts'
import { findById, roundQuantity } from '../core/validate.ts'
import type { Item } from '../schemas/items.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import type { OrderLine, PurchaseOrder, StockDocument } from '../stock/document-rows.ts'
import { documentCommand } from '../stock/documents.ts'
import { pooledAt } from '../stock/ledger.ts'
import { baseQuantity } from '../stock/units.ts'
import { announceRemainder } from './deliveries.ts'
import type { DeliveryData, ExpectedDelivery, StaffDocument, StaffLine } from './rows.ts'

/**
 * Turns the staff's count of an ordered delivery into a receipt of the order, which updates its progress, prices and
 * costs.
 */

export type Reception = Extract<StaffDocument, { type: 'reception' }>
const MAX_ID_LENGTH = 64

/** The expected delivery of a reception, and its order. Null if there was no order. */
export function findOrderedDelivery(state: State, { data }: Reception) {
  const expectedId = 'expectedId' in data ? data.expectedId : null
  const delivery = findById(state.staffExpectedDeliveries, expectedId)
  const order = delivery?.purchaseId ? rowById(state.documents, delivery.purchaseId) : undefined
  return delivery && order ? { delivery, order } : null
}

/** An order line without a size matches any size, if the sizes share their stock. */
function findOrderLine(state: State, order: PurchaseOrder, { itemId, variantId }: StaffLine): OrderLine | undefined {
  const itemLines = order.lines.filter((line) => line.itemId === itemId)
  const exact = itemLines.find((line) => (line.variantId ?? null) === variantId)
  const item = findById(state.items, itemId)
  return exact ?? (item && pooledAt(item, order.storeId) ? itemLines.find((line) => !line.variantId) : undefined)
}

/** Converts counted pieces to the unit of the order line. Fails if that isn't exact. */
function toOrderedUnit(state: State, line: OrderLine, counted: number, name: string): number {
  const { unitFactor: factor = 1, unitName = 'units' } = line
  const quantity = roundQuantity(counted / factor)
  const convertedBack = baseQuantity(findById(state.items, line.itemId) as Item, quantity, factor)
  if (convertedBack !== counted) {
    fail('UNIT_PRECISION', `${name}: ${counted} is not a whole number of ${unitName} of ${factor}`)
  }
  return quantity
}

/**
 * Writes the receipt of an order, and announces the goods that are still to come. Returns the lines that weren't
 * ordered.
 */
export function receiveOrder(
  state: State,
  command: Command,
  reception: Reception,
  { delivery, order: document }: { delivery: ExpectedDelivery; order: StockDocument },
): StaffLine[] {
  const order = document as PurchaseOrder
  const { id, storeId, submittedAt, data } = reception
  const receivedLines = reception.lines.filter(({ quantity }) => quantity > 0)
  const countedByLine = new Map<OrderLine, { name: string; counted: number }>()
  const unorderedLines: StaffLine[] = []
  for (const line of receivedLines) {
    const orderLine = order.lines && findOrderLine(state, order, line)
    if (!orderLine) unorderedLines.push(line)
    else {
      const counted = roundQuantity((countedByLine.get(orderLine)?.counted ?? 0) + line.quantity)
      countedByLine.set(orderLine, { name: line.name, counted })
    }
  }
  const receiptId = `rc-${id}`.slice(0, MAX_ID_LENGTH)
  if (countedByLine.size) {
    const lines = [...countedByLine].map(([ordered, { name, counted }]) => ({
      itemId: ordered.itemId,
      ...(ordered.variantId && { variantId: ordered.variantId }),
      quantity: toOrderedUnit(state, ordered, counted, name),
    }))
    const { reference } = data as DeliveryData
    const receipt = {
      id: receiptId,
      type: 'purchase_receipt',
      status: 'received',
      purchaseId: order.id,
      storeId,
      supplierId: order.supplierId,
      ...(reference && { reference }),
      note: `staff reception ${id}`,
      lines,
    }
    documentCommand(state, { ...command, type: 'document.save', data: receipt }, submittedAt)
  }
  const updatedReception = editRow(state.staffDocuments, findById(state.staffDocuments, id) as Reception)
  Object.assign(updatedReception.data, {
    purchaseId: order.id,
    ...(countedByLine.size && { purchaseReceiptId: receiptId }),
  })
  announceRemainder(state, command, delivery, order)
  return unorderedLines
}
