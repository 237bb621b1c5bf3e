import { fail } from '../core/errors.ts'
import {
  allowKeys,
  assertArray,
  assertId,
  assertMoney,
  assertQuantity,
  assertString,
  assertUnique,
  findById,
  type PlainObject,
} from '../core/validate.ts'
import type { Item } from '../schemas/items.ts'
import type { State } from '../state/model.ts'
import type { DocumentLine, DocumentType } from './document-rows.ts'

/** Validates the lines of stock documents, alike for every type. */

const LINE_KEYS = ['itemId', 'quantity', 'variantId', 'cost', 'note'] as const
const SIMPLE_KEYS = [...LINE_KEYS, 'counted'] as const
const COUNT_KEYS = [...SIMPLE_KEYS, 'countedAt'] as const
const PURCHASE_LINE_KEYS = [...LINE_KEYS, 'unitFactor', 'unitName', 'damaged', 'serials'] as const
const MAX_NOTE_LENGTH = 1000
const MAX_PURCHASE_NOTE_LENGTH = 300
const TYPES_WITHOUT_LINES: readonly DocumentType[] = ['task_done', 'supplier_invoice', 'supplier_payment']
const TYPES_ALLOWING_ZERO: readonly DocumentType[] = ['inventory_count', 'purchase_receipt']

/** A line as commands send it, with the fields of all document types. */
export interface DocumentLineInput extends Omit<DocumentLine, 'quantity'> {
  quantity?: number
  /** When the shelf was counted. */
  countedAt?: string
  /** Stock units in one purchase unit, and its name. */
  unitFactor?: number
  unitName?: string
  damaged?: number
  serials?: string[]
}

/** A validated line; `data` holds it as it was sent. */
export interface CheckedLine {
  path: string
  key: string
  item: Item
  variantId: string | null
  quantity: number
  cost: number | undefined
  note: string
  data: PlainObject
}

/** Documents have one line for each item and variant. */
export function lineKey({ itemId, variantId }: { itemId: string; variantId?: string | null }): string {
  return `${itemId}:${variantId || ''}`
}

function parseLine(state: State, type: DocumentType, entry: unknown, path: string, isPurchase: boolean): CheckedLine {
  const keys = type === 'inventory_count' ? COUNT_KEYS : SIMPLE_KEYS
  const data = allowKeys(entry, isPurchase ? PURCHASE_LINE_KEYS : keys, path)
  const item = findById(state.items, assertId(data.itemId, `${path}.itemId`))
  if (!item) return fail('UNKNOWN_ITEM', 'Unknown item')
  const quantity = assertQuantity(data.counted ?? data.quantity, `${path}.quantity`, {
    // In cartons or sacks a fraction may still be whole pieces.
    integer: !item.soldByWeight && data.unitFactor == null,
    allowZero: TYPES_ALLOWING_ZERO.includes(type),
    allowNegative: type === 'stock_op',
  })
  const variantId = data.variantId ? assertId(data.variantId, `${path}.variantId`) : null
  if (variantId && !findById(item.variants, variantId)) fail('UNKNOWN_VARIANT', 'Unknown variant')
  return {
    path,
    key: lineKey({ itemId: item.id, variantId }),
    item,
    variantId,
    quantity,
    cost: data.cost == null ? undefined : assertMoney(data.cost, `${path}.cost`),
    note:
      data.note == null
        ? ''
        : assertString(data.note, `${path}.note`, { max: isPurchase ? MAX_PURCHASE_NOTE_LENGTH : MAX_NOTE_LENGTH }),
    data,
  }
}

export function parseLines(state: State, type: DocumentType, value: unknown, isPurchase: boolean): CheckedLine[] {
  const isOptional = TYPES_WITHOUT_LINES.includes(type)
  const entries = assertArray(value ?? (isOptional ? [] : value), 'data.lines', { min: isOptional ? 0 : 1 })
  const lines = entries.map((entry, index) => parseLine(state, type, entry, `data.lines[${index}]`, isPurchase))
  return assertUnique(lines, 'data.lines', 'line', (line) => line.key)
}
