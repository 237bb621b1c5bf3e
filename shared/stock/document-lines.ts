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

/** The lines of a stock document, judged alike for every type. */

const LINE_KEYS = ['itemId', 'quantity', 'variantId', 'cost', 'note'] as const
const SIMPLE_KEYS = [...LINE_KEYS, 'counted'] as const
const COUNT_KEYS = [...SIMPLE_KEYS, 'countedAt'] as const
const PURCHASE_LINE_KEYS = [...LINE_KEYS, 'unitFactor', 'unitName', 'damaged', 'serials'] as const
const MAX_NOTE = 1000
const MAX_PURCHASE_NOTE = 300
const WITHOUT_LINES: readonly DocumentType[] = ['task_done', 'supplier_invoice', 'supplier_payment']
const FROM_ZERO: readonly DocumentType[] = ['inventory_count', 'purchase_receipt']

/** A line as a document of any kind may give it. */
export interface DocumentLineInput extends Omit<DocumentLine, 'quantity'> {
  quantity?: number
  /** When its shelf was counted. */
  countedAt?: string
  /** How many stock units the purchase unit holds, and what it is called. */
  unitFactor?: number
  unitName?: string
  damaged?: number
  serials?: string[]
}

/** A line that may stand; its own members are still as they were sent. */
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

/** What a document counts by: one line for each item and variant. */
export function lineKey({ itemId, variantId }: { itemId: string; variantId?: string | null }): string {
  return `${itemId}:${variantId || ''}`
}

function checkedLine(state: State, type: DocumentType, entry: unknown, path: string, purchase: boolean): CheckedLine {
  const keys = type === 'inventory_count' ? COUNT_KEYS : SIMPLE_KEYS
  const data = allowKeys(entry, purchase ? PURCHASE_LINE_KEYS : keys, path)
  const item = findById(state.items, assertId(data.itemId, `${path}.itemId`))
  if (!item) return fail('UNKNOWN_ITEM', 'Unknown item')
  const quantity = assertQuantity(data.counted ?? data.quantity, `${path}.quantity`, {
    // In cartons or sacks a fraction may still be whole pieces.
    integer: !item.soldByWeight && data.unitFactor == null,
    allowZero: FROM_ZERO.includes(type),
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
        : assertString(data.note, `${path}.note`, { max: purchase ? MAX_PURCHASE_NOTE : MAX_NOTE }),
    data,
  }
}

export function checkedLines(state: State, type: DocumentType, value: unknown, purchase: boolean): CheckedLine[] {
  const optional = WITHOUT_LINES.includes(type)
  const entries = assertArray(value ?? (optional ? [] : value), 'data.lines', { min: optional ? 0 : 1 })
  const lines = entries.map((entry, index) => checkedLine(state, type, entry, `data.lines[${index}]`, purchase))
  return assertUnique(lines, 'data.lines', 'line', (line) => line.key)
}
