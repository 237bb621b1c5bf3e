/*
 * Saves stock documents: `documentCommand` lays the command over the stored record, checks it, and
 * puts the result into `state.documents`. In between, `parseDraft` validates what the types share
 * and `applyDocument` hands the draft to the rules of its type, which may change the stock in
 * `state` and return the record. A `serial_link` leaves this path early and has its own command.
 * Final documents are refused before any of this, which is what keeps stock from being applied
 * twice.
 */
import { fail } from '../core/errors.ts'
import { clone } from '../core/json.ts'
import { rowById } from '../core/row-index.ts'
import {
  allowKeys,
  assertEnum,
  assertId,
  assertString,
  findById,
  MAX_PHOTO_LENGTH,
  type PlainObject,
} from '../core/validate.ts'
import { mergeConcurrentEdits } from '../schemas/concurrent-edits.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { requireOpenStore } from '../state/require-row.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { receptionLineCost } from './costing.ts'
import { applyCount, lineCountTimes } from './counts.ts'
import { authorship, type DocumentDraft, movementReason } from './document-draft.ts'
import { type DocumentLineInput, parseLines } from './document-lines.ts'
import {
  type DocumentCharge,
  type DocumentStatus,
  type DocumentType,
  documentStatuses,
  documentTypes,
  type ProductionOrder,
  type PurchaseReceipt,
  type Shipment,
  type SimpleDocument,
  type SimpleType,
  type StockDocument,
} from './document-rows.ts'
import { applyStockChanges } from './ledger.ts'
import { productionOrderCommand } from './production-orders.ts'
import { PURCHASE_CYCLE_TYPES, purchaseCycleCommand } from './purchases.ts'
import type { StockChange } from './rows.ts'
import { serialLinkCommand } from './serial-links.ts'
import { shipmentCommand } from './shipments.ts'

/** Keys that commands may send. The engine sets the times itself, whatever is sent. */
export const documentKeys = [
  'id',
  'type',
  'status',
  'lines',
  'storeId',
  'fromStoreId',
  'toStoreId',
  'supplierId',
  'note',
  'photo',
  'reference',
  'taskId',
  'staffId',
  'createdAt',
  'updatedAt',
]

/** Further keys of purchases and production orders. */
export const PURCHASE_CYCLE_KEYS = [
  'purchaseId',
  'invoiceId',
  'receiptIds',
  'charges',
  'allocation',
  'amount',
  'method',
  'dueDate',
  'invoiceNumber',
  'invoiceDate',
  'closeReason',
  'inputs',
] as const

const TEXT_LIMITS = { note: 1000, photo: MAX_PHOTO_LENGTH, reference: 120 }
/**
 * The other simple types may also be saved as `applied`, but their `stockApplied` stays false, so
 * they can still be edited.
 */
const STOCK_CHANGING_TYPES: readonly SimpleType[] = ['inventory_count', 'reception', 'stock_op', 'purchase']

/**
 * Production orders share the line keys and further document keys of purchases, but not their
 * command. Takes any value because it is asked before the type is validated.
 */
const hasPurchaseLines = (type: unknown): boolean =>
  type === 'production_order' || PURCHASE_CYCLE_TYPES.includes(type as DocumentType)

/**
 * The status counts too, because a cancelled document may have `stockApplied` false. A shipment
 * under way must not be final, or it could no longer be received.
 */
export function isFinal(document: StockDocument): boolean {
  return document.stockApplied || document.final === true || ['cancelled', 'rejected'].includes(document.status)
}

function assertStore(state: State, value: unknown, path: string, isSent: boolean): string {
  if (!isSent) return requireOpenStore(state, value, path).id
  // Goods on their way still arrive if a store was closed since.
  return findById(state.stores, assertId(value, path))?.id ?? fail('UNKNOWN_STORE', 'Unknown shipment store')
}

