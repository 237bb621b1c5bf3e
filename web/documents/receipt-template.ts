import { paymentName } from '../../shared/documents/payment-names.ts'
import { DEFAULT_BUSINESS_NAME, storeRegistration, withTaxLines } from '../../shared/documents/presentation.ts'
import { type ReceiptRecord, receiptNumber, receiptTime, sellsValueOnly } from '../../shared/documents/source.ts'
import { lineSubtotal, saleCharges } from '../../shared/receipts/charges.ts'
import type { Settings } from '../../shared/schemas/settings.ts'
import { signedMoney } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { parsedAddress } from '../ui/web-address.ts'
import { type ChargeLine, chargeLines, optionLines, type Paper, promotionNotes } from './paper.ts'

/** A shop's own receipt: its text with the sale filled in. */

const PLACEHOLDER = /\{\{\s*([A-Za-z0-9]+)\s*\}\}/g

function linesBlock({ words: { money, number } }: Paper, sale: ReceiptRecord): string {
  const blocks = sale.lines.map((line) => [
    `${number(line.quantity)} × ${line.name}${line.variantName ? ` · ${line.variantName}` : ''}`,
    ...optionLines(line, money).map((option) => `  ${option}`),
    ...promotionNotes(line, money).map(({ name, label, amount }) => `  ${name} ${label}: -${money(amount)}`),
    money(lineSubtotal(line)),
  ])
  return blocks.flat().join('\n')
}

function variables(paper: Paper, sale: ReceiptRecord): Record<string, string> {
  const { state, words } = paper
  const { money } = words
  const { settings } = state
  const charges = chargeLines(paper, sale)
  const listed = (rows: readonly ChargeLine[]) =>
    rows.map(({ label, amount }) => `${label} : ${money(amount)}`).join('\n')
  const { total = 0, valueTotal = 0, surcharge = 0, rounding = 0 } = sale
  const payments = (sale.payments ?? []).map((row) => {
    const reference = row.reference ? ` (${row.reference})` : ''
    return `${paymentName(paper, row)} : ${money(row.amount + (row.surcharge ?? 0) + (row.rounding ?? 0))}${reference}`
  })
  // Without it, the change would seem to be wrong by some coins.
  if (rounding) payments.unshift(`${words.t('receipt.rounding')} : ${signedMoney(rounding, money)}`)
  const { serviceCharge, pb1Total } = saleCharges(sale)
  const { npwpd = '', nitku = '' } = storeRegistration(state, sale)
  return {
    businessName: settings.businessName || DEFAULT_BUSINESS_NAME,
    receiptNumber: receiptNumber(sale),
    date: words.date(receiptTime(sale)),
    lines: linesBlock(paper, sale),
    subtotal: money(sale.subtotal ?? 0),
    discount: money(sale.discount ?? 0),
    tax: money(sale.tax ?? 0),
    serviceCharge: money(serviceCharge),
    pb1: money(pb1Total),
    charges: listed(charges),
    total: money(sellsValueOnly(sale) ? valueTotal : total),
    payments: payments.join('\n'),
    surcharge: money(surcharge),
    totalCharged: money(total + valueTotal + surcharge + rounding),
    change: money(sale.change ?? 0),
    footer: settings.receiptFooter ?? '',
    taxLines: listed(charges.filter(({ kind }) => kind !== 'service')),
    taxNumber: settings.taxNumber ?? '',
    npwpd,
    nitku,
  }
}

/** Filled in one pass, so that a shop text that looks like a placeholder prints as written. */
export function renderReceiptTemplate(paper: Paper, sale: ReceiptRecord): string {
  const values = variables(paper, sale)
  return withTaxLines(paper.state.settings.receiptTemplate ?? '').replace(PLACEHOLDER, (_written, name: string) =>
    Object.hasOwn(values, name) ? (values[name] as string) : `{{${name}}}`,
  )
}

function webAddress(text: string | undefined): string {
  const url = parsedAddress(text ?? '')
  return url && /^https?:$/.test(url.protocol) ? url.href : ''
}

export const reviewAddress = ({ reviewUrl }: Partial<Settings>): string => webAddress(reviewUrl)

/** Where guests may leave a review; nothing when the address is none. */
export function reviewHTML({ state: { settings }, words }: Paper): Markup | '' {
  const address = reviewAddress(settings)
  if (!address) return ''
  const title = settings.reviewTitle || words.t('receipt.reviewTitleDefault')
  return html`<div class="receipt-center receipt-fine receipt-review"><b>${title}</b><br>${address}</div>`
}
