import { fail } from '../core/errors.ts'
import { editRow, rowById } from '../core/row-index.ts'
import { allowKeys, assertEnum, assertId, findById } from '../core/validate.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { applyStockChanges } from '../stock/ledger.ts'
import type { StockChange } from '../stock/rows.ts'
import { applyStaffCount, type CountDocument, countUncounted, valuedComparison } from './count-review.ts'
import { reopenDelivery } from './deliveries.ts'
import { findOrderedDelivery, type Reception, receiveOrder } from './order-receipt.ts'
import type { CountSession, StaffDocument, StaffLine, StaffReview } from './rows.ts'
import { requireManager, trimmedText } from './staff-documents.ts'

/** Documents of the staff change the stock only after a manager approved them. */

type Removal = Extract<StaffDocument, { type: 'stock_op' }>
type Reviewable = CountDocument | Reception | Removal
const REVIEWABLE: ReadonlyArray<StaffDocument['type']> = ['inventory_count', 'reception', 'stock_op']

function requireReviewable(state: State, value: unknown): Reviewable {
  const document = rowById(state.staffDocuments, assertId(value, 'id'))
  if (document?.status !== 'submitted' || document.review) {
    return fail('STAFF_DOCUMENT_FINAL', 'This staff document is already final')
  }
  if (!REVIEWABLE.includes(document.type)) {
    fail('STAFF_DOCUMENT_NOT_REVIEWABLE', 'This document is controlled by its own workflow')
  }
  return document as Reviewable
}

/**
 * Reads the manager's decision on goods that a full count left out, and lists them: they never become zero by
 * themselves. Undefined for other counts, and if the count is rejected.
 */
function uncountedDecision(state: State, value: unknown, session: CountSession | undefined, isApproved: boolean) {
  const isFull = session?.mode === 'full'
  if (!isFull && value != null) {
    fail('COUNT_UNCOUNTED_DECISION', 'Only a full count decides for the uncounted items')
  }
  if (!isFull || !isApproved) return undefined
  if (value == null) {
    fail('COUNT_UNCOUNTED_DECISION', 'A full count needs a decision for the uncounted items: zero or keep')
  }
  return { decision: assertEnum(value, ['zero', 'keep'], 'uncounted'), lines: countUncounted(state, session) }
}

/**
 * Dates the movement to when staff reported it: a count made after that already includes it, whenever this is approved.
 */
function moveGoods(state: State, command: Command, document: Reception | Removal, lines = document.lines): void {
  const { id, type, storeId, submittedAt: countedAt } = document
  const isRemoval = type === 'stock_op'
  const changes = lines
    .filter(({ quantity }) => quantity > 0)
    .map(({ itemId, variantId, quantity }): StockChange => {
      const goods = { itemId, variantId, storeId, delta: isRemoval ? -quantity : quantity, countedAt }
      return { ...goods, type: isRemoval ? 'staff_stock_op' : 'staff_reception', reason: `${type} ${id}` }
    })
  applyStockChanges(state, changes, command, { refId: id, refType: 'staff_document' })
}

/**
 * The receipt of an order brings in the goods that were ordered. Only the others are added here. Announced goods that
 * don't track their stock are received without a movement.
 */
function applyReception(state: State, command: Command, document: Reception): void {
  const orderedDelivery = findOrderedDelivery(state, document)
  const lines = orderedDelivery ? receiveOrder(state, command, document, orderedDelivery) : document.lines
  const isAnnounced = document.data.source === 'expected'
  const isStocked = ({ itemId }: StaffLine) => findById(state.items, itemId)?.trackStock !== false
  moveGoods(state, command, document, isAnnounced ? lines.filter(isStocked) : lines)
}

interface Reviewing {
  id: string
  decision: StaffReview['decision']
  note?: string | null
  /** For goods that a full count didn't find: set their stock to zero, or keep it. */
  uncounted?: 'zero' | 'keep' | null
}

export function reviewDocument(state: State, command: Command<Reviewing>): void {
  const data = allowKeys(command.data, ['id', 'decision', 'note', 'uncounted'], 'data')
  const manager = requireManager(state, command)
  const document = requireReviewable(state, data.id)
  const decision = assertEnum(data.decision, ['apply', 'reject'], 'decision')
  const isApproved = decision === 'apply'
  const note = trimmedText(data.note, 'note')
  if (!isApproved && !note) fail('REASON_REQUIRED', 'Explain why the document is rejected')
  const review: StaffReview = { decision, note, by: manager.id, at: command.at }

  const sessionId = document.type === 'inventory_count' ? document.data.sessionId : null
  const session = findById(state.staffSessions, sessionId)
  const uncounted = uncountedDecision(state, data.uncounted, session, isApproved)
  if (document.type === 'inventory_count' && isApproved) {
    const comparison = valuedComparison(state, document, session)
    if (comparison.length) review.comparison = comparison
    applyStaffCount(state, command, document, uncounted?.decision === 'zero' ? uncounted.lines : [])
  } else if (document.type === 'reception') {
    if (isApproved) applyReception(state, command, document)
    else if ('expectedId' in document.data) reopenDelivery(state, command, document.data, document.id)
  } else if (document.type === 'stock_op' && isApproved) moveGoods(state, command, document)
  if (uncounted) review.uncounted = uncounted

  const reviewed = editRow(state.staffDocuments, rowById(state.staffDocuments, document.id) as StaffDocument)
  Object.assign(reviewed, { status: isApproved ? 'applied' : 'rejected', stockApplied: isApproved, review })
}
