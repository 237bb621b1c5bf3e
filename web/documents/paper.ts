import { promotionLabel } from '../../shared/catalogue/promotions.ts'
import { reversalOf, reversalRows } from '../../shared/documents/marks.ts'
import { presentationSettings, shopPlace } from '../../shared/documents/presentation.ts'
import type { Presentation } from '../../shared/documents/rows.ts'
import { menuPartLabel, priceOfOne } from '../../shared/documents/sale-body.ts'
import type { ReceiptLine, ReceiptRecord } from '../../shared/documents/source.ts'
import { receiptTaxRows, taxRowLabel } from '../../shared/documents/tax-rows.ts'
import type * as drawn from '../../shared/documents/words.ts'
import type { State } from '../../shared/state/model.ts'
import { nameOfStore } from '../../shared/state/store-name.ts'
import { type ReceiptWords, receiptWords } from './receipt-words.ts'

/** A paper of this device, which has all words of its screens. */
export interface Paper extends drawn.Paper {
  words: ReceiptWords
}

/** Runs `render` with the looks that a receipt was issued with; without any, with those of today. */
export function withPresentation<T>(
  state: State,
  presentation: Presentation | null | undefined,
  render: (paper: Paper) => T,
): T {
  const looks = presentationSettings(presentation, state.settings)
  const words = receiptWords(looks)
  // Lines that come in words, as that of the tip, ask the settings for their language.
  const settings = { ...looks, receiptLanguage: words.language }
  return render({ state: { ...state, settings }, words })
}

/** Where the shop is, by the name that its store had when it sold. */
export function shopLine({ settings, stores }: State, sale: Pick<ReceiptRecord, 'storeId' | 'storeName'>): string {
  return shopPlace(settings, sale.storeName || nameOfStore({ stores }, sale.storeId))
}

/** Says that a receipt gives money back, or no longer counts. */
export const reversalLines = ({ state, words }: Paper, sale: ReceiptRecord): string[] =>
  reversalRows(reversalOf(state, sale), words)

/** Below the name of a line: the price of one piece, the picks of its menu, then its options with what they cost. */
export function optionLines(line: ReceiptLine, money: (amount: number) => string): string[] {
  const picks = (line.menu?.parts ?? []).map((part) => menuPartLabel(part, line))
  const options = (line.modifiers ?? []).map(({ name, groupName, price }) => {
    const group = groupName ? `${groupName}: ` : ''
    return `+ ${group}${name}${price ? ` · ${money(price)}` : ''}`
  })
  const each = priceOfOne(line)
  return [...(each ? [`@ ${money(each)}`] : []), ...picks, ...options]
}

/** The note of an order, and the points that it was paid with. */
export function orderNotes({ words: { t } }: Paper, { note, redeemedPoints = 0 }: ReceiptRecord): string[] {
  const points = redeemedPoints > 0 ? t('points.note', { count: redeemedPoints }) : ''
  // Older receipts carry these words in their note.
  const isNoted = note?.includes(t('points.note', { count: String(redeemedPoints) }))
  return [note ?? '', isNoted ? '' : points].filter(Boolean)
}

export function promotionNotes(line: ReceiptLine, money: (amount: number) => string) {
  return (line.promotions ?? []).map((promotion) => ({
    name: promotion.name,
    label: promotionLabel(promotion, money),
    amount: promotion.amount,
  }))
}

/** Service and taxes under the subtotal; a sum of other taxes that is zero says nothing. */
export function chargeLines({ state, words }: Paper, sale: ReceiptRecord) {
  return receiptTaxRows(state, sale)
    .filter(({ kind, taxId, amount }) => kind !== 'tax' || taxId || amount)
    .map((row) => ({
      kind: row.kind,
      label: taxRowLabel(row, { t: words.t, percent: words.number }),
      amount: row.amount,
    }))
}

export type ChargeLine = ReturnType<typeof chargeLines>[number]
