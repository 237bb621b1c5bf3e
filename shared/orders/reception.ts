import { rowById } from '../core/row-index.ts'
import { findById, roundQuantity } from '../core/validate.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { type Goods, sameGoods } from '../stock/goods.ts'
import { eventTrace } from './record.ts'
import { reservationsOf } from './reservations.ts'
import type { Engagement, EngagementEvent, EngagementLine } from './rows.ts'
import { hasAllReceived } from './special-lines.ts'

/** Assigns received goods to the special orders that wait for them, the oldest first. */

interface ReceivedGoods extends Goods {
  quantity: number
}

interface Reception {
  /** The document or transfer that waiting lines name in `documentId`. */
  linkId: string
  storeId: string
  /** The document of this delivery. */
  ref: string
  lines: readonly ReceivedGoods[]
}

/** The receipt that was written when a delivery counted by staff was approved. */
function approvedReceiptId({ staffDocuments }: State, { type, data }: Command): string | undefined {
  const document = type === 'staff.document.review' ? rowById(staffDocuments, data.id) : undefined
  return document?.type === 'reception' && 'purchaseReceiptId' in document.data
    ? document.data.purchaseReceiptId
    : undefined
}

/**
 * The goods that a command has just received, or null. A received document can't be changed any more, so nothing counts
 * twice.
 */
function receptionOf(state: State, command: Command): Reception | null {
  const { id, type, data } = command
  if (type === 'staff.transfer.receive') {
    const transfer = findById(state.staffTransfers, data.id)
    if (transfer?.status !== 'received') return null
    const { storeId, receiveDocId, receivedLines } = transfer
    return { linkId: transfer.id, storeId, ref: receiveDocId || id, lines: receivedLines }
  }
  const approved = approvedReceiptId(state, command)
  if (!approved && type !== 'document.save' && type !== 'document.update') return null
  const document = rowById(state.documents, approved ?? data.id ?? id)
  if (document?.type === 'purchase_receipt' && document.status === 'received' && document.purchaseId) {
    const lines = document.lines.map((line) => ({ ...line, quantity: line.baseQuantity ?? line.quantity }))
    return { linkId: document.purchaseId, storeId: document.storeId, ref: document.id, lines }
  }
  if (document?.type !== 'purchase' || !document.stockApplied) return null
  return { linkId: document.id, storeId: document.storeId, ref: document.id, lines: document.lines }
}

const isAwaitingGoods = (line: EngagementLine): boolean => line.documentId !== undefined && !hasAllReceived(line)

type Shares = Array<{ lineId: number; quantity: number }>

/** Takes from the delivery what the lines still wait for. */
function takeShares(lines: readonly EngagementLine[], linkId: string, pool: ReceivedGoods[]): Shares {
  return lines.flatMap((line) => {
    if (line.documentId !== linkId || !isAwaitingGoods(line)) return []
    const entry = pool.find((goods) => goods.quantity > 0 && sameGoods(goods, line))
    if (!entry) return []
    const { toOrder = 0, received = 0 } = line
    const quantity = roundQuantity(Math.min(entry.quantity, toOrder - received))
    entry.quantity = roundQuantity(entry.quantity - quantity)
    return [{ lineId: line.id, quantity }]
  })
}

/** Also marks the order as ready once it has all goods that were ordered for it. */
function withReceivedGoods(
  state: State,
  engagement: Engagement,
  shares: Shares,
  ref: string,
  command: Command,
): Engagement {
  const lines = engagement.lines.map((line): EngagementLine => {
    const share = shares.find(({ lineId }) => lineId === line.id)
    return share ? { ...line, received: roundQuantity((line.received ?? 0) + share.quantity) } : line
  })
  const by = eventTrace(command)
  const isReady = engagement.status === 'to_make' && lines.every(hasAllReceived)
  const log: EngagementEvent[] = [...engagement.log, { status: 'received', ...by, documentId: ref, lines: shares }]
  if (isReady) log.push({ status: 'ready', ...by, auto: 'reception' })
  const { reservations: _, ...fields } = engagement
  const next = { ...fields, lines, log, ...(isReady && { status: 'ready' as const }) }
  const reservations = reservationsOf(state, next)
  return { ...next, ...(reservations.length && { reservations }) }
}

/**
 * Assigns the goods that a command has just received to the special orders that wait for them. Runs after every
 * command, so that no way to receive goods needs to know of orders.
 */
export function engagementReception(state: State, command: Command): void {
  const { engagements } = state
  if (!engagements?.some(({ kind, lines }) => kind === 'special_order' && lines.some(isAwaitingGoods))) return
  const reception = receptionOf(state, command)
  if (!reception) return
  const pool = reception.lines.map(({ itemId, variantId, quantity }) => ({
    itemId,
    variantId,
    quantity: quantity || 0,
  }))
  for (const [index, engagement] of engagements.entries()) {
    if (engagement.kind !== 'special_order' || engagement.storeId !== reception.storeId) continue
    const shares = takeShares(engagement.lines, reception.linkId, pool)
    if (shares.length) engagements[index] = withReceivedGoods(state, engagement, shares, reception.ref, command)
  }
}
