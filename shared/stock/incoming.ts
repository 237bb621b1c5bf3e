import { groupBy } from '../core/groups.ts'
import { sum } from '../core/money.ts'
import { roundQuantity } from '../core/validate.ts'
import { rowsOf } from '../schemas/fields.ts'
import type { State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { awaitsGoods, orderRemaining } from './purchase-orders.ts'

/** Goods on their way to a store, from suppliers and from other stores. */

interface ArrivingLine {
  itemId: string
  variantId?: string | null
  quantity: number
}

/** The fields of a transfer between stores that restocking reads. */
export interface Transfer {
  id: string
  status: 'requested' | 'approved' | 'shipped' | 'received' | 'cancelled'
  /** The store that the goods go to. */
  storeId: string
  sourceStoreId: string
  requestedLines: ArrivingLine[]
  approvedLines: ArrivingLine[]
  shippedLines: ArrivingLine[]
  createdAt: string
  origin?: string
}

/** Open statuses of old purchases, from before orders and deliveries were separate documents. */
const OPEN_LEGACY_PURCHASE: readonly string[] = ['submitted', 'ordered', 'sent', 'approved']

/** Quantity of a slot in stock units. A pooled slot includes the lines of every variant. */
type SlotQuantity = (itemId: string, variantId: string | null) => number

function createQuantityLookup(lines: readonly ArrivingLine[]): SlotQuantity {
  const byItem = groupBy(lines, ({ itemId }) => itemId)
  return (itemId, variantId) => {
    const itemLines = byItem.get(itemId) ?? []
    return roundQuantity(
      sum(itemLines, (line) => (variantId === null || (line.variantId ?? null) === variantId ? line.quantity : 0)),
    )
  }
}

export const transfersTo = (state: State, storeId: string): Transfer[] =>
  rowsOf<Transfer>(state, 'staffTransfers').filter((transfer) => transfer.storeId === storeId)

function orderedLines(state: State, storeId: string): ArrivingLine[] {
  return state.documents.flatMap((document): ArrivingLine[] => {
    if ((document.storeId ?? MAIN_STORE) !== storeId) return []
    if (document.type === 'purchase_order' && awaitsGoods(document)) {
      return document.lines.map((line) => ({
        ...line,
        quantity: orderRemaining(document, line) * (line.unitFactor ?? 1),
      }))
    }
    const isExpected =
      document.type === 'purchase' && !document.stockApplied && OPEN_LEGACY_PURCHASE.includes(document.status)
    return isExpected ? document.lines : []
  })
}

function transitLines(state: State, storeId: string): ArrivingLine[] {
  const shipments = state.documents.flatMap((document) => {
    const isInTransit =
      document.type === 'transfer_shipment' &&
      document.toStoreId === storeId &&
      document.shipped &&
      !document.stockApplied &&
      document.status !== 'cancelled'
    return isInTransit ? document.lines : []
  })
  const shipped = transfersTo(state, storeId).filter((transfer) => transfer.status === 'shipped')
  return [...shipped.flatMap((transfer) => transfer.shippedLines), ...shipments]
}

/** Returns a lookup of incoming goods by slot. Create it once per report. */
export function incomingAt(state: State, storeId: string): SlotQuantity {
  return createQuantityLookup([...orderedLines(state, storeId), ...transitLines(state, storeId)])
}

/** Returns a lookup of the goods that other stores were asked for and haven't sent yet. */
export function pendingAt(state: State, storeId: string, createdAfter: string | null = null): SlotQuantity {
  const pending = transfersTo(state, storeId).filter(
    ({ createdAt }) => createdAfter === null || Date.parse(createdAt) > Date.parse(createdAfter),
  )
  return createQuantityLookup(
    pending.flatMap((transfer) => {
      if (transfer.status === 'approved') return transfer.approvedLines
      return transfer.status === 'requested' ? transfer.requestedLines : []
    }),
  )
}

/** Quantity of an item that suppliers still have to deliver. @public */
export function orderedOf(state: State, storeId: string, itemId: string, variantId: string | null = null): number {
  return createQuantityLookup(orderedLines(state, storeId))(itemId, variantId)
}

/** Quantity of an item that other stores have sent, and that hasn't arrived. @public */
export function inTransitOf(state: State, storeId: string, itemId: string, variantId: string | null = null): number {
  return createQuantityLookup(transitLines(state, storeId))(itemId, variantId)
}

/** Quantity of an item that is on its way, from suppliers and from other stores. @public */
export function incomingOf(state: State, storeId: string, itemId: string, variantId: string | null = null): number {
  return incomingAt(state, storeId)(itemId, variantId)
}
