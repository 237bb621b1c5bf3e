/*
 * Turns a receipt record into the plain text of a chat message. Small functions each return a list
 * of rows for one section, and whatsappText joins the sections in reading order: header, items,
 * totals, payments, notes and footer. A row that doesn't apply is left in its list as an empty or
 * false value, and whatsappText drops these in one place at the end. Language and number formats
 * come from the words of the paper, so the message follows the receipt's language.
 */
import { optionLabels } from '../../shared/catalogue/modifiers.ts'
import { sum } from '../../shared/core/money.ts'
import { findById } from '../../shared/core/validate.ts'
import { chargedLabel } from '../../shared/documents/payment-names.ts'
import { DEFAULT_BUSINESS_NAME, shopAddress } from '../../shared/documents/presentation.ts'
import { menuPartLabel, shownUnitPrice } from '../../shared/documents/sale-body.ts'
import { pluginSections, pluginSectionText } from '../../shared/documents/sections.ts'
import {
  type ReceiptLine,
  type ReceiptRecord,
  receiptNumber,
  receiptTime,
  sellsValueOnly,
} from '../../shared/documents/source.ts'
import { type ChargeKind, nameWithoutRate, receiptTaxRows, taxRowLabel } from '../../shared/documents/tax-rows.ts'
import { PAPER_TIME } from '../../shared/documents/words.ts'
import { lineSubtotal, pricesIncluded } from '../../shared/receipts/charges.ts'
import { refundedMoney } from '../../shared/receipts/receipt-lists.ts'
import { refundedSoFar } from '../../shared/receipts/refund-status.ts'
import { formatDate } from '../i18n.ts'
import { methodName } from '../ui/method-name.ts'
import { orderNotes, type Paper, promotionNotes, reversalLines } from './paper.ts'
import { rowsBeyondTotal, shownTendered } from './payment-rows.ts'
import { registrationRows } from './receipt-markup.ts'
import { reviewAddress } from './receipt-template.ts'
import { markTexts, orderDepositLines, valueLines } from './side-rows.ts'

/** The receipt as a chat message. */

const RULE = '-'.repeat(30)
/**
 * Taxes are left out here because taxRows lists them itself. Adding their kind would show them
 * twice.
 */
const CHARGE_KINDS: readonly ChargeKind[] = ['service', 'fee']

/**
 * Falsy rows are dropped later, so a row can be written as a condition followed by its text. For
 * the same reason an empty string can't be used as a blank line within the rows.
 */
type Rows = Array<string | false | null | undefined>

/**
 * WhatsApp shows text between asterisks in bold.
 */
const bold = (text: string) => `*${text}*`

function headerRows(paper: Paper, sale: ReceiptRecord): Rows {
  const { state, words } = paper
  const { businessName, phone } = state.settings
  const { t, language } = words
  // The customer's present name comes first, then the name kept in the sale, then the bare id if
  // neither is there.
  const customer = findById(state.customers, sale.customerId)?.name ?? sale.customerName ?? sale.customerId
  // A settlement has a title but no original receipt to refer to, so original stays undefined and
  // its row is dropped.
  const [title, original] = sale.type === 'SETTLEMENT' ? [t('account.settlementReceipt')] : reversalLines(paper, sale)
  return [
    bold(businessName || DEFAULT_BUSINESS_NAME),
    shopAddress(state.settings, sale.storeName),
    phone,
    ...registrationRows(paper, sale),
    title && bold(title),
    t('receipt.number', { number: receiptNumber(sale) }),
    original,
    `${formatDate(receiptTime(sale), PAPER_TIME, language)} WITA`,
    customer && `${t('common.customer')}: ${customer}`,
  ]
}

function lineRows({ words: { money, number } }: Paper, line: ReceiptLine): Rows {
  // The variant and the chosen options share one pair of brackets after the name. Without either,
  // details is empty and the brackets are left out too.
  const details = [line.variantName, ...optionLabels(line.modifiers ?? [])].filter(Boolean).join(', ')
  const parts = (line.menu?.parts ?? []).map(
    (part) => `    · ${menuPartLabel(part, line)}${part.supplement ? ` (+${money(part.supplement)})` : ''}`,
  )
  const promotions = promotionNotes(line, money).map(
    ({ name, label, amount }) => `    ${name} ${label}: − ${money(amount)}`,
  )
  const name = `${number(line.quantity)} × ${line.name ?? line.itemId}${details && ` (${details})`}`
  const unitPrice = shownUnitPrice(line)
  // The unit price is compared with null, so a price of zero still gets its row. The line's own
  // amount comes last, below its parts and promotions.
  return [name, unitPrice !== null && `    @ ${money(unitPrice)}`, ...parts, ...promotions, money(lineSubtotal(line))]
}

