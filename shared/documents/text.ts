/*
 * Turns a finished `SaleDocument` into lines of text. `documentText` collects the rows in printing
 * order from the helpers here and from the modules for marks, deposits, value and plugin sections,
 * and `joinRows` drops the empty ones. A helper can therefore return false, undefined or an empty
 * string for what doesn't apply. Words, amounts and dates go through the `DocumentFormat` that is
 * passed along, which `documentFormat` makes from a paper.
 */
import { signedMoney } from '../core/words.ts'
import type { PaymentRow } from '../sale/rows.ts'
import { chargeLine } from './charge-notes.ts'
import type { SaleDocument } from './document.ts'
import { approvalMark, correctionMark, type MarkWords, orderTypeLine, reversalRows } from './marks.ts'
import { depositLines } from './order-block.ts'
import type { TotalRow } from './sale-body.ts'
import { pluginSectionText } from './sections.ts'
import { sellsValueOnly } from './source.ts'
import { nameWithoutRate } from './tax-rows.ts'
import { valueBlockLines } from './value-block.ts'
import { type Paper, type PaperWords, staffDisplayName } from './words.ts'

/** A receipt or a bill as plain text, for printers that print text and for messages. */

/** A rule as wide as 58 mm paper. Other lines may be longer: the printer breaks them as it can. */
export const RULE = '-'.repeat(32)

/** Texts and formats in the language of the document. */
export interface DocumentFormat extends Pick<PaperWords, 't' | 'money' | 'date' | 'number'> {
  /** Always with a plus or minus sign. */
  signedMoney: (amount: number) => string
  /** A date without its hour. */
  day?: PaperWords['day']
  staffName: MarkWords['staffName']
}

/** Adds signed amounts and staff names to the words of a paper. */
export const documentFormat = ({ state, words }: Paper): DocumentFormat => ({
  ...words,
  // The call reaches the imported `signedMoney`, not this property, and passes the paper's own
  // money format on to it.
  signedMoney: (amount) => signedMoney(amount, words.money),
  staffName: (id) => staffDisplayName(state, id, words.t),
})

/**
 * Numbers aren't allowed, so a condition on an amount has to be made a boolean first, as with
 * `!!line.each`.
 */
type Rows = Array<string | false | null | undefined>

/**
 * Fixed totals are answered first, and what remains are charges and taxes. A service row without a
 * name and with a rate of 5 becomes the translated service name and "(5%)". A row that has no
 * label, name or default prints its raw key.
 */
export function totalLabel(row: TotalRow, { t, number }: Pick<DocumentFormat, 't' | 'number'>): string {
  const { key } = row
  const rate = row.rate ?? 0
  if (key === 'subtotal') return t('common.subtotal')
  if (key === 'discounts') return t('receipt.discounts')
  if (key === 'compTicket') return t('receipt.compTicket')
  if (key === 'total') return t('receipt.totalCaps')
  if (key === 'taxes') return t('documents.taxes')
  if (key === 'held') return t('documents.billHeld')
  if (key === 'due') return t('documents.billLeft')
  const defaultName = key === 'fee' ? t('orderType.fee') : key === 'service' ? t('charges.service') : ''
  const name = nameWithoutRate(row.label || row.name || defaultName, rate)
  // This text places the rate itself, so it must return before the parentheses are added. A
  // missing rate is passed as 0 here, while the line below leaves it out.
  if (row.included) return t('charges.includedRate', { name, rate: number(rate) })
  return `${name || key}${rate ? ` (${number(rate)}%)` : ''}`
}

/**
 * An empty split gives an empty string, which `joinRows` removes.
 */
export function splitText({ split }: Pick<SaleDocument, 'split'>, { t, money }: Pick<DocumentFormat, 't' | 'money'>) {
  if (!split?.length) return ''
  const parts = split.map(({ n, amount }) => t('documents.billSplitPart', { n, amount: money(amount) }))
  return t('documents.billSplit', { parts: parts.join(' · ') })
}

interface Collected {
  /** Balances and cards that were sold. They are no revenue, and so not in the sale's total. */
  value?: number | undefined
  /**
   * Decides on the closing row and its wording. The fee rows themselves come from the payments.
   */
  surcharge: number
  /**
   * Can be negative, so it is printed with its sign.
   */
  rounding: number
  /** The money was paid out. */
  refund?: boolean
  /** The total of the receipt, including the amounts above. */
  total: number
}

/**
 * Amounts that were paid on top of the sale's total: prepaid value, fees and rounding. Without them, the payments
 * wouldn't add up.
 */
export function collectedRows(
  payments: ReadonlyArray<Pick<PaymentRow, 'name' | 'surcharge' | 'surchargeRate'>>,
  { value, surcharge, rounding, refund, total }: Collected,
  { t, money, signedMoney, number }: Pick<DocumentFormat, 't' | 'money' | 'signedMoney' | 'number'>,
): Array<{ label: string; amount: string; bold?: true }> {
  const fees = payments.flatMap(({ name, surcharge: fee, surchargeRate = 0 }) =>
    fee ? [{ label: t('receipt.surcharge', { name, rate: number(surchargeRate) }), amount: money(fee) }] : [],
  )
  // Without any of these amounts, there is no closing row either.
  if (!surcharge && !rounding && !value) return fees
  const totalKey = surcharge ? 'receipt.totalCharged' : 'receipt.totalPaid'
  // For a sale of 50,250 with a fee of 1,000 and a rounding of -250, the rows are 1,000, -250 and
  // 51,000. The last figure is the `total` passed in; nothing is added up here. For a refund, its
  // wording takes precedence over that for surcharges.
  return [
    ...(value ? [{ label: t('prepaid.basketValue'), amount: money(value) }] : []),
    ...fees,
    ...(rounding ? [{ label: t('receipt.rounding'), amount: signedMoney(rounding) }] : []),
    { label: t(refund ? 'receipt.refunded' : totalKey), amount: money(total), bold: true },
  ]
}

