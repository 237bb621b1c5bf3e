/*
 * Works out what a receipt says about prepaid value, in two steps: valueBlock collects rows from
 * the state and the sale, and valueBlockLines turns them into text. A sale shows the value it sold
 * and the prepaid payments it took, while a refund shows only credit put on a card. What is left
 * comes from the lots in the given state and not from the payment rows, so the same sale can show
 * other figures against a later state.
 */
import { sum } from '../core/money.ts'
import { localDay } from '../core/time.ts'
import { refundedSoFar } from '../receipts/refund-status.ts'
import type { PaymentRow, ValueLine } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import { accountCode, cardTail } from '../value/cards.ts'
import { prepaidLots } from '../value/lots.ts'
import type { PrepaidLot } from '../value/rows.ts'
import type { ReceiptSource } from './source.ts'
import type { PaperWords } from './words.ts'

/** Prepaid value that was sold on a receipt, or used to pay it. Cards show their last 4 digits. */

interface ValueIssued {
  kind: 'stored' | 'units' | 'giftcard' | 'voucher' | 'credit'
  name: string
  amount: number
  units?: number
  expiresAt: string | null
  /** Refunded: the card is no longer valid. */
  returned?: true
  last4?: string
  /** The full code, only on the paper that the buyer gets with the card. */
  code?: string
}

/**
 * Only the first shape has a name, and usedLine recognises it by that key. A name on a card or
 * balance row would send it to the wrong text.
 */
type ValueUsed =
  | { kind: 'punch' | 'voucher'; name: string; units: number; left: number }
  | { kind: 'card'; amount: number; last4: string; left: number }
  | { kind: 'balance'; amount: number; left: number }

export interface ValueBlock {
  issued: ValueIssued[]
  used: ValueUsed[]
}

/** Codes of cards that this till has just created, by card reference. */
type CardCodes = ReadonlyMap<string, string>

/** A card with a single service is called a voucher. */
const isVoucher = (units: number | undefined, account: string) => units === 1 && accountCode(account) !== null

/**
 * An account without a card code gives an empty object, so spreading the result adds no keys. A
 * known code comes along with the last digits, and issuedLines then prefers the code.
 */
function cardDetails(account: string | undefined, codes?: CardCodes) {
  const card = accountCode(account)
  if (card === null) return {}
  const code = codes?.get(card)
  return { last4: cardTail(card), ...(code && { code }) }
}

/**
 * A single use on a card becomes a voucher, but a single use on an account such as cust:budi stays
 * 'units'. A face value of 0 is kept; the line's amount counts only if facial is null or
 * undefined.
 */
function soldValue(line: ValueLine, codes?: CardCodes): ValueIssued {
  const { valueType, name, facial, amount, units, expiresAt, account } = line
  return {
    kind: isVoucher(units, account) ? 'voucher' : valueType,
    name,
    amount: facial ?? amount,
    ...(units !== undefined && { units }),
    expiresAt: expiresAt ?? null,
    ...cardDetails(account, codes),
  }
}

/**
 * A row with redeem paid with uses for one line of the sale; other rows paid with money. The lots
 * passed in have to cover the row's account, as valueBlock arranges, or too little is shown as
 * left.
 */
function usedValue(row: PaymentRow, sale: ReceiptSource, lots: readonly PrepaidLot[]): ValueUsed {
  const { account, amount, redeem, lots: lotShares = [] } = row
  if (redeem !== undefined) {
    const usedLots = lots.filter(({ lotId }) => lotShares.some((share) => share.lotId === lotId))
    // The check reads the lot's original units and not its remaining ones, so a voucher with 0
    // uses left is still called a voucher.
    return {
      kind: usedLots.some((lot) => isVoucher(lot.units, lot.account)) ? 'voucher' : 'punch',
      name: sale.lines.find((line) => line.id === redeem)?.name ?? '',
      units: sum(lotShares, (share) => share.units ?? 0),
      left: sum(usedLots, (lot) => Math.max(0, lot.remainingUnits ?? 0)),
    }
  }
  const moneyLots = lots.filter((lot) => lot.account === account && lot.units === undefined)
  // Each lot is cut off at zero before adding: lots of 70,000 and -5,000 give 70,000, not 65,000.
  const remaining = sum(moneyLots, (lot) => Math.max(0, lot.remaining))
  const card = accountCode(account)
  return card === null
    ? { kind: 'balance', amount, left: remaining }
    : { kind: 'card', amount, last4: cardTail(card), left: remaining }
}

