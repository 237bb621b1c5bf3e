import { settlementById, settlementPieces } from '../../shared/accounts/ledger.ts'
import { joinPayments } from '../../shared/accounts/settle.ts'
import { leftOfSettlement } from '../../shared/accounts/taken-back.ts'
import { promotionLabel } from '../../shared/catalogue/promotions.ts'
import { sum } from '../../shared/core/money.ts'
import { findById } from '../../shared/core/validate.ts'
import { presentationSettings, shopPlace } from '../../shared/documents/presentation.ts'
import type { Presentation } from '../../shared/documents/rows.ts'
import { menuPartLabel, pieceOf } from '../../shared/documents/sale-body.ts'
import type { ReceiptLine, ReceiptRecord } from '../../shared/documents/source.ts'
import { type ChargeKind, receiptTaxRows, taxRowLabel } from '../../shared/documents/tax-rows.ts'
import type { DocumentFormat } from '../../shared/documents/text.ts'
import { effectiveSale } from '../../shared/sale/records.ts'
import { refundedSoFar } from '../../shared/sale/refund-status.ts'
import type { State } from '../../shared/state/model.ts'
import { signedMoney } from '../i18n.ts'
import { staffName } from '../ui/staff-name.ts'
import { type ReceiptWords, receiptWords } from './receipt-words.ts'

/** What a receipt is drawn from: the shop as it looked when the receipt was issued, and the words of that paper. */
export interface Paper {
  state: State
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
  // Lines that come worded, as that of the tip, ask the settings for their language.
  const settings = { ...looks, receiptLanguage: words.language }
  return render({ state: { ...state, settings }, words })
}

/** The same words for the documents that are built as data first. */
export function documentFormat({ state, words }: Paper): DocumentFormat {
  const { t, money, date, day, number } = words
  const signed = (amount: number) => signedMoney(amount, money)
  return {
    t: t as DocumentFormat['t'],
    money,
    signedMoney: signed,
    date,
    day,
    number,
    staffName: (id) => staffName(state, id, words.t),
  }
}

/** Money received against what somebody owes, as a receipt of one line. */
function settlementRecord(state: State, id: string): ReceiptRecord | null {
  const row = settlementById(state, id)
  if (!row) return null
  // What a company paid for its whole group stands in a row for each of its accounts.
  const groupId = 'groupId' in row ? row.groupId : undefined
  const pieces = groupId ? settlementPieces(state).filter((piece) => piece.groupId === groupId) : [row]
  const [amount, change] = [sum(pieces, (piece) => piece.amount), sum(pieces, (piece) => piece.change)]
  const { note, balanceAfter, ...paid } = {
    ...row,
    change,
    payments: joinPayments(pieces.flatMap((piece) => piece.payments)),
  }
  const who = 'accountName' in row && !row.customerId ? row.accountName : ''
  const { t, money } = receiptWords(state.settings)
  const back = amount - leftOfSettlement(state, id)
  const left = !groupId && `${t('account.balanceAfter')}: ${money(balanceAfter + back)}`
  const takenBack = back > 0 && t('unsettle.onReceipt', { amount: money(back) })
  return {
    ...paid,
    type: 'SETTLEMENT',
    lines: [{ quantity: 1, name: [t('account.settlementLine'), who].filter(Boolean).join(' · '), total: amount }],
    subtotal: amount,
    discount: 0,
    tax: 0,
    total: amount,
    note: [note, takenBack, left].filter(Boolean).join(' · '),
  }
}

/** What a receipt is drawn from, as it reads now: a sale or a refund with what was put right since, or a settlement. */
export function receiptRecord(state: State, id: string): ReceiptRecord | null {
  const row = findById(state.sales, id)
  return row ? effectiveSale(state, row) : settlementRecord(state, id)
}

/** Where the shop is, by the name that its store had when it sold. */
export function shopLine({ settings, stores }: State, sale: Pick<ReceiptRecord, 'storeId' | 'storeName'>): string {
  return shopPlace(settings, sale.storeName || findById(stores, sale.storeId)?.name || sale.storeId || '—')
}

/** Says in a message that it gives money back, or that its sale no longer counts. */
export function reversalTitle({ state, words: { t } }: Paper, sale: ReceiptRecord): string | false {
  if (sale.type === 'REFUND') return t(sale.void ? 'receipt.voidReceipt' : 'receipt.refundReceipt')
  return refundedSoFar(state, sale.id).some((refund) => refund.void) && t('receipt.voided')
}

/** Below the name of a line: the price of one piece, the picks of its menu, then its options with what they cost. */
export function optionLines(line: ReceiptLine, money: (amount: number) => string): string[] {
  const picks = (line.menu?.parts ?? []).map((part) => menuPartLabel(part, line))
  const options = (line.modifiers ?? []).map(({ name, groupName, price }) => {
    const group = groupName ? `${groupName}: ` : ''
    return `+ ${group}${name}${price ? ` · ${money(price)}` : ''}`
  })
  const each = pieceOf(line)
  return [...(each ? [`@ ${money(each)}`] : []), ...picks, ...options]
}

/** What was written down for the order, and the points that it was paid with. */
export function orderNotes({ words: { t } }: Paper, { note, redeemedPoints = 0 }: ReceiptRecord): string[] {
  const points = redeemedPoints > 0 ? t('points.note', { count: redeemedPoints }) : ''
  // Older receipts carry these words in their note.
  const isNoted = note?.includes(t('points.note', { count: String(redeemedPoints) }))
  return [note ?? '', isNoted ? '' : points].filter(Boolean)
}

export interface PromotionNote {
  name: string
  label: string
  amount: number
}

export function promotionNotes(line: ReceiptLine, money: (amount: number) => string): PromotionNote[] {
  return (line.promotions ?? []).map((promotion) => ({
    name: promotion.name,
    label: promotionLabel(promotion, money),
    amount: promotion.amount,
  }))
}

export interface ChargeLine {
  kind: ChargeKind
  label: string
  amount: number
}

/** Service and taxes under the subtotal; a sum of other taxes that is zero says nothing. */
export function chargeLines({ state, words }: Paper, sale: ReceiptRecord): ChargeLine[] {
  return receiptTaxRows(state, sale)
    .filter(({ kind, taxId, amount }) => kind !== 'tax' || taxId || amount)
    .map((row) => ({
      kind: row.kind,
      label: taxRowLabel(row, { t: words.t, percent: words.number }),
      amount: row.amount,
    }))
}
