import { groupBy } from '../core/groups.ts'
import { sum } from '../core/money.ts'
import { roundQuantity } from '../core/validate.ts'
import { rowsOf } from '../schemas/fields.ts'
import type { State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { awaitsGoods, orderRemaining } from './purchase-orders.ts'

/** What is on its way to a store, from its suppliers and from other stores. */

interface ArrivingLine {
  itemId: string
  variantId?: string | null
  quantity: number
}

/** What restocking reads of a transfer between stores. */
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

/** Purchases written before orders and deliveries were told apart. */
const OPEN_LEGACY_PURCHASE: readonly string[] = ['submitted', 'ordered', 'sent', 'approved']

/** Units of a slot; one that is pooled takes the lines of every variant. */
type SlotQuantity = (itemId: string, variantId: string | null) => number

function bySlot(lines: readonly ArrivingLine[]): SlotQuantity {
  const byItem = groupBy(lines, ({ itemId }) => itemId)
  return (itemId, variantId) => {
    const own = byItem.get(itemId) ?? []
    return roundQuantity(
      sum(own, (line) => (variantId === null || (line.variantId ?? null) === variantId ? line.quantity : 0)),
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
    const expected =
      document.type === 'purchase' && !document.stockApplied && OPEN_LEGACY_PURCHASE.includes(document.status)
    return expected ? document.lines : []
  })
}

function transitLines(state: State, storeId: string): ArrivingLine[] {
  const shipments = state.documents.flatMap((document) => {
    const travels =
      document.type === 'transfer_shipment' &&
      document.toStoreId === storeId &&
      document.shipped &&
      !document.stockApplied &&
      document.status !== 'cancelled'
    return travels ? document.lines : []
  })
  const shipped = transfersTo(state, storeId).filter((transfer) => transfer.status === 'shipped')
  return [...shipped.flatMap((transfer) => transfer.shippedLines), ...shipments]
}

/** Reads what is coming to each slot of a store; made once for a whole report. */
export function incomingAt(state: State, storeId: string): SlotQuantity {
  return bySlot([...orderedLines(state, storeId), ...transitLines(state, storeId)])
}

/** Reads what other stores were asked for and have not sent yet. */
export function pendingAt(state: State, storeId: string, since: string | null = null): SlotQuantity {
  const pending = transfersTo(state, storeId).filter(
    ({ createdAt }) => since === null || Date.parse(createdAt) > Date.parse(since),
  )
  return bySlot(
    pending.flatMap((transfer) => {
      if (transfer.status === 'approved') return transfer.approvedLines
      return transfer.status === 'requested' ? transfer.requestedLines : []
    }),
  )
}

/** @public */
export function orderedOf(state: State, storeId: string, itemId: string, variantId: string | null = null): number {
  return bySlot(orderedLines(state, storeId))(itemId, variantId)
}

/** @public */
export function inTransitOf(state: State, storeId: string, itemId: string, variantId: string | null = null): number {
  return bySlot(transitLines(state, storeId))(itemId, variantId)
}

export function incomingOf(state: State, storeId: string, itemId: string, variantId: string | null = null): number {
  return incomingAt(state, storeId)(itemId, variantId)
}
