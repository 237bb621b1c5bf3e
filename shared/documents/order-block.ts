import { sum } from '../core/money.ts'
import { rowById } from '../core/row-index.ts'
import { DEFAULT_TIME_ZONE, zonedDay } from '../core/time.ts'
import type { State } from '../state/model.ts'
import { refundedSince } from '../value/deposits.ts'
import { engagementDeposits, engagementHeld } from '../value/orders.ts'
import { type ReceiptSource, receiptTime } from './source.ts'
import type { PaperWords } from './words.ts'

/** The order that a receipt handed over, with the deposits that had paid for a part of it. */
export interface OrderBlock {
  engagementId: string
  number: string
  deposits: Array<{ depositId: string; at: string | null; amount: number }>
  /** More was paid ahead than the goods came to: what the shop still holds of it, and what went back since. */
  rest?: number
  returned?: number
  /** What the customer has as store credit in its place. */
  credit?: number
}

const NUMBER_LENGTH = 6

/** What people and QR codes call an order. */
export const orderNumber = (id: string | null | undefined): string => (id ?? '').slice(-NUMBER_LENGTH).toUpperCase()

/** Day and month, as 12/10. */
export function shortDay(instant: string | null | undefined): string {
  if (!instant || Number.isNaN(Date.parse(instant))) return ''
  const [, month, day] = zonedDay(instant, DEFAULT_TIME_ZONE).split('-')
  return `${day}/${month}`
}

export function orderBlock(state: State, sale: ReceiptSource): OrderBlock | null {
  const { engagementId, payments = [] } = sale
  if (!engagementId) return null
  const deposits = payments.flatMap(({ type, depositId, amount }) => {
    if (type !== 'deposit' || !depositId) return []
    return [{ depositId, at: rowById(state.valueReceipts, depositId)?.at ?? receiptTime(sale), amount }]
  })
  const rest = engagementHeld(state, engagementId)
  const since = receiptTime(sale) ?? ''
  const held = engagementDeposits(state, engagementId)
  const credit = sum(held, ({ id }) => refundedSince(state, id, since, 'credit'))
  const returned = sum(held, ({ id }) => refundedSince(state, id, since)) - credit
  return {
    engagementId,
    number: orderNumber(engagementId),
    deposits,
    ...(rest > 0 && { rest }),
    ...(returned > 0 && { returned }),
    ...(credit > 0 && { credit }),
  }
}

interface DepositWords extends Pick<PaperWords, 't' | 'money'> {
  /** A day as the reader writes it. */
  day?: (instant: string | null) => string
}

/** What the receipt says of the money that was paid ahead, each with the deposit that it is about. */
export function depositLines(
  { deposits, rest, returned, credit }: OrderBlock,
  { t, money, day = shortDay }: DepositWords,
): Array<{ id: string; text: string }> {
  return [
    ...deposits.map(({ depositId: id, at, amount }) => {
      return { id, text: t('receipt.orderDeposit', { date: day(at), amount: money(amount) }) }
    }),
    ...(returned ? [{ id: '', text: t('receipt.depositReturned', { amount: money(returned) }) }] : []),
    ...(credit ? [{ id: '', text: t('receipt.depositCredit', { amount: money(credit) }) }] : []),
    ...(rest ? [{ id: '', text: t('receipt.depositRest', { amount: money(rest) }) }] : []),
  ]
}
