import type { PlainObject } from '../core/validate.ts'
import type { Command } from '../state/command.ts'
import type { CheckedLine } from './document-lines.ts'
import type { DocumentRow, DocumentType, StockDocument } from './document-rows.ts'

/** A document whose common fields are validated, as the rules of its type get it. */
export interface DocumentDraft<Row extends StockDocument = StockDocument> {
  id: string
  type: Row['type']
  stored: Row | undefined
  /** The stored record, overwritten by the fields of the command. */
  merged: PlainObject & Pick<DocumentRow<DocumentType>, 'supplierId' | 'note' | 'reference' | 'photo'>
  status: string
  storeId: string
  lines: readonly CheckedLine[]
  /** When the goods came in, which may be before the document was written. */
  arrivedAt: string
}

/** Keeps the time of the first save; actor and device are those of the last. */
export function authorship({ at, actor, deviceId }: Command, stored: { createdAt: string } | undefined) {
  return { createdAt: stored?.createdAt ?? at, updatedAt: at, actor, deviceId }
}

/** The document's note, or its kind and id if it has none. */
export function movementReason({ merged, id }: Pick<DocumentDraft, 'merged' | 'id'>, kind: string): string {
  return merged.note || `${kind} ${id}`
}
