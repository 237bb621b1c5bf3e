import { promotionLabel } from '../../shared/catalogue/promotions.ts'
import { findReversal, reversalRows } from '../../shared/documents/marks.ts'
import { presentationSettings, shopAddress } from '../../shared/documents/presentation.ts'
import type { Presentation } from '../../shared/documents/rows.ts'
import { menuPartLabel, shownUnitPrice } from '../../shared/documents/sale-body.ts'
import type { ReceiptLine, ReceiptRecord } from '../../shared/documents/source.ts'
import { receiptTaxRows, taxRowLabel } from '../../shared/documents/tax-rows.ts'
import type * as drawn from '../../shared/documents/words.ts'
import type { State } from '../../shared/state/model.ts'
import { nameOfStore } from '../../shared/state/store-name.ts'
import { type ReceiptWords, receiptWords } from './receipt-words.ts'

/** A paper of this device, with all texts of the client. */
export interface Paper extends drawn.Paper {
  words: ReceiptWords
}

/** Runs `render` with the presentation that a receipt was issued with, or with the current one if that is null. */
export function withPresentation<T>(
  state: State,
  presentation: Presentation | null | undefined,
  render: (paper: Paper) => T,
): T {
  const issuedSettings = presentationSettings(presentation, state.settings)
  const words = receiptWords(issuedSettings)
  // Some lines, such as the tip, read their language from the settings.
  const settings = { ...issuedSettings, receiptLanguage: words.language }
  return render({ state: { ...state, settings }, words })
}

/** The shop's address, or the name that its store had at the time of the sale. */
export function shopLine({ settings, stores }: State, sale: Pick<ReceiptRecord, 'storeId' | 'storeName'>): string {
  return shopAddress(settings, sale.storeName || nameOfStore({ stores }, sale.storeId))
}

/** Marks a refund or a voided sale. */
export const reversalLines = ({ state, words }: Paper, sale: ReceiptRecord): string[] =>
  reversalRows(findReversal(state, sale), words)

/** Texts below a line's name: unit price, dishes of a set menu, and options with their prices. */
export function optionLines(line: ReceiptLine, money: (amount: number) => string): string[] {
  const menuParts = (line.menu?.parts ?? []).map((part) => menuPartLabel(part, line))
  const options = (line.modifiers ?? []).map(({ name, groupName, price }) => {
    const group = groupName ? `${groupName}: ` : ''
    return `+ ${group}${name}${price ? ` · ${money(price)}` : ''}`
  })
  const unitPrice = shownUnitPrice(line)
  return [...(unitPrice ? [`@ ${money(unitPrice)}`] : []), ...menuParts, ...options]
}

/** The sale's note, and the points that were redeemed. */
export function orderNotes({ words: { t } }: Paper, { note, redeemedPoints = 0 }: ReceiptRecord): string[] {
  const points = redeemedPoints > 0 ? t('points.note', { count: redeemedPoints }) : ''
  // Older receipts have this text in their note.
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

/** Service and taxes below the subtotal, without the sum of other taxes if that is zero. */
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