function headerRows(model: SaleDocument, { t, date, staffName }: DocumentFormat): Rows {
  const { copy, bill, header, refs } = model
  // The notices for a copy and for a bill come above the shop's name, each closed by its own rule.
  // A bill with a `copyIndex` of 0 has no copy row. Receipts show their number at the end, other
  // documents the name of their ticket.
  return [
    ...(copy
      ? [
          t('documents.copyTitle', { n: copy.index }),
          t('documents.copyMeta', { name: staffName(copy.actor), date: date(copy.at) }),
          RULE,
        ]
      : []),
    ...(bill
      ? [
          t('documents.billTitle', { version: bill.version }),
          t('documents.billNotReceipt'),
          bill.copyIndex > 0 && t('documents.billCopy', { n: bill.copyIndex }),
          RULE,
        ]
      : []),
    header.businessName,
    header.address,
    header.phone,
    header.taxNumber && t('documents.taxNumber', { number: header.taxNumber }),
    header.npwpd && t('documents.npwpd', { number: header.npwpd }),
    header.nitku && t('documents.nitku', { number: header.nitku }),
    header.receiptHeader,
    ...reversalRows(model.reversal, { t }),
    model.type === 'receipt' ? t('receipt.number', { number: refs.number ?? '' }) : refs.ticketName,
    date(refs.at),
    RULE,
  ]
}

/** Leaves out empty rows. */
export const joinRows = (rows: Rows): string => `${rows.filter(Boolean).join('\n')}\n`

type TextLine = Pick<
  SaleDocument['lines'][number],
  'quantity' | 'name' | 'variantName' | 'options' | 'note' | 'amount'
> & {
  each?: number | null
  /**
   * The amount is the positive discount; `lineRows` puts the minus before it.
   */
  promotions: ReadonlyArray<{ name: string; amount: number }>
}

/**
 * The first row has the quantity and name, and details are indented by two spaces below it. A unit
 * price of 0 or null gets no row, but the line's amount is printed even if it is 0. It is taken
 * from the line as it is, not computed from the rows above.
 */
export const lineRows = (line: TextLine, { money, number }: Pick<DocumentFormat, 'money' | 'number'>): Rows => [
  `${number(line.quantity)} x ${line.name}${line.variantName ? ` ${line.variantName}` : ''}`,
  !!line.each && `  @ ${money(line.each)}`,
  ...line.options.map((option) => `  + ${option}`),
  line.note && `  ${line.note}`,
  ...line.promotions.map(({ name, amount }) => `  ${name}: -${money(amount)}`),
  money(line.amount),
]

/** For bills: how many of a dish are paid already. */
export const paidNote = (
  { paid }: SaleDocument['lines'][number],
  { t, number }: Pick<DocumentFormat, 't' | 'number'>,
) => (paid ? t('documents.linePaid', { count: number(paid) }) : '')

/**
 * The value of `proof` is the end of a translation key, so a new kind of proof also needs a text
 * under `documents.proof`.
 */
const paymentRows = (row: SaleDocument['payments'][number], { t, money }: DocumentFormat): Rows => [
  `${row.name}: ${money(row.amount)}`,
  row.reference && `  ${t('receipt.reference', { reference: row.reference })}`,
  row.proof && `  ${t(`documents.proof.${row.proof}`)}`,
]

export function documentText(model: SaleDocument, fmt: DocumentFormat): string {
  const { t, money, date, staffName } = fmt
  const { corrected, approved } = model.status
  const { change } = model.collected
  // The marks expect a `time` format and get the document's `date` here.
  const words: MarkWords = { t, time: date, staffName }
  // The rule below the lines is left out with them. A sale of value only skips its totals, and
  // `collectedRows` prints the value and what was paid instead. A total whose amount is null
  // prints its label alone, while 0 is printed as an amount. The default footer is for receipts
  // only: a bill without a footer text ends without one.
  const rows: Rows = [
    ...headerRows(model, fmt),
    ...(model.lines.length
      ? [
          ...model.lines.flatMap((line) => [
            ...lineRows(line, fmt),
            line.paid !== undefined && `  ${paidNote(line, fmt)}`,
          ]),
          RULE,
        ]
      : []),
    ...(sellsValueOnly({ lines: model.lines, valueTotal: model.collected.value }) ? [] : model.totals).map(
      (row) => totalLabel(row, fmt) + (row.amount === null ? '' : `: ${money(row.amount)}`),
    ),
    splitText(model, fmt),
    ...collectedRows(model.payments, { ...model.collected, refund: model.status.refund }, fmt).map(
      ({ label, amount }) => `${label}: ${amount}`,
    ),
    ...model.payments.flatMap((row) => paymentRows(row, fmt)),
    orderTypeLine(model.orderType, words),
    ...(model.order ? depositLines(model.order, fmt) : []).map(({ text }) => text),
    ...valueBlockLines(model.value, fmt),
    ...(model.charges ?? []).map((note) => chargeLine(note, fmt)),
    corrected && correctionMark({ corrected }, words),
    approvalMark(approved, words),
    change > 0 && `${t('receipt.change')}: ${money(change)}`,
    ...pluginSectionText(model.sections),
    model.texts.footer || (model.type === 'receipt' && t('receipt.footerDefault')),
  ]
  return joinRows(rows)
}
