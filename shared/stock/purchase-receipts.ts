/*
 * Validates deliveries of goods, with or without a purchase order, and books the received ones. A
 * delivery is first matched with its order, whose lines fill in a missing price and unit. When it
 * is received, charges are spread over the lines to get unit costs, then the stock changes, serial
 * numbers are recorded and the order's progress is updated. Quantity and damaged are counted in
 * the purchase unit, baseQuantity in the stock unit, and each calculation has to pair a price with
 * the matching one.
 */
import { fail } from '../core/errors.ts'
import { sum } from '../core/money.ts'
import { editRow, rowById } from '../core/row-index.ts'
import {
  allowKeys,
  assertEach,
  assertEnum,
  assertMoney,
  assertQuantity,
  assertString,
  findById,
  roundQuantity,
} from '../core/validate.ts'
import type { Item } from '../schemas/items.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { costOf, roundUnitCost } from './average-cost.ts'
import { authorship, type DocumentDraft, movementReason } from './document-draft.ts'
import { type CheckedLine, lineKey } from './document-lines.ts'
import type { DocumentCharge, OrderLine, PurchaseOrder, PurchaseReceipt, PurchaseReceiptLine } from './document-rows.ts'
import { allocateLandedCosts } from './landed-costs.ts'
import { applyStockChanges, pooledAt } from './ledger.ts'
import { awaitsGoods, hasUnknownDeliveries, orderRemaining, parsePurchaseUnit } from './purchase-orders.ts'
import type { StockChange } from './rows.ts'
import { lineSerials, serialsIn } from './serials.ts'
import { arrivalVariant } from './shipments.ts'
import { baseQuantity } from './units.ts'

/** Largest delivery of a line, as a factor of the ordered quantity. More is taken for a typing error. */
export const RECEIPT_TOLERANCE = 1.5
const MAX_CHARGES = 20

/**
 * A document of another type is refused with the same code as an unknown id.
 */
export function requirePurchaseOrder(state: State, purchaseId: unknown): PurchaseOrder {
  const order = rowById(state.documents, purchaseId)
  return order?.type === 'purchase_order' ? order : fail('UNKNOWN_PURCHASE', 'Unknown purchase order')
}

/**
 * Returns the order of a delivery, or null if it has none. Refuses an order that awaits no goods, and one of another
 * store or supplier.
 */
function findReceivableOrder(
  state: State,
  { merged, status, storeId }: DocumentDraft<PurchaseReceipt>,
): PurchaseOrder | null {
  if (merged.purchaseId == null) return null
  const order = requirePurchaseOrder(state, merged.purchaseId)
  // A cancelled delivery skips the checks below, so a draft can still be cancelled after its order
  // was closed or fully received.
  if (status === 'cancelled') return order
  if (!awaitsGoods(order)) {
    if (order.status === 'quote' || order.status === 'draft') {
      fail('PURCHASE_NOT_ORDERED', 'This purchase is not ordered yet')
    }
    fail('PURCHASE_FINAL', 'This purchase is already received, closed or cancelled')
  }
  if (storeId !== order.storeId) {
    fail('PURCHASE_STORE_MISMATCH', 'A delivery is received in the store of its purchase')
  }
  // A delivery may leave out its supplier; the receipt then takes the one of the order.
  if (merged.supplierId != null && merged.supplierId !== order.supplierId) {
    fail('PURCHASE_SUPPLIER_MISMATCH', 'A delivery comes from the supplier of its purchase')
  }
  return order
}

function parseCharges(value: unknown): DocumentCharge[] {
  return assertEach(value ?? [], 'data.charges', { max: MAX_CHARGES }, (entry, path) => {
    const { label, amount } = allowKeys(entry, ['label', 'amount'], path)
    return {
      label: assertString(label, `${path}.label`, { min: 1, max: 80 }),
      amount: assertMoney(amount, `${path}.amount`, { min: 1 }),
    }
  })
}

/** Allows up to 150 % of the ordered quantity, all deliveries together. */
function assertWithinOrder(
  order: PurchaseOrder,
  orderLine: OrderLine,
  { path }: CheckedLine,
  arrivedQuantity: number,
): void {
  // Damaged goods use up the allowance too. For 10 ordered the limit is 15: after 6 received and 1
  // damaged, 8 more are accepted and 9 are refused. Rounding both sides keeps tiny floating-point
  // errors from deciding a delivery that is exactly at the limit.
  const { received = 0, damaged = 0 } = order.progress[lineKey(orderLine)] ?? {}
  if (roundQuantity(received + damaged + arrivedQuantity) > roundQuantity(orderLine.quantity * RECEIPT_TOLERANCE)) {
    fail('RECEIPT_EXCEEDS_ORDER', `${path}: more than 150 % of the ordered quantity`)
  }
}

