import { fail } from '../core/errors.ts'
import { editRow, rowById } from '../core/row-index.ts'
import { allowKeys, assertEnum, assertId, findById } from '../core/validate.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { applyStockChanges } from '../stock/ledger.ts'
import type { StockChange } from '../stock/rows.ts'
import { applyStaffCount, type CountDocument, countUncounted, valuedComparison } from './count-review.ts'
import { managerOf, staffText } from './declaring.ts'
import { expectAgain } from './deliveries.ts'
import { orderedDelivery, type Reception, receiveOrder } from './order-receipt.ts'
import type { CountSession, StaffDocument, StaffReview } from './rows.ts'

/** What staff submitted changes the stock once a manager says so, and never before. */

type Removal = Extract<StaffDocument, { type: 'stock_op' }>
type Reviewable = CountDocument | Reception | Removal
const REVIEWABLE: ReadonlyArray<StaffDocument['type']> = ['inventory_count', 'reception', 'stock_op']

function submitted(state: State, value: unknown): Reviewable {
  const document = rowById(state.staffDocuments, assertId(value, 'id'))
  if (document?.status !== 'submitted' || document.review) {
    return fail('STAFF_DOCUMENT_FINAL', 'This staff document is already final')
  }
  if (!REVIEWABLE.includes(document.type)) {
    fail('STAFF_DOCUMENT_NOT_REVIEWABLE', 'This document is controlled by its own workflow')
  }
  return document as Reviewable
}

/** Nobody's silence empties a shelf: a manager decides what becomes of goods that a full count did not find. */
function missingStock(state: State, value: unknown, session: CountSession | undefined, applies: boolean) {
  const full = session?.mode === 'full'
  if (!full && value != null) {
    fail('COUNT_UNCOUNTED_DECISION', 'Only a full count decides for the uncounted items')
  }
  if (!full || !applies) return undefined
  if (value == null) {
    fail('COUNT_UNCOUNTED_DECISION', 'A full count needs a decision for the uncounted items: zero or keep')
  }
  return { decision: assertEnum(value, ['zero', 'keep'], 'uncounted'), lines: countUncounted(state, session) }
}

/** Goods came or went when staff wrote it down: a count after that has seen them, whenever this is approved. */
function moveGoods(state: State, command: Command, document: Reception | Removal, lines = document.lines): void {
  const { id, type, storeId, submittedAt: countedAt } = document
  const leaves = type === 'stock_op'
  const changes = lines
    .filter(({ quantity }) => quantity > 0)
    .map(({ itemId, variantId, quantity }): StockChange => {
      const goods = { itemId, variantId, storeId, delta: leaves ? -quantity : quantity, countedAt }
      return { ...goods, type: leaves ? 'staff_stock_op' : 'staff_reception', reason: `${type} ${id}` }
    })
  applyStockChanges(state, changes, command, { refId: id, refType: 'staff_document' })
}

function applyReception(state: State, command: Command, document: Reception): void {
  const ordered = orderedDelivery(state, document)
  moveGoods(state, command, document, ordered ? receiveOrder(state, command, document, ordered) : document.lines)
}

interface Reviewing {
  id: string
  decision: StaffReview['decision']
  note?: string | null
  /** What becomes of goods that a full count did not find. */
  uncounted?: 'zero' | 'keep' | null
}

export function reviewDocument(state: State, command: Command<Reviewing>): void {
  const data = allowKeys(command.data, ['id', 'decision', 'note', 'uncounted'], 'data')
  const manager = managerOf(state, command)
  const document = submitted(state, data.id)
  const decision = assertEnum(data.decision, ['apply', 'reject'], 'decision')
  const applies = decision === 'apply'
  const note = staffText(data.note, 'note')
  if (!applies && !note) fail('REASON_REQUIRED', 'Explain why the document is rejected')
  const review: StaffReview = { decision, note, by: manager.id, at: command.at }

  const sessionId = document.type === 'inventory_count' ? document.data.sessionId : null
  const session = findById(state.staffSessions, sessionId)
  const uncounted = missingStock(state, data.uncounted, session, applies)
  if (document.type === 'inventory_count' && applies) {
    const comparison = valuedComparison(state, document, session)
    if (comparison.length) review.comparison = comparison
    applyStaffCount(state, command, document, uncounted?.decision === 'zero' ? uncounted.lines : [])
  } else if (document.type === 'reception') {
    if (applies) applyReception(state, command, document)
    else if ('expectedId' in document.data) expectAgain(state, command, document.data, document.id)
  } else if (document.type === 'stock_op' && applies) moveGoods(state, command, document)
  if (uncounted) review.uncounted = uncounted

  const reviewed = editRow(state.staffDocuments, rowById(state.staffDocuments, document.id) as StaffDocument)
  Object.assign(reviewed, { status: applies ? 'applied' : 'rejected', stockApplied: applies, review })
}
