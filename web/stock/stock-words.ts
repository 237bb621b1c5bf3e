import { findById } from '../../shared/core/validate.ts'
import type { State } from '../../shared/state/model.ts'
import { type StockStatus, variantLabel } from '../../shared/stock/thresholds.ts'
import { formatNumber, t, tIf } from '../i18n.ts'
import type { Markup } from '../ui/html.ts'
import { statusLine } from '../ui/kit.ts'

/** How stock is said in every list of it. */

const TONES = { ok: 'ok', low: 'warning', out: 'danger' } as const

export const stockStatusLine = (status: StockStatus | null = 'ok'): Markup =>
  statusLine(t(`stockcard.status.${status ?? 'ok'}`), TONES[status ?? 'ok'])

/** A kind of movement without words of its own shows its code. */
export const movementKind = (type: string): string => tIf(`movement.${type}`) ?? type

/** A figure's minus is as wide as its plus. */
export const quantityText = (quantity: number): string => formatNumber(quantity).replace('-', '−')

export const signedQuantity = (quantity: number): string => (quantity > 0 ? '+' : '') + quantityText(quantity)

const SHORT_ID = 8

/** What a paper is called by people: its reference, else the end of its id, which nobody reads whole. */
export const paperName = ({ reference, id }: { reference?: string | null | undefined; id: string }): string =>
  reference || id.slice(-SHORT_ID)

/** What a line of a paper is about; the catalogue may have forgotten it since. */
export function lineName(
  { items }: Pick<State, 'items'>,
  { itemId, variantId = null }: { itemId: string; variantId?: string | null },
): string {
  const item = findById(items, itemId)
  return [item?.name ?? itemId, variantLabel(item, variantId)].filter(Boolean).join(' · ')
}