/** Validates what all documents share: stores, supplier, texts and lines. */
function parseDraft(
  state: State,
  id: string,
  type: DocumentType,
  stored: StockDocument | undefined,
  merged: PlainObject,
): Omit<DocumentDraft, 'arrivedAt'> {
  // Looks at the stored record, not the merged one: the command that sends the goods still needs
  // open stores, and only later ones are exempt.
  const isSent = stored?.type === 'transfer_shipment' && stored.shipped
  // A document that names only its origin belongs to that store: `fromStoreId: 'depot'` alone
  // gives `depot`.
  const storeId = assertStore(state, merged.storeId ?? merged.fromStoreId ?? MAIN_STORE, 'data.storeId', isSent)
  for (const key of ['fromStoreId', 'toStoreId']) {
    if (merged[key] != null) assertStore(state, merged[key], `data.${key}`, isSent)
  }
  // The merged record is checked, so a supplier kept from the draft must still exist, even if the
  // command doesn't send it.
  if (merged.supplierId != null && !findById(state.suppliers, merged.supplierId)) {
    fail('UNKNOWN_SUPPLIER', 'Unknown supplier')
  }
  for (const [key, max] of Object.entries(TEXT_LIMITS)) {
    if (merged[key] != null) assertString(merged[key], `data.${key}`, { max })
  }
  // Lines kept from the draft are validated again as well, against the items as they are now.
  const lines = parseLines(state, type, merged.lines, hasPurchaseLines(type))
  return { id, type, stored, merged, status: String(merged.status), storeId, lines }
}

function applySimpleDocument(state: State, command: Command, draft: DocumentDraft<SimpleDocument>): SimpleDocument {
  const { id, type, status, storeId, lines } = draft
  const changesStock = (status === 'applied' || status === 'received') && STOCK_CHANGING_TYPES.includes(type)
  // `purchase` is among the types that change stock, so without this check `applied` would book
  // the goods like `received`. It has to come before the stock changes below.
  if (type === 'purchase' && status === 'applied') {
    fail('PURCHASE_NOT_RECEIVED', 'A purchase affects stock only when received')
  }
  const reason = movementReason(draft, type)
  const refs = { refId: id, refType: 'document' }
  // Worked out for drafts too, and stored with them, so that the next save gets the earlier times
  // through `draft.stored`.
  const countedAt = type === 'inventory_count' ? lineCountTimes(lines, draft.stored, command.at) : undefined
  if (changesStock && countedAt) {
    const counts = lines.map((line) => ({ ...line, at: countedAt[line.key] ?? command.at }))
    // A count gives the quantity on the shelf and not a difference: with 5 in stock, 4 counted
    // must leave 4, where a `delta` would make it 9.
    applyCount(state, command, refs, { storeId, type, reason, counts }, { atLeastZero: true })
  } else if (changesStock) {
    // The quantity is used with its sign, so -3 takes 3 away. Only `stock_op` lines may be
    // negative; `parseLines` sees to that.
    const changes = lines.map(({ item, variantId, quantity, cost }): StockChange => {
      const change = { itemId: item.id, variantId, storeId, type, reason }
      return { ...change, delta: quantity, ...receptionLineCost(state, type, { cost }) }
    })
    applyStockChanges(state, changes, command, refs)
  }
  // The merged fields come first, so that those set here win over what was sent or stored. Count
  // times move from the lines to the map of the record, and `quantity` becomes the checked one: a
  // line with `counted` 4 and `quantity` 9 is stored with 4.
  return {
    ...draft.merged,
    id,
    type,
    status: status as SimpleDocument['status'],
    storeId,
    lines: lines.map(({ data: { countedAt: _, ...data }, item, quantity }) => ({ ...data, itemId: item.id, quantity })),
    ...(countedAt && { countedAt }),
    stockApplied: changesStock,
    appliedAt: changesStock ? command.at : null,
    ...authorship(command, draft.stored),
  }
}