export function valueBlock(
  state: State,
  sale: ReceiptSource,
  { codes }: { codes?: CardCodes } = {},
): ValueBlock | null {
  const isRefund = sale.type === 'REFUND'
  const soldLines = isRefund ? [] : ((sale as { valueLines?: ValueLine[] }).valueLines ?? [])
  const prepaidPayments = (sale.payments ?? []).filter((row) => row.type === 'prepaid' && row.account)
  if (!soldLines.length && !prepaidPayments.length) return null
  const creditPayments = isRefund
    ? prepaidPayments.filter((row) => row.newLot && accountCode(row.account) !== null)
    : []
  // With no sold lines, as on a refund, there is nothing to mark as returned and the lookup is
  // skipped.
  const refundedLines = soldLines.length
    ? refundedSoFar(state, sale.id ?? '').flatMap((row) => row.valueLines ?? [])
    : []
  const isReturned = (line: ValueLine) => refundedLines.some(({ lineId }) => lineId === line.id)
  // A returned line is built without the codes and without its expiry, so its receipt shows just
  // the last digits and no date.
  const issued = [
    ...soldLines.map((line) =>
      isReturned(line) ? { ...soldValue(line), expiresAt: null, returned: true as const } : soldValue(line, codes),
    ),
    ...creditPayments.map(({ account, newLot, amount }): ValueIssued => {
      const credit = { kind: 'credit' as const, name: '', amount: newLot?.amount ?? amount, expiresAt: null }
      return { ...credit, ...cardDetails(account, codes) }
    }),
  ]
  // A set, because two payments from one account would otherwise load its lots twice and show
  // 70,000 left as 140,000.
  const accounts = new Set(isRefund ? [] : prepaidPayments.flatMap(({ account }) => account ?? []))
  const lots = [...accounts].flatMap((account) => prepaidLots(state, { account }))
  const used = isRefund ? [] : prepaidPayments.map((row) => usedValue(row, sale, lots))
  // A refund can have prepaid payments and still give no card credit. It passes the earlier check
  // and ends with two empty lists, which must also give null.
  return issued.length || used.length ? { issued, used } : null
}

interface ValueWords extends Pick<PaperWords, 't' | 'money'> {
  /** Formats a day for the reader; by default as 2026-10-12. */
  day?: (instant: string) => string
}

/**
 * The day is the local one: 2027-01-30T22:00:00Z prints as 2027-01-31 in the test.
 */
const isoDay = (instant: string) => localDay(Date.parse(instant))

function issuedLines(row: ValueIssued, { t, money, day = isoDay }: ValueWords): string[] {
  const { kind, units, code, last4, expiresAt } = row
  const faceValue = money(row.amount)
  // A voucher has one use by definition, so its amount stands alone, while a punch card of 10 uses
  // also prints the count.
  const amount =
    units === undefined || kind === 'voucher'
      ? faceValue
      : t('receipt.value.units', { count: units, amount: faceValue })
  return [
    t('receipt.value.issued', { type: t(`prepaid.type.${kind}`), amount }) +
      (row.returned ? ` · ${t('receipt.refunded')}` : ''),
    ...(code ? [t('receipt.value.code', { code })] : last4 ? [t('receipt.value.card', { last4 })] : []),
    ...(expiresAt ? [t('receipt.value.expires', { date: day(expiresAt) })] : []),
  ]
}

function usedLine(row: ValueUsed, { t, money }: ValueWords): string {
  // The kind is part of the key, as in punchLeft and voucherLeft, so a new kind with a name needs
  // a text of its own.
  if ('name' in row) return t(`receipt.value.${row.kind}Left`, { name: row.name, count: row.left })
  const params = { amount: money(row.amount), left: money(row.left) }
  if (row.kind === 'balance') return t('receipt.value.paidBalance', params)
  return t('receipt.value.paidCard', { ...params, last4: row.last4 })
}

export function valueBlockLines(block: ValueBlock | null | undefined, words: ValueWords): string[] {
  if (!block) return []
  return [...block.issued.flatMap((row) => issuedLines(row, words)), ...block.used.map((row) => usedLine(row, words))]
}