function parseReceiptLine(line: CheckedLine, order: PurchaseOrder | null, isCancelled: boolean): PurchaseReceiptLine {
  const { item, variantId, quantity, note, data, path, key } = line
  const orderLine = order?.lines.find((row) => lineKey(row) === key)
  if (order && !orderLine) fail('UNKNOWN_PURCHASE_LINE', `${path}: "${item.name}" is not on the purchase order`)
  const unit = parsePurchaseUnit(line)
  // A factor that wasn't sent is no mismatch, as the order's factor applies then. An order line
  // without one counts in single units.
  if (orderLine && unit.unitFactor !== undefined && unit.unitFactor !== (orderLine.unitFactor ?? 1)) {
    fail('PURCHASE_UNIT_MISMATCH', `${path}: received in another unit than ordered`)
  }
  // The delivery's own factor wins, then that of the order, then 1.
  const factor = unit.unitFactor ?? orderLine?.unitFactor ?? 1
  // With a factor other than 1, a fraction of a purchase unit may be damaged, such as half a
  // carton.
  const damaged = assertQuantity(data.damaged ?? 0, `${path}.damaged`, {
    allowZero: true,
    integer: !item.soldByWeight && factor === 1,
  })
  // A line with quantity 0 is valid as long as some of its goods arrived damaged.
  if (quantity + damaged <= 0) fail('INVALID_QUANTITY', `${path}: the line receives nothing`)
  if (order && orderLine && !isCancelled) assertWithinOrder(order, orderLine, line, quantity + damaged)
  // An explicit price of 0 is kept and doesn't fall back to the order's price.
  const cost = line.cost ?? orderLine?.cost
  const unitName = unit.unitName ?? orderLine?.unitName
  return {
    itemId: item.id,
    ...(variantId && { variantId }),
    quantity,
    damaged,
    ...(cost !== undefined && { cost }),
    ...((factor !== 1 || unit.unitFactor !== undefined) && { unitFactor: factor }),
    ...(unitName && { unitName }),
    baseQuantity: baseQuantity(item, quantity, factor, `${path}.quantity`),
    ...(note && { note }),
  }
}

/** Spreads freight and duties over the lines, as part of their unit costs. */
function addLandedCosts(state: State, { storeId, lines, allocation }: PurchaseReceipt, chargesTotal: number) {
  /** Goods without a price are valued at their current cost, though the supplier is owed nothing for them. */
  const lineValue = (line: PurchaseReceiptLine) => {
    // The price is per purchase unit, so it is multiplied by quantity and not by baseQuantity. A
    // missing price and a price of 0 both go on to the current cost.
    if (line.cost) return line.cost * line.quantity
    const item = findById(state.items, line.itemId) as Item
    const variantId = pooledAt(item, storeId) ? null : (line.variantId ?? null)
    // The current cost is per stock unit, hence the other quantity.
    return costOf(state, item, storeId, variantId).unitCost * line.baseQuantity
  }
  const weights = lines.map((line) => ({ value: lineValue(line), quantity: line.baseQuantity }))
  // Shares come back in the order of the weights, and are matched with the lines by index.
  const shares = allocateLandedCosts(weights, chargesTotal, allocation)
  return lines.map((line, index) => {
    const landedCost = shares[index] ?? 0
    const fullValue = (weights[index]?.value ?? 0) + landedCost
    // A line with nothing but damaged goods has a baseQuantity of 0 and must not reach the
    // division. Free goods without a share of the charges get a cost of 0, even if they have a
    // current cost.
    const isValued = line.baseQuantity > 0 && (line.cost || landedCost > 0)
    // Two cartons of 24 at 120,000 each, without charges, cost 240,000 / 48 = 5,000 per piece.
    const unitCost = isValued ? roundUnitCost(fullValue / line.baseQuantity) : 0
    // Value is what the supplier asks for the goods, so it leaves out charges and the assumed
    // value of free goods.
    return { ...line, value: (line.cost ?? 0) * line.quantity, landedCost, unitCost }
  })
}

