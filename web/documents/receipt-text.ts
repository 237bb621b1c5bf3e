/*
 * Writes receipts as plain text: a full one, one from the shop's template, and a short one to
 * share. Each function collects its rows in printed order and joins them with line breaks. Rows
 * for charges, payments, reversals and tax numbers come from the helpers that the markup uses too,
 * so text and markup show the same amounts. A new kind of charge or payment row therefore belongs
 * in those helpers.
 */
import { DEFAULT_BUSINESS_NAME } from '../../shared/documents/presentation.ts'
import { pluginSections, pluginSectionText } from '../../shared/documents/sections.ts'
import {
  type ReceiptLine,
  type ReceiptRecord,
  receiptNumber,
  receiptTime,
  sellsValueOnly,
} from '../../shared/documents/source.ts'
import { RULE } from '../../shared/documents/text.ts'
import { lineSubtotal } from '../../shared/receipts/charges.ts'
import { cardCodes } from './card-codes.ts'
import { chargeLines, optionLines, type Paper, promotionNotes, reversalLines, shopLine } from './paper.ts'
import { receiptPaymentRows } from './payment-rows.ts'
import { registrationRows } from './receipt-markup.ts'
import { renderReceiptTemplate } from './receipt-template.ts'
import { markTexts, orderDepositLines, valueLines } from './side-rows.ts'

/** Receipts as text: the original for text printers, and a short one to share. */

/** One text for each row. */
export function receiptPaymentText(paper: Paper, sale: ReceiptRecord): string[] {
  // Some rows are labels without an amount. They are printed without a colon.
  return receiptPaymentRows(paper, sale).map((row) => {
    if (row === 'rule') return RULE
    return row.amount === undefined ? row.label : `${row.label}: ${row.amount}`
  })
}

/**
 * Writes a plain `x`, not the `×` of the markup, because the printed text must keep to a small set
 * of characters. Without a variant the first row ends with a space.
 */
const lineText = (line: ReceiptLine, { money, number }: Paper['words']): string =>
  [
    `${number(line.quantity)} x ${line.name} ${line.variantName ?? ''}`,
    ...optionLines(line, money).map((option) => `  ${option}`),
    ...promotionNotes(line, money).map(({ name, label, amount }) => `  ${name} ${label}: -${money(amount)}`),
    money(lineSubtotal(line)),
  ].join('\n')

/**
 * A missing subtotal or total counts as 0. The discount row appears only if there is a discount,
 * without a minus sign.
 */
const totalRows = (paper: Paper, sale: ReceiptRecord): string[] => {
  const { t, money } = paper.words
  return [
    `${t('common.subtotal')}: ${money(sale.subtotal ?? 0)}`,
    ...(sale.discount ? [`${t('receipt.discounts')}: ${money(sale.discount)}`] : []),
    ...chargeLines(paper, sale).map(({ label, amount }) => `${label}: ${money(amount)}`),
    `${t('receipt.totalCaps')}: ${money(sale.total ?? 0)}`,
  ]
}

export function receiptText(paper: Paper, sale: ReceiptRecord): string {
  const { state, words } = paper
  const { t, money, date } = words
  const { businessName, receiptFooter } = state.settings
  // These two marks stand apart on the paper: the order type follows the payments, and the
  // approval comes after the value lines.
  const { orderType, approved } = markTexts(paper, sale)
  const address = shopLine(state, sale)
  // Optional rows are spread from an empty array when they have nothing to show, so they leave no
  // blank row. Lines and their closing rule come and go together. The totals are left out for a
  // sale of value alone, whose paid amount is among the payment rows.
  const rows = [
    businessName || DEFAULT_BUSINESS_NAME,
    ...(address ? [address] : []),
    ...registrationRows(paper, sale),
    ...reversalLines(paper, sale),
    t('receipt.number', { number: receiptNumber(sale) }),
    date(receiptTime(sale)),
    RULE,
    ...(sale.lines.length ? [sale.lines.map((line) => lineText(line, words)).join('\n'), RULE] : []),
    ...(sellsValueOnly(sale) ? [] : totalRows(paper, sale)),
    ...receiptPaymentText(paper, sale),
    ...(orderType ? [orderType] : []),
    ...orderDepositLines(paper, sale).map(({ text }) => text),
    ...valueLines(paper, sale, cardCodes),
    ...(approved ? [approved] : []),
    ...(sale.change ? [`${t('receipt.change')}: ${money(sale.change)}`] : []),
    ...pluginSectionText(pluginSections(state, sale, { storeId: sale.storeId ?? null })),
    receiptFooter || t('receipt.footerDefault'),
  ]
  // The text ends with a line break, so splitting it gives an empty last entry.
  return `${rows.join('\n')}\n`
}

/** The receipt from the shop's template, below the marks of a refund or void, which templates can't have. */
export const templateReceiptText = (paper: Paper, sale: ReceiptRecord): string =>
  [...reversalLines(paper, sale), renderReceiptTemplate(paper, sale)].join('\n')

/** A short receipt to share in any app. */
export function shortReceiptText(paper: Paper, sale: ReceiptRecord): string {
  const { state, words } = paper
  const { t, money, number } = words
  // Charges of 0 are dropped, as `flatMap` removes the empty arrays. The rows should add up for
  // the reader: goods of 100.000 and 25.000 with taxes of 2.500 and 20.000 give the total of
  // 147.500. A sale of value alone takes its total from `valueTotal`.
  return [
    state.settings.businessName,
    ...reversalLines(paper, sale),
    t('receipt.number', { number: sale.number || sale.id }),
    ...sale.lines.map((line) => `${number(line.quantity)} × ${line.name} : ${money(lineSubtotal(line))}`),
    ...(sale.discount ? [`${t('receipt.discounts')} : − ${money(sale.discount)}`] : []),
    ...chargeLines(paper, sale).flatMap(({ label, amount }) => (amount ? `${label} : ${money(amount)}` : [])),
    t('receipt.totalLine', { total: money((sellsValueOnly(sale) ? sale.valueTotal : sale.total) ?? 0) }),
    state.settings.receiptFooter,
  ].join('\n')
}
