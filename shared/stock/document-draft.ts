import type { PlainObject } from '../core/validate.ts'
import type { Command } from '../state/command.ts'
import type { CheckedLine } from './document-lines.ts'
import type { DocumentRow, DocumentType, StockDocument } from './document-rows.ts'

/** What the rules of one type get once everything that documents share has been judged. */
export interface DocumentDraft<Row extends StockDocument = StockDocument> {
  id: string
  type: Row['type']
  stored: Row | undefined
  /** The stored record with what the command sends over it. */
  merged: PlainObject & Pick<DocumentRow<DocumentType>, 'supplierId' | 'note' | 'reference' | 'photo'>
  status: string
  storeId: string
  lines: readonly CheckedLine[]
  /** When goods came in: that may be before somebody writes of them. */
  arrivedAt: string
}

/** When a document was first saved, and by whom last. */
export function authorship({ at, actor, deviceId }: Command, stored: { createdAt: string } | undefined) {
  return { createdAt: stored?.createdAt ?? at, updatedAt: at, actor, deviceId }
}

/** Why stock moved: the note, or which document did it. */
export function movementReason({ merged, id }: Pick<DocumentDraft, 'merged' | 'id'>, what: string): string {
  return merged.note || `${what} ${id}`
}
