import { groupBy } from '../../shared/core/groups.ts'
import { findById } from '../../shared/core/validate.ts'
import type { State } from '../../shared/state/model.ts'
import { type StockStatus, variantLabel } from '../../shared/stock/thresholds.ts'
import { formatNumber, t, tIf } from '../i18n.ts'
import type { Markup } from '../ui/html.ts'
import { statusLine } from '../ui/kit.ts'

/** How stock is said in every list of it. */

const TONES = { ok: 'ok', low: 'warn', out: 'error' } as const

export const stockStatusLine = (status: StockStatus | null = 'ok'): Markup =>
  statusLine(t(`stockcard.status.${status ?? 'ok'}`), TONES[status ?? 'ok'])

/** What staff wrote down reads like the same of the office. A kind without any words shows its code. */
export const movementKind = (type: string): string =>
  tIf(`movement.${type}`) ?? tIf(`movement.${type.replace('staff_', '')}`) ?? type

const KINDS = [
  ...['sale', 'sale_component', 'refund', 'refund_component', 'adjustment', 'inventory_count', 'stock_op'],
  ...['reception', 'delivery', 'purchase', 'purchase_receipt', 'production_consumed', 'production_output'],
  ...['cost_correction', 'transfer_in', 'transfer_out', 'transfer_shipped', 'transfer_received', 'transfer_cancelled'],
  ...['staff_inventory_count', 'staff_count_zero', 'staff_reception', 'staff_stock_op'],
  ...['staff_transfer_shipped', 'staff_transfer_received', 'staff_transfer_cancelled'],
]

/** The kinds as a list offers them: those that read alike are one choice, which names them all. */
export function movementKinds(): Array<{ id: string; name: string }> {
  return [...groupBy(KINDS, movementKind)]
    .map(([name, kinds]) => ({ id: kinds.join(), name }))
    .sort((a, b) => a.name.localeCompare(b.name))
}

/** What a movement reads as where nobody gave a reason ("Sale A-0012"), taken apart again for whoever looks for it. */
export function readReason(typed: string): { reasonTypes: string; reasonPaper: string } {
  const words = typed.trim().toLowerCase()
  const kinds = movementKinds().map(({ id, name }) => ({ id, name: name.toLowerCase() }))
  const whole = kinds.filter(({ name }) => words.startsWith(`${name} `))
  const longest = whole.sort((a, b) => b.name.length - a.name.length)[0]
  if (longest) return { reasonTypes: longest.id, reasonPaper: words.slice(longest.name.length + 1) }
  const begun = kinds.filter(({ name }) => words && name.includes(words))
  return { reasonTypes: begun.map(({ id }) => id).join(), reasonPaper: '' }
}

/** A figure's minus is as wide as its plus. */
export const quantityText = (quantity: number): string => formatNumber(quantity).replace('-', '−')

export const signedQuantity = (quantity: number): string => (quantity > 0 ? '+' : '') + quantityText(quantity)

const ORDER_NUMBER = /^PO-(\d+)$/

/** The number that the next order gets, which its supplier can say on the phone. */
export function nextOrderNumber({ documents }: Pick<State, 'documents'>): string {
  const last = documents.reduce(
    (most, { reference }) => Math.max(most, Number(ORDER_NUMBER.exec(reference ?? '')?.[1] ?? 0)),
    0,
  )
  return `PO-${last + 1}`
}

/** A quantity with its unit, as somebody packs it: that of the paper, else that of the item. */
export function packedQuantity(
  { items }: Pick<State, 'items'>,
  { itemId, quantity, unitName }: { itemId: string; quantity: number; unitName?: string | undefined },
): string {
  const item = findById(items, itemId)
  const unit = unitName || item?.unit || (item?.soldByWeight ? '' : t('stock.pieces'))
  // Oil by the litre and cable by the metre are no kilograms.
  return `${formatNumber(quantity)} ${unit}`.trim()
}

/** What a line of a paper is about; the catalogue may have forgotten it since. */
export function lineName(
  { items }: Pick<State, 'items'>,
  { itemId, variantId = null, itemName = itemId }: { itemId: string; variantId?: string | null; itemName?: string },
): string {
  const item = findById(items, itemId)
  return [item?.name ?? itemName, variantLabel(item, variantId)].filter(Boolean).join(' · ')
}
