import { fail } from '../core/errors.ts'
import { rowById } from '../core/row-index.ts'
import { assertQuantity, findById } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import { type Goods, sameGoods } from '../stock/goods.ts'
import type { Engagement, EngagementLine } from './rows.ts'

/** Lines of special orders that a supplier or another shop delivers. */

export const SPECIAL_DOCUMENT_TYPES = ['purchase', 'purchase_order', 'transfer_request'] as const
export const SPECIAL_LINE_STATUSES = ['not_ordered', 'ordered', 'received', 'ready'] as const
type SpecialLineStatus = (typeof SPECIAL_LINE_STATUSES)[number]

/**
 * A purchase or a transfer that brings the goods. Always derived from its stored row, and never stored with the order.
 */
export interface LinkedDocument {
  id: string
  type: (typeof SPECIAL_DOCUMENT_TYPES)[number]
  /** The shop that receives the goods. */
  storeId: string
  status: string
  lines: readonly Goods[]
  /** The supplier or the other shop has received the request. */
  isOrdered: boolean
  /** Lines may still be linked to it. */
  isLinkable: boolean
}

type DocumentFields = Omit<LinkedDocument, 'type' | 'isOrdered' | 'isLinkable'>

/** The lists are the statuses in which such a document is ordered, and in which it is still a draft. */
function toLinkedDocument(
  type: LinkedDocument['type'],
  fields: DocumentFields,
  orderedStatuses: string[],
  draftStatuses: string[] = [],
) {
  const { id, storeId, status, lines } = fields
  const isOrdered = orderedStatuses.includes(status)
  return { id, type, storeId, status, lines, isOrdered, isLinkable: isOrdered || draftStatuses.includes(status) }
}

function findLinkedDocument(state: State, id: string): LinkedDocument | null {
  const document = rowById(state.documents, id)
  if (document?.type === 'purchase') {
    if (document.stockApplied) return toLinkedDocument('purchase', document, [])
    return toLinkedDocument('purchase', document, ['submitted', 'ordered', 'sent', 'approved'], ['draft'])
  }
  if (document?.type === 'purchase_order') {
    return toLinkedDocument('purchase_order', document, ['ordered', 'partial'], ['quote', 'draft'])
  }
  const transfer = document ? undefined : findById(state.staffTransfers, id)
  if (!transfer) return null
  const fields = { ...transfer, lines: transfer.requestedLines }
  return toLinkedDocument('transfer_request', fields, ['requested', 'approved', 'shipped'])
}

/** Documents that may still bring these goods to a shop, the newest first. */
export function documentsFor(state: State, goods: Goods, storeId: string): LinkedDocument[] {
  const documents = [...(state.staffTransfers ?? []), ...state.documents].map(({ id }) => findLinkedDocument(state, id))
  return documents
    .filter((document) => document !== null)
    .filter(
      (document) =>
        document.isLinkable && document.storeId === storeId && document.lines.some((row) => sameGoods(row, goods)),
    )
    .reverse()
}

/** Members of a line in a save. Both are missing if the till doesn't change them. */
export interface ToOrderInput {
  toOrder?: unknown
  documentId?: unknown
}

function assertLink(state: State, documentId: unknown, line: EngagementLine, storeId: string, path: string): string {
  const failLink = (detail: string) => fail('SPECIAL_ORDER_DOCUMENT', `${path}.documentId: ${detail}`)
  if (line.toOrder === undefined) failLink('only a line to order links to a document')
  const document = typeof documentId === 'string' ? findLinkedDocument(state, documentId) : null
  if (!document) return failLink(`"${documentId}" is not a purchase, a purchase order or a transfer request`)
  if (document.storeId !== storeId) failLink(`document "${documentId}" receives in shop "${document.storeId}"`)
  if (!document.isLinkable) failLink(`document "${documentId}" is already received, closed or cancelled`)
  if (!document.lines.some((row) => sameGoods(row, line))) failLink(`document "${documentId}" does not order this item`)
  return document.id
}

/** Applies `toOrder` and `documentId` of a save to a line. Goods that were already received for it stay with it. */
export function withToOrder(
  state: State,
  { kind, storeId }: Pick<Engagement, 'kind' | 'storeId'>,
  line: EngagementLine,
  { toOrder, documentId }: ToOrderInput,
  path: string,
): EngagementLine {
  if (toOrder === undefined && documentId === undefined) return line
  if (kind !== 'special_order') fail('UNKNOWN_FIELD', `${path}: toOrder and documentId belong to a special order`)
  const { received = 0 } = line
  const next = { ...line }
  if (toOrder === null) {
    if (received > 0) fail('ENGAGEMENT_LINES_LOCKED', `${path}: goods were already received for this line`)
    delete next.toOrder
    delete next.documentId
    delete next.received
  } else if (toOrder !== undefined) {
    const integer = !findById(state.items, line.itemId)?.soldByWeight
    const quantity = assertQuantity(toOrder, `${path}.toOrder`, { integer })
    if (quantity < received || quantity > line.quantity) {
      const bounds = `what was received (${received}) and the quantity (${line.quantity})`
      fail('INVALID_QUANTITY', `${path}.toOrder must lie between ${bounds}`)
    }
    next.toOrder = quantity
  }
  if (documentId === null) delete next.documentId
  else if (documentId !== undefined && documentId !== line.documentId) {
    next.documentId = assertLink(state, documentId, next, storeId, path)
  }
  return next
}

export const hasAllReceived = ({ toOrder, received = 0 }: EngagementLine): boolean =>
  toOrder === undefined || received >= toOrder

/** Null for a line that comes out of the stock. */
export function specialLineStatus(
  state: State,
  { status }: Pick<Engagement, 'status'>,
  line: EngagementLine,
): SpecialLineStatus | null {
  if (line.toOrder === undefined) return null
  if (hasAllReceived(line)) return status === 'ready' ? 'ready' : 'received'
  return line.documentId && findLinkedDocument(state, line.documentId)?.isOrdered ? 'ordered' : 'not_ordered'
}

/** Lines that a supplier or another shop delivers, with their status. @public */
export function specialOrderLines(state: State, engagement: Pick<Engagement, 'status' | 'lines'>) {
  return engagement.lines.flatMap((line) => {
    const status = specialLineStatus(state, engagement, line)
    const { id: lineId, itemId, variantId = null, quantity, toOrder, received = 0, documentId = null } = line
    return status ? [{ lineId, itemId, variantId, quantity, toOrder, received, documentId, status }] : []
  })
}
