import { fail } from '../core/errors.ts'
import { rowById } from '../core/row-index.ts'
import { assertQuantity, findById } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import { type Goods, sameGoods } from '../stock/goods.ts'
import type { Engagement, EngagementLine } from './rows.ts'

/** Lines of a special order that are ordered in, from a supplier or from another shop. */

export const SPECIAL_DOCUMENT_TYPES = ['purchase', 'purchase_order', 'transfer_request'] as const
export const SPECIAL_LINE_STATUSES = ['not_ordered', 'ordered', 'received', 'ready'] as const
type SpecialLineStatus = (typeof SPECIAL_LINE_STATUSES)[number]

/** The paper that brings goods in, as it stands: read where it lives, and never copied. */
export interface LinkedDocument {
  id: string
  type: (typeof SPECIAL_DOCUMENT_TYPES)[number]
  /** Where the goods arrive. */
  storeId: string
  status: string
  lines: readonly Goods[]
  /** The supplier or the other shop has it. */
  ordered: boolean
  /** Lines may still be linked to it. */
  live: boolean
}

type Paper = Omit<LinkedDocument, 'type' | 'ordered' | 'live'>

/** A paper by the states in which it is ordered, and those in which somebody still writes it. */
function linked(type: LinkedDocument['type'], paper: Paper, orderedIn: string[], writtenIn: string[] = []) {
  const { id, storeId, status, lines } = paper
  const ordered = orderedIn.includes(status)
  return { id, type, storeId, status, lines, ordered, live: ordered || writtenIn.includes(status) }
}

function linkedDocument(state: State, id: string): LinkedDocument | null {
  const document = rowById(state.documents, id)
  if (document?.type === 'purchase') {
    if (document.stockApplied) return linked('purchase', document, [])
    return linked('purchase', document, ['submitted', 'ordered', 'sent', 'approved'], ['draft'])
  }
  if (document?.type === 'purchase_order') {
    return linked('purchase_order', document, ['ordered', 'partial'], ['quote', 'draft'])
  }
  const transfer = document ? undefined : findById(state.staffTransfers, id)
  if (!transfer) return null
  const paper = { ...transfer, lines: transfer.requestedLines }
  return linked('transfer_request', paper, ['requested', 'approved', 'shipped'])
}

/** The papers that may still bring goods into a shop, the newest first. */
export function documentsFor(state: State, goods: Goods, storeId: string): LinkedDocument[] {
  const papers = [...(state.staffTransfers ?? []), ...state.documents].map(({ id }) => linkedDocument(state, id))
  return papers
    .filter((paper) => paper !== null)
    .filter((paper) => paper.live && paper.storeId === storeId && paper.lines.some((row) => sameGoods(row, goods)))
    .reverse()
}

/** What a till that sends a line says of ordering it in; both absent where it knows nothing of that. */
export interface ToOrderInput {
  toOrder?: unknown
  documentId?: unknown
}

function assertLink(state: State, documentId: unknown, line: EngagementLine, storeId: string, path: string): string {
  const refuse = (detail: string) => fail('SPECIAL_ORDER_DOCUMENT', `${path}.documentId: ${detail}`)
  if (line.toOrder === undefined) refuse('only a line to order links to a document')
  const document = typeof documentId === 'string' ? linkedDocument(state, documentId) : null
  if (!document) return refuse(`"${documentId}" is not a purchase, a purchase order or a transfer request`)
  if (document.storeId !== storeId) refuse(`document "${documentId}" receives in shop "${document.storeId}"`)
  if (!document.live) refuse(`document "${documentId}" is already received, closed or cancelled`)
  if (!document.lines.some((row) => sameGoods(row, line))) refuse(`document "${documentId}" does not order this item`)
  return document.id
}

/** Reads what a save says of ordering a line in. Goods that came for it stay its own. */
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

/** How far a line is that is ordered in; null for one that comes out of the stock. */
export function specialLineStatus(
  state: State,
  { status }: Pick<Engagement, 'status'>,
  line: EngagementLine,
): SpecialLineStatus | null {
  if (line.toOrder === undefined) return null
  if (hasAllReceived(line)) return status === 'ready' ? 'ready' : 'received'
  return line.documentId && linkedDocument(state, line.documentId)?.ordered ? 'ordered' : 'not_ordered'
}

/** @public */
export function specialOrderLines(state: State, engagement: Pick<Engagement, 'status' | 'lines'>) {
  return engagement.lines.flatMap((line) => {
    const status = specialLineStatus(state, engagement, line)
    const { id: lineId, itemId, variantId = null, quantity, toOrder, received = 0, documentId = null } = line
    return status ? [{ lineId, itemId, variantId, quantity, toOrder, received, documentId, status }] : []
  })
}
