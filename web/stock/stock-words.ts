import { groupBy } from '../../shared/core/groups.ts'
import { findById } from '../../shared/core/validate.ts'
import type { State } from '../../shared/state/model.ts'
import { type StockStatus, variantLabel } from '../../shared/stock/thresholds.ts'
import { formatNumber, t, tIf } from '../i18n.ts'
import type { Markup } from '../ui/html.ts'
import { statusLine } from '../ui/kit.ts'

/** Texts and names for lists of stock. */

const STATUS_TONES = { ok: 'ok', low: 'warn', out: 'error' } as const
/** Colours of a quantity. */
export const STATUS_COLORS: Partial<Record<StockStatus, 'orange' | 'red'>> = { low: 'orange', out: 'red' }

export const stockStatusLine = (status: StockStatus | null = 'ok'): Markup =>
  statusLine(t(`stockcard.status.${status ?? 'ok'}`), STATUS_TONES[status ?? 'ok'])

/** Types of staff documents share the names of the office's. A type without a name shows its code. */
export const movementTypeName = (type: string): string =>
  tIf(`movement.${type}`) ?? tIf(`movement.${type.replace('staff_', '')}`) ?? type

const MOVEMENT_TYPES = [
  ...['sale', 'sale_component', 'refund', 'refund_component', 'adjustment', 'inventory_count', 'stock_op'],
  ...['reception', 'delivery', 'purchase', 'purchase_receipt', 'production_consumed', 'production_output'],
  ...['cost_correction', 'transfer_in', 'transfer_out', 'transfer_shipped', 'transfer_received', 'transfer_cancelled'],
  ...['staff_inventory_count', 'staff_count_zero', 'staff_reception', 'staff_stock_op'],
  ...['staff_transfer_shipped', 'staff_transfer_received', 'staff_transfer_cancelled'],
]

/** Types with the same name are one choice, whose id lists them all. */
export function movementTypeChoices(): Array<{ id: string; name: string }> {
  return [...groupBy(MOVEMENT_TYPES, movementTypeName)]
    .map(([name, kinds]) => ({ id: kinds.join(), name }))
    .sort((a, b) => a.name.localeCompare(b.name))
}

/**
 * Movements without a reason show their type and document, such as "Sale A-0012". Splits a search text of that form
 * into both. Part of a type's name stands for all types that contain it.
 */
export function parseReasonQuery(text: string): { reasonTypes: string; reasonPaper: string } {
  const words = text.trim().toLowerCase()
  const kinds = movementTypeChoices().map(({ id, name }) => ({ id, name: name.toLowerCase() }))
  const namedTypes = kinds.filter(({ name }) => words.startsWith(`${name} `))
  const longest = namedTypes.sort((a, b) => b.name.length - a.name.length)[0]
  if (longest) return { reasonTypes: longest.id, reasonPaper: words.slice(longest.name.length + 1) }
  const partialMatches = kinds.filter(({ name }) => words && name.includes(words))
  return { reasonTypes: partialMatches.map(({ id }) => id).join(), reasonPaper: '' }
}

/** Uses a minus sign that is as wide as the plus. */
export const quantityText = (quantity: number): string => formatNumber(quantity).replace('-', '−')

export const signedQuantity = (quantity: number): string => (quantity > 0 ? '+' : '') + quantityText(quantity)

const ORDER_NUMBER = /^PO-(\d+)$/

/** A short number for the next order, which can be said on the phone. */
export function nextOrderNumber({ documents }: Pick<State, 'documents'>): string {
  const last = documents.reduce(
    (highest, { reference }) => Math.max(highest, Number(ORDER_NUMBER.exec(reference ?? '')?.[1] ?? 0)),
    0,
  )
  return `PO-${last + 1}`
}

/**
 * A quantity with the unit of the document's line, else that of the item. Goods without a unit get none: they may be
 * ordered by the piece, by the carton or by the litre.
 */
export function quantityWithUnit(
  { items }: Pick<State, 'items'>,
  { itemId, quantity, unitName }: { itemId: string; quantity: number; unitName?: string | undefined },
): string {
  const unit = unitName || findById(items, itemId)?.unit || ''
  return `${formatNumber(quantity)} ${unit}`.trim()
}

/** Name of a line's item and variant, also if the item was deleted since. */
export function lineName(
  { items }: Pick<State, 'items'>,
  { itemId, variantId = null, itemName = itemId }: { itemId: string; variantId?: string | null; itemName?: string },
): string {
  const item = findById(items, itemId)
  return [item?.name ?? itemName, variantLabel(item, variantId)].filter(Boolean).join(' · ')
}