/** Lists each tax by name, while paper may sum them up. */
function taxRows({ state, words: { t, money, number } }: Paper, sale: ReceiptRecord): Rows {
  const taxes = (sale.taxSummary ?? []).filter(({ amount }) => amount)
  // Without a tax above zero in the summary, the sale's single tax amount is shown under a general
  // label, or nothing if that is zero too.
  if (!taxes.length) return [sale.tax ? `${t('common.taxes')}: ${money(sale.tax)}` : '']
  return taxes.map((tax) => {
    // The label is the one set now, but the rate is the one of the sale. The rate is taken out of
    // the name because it is added again below: "PPnBM 2,5%" becomes "PPnBM" and then "PPnBM
    // 2,5%", not "PPnBM 2,5% 2,5%".
    const name = nameWithoutRate(findById(state.taxes, tax.taxId)?.receiptLabel || tax.name, tax.rate)
    const rate = number(tax.rate)
    // If the sale's prices include tax, the whole label says so, as in "Termasuk PB1 10%".
    // Otherwise only the included tax gets a note, as in "PPN 11% (termasuk)". A tax added on top
    // gets neither, even in a sale whose prices include others.
    const label =
      pricesIncluded(sale) && tax.included
        ? t('charges.includedRate', { name, rate })
        : `${name} ${rate}%${tax.included ? ` (${t('whatsapp.taxIncluded')})` : ''}`
    return `${label}: ${money(tax.amount)}`
  })
}

/** Rows between the items and the total. Settlements have none. */
function chargeRows(paper: Paper, sale: ReceiptRecord): Rows {
  if (sale.type === 'SETTLEMENT') return []
  const { t, money, number } = paper.words
  const { subtotal = 0, discount } = sale
  const charges = receiptTaxRows(paper.state, sale).filter(({ kind, amount }) => amount && CHARGE_KINDS.includes(kind))
  return [
    `${t('common.subtotal')}: ${money(subtotal)}`,
    discount ? `${t('receipt.discounts')}: − ${money(discount)}` : '',
    ...charges.map((row) => `${taxRowLabel(row, { t, percent: number })}: ${money(row.amount)}`),
    ...taxRows(paper, sale),
  ]
}

function totalRows(paper: Paper, sale: ReceiptRecord): Rows {
  const { t, money } = paper.words
  const total = bold(`${t('receipt.totalCaps')}: ${money(sale.total ?? 0)}`)
  // A sale of nothing but cards or balances skips the subtotal and the total here. The rows beyond
  // the total follow in either case: with a total of 30.250, a surcharge of 300 and a rounding of
  // −250, they lead to the 30.300 that was paid. Their amounts are inserted as they are, so they
  // must arrive as formatted text.
  return [
    ...(sellsValueOnly(sale) ? [] : [...chargeRows(paper, sale), total]),
    ...rowsBeyondTotal(paper, sale).map(({ label, amount, bold: isBold }) => {
      return isBold ? bold(`${label}: ${amount}`) : `${label}: ${amount}`
    }),
  ]
}

/** References stay off a message that may be forwarded. */
function paymentRows({ state, words: { t, money } }: Paper, { payments = [] }: ReceiptRecord): Rows {
  return payments.flatMap((row) => {
    const { amount, surcharge = 0, rounding = 0 } = row
    const tendered = shownTendered(row)
    const name = [methodName(state, row, t), chargedLabel(state, row)].filter(Boolean).join(' · ')
    // The row's amount excludes surcharge and rounding, so both are added to show what was really
    // paid: 20.000 + 300 = 20.300, or 10.250 − 250 = 10.000. The tendered row is left out when
    // shownTendered gives zero.
    return [
      `${name}: ${money(amount + surcharge + rounding)}`,
      tendered > 0 && `${t('receipt.tendered', { name })}: ${money(tendered)}`,
    ]
  })
}

function reviewRow({ state: { settings }, words: { t } }: Paper): string {
  const address = reviewAddress(settings)
  // An empty address makes the whole row empty, so no title stands without its link.
  return address && `${settings.reviewTitle || t('receipt.reviewTitleDefault')}: ${address}`
}

export function whatsappText(paper: Paper, sale: ReceiptRecord): string {
  const { state, words } = paper
  const { t, money } = words
  const { orderType, corrected, approved } = markTexts(paper, sale)
  // Only a sale is searched for refunds. Other receipts get an empty list and so no refunded row.
  const refunds = sale.type === 'SALE' ? refundedSoFar(state, sale.id) : []
  const refunded = sum(refunds, refundedMoney)
  // The second rule belongs to the items, so a receipt without lines doesn't show two rules in a
  // row. The value lines are requested without cardCodes, which keeps the full code of a gift card
  // out of a message that can be forwarded.
  const rows: Rows = [
    ...headerRows(paper, sale),
    RULE,
    ...(sale.lines.length ? [...sale.lines.flatMap((line) => lineRows(paper, line)), RULE] : []),
    ...totalRows(paper, sale),
    ...paymentRows(paper, sale),
    orderType,
    ...orderDepositLines(paper, sale).map(({ text }) => text),
    ...valueLines(paper, sale),
    corrected,
    approved,
    sale.change ? `${t('receipt.changeGiven')}: ${money(sale.change)}` : '',
    refunded > 0 && `${t('receipt.refunded')}: ${money(refunded)}`,
    ...pluginSectionText(pluginSections(state, sale, { storeId: sale.storeId ?? null })),
    ...orderNotes(paper, sale),
  ]
  const footerRows: Rows = [state.settings.receiptFooter || t('receipt.footerDefault'), reviewRow(paper)]
  // The blank line is added after the filter, which would have removed it. It separates the
  // amounts and notes from the footer.
  return [...rows.filter(Boolean), '', ...footerRows.filter(Boolean)].join('\n')
}
