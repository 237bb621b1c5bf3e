/*
 * Fills in a shop's own receipt template, and builds the block with the shop's web link.
 * `renderReceiptTemplate` first turns the sale into a table of finished texts, then swaps each
 * placeholder for the text of the same name. Amounts and dates are formatted before the swap, so a
 * template chooses what is shown and where, but not the format. The result is plain text, used
 * both in the markup and in the text receipt.
 */
import { paymentName } from '../../shared/documents/payment-names.ts'
import { DEFAULT_BUSINESS_NAME, storeRegistration, withTaxLines } from '../../shared/documents/presentation.ts'
import { type ReceiptRecord, receiptNumber, receiptTime, sellsValueOnly } from '../../shared/documents/source.ts'
import { lineSubtotal, saleCharges } from '../../shared/receipts/charges.ts'
import type { Settings } from '../../shared/schemas/settings.ts'
import { signedMoney } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { parsedAddress } from '../ui/web-address.ts'
import { type ChargeLine, chargeLines, optionLines, type Paper, promotionNotes } from './paper.ts'

/** Receipts from a shop's own template. */

const PLACEHOLDER = /\{\{\s*([A-Za-z0-9]+)\s*\}\}/g

/**
 * A line takes several rows: quantity and name, indented options and promotions, then its
 * subtotal. Two coffees at 25.000 end with a row for 50.000.
 */
function linesBlock({ words: { money, number } }: Paper, sale: ReceiptRecord): string {
  const blocks = sale.lines.map((line) => [
    `${number(line.quantity)} × ${line.name}${line.variantName ? ` · ${line.variantName}` : ''}`,
    ...optionLines(line, money).map((option) => `  ${option}`),
    ...promotionNotes(line, money).map(({ name, label, amount }) => `  ${name} ${label}: -${money(amount)}`),
    money(lineSubtotal(line)),
  ])
  return blocks.flat().join('\n')
}

function templateValues(paper: Paper, sale: ReceiptRecord): Record<string, string> {
  const { state, words } = paper
  const { money } = words
  const { settings } = state
  const charges = chargeLines(paper, sale)
  const chargeText = (rows: readonly ChargeLine[]) =>
    rows.map(({ label, amount }) => `${label} : ${money(amount)}`).join('\n')
  // `total` and `valueTotal` are separate amounts, so `totalCharged` adds both, with surcharge and
  // rounding. A total of 15.350 with a rounding of 150 gives 15.500.
  const { total = 0, valueTotal = 0, surcharge = 0, rounding = 0 } = sale
  // A payment is shown with its surcharge and rounding. An amount of 15.350 with a rounding of 150
  // is printed as 15.500.
  const payments = (sale.payments ?? []).map((row) => {
    const reference = row.reference ? ` (${row.reference})` : ''
    return `${paymentName(paper, row)} : ${money(row.amount + (row.surcharge ?? 0) + (row.rounding ?? 0))}${reference}`
  })
  // Without the rounding, the change would seem wrong by some coins.
  if (rounding) payments.unshift(`${words.t('receipt.rounding')} : ${signedMoney(rounding, money)}`)
  const { serviceCharge, pb1Total } = saleCharges(sale)
  const { npwpd = '', nitku = '' } = storeRegistration(state, sale)
  // These keys are the names that shops write in their templates. Renaming one would leave its
  // placeholder unfilled on the receipts of shops that use it. `taxLines` has the same rows as
  // `charges`, without those of the kind `service`.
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
    charges: chargeText(charges),
    total: money(sellsValueOnly(sale) ? valueTotal : total),
    payments: payments.join('\n'),
    surcharge: money(surcharge),
    totalCharged: money(total + valueTotal + surcharge + rounding),
    change: money(sale.change ?? 0),
    footer: settings.receiptFooter ?? '',
    taxLines: chargeText(charges.filter(({ kind }) => kind !== 'service')),
    taxNumber: settings.taxNumber ?? '',
    npwpd,
    nitku,
  }
}

/** Replaces all placeholders in one pass, so that values that look like placeholders are printed unchanged. */
export function renderReceiptTemplate(paper: Paper, sale: ReceiptRecord): string {
  const values = templateValues(paper, sale)
  // The replacement is a function, so a `$&` in a footer is printed as it is and not read as a
  // pattern. `Object.hasOwn` keeps inherited names such as `constructor` from matching. Names are
  // case-sensitive: `{{Total}}` stays, while `{{ total }}` is filled in. An unknown name is
  // written back without its inner spaces.
  return withTaxLines(paper.state.settings.receiptTemplate ?? '').replace(PLACEHOLDER, (_written, name: string) =>
    Object.hasOwn(values, name) ? (values[name] as string) : `{{${name}}}`,
  )
}

/**
 * Addresses other than http and https, and texts that can't be parsed, give an empty string.
 */
function parseWebAddress(text: string | undefined): string {
  const url = parsedAddress(text ?? '')
  return url && /^https?:$/.test(url.protocol) ? url.href : ''
}

/**
 * Takes partial settings; without a `reviewUrl` the result is empty.
 */
export const reviewAddress = ({ reviewUrl }: Partial<Settings>): string => parseWebAddress(reviewUrl)

/** Empty unless the shop's review address is a valid web address. */
export function reviewHTML({ state: { settings }, words }: Paper): Markup | '' {
  const address = reviewAddress(settings)
  if (!address) return ''
  const title = settings.reviewTitle || words.t('receipt.reviewTitleDefault')
  return html`<div class="receipt-center receipt-fine receipt-review"><b>${title}</b><br>${address}</div>`
}