/** Adds a delivery to its order, which is final once nothing remains to be delivered. */
function addDelivery(
  state: State,
  order: PurchaseOrder,
  id: string,
  lines: readonly PurchaseReceiptLine[],
  at: string,
): void {
  // The edits below go to the row that editRow returns, and the remaining quantities must be read
  // from it too, since they depend on the new progress.
  const updatedOrder = editRow(state.documents, order) as PurchaseOrder
  for (const line of lines) {
    const { received = 0, damaged = 0 } = updatedOrder.progress[lineKey(line)] ?? {}
    // Adds quantity, not baseQuantity, because progress is compared with the ordered quantity in
    // purchase units.
    updatedOrder.progress[lineKey(line)] = {
      received: roundQuantity(received + line.quantity),
      damaged: roundQuantity(damaged + line.damaged),
    }
  }
  updatedOrder.deliveries.push(id)
  updatedOrder.updatedAt = at
  updatedOrder.status = 'partial'
  // The order stays partial while at least one line has something left. A surplus on one line
  // doesn't make up for another.
  if (updatedOrder.lines.some((line) => orderRemaining(updatedOrder, line) > 0)) return
  Object.assign(updatedOrder, { status: 'received', receivedAt: at, stockApplied: true, final: true })
}

/**
 * Returns the record of a delivery to store. If it was received, also adds the goods to the stock, and the delivery to
 * its order, if it has one. No other purchase document changes the stock.
 */
export function purchaseReceipt(
  state: State,
  command: Command,
  draft: DocumentDraft<PurchaseReceipt>,
): PurchaseReceipt {
  const { id, stored, merged, status, storeId } = draft
  if (status !== 'draft' && status !== 'received' && status !== 'cancelled') {
    return fail('INVALID_ENUM', 'data.status must be draft, received or cancelled')
  }
  const order = findReceivableOrder(state, draft)
  // Checked only on receipt, as drafts and cancelled deliveries add nothing to the order.
  if (status === 'received' && order && hasUnknownDeliveries(order, merged)) {
    fail('DELIVERY_RECEIVED', 'A delivery of this order was received meanwhile')
  }
  const charges = parseCharges(merged.charges)
  const allocation = assertEnum(merged.allocation ?? 'value', ['value', 'quantity'], 'data.allocation')
  const lines = draft.lines.map((line) => parseReceiptLine(line, order, status === 'cancelled'))
  const receipt: PurchaseReceipt = {
    ...merged,
    id,
    type: 'purchase_receipt',
    status,
    storeId,
    purchaseId: order?.id ?? null,
    supplierId: merged.supplierId ?? order?.supplierId ?? null,
    lines,
    charges,
    allocation,
    stockApplied: false,
    final: status === 'cancelled',
    ...authorship(command, stored),
  }
  // Up to here nothing in the state was changed; a draft or cancelled delivery returns without
  // costs or a payable amount.
  if (status !== 'received') return receipt

  const chargesTotal = sum(charges, (charge) => charge.amount)
  const valuedLines = addLandedCosts(state, receipt, chargesTotal)
  const changes = draft.lines.flatMap((line, index): StockChange[] => {
    const { item } = line
    // The delta is baseQuantity, which excludes damaged goods: they count for the order but don't
    // enter the stock.
    const { baseQuantity: delta, unitCost = 0 } = valuedLines[index] as PurchaseReceiptLine
    // Since it was ordered, an item may have got variants, or no longer track its stock.
    if (delta <= 0 || (order && item.trackStock === false)) return []
    // With an order, the variant is resolved for the store at arrival, since the order line may
    // name none. Without an order, the line's own variant is used.
    const variantId = order ? arrivalVariant(line, storeId) : line.variantId
    const goods = { itemId: item.id, variantId, storeId, delta, countedAt: draft.arrivedAt }
    const reason = movementReason(draft, 'receipt')
    return [{ ...goods, type: 'purchase_receipt', reason, unitCost, valued: unitCost > 0 }]
  })
  applyStockChanges(state, changes, command, { refId: id, refType: 'document' })
  // Serials are matched against baseQuantity, so a carton of 24 counts as 24 pieces.
  for (const [index, { item, variantId, data, path }] of draft.lines.entries()) {
    const line = valuedLines[index] as PurchaseReceiptLine
    const serials = lineSerials(state, item, data.serials, line.baseQuantity, path)
    serialsIn(state, { item, variantId, storeId, serials, ref: id, kind: 'received', at: command.at })
    if (serials.length) line.serials = serials
  }
  if (order) addDelivery(state, order, id, lines, command.at)
  // Payable rounds the sum of the goods once, not line by line, then adds the charges in full:
  // goods for 150,000 with 10,001 of freight make 160,001.
  return {
    ...receipt,
    lines: valuedLines,
    chargesTotal,
    payable: Math.round(sum(valuedLines, (line) => line.value)) + chargesTotal,
    receivedAt: command.at,
    appliedAt: command.at,
    stockApplied: true,
    final: true,
  }
}
