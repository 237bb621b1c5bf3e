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
import { expectRest } from './deliveries.ts'
import type { DeliveryData, ExpectedDelivery, StaffDocument, StaffLine } from './rows.ts'

/** What staff counted of an order becomes its receipt, so that its progress, its prices and the costs follow. */

export type Reception = Extract<StaffDocument, { type: 'reception' }>
const MAX_ID = 64

/** The announced delivery that a reception answered, with the order that it belongs to. */
export function orderedDelivery(state: State, { data }: Reception) {
  const expectedId = 'expectedId' in data ? data.expectedId : null
  const delivery = findById(state.staffExpectedDeliveries, expectedId)
  const order = delivery?.purchaseId ? rowById(state.documents, delivery.purchaseId) : undefined
  return delivery && order ? { delivery, order } : null
}

/** An order may leave the sizes open, as long as they share their stock. */
function orderedLine(state: State, order: PurchaseOrder, { itemId, variantId }: StaffLine): OrderLine | undefined {
  const own = order.lines.filter((line) => line.itemId === itemId)
  const exact = own.find((line) => (line.variantId ?? null) === variantId)
  const item = findById(state.items, itemId)
  return exact ?? (item && pooledAt(item, order.storeId) ? own.find((line) => !line.variantId) : undefined)
}

/** Counted pieces in the unit that was ordered. */
function inOrderedUnit(state: State, line: OrderLine, counted: number, name: string): number {
  const { unitFactor: factor = 1, unitName = 'units' } = line
  const quantity = roundQuantity(counted / factor)
  const back = baseQuantity(findById(state.items, line.itemId) as Item, quantity, factor)
  if (back !== counted) {
    fail('UNIT_PRECISION', `${name}: ${counted} is not a whole number of ${unitName} of ${factor}`)
  }
  return quantity
}

/** Gives the lines that were not on the order. */
export function receiveOrder(
  state: State,
  command: Command,
  reception: Reception,
  { delivery, order: document }: { delivery: ExpectedDelivery; order: StockDocument },
): StaffLine[] {
  const order = document as PurchaseOrder
  const { id, storeId, submittedAt, data } = reception
  const came = reception.lines.filter(({ quantity }) => quantity > 0)
  const found = new Map<OrderLine, { name: string; counted: number }>()
  const others: StaffLine[] = []
  for (const line of came) {
    const ordered = order.lines && orderedLine(state, order, line)
    if (!ordered) others.push(line)
    else {
      const counted = roundQuantity((found.get(ordered)?.counted ?? 0) + line.quantity)
      found.set(ordered, { name: line.name, counted })
    }
  }
  const receiptId = `rc-${id}`.slice(0, MAX_ID)
  if (found.size) {
    const lines = [...found].map(([ordered, { name, counted }]) => ({
      itemId: ordered.itemId,
      ...(ordered.variantId && { variantId: ordered.variantId }),
      quantity: inOrderedUnit(state, ordered, counted, name),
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
  const own = editRow(state.staffDocuments, findById(state.staffDocuments, id) as Reception)
  Object.assign(own.data, { purchaseId: order.id, ...(found.size && { purchaseReceiptId: receiptId }) })
  expectRest(state, command, delivery, order)
  return others
}
