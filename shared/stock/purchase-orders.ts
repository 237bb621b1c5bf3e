import { fail } from '../core/errors.ts'
import { assertString, type PlainObject, roundQuantity } from '../core/validate.ts'
import { assertUnitFactor } from '../schemas/units.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { authorship, type DocumentDraft } from './document-draft.ts'
import { type CheckedLine, lineKey } from './document-lines.ts'
import type { OrderLine, PurchaseOrder } from './document-rows.ts'
import { baseQuantity } from './units.ts'

const SENDABLE = ['quote', 'draft', 'ordered', 'closed', 'cancelled']
const SHORT_ID = 8

/** What a paper is called by people: its reference, else the end of its id, which nobody reads whole. */
export const paperName = ({ reference, id }: { reference?: string | null | undefined; id: string }): string =>
  reference || id.slice(-SHORT_ID)

const deliveryNumber = (order: PurchaseOrder, before: number): string => `${paperName(order)}/${before + 1}`

/** What the next delivery of an order says of the others: its number, and which ones its author knows of. */
export const nextDelivery = (order: PurchaseOrder) => ({
  reference: deliveryNumber(order, order.deliveries.length),
  receiptIds: order.deliveries,
})

/** Whoever had no network doesn't know that a colleague received the same goods. */
export function receivedUnknown(order: PurchaseOrder, { receiptIds, reference }: PlainObject): boolean {
  // Without the list, the number of a delivery tells.
  return order.deliveries.some((id, at) =>
    Array.isArray(receiptIds) ? !receiptIds.includes(id) : reference === deliveryNumber(order, at),
  )
}

/** Whether the supplier still has goods to bring. */
export function awaitsGoods(order: Pick<PurchaseOrder, 'status'>): boolean {
  return order.status === 'ordered' || order.status === 'partial'
}

export function orderRemaining(order: Pick<PurchaseOrder, 'progress'>, line: OrderLine): number {
  const { received = 0, damaged = 0 } = order.progress?.[lineKey(line)] ?? {}
  return Math.max(0, roundQuantity(line.quantity - received - damaged))
}

/** How far each line of an order has come. */
export function purchaseRemaining(order: PurchaseOrder) {
  const over = order.status === 'closed' || order.status === 'cancelled'
  return order.lines.map((line) => {
    const { received = 0, damaged = 0 } = order.progress?.[lineKey(line)] ?? {}
    return {
      itemId: line.itemId,
      variantId: line.variantId ?? null,
      ordered: line.quantity,
      received,
      damaged,
      notDelivered: order.notDelivered?.[lineKey(line)] ?? 0,
      remaining: over ? 0 : orderRemaining(order, line),
    }
  })
}

export type RemainingRow = ReturnType<typeof purchaseRemaining>[number]

/** The unit that a purchase line was written in, as its document keeps it. */
export function purchaseUnit({ data, path }: CheckedLine): Pick<OrderLine, 'unitFactor' | 'unitName'> {
  return {
    ...(data.unitFactor != null && { unitFactor: assertUnitFactor(data.unitFactor, `${path}.unitFactor`) }),
    ...(data.unitName != null && { unitName: assertString(data.unitName, `${path}.unitName`, { min: 1, max: 20 }) }),
  }
}

function orderLine(line: CheckedLine): OrderLine {
  const { item, variantId, quantity, cost, note, data, path } = line
  if (data.damaged != null || data.serials != null) {
    fail('UNKNOWN_FIELD', `${path}: damaged and serials belong to a receipt`)
  }
  const unit = purchaseUnit(line)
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

/** What the supplier has agreed to bring does not change under their feet. */
function assertAgreed(stored: PurchaseOrder, draft: DocumentDraft<PurchaseOrder>, lines: readonly OrderLine[]): void {
  const { status, storeId, merged } = draft
  const same =
    JSON.stringify(stored.lines) === JSON.stringify(lines) &&
    stored.storeId === storeId &&
    (stored.supplierId ?? null) === (merged.supplierId ?? null)
  if (!same) fail('PURCHASE_LINES_LOCKED', 'An ordered purchase keeps its lines, store and supplier')
  if (status === 'quote' || status === 'draft') {
    fail('PURCHASE_ALREADY_ORDERED', 'An ordered purchase cannot go back to a quote')
  }
  if (status === 'cancelled' && stored.deliveries.length) {
    fail('PURCHASE_HAS_DELIVERIES', 'A purchase with deliveries is closed, not cancelled')
  }
}

export function purchaseOrder(_state: State, command: Command, draft: DocumentDraft<PurchaseOrder>): PurchaseOrder {
  const { id, stored, status, storeId } = draft
  const live = stored && awaitsGoods(stored) ? stored : null
  if (!SENDABLE.includes(status) && status !== live?.status) {
    fail('INVALID_ENUM', 'data.status must be quote, draft, ordered, closed or cancelled')
  }
  const lines = draft.lines.map(orderLine)
  if (live) assertAgreed(live, draft, lines)
  else if (status === 'closed') fail('PURCHASE_NOT_ORDERED', 'Only an ordered purchase can be closed')
  if ((live || status === 'ordered') && !draft.merged.supplierId) {
    fail('PURCHASE_SUPPLIER_REQUIRED', 'An ordered purchase names its supplier')
  }

  const { closeReason, ...merged } = draft.merged
  const over = status === 'closed' || status === 'cancelled'
  const order: PurchaseOrder = {
    ...merged,
    id,
    type: 'purchase_order',
    status: live && !over ? live.status : (status as PurchaseOrder['status']),
    storeId,
    lines,
    progress: stored?.progress ?? {},
    deliveries: stored?.deliveries ?? [],
    stockApplied: status === 'closed',
    final: over,
    ...authorship(command, stored),
  }
  if (status === 'ordered' && !order.orderedAt) order.orderedAt = command.at
  if (status !== 'closed') return order
  const notDelivered = lines.map((line): [string, number] => [lineKey(line), orderRemaining(order, line)])
  return {
    ...order,
    closeReason: assertString(closeReason, 'data.closeReason', { min: 1, max: 300 }),
    closedAt: command.at,
    notDelivered: Object.fromEntries(notDelivered.filter(([, remaining]) => remaining > 0)),
  }
}
