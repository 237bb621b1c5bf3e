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

/** What prepaid value a receipt sold, and what it was paid with. A card is known by its end, never by its code. */

interface ValueIssued {
  kind: 'stored' | 'units' | 'giftcard' | 'voucher' | 'credit'
  name: string
  amount: number
  units?: number
  expiresAt: string | null
  /** Given back for money: its card is dead. */
  returned?: true
  last4?: string
  /** In clear only on the paper that hands the card over. */
  code?: string
}

type ValueUsed =
  | { kind: 'punch' | 'voucher'; name: string; units: number; left: number }
  | { kind: 'card'; amount: number; last4: string; left: number }
  | { kind: 'balance'; amount: number; left: number }

export interface ValueBlock {
  issued: ValueIssued[]
  used: ValueUsed[]
}

/** Codes of the cards this till has just drawn, by their reference. */
type CardCodes = ReadonlyMap<string, string>

/** One service on a card is a voucher to the guest who gets it. */
const isVoucher = (units: number | undefined, account: string) => units === 1 && accountCode(account) !== null

function cardMarks(account: string | undefined, codes?: CardCodes) {
  const card = accountCode(account)
  if (card === null) return {}
  const code = codes?.get(card)
  return { last4: cardTail(card), ...(code && { code }) }
}

function soldValue(line: ValueLine, codes?: CardCodes): ValueIssued {
  const { valueType, name, facial, amount, units, expiresAt, account } = line
  return {
    kind: isVoucher(units, account) ? 'voucher' : valueType,
    name,
    amount: facial ?? amount,
    ...(units !== undefined && { units }),
    expiresAt: expiresAt ?? null,
    ...cardMarks(account, codes),
  }
}

function usedValue(row: PaymentRow, sale: ReceiptSource, lots: readonly PrepaidLot[]): ValueUsed {
  const { account, amount, redeem, lots: taken = [] } = row
  if (redeem !== undefined) {
    const own = lots.filter(({ lotId }) => taken.some((share) => share.lotId === lotId))
    return {
      kind: own.some((lot) => isVoucher(lot.units, lot.account)) ? 'voucher' : 'punch',
      name: sale.lines.find((line) => line.id === redeem)?.name ?? '',
      units: sum(taken, (share) => share.units ?? 0),
      left: sum(own, (lot) => Math.max(0, lot.remainingUnits ?? 0)),
    }
  }
  const money = lots.filter((lot) => lot.account === account && lot.units === undefined)
  const left = sum(money, (lot) => Math.max(0, lot.remaining))
  const card = accountCode(account)
  return card === null ? { kind: 'balance', amount, left } : { kind: 'card', amount, last4: cardTail(card), left }
}

export function valueBlock(
  state: State,
  sale: ReceiptSource,
  { codes }: { codes?: CardCodes } = {},
): ValueBlock | null {
  const refund = sale.type === 'REFUND'
  const sold = refund ? [] : ((sale as { valueLines?: ValueLine[] }).valueLines ?? [])
  const paid = (sale.payments ?? []).filter((row) => row.type === 'prepaid' && row.account)
  if (!sold.length && !paid.length) return null
  const credits = refund ? paid.filter((row) => row.newLot && accountCode(row.account) !== null) : []
  const given = sold.length ? refundedSoFar(state, sale.id ?? '').flatMap((row) => row.valueLines ?? []) : []
  const isReturned = (line: ValueLine) => given.some(({ lineId }) => lineId === line.id)
  const issued = [
    ...sold.map((line) =>
      isReturned(line) ? { ...soldValue(line), expiresAt: null, returned: true as const } : soldValue(line, codes),
    ),
    ...credits.map(({ account, newLot, amount }): ValueIssued => {
      const credit = { kind: 'credit' as const, name: '', amount: newLot?.amount ?? amount, expiresAt: null }
      return { ...credit, ...cardMarks(account, codes) }
    }),
  ]
  const accounts = new Set(refund ? [] : paid.flatMap(({ account }) => account ?? []))
  const lots = [...accounts].flatMap((account) => prepaidLots(state, { account }))
  const used = refund ? [] : paid.map((row) => usedValue(row, sale, lots))
  return issued.length || used.length ? { issued, used } : null
}

interface ValueWords extends Pick<PaperWords, 't' | 'money'> {
  /** A day as the reader writes it; without it, as files do. */
  day?: (instant: string) => string
}

const fileDay = (instant: string) => localDay(Date.parse(instant))

function issuedLines(row: ValueIssued, { t, money, day = fileDay }: ValueWords): string[] {
  const { kind, units, code, last4, expiresAt } = row
  const face = money(row.amount)
  const amount =
    units === undefined || kind === 'voucher' ? face : t('receipt.value.units', { count: units, amount: face })
  return [
    t('receipt.value.issued', { type: t(`prepaid.type.${kind}`), amount }) +
      (row.returned ? ` · ${t('receipt.refunded')}` : ''),
    ...(code ? [t('receipt.value.code', { code })] : last4 ? [t('receipt.value.card', { last4 })] : []),
    ...(expiresAt ? [t('receipt.value.expires', { date: day(expiresAt) })] : []),
  ]
}

function usedLine(row: ValueUsed, { t, money }: ValueWords): string {
  if ('name' in row) return t(`receipt.value.${row.kind}Left`, { name: row.name, count: row.left })
  const paid = { amount: money(row.amount), left: money(row.left) }
  if (row.kind === 'balance') return t('receipt.value.paidBalance', paid)
  return t('receipt.value.paidCard', { ...paid, last4: row.last4 })
}

export function valueBlockLines(block: ValueBlock | null | undefined, words: ValueWords): string[] {
  if (!block) return []
  return [...block.issued.flatMap((row) => issuedLines(row, words)), ...block.used.map((row) => usedLine(row, words))]
}