/** Changes the stock as the document says, and returns the record to store. */
function applyDocument(state: State, command: Command, draft: DocumentDraft): StockDocument {
  if (draft.type === 'transfer_shipment') return shipmentCommand(state, command, draft as DocumentDraft<Shipment>)
  // Has to come before the test for purchase lines, which is true for production orders as well.
  if (draft.type === 'production_order') {
    return productionOrderCommand(state, command, draft as DocumentDraft<ProductionOrder>)
  }
  if (hasPurchaseLines(draft.type)) return purchaseCycleCommand(state, command, draft)
  return applySimpleDocument(state, command, draft as DocumentDraft<SimpleDocument>)
}

/** Fields of all types of documents; the type decides which of them count. */
export interface DocumentSaving {
  id?: string
  type?: DocumentType
  /**
   * Null or absent keeps the stored status; a new document becomes a `draft`.
   */
  status?: DocumentStatus | null
  lines?: DocumentLineInput[]
  storeId?: string | null
  fromStoreId?: string | null
  toStoreId?: string | null
  supplierId?: string | null
  note?: string | null
  photo?: string | null
  reference?: string | null
  taskId?: unknown
  staffId?: unknown
  createdAt?: string
  updatedAt?: string
  purchaseId?: string | null
  invoiceId?: string | null
  receiptIds?: string[]
  charges?: DocumentCharge[]
  allocation?: PurchaseReceipt['allocation']
  amount?: number
  method?: string
  dueDate?: string | null
  invoiceNumber?: string
  invoiceDate?: string | null
  closeReason?: string
  inputs?: Array<{ itemId: string; variantId?: string | null; quantity: number }>
  /** For a `serial_link`: the receipt of the goods with these serial numbers. */
  saleId?: string
  /** The lines as the form had loaded them: what others have added or counted since stays. */
  known?: { lines: unknown }
}

/**
 * Saves a stock document, and changes the stock once its status says so. `arrivedAt` is when the goods came in, which
 * may be before the command.
 */
export function documentCommand(state: State, command: Command<DocumentSaving>, arrivedAt = command.at): void {
  const id = assertId(command.data.id ?? command.id, 'data.id')
  const stored = rowById(state.documents, id)
  // Comes before `allowKeys`, because `known` isn't among the allowed keys and is used up here.
  // The copy keeps the command's own data from being changed.
  const data = mergeConcurrentEdits({ ...command.data }, stored, 'data')
  if (data.type === 'serial_link' || stored?.type === 'serial_link') {
    serialLinkCommand(state, command, stored, data, id)
    return
  }
  // The stored type goes first, so an update that leaves out `type` is still checked against the
  // right keys.
  const isPurchase = hasPurchaseLines(stored?.type ?? data.type)
  allowKeys(data, isPurchase ? [...documentKeys, ...PURCHASE_CYCLE_KEYS] : documentKeys, 'data')
  if (!stored && command.type === 'document.update') fail('UNKNOWN_DOCUMENT', 'Unknown document')
  if (stored && isFinal(stored)) fail('DOCUMENT_FINAL', 'A final document cannot be edited or applied again')

  // Fields that aren't sent keep their stored value, while a null that is sent replaces it. The
  // clones keep the draft from sharing nested lines with the state or the command.
  const merged: PlainObject = { ...clone(stored), ...clone(data) }
  if (stored && merged.type !== stored.type) fail('DOCUMENT_TYPE_LOCKED', 'Document type cannot change')
  const type = assertEnum(merged.type, documentTypes, 'data.type')
  // An order that is partly received keeps a status that no command may send.
  if (data.status != null) assertEnum(data.status, documentStatuses, 'data.status')
  // Set again because a null status in the command has just overwritten the stored one. An order
  // that is `partial` stays so when only its note is sent.
  merged.status = data.status ?? stored?.status ?? 'draft'

  // `parseDraft` finishes before `applyDocument` starts, so a document that fails the common
  // checks hasn't touched the stock.
  const record = applyDocument(state, command, { ...parseDraft(state, id, type, stored, merged), arrivedAt })
  const index = state.documents.findIndex((row) => row.id === id)
  // A new document goes to the end; a stored one is replaced in its place, which keeps the order
  // of the list.
  if (index < 0) state.documents.push(record)
  else state.documents[index] = record
}
