import { sum } from '../core/money.ts'
import { rowById } from '../core/row-index.ts'
import { DEFAULT_TIME_ZONE, zonedDay } from '../core/time.ts'
import type { State } from '../state/model.ts'
import { refundedSince } from '../value/deposits.ts'
import { engagementDeposits, engagementHeld } from '../value/orders.ts'
import { type ReceiptSource, receiptTime } from './source.ts'
import type { PaperWords } from './words.ts'

/** The order that was handed over with this receipt, and the deposits that paid for part of it. */
export interface OrderBlock {
  engagementId: string
  number: string
  deposits: Array<{ depositId: string; at: string | null; amount: number }>
  /** If the deposits exceed the price: the amount that the shop still holds, and the amount paid back since. */
  rest?: number
  returned?: number
  /** The amount that became store credit instead. */
  credit?: number
}

const NUMBER_LENGTH = 6

/** The end of the order's id, as people and QR codes give it. */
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
  const unusedDeposit = engagementHeld(state, engagementId)
  const soldAt = receiptTime(sale) ?? ''
  const orderDeposits = engagementDeposits(state, engagementId)
  const credit = sum(orderDeposits, ({ id }) => refundedSince(state, id, soldAt, 'credit'))
  const returned = sum(orderDeposits, ({ id }) => refundedSince(state, id, soldAt)) - credit
  return {
    engagementId,
    number: orderNumber(engagementId),
    deposits,
    ...(unusedDeposit > 0 && { rest: unusedDeposit }),
    ...(returned > 0 && { returned }),
    ...(credit > 0 && { credit }),
  }
}

interface DepositWords extends Pick<PaperWords, 't' | 'money'> {
  /** Formats a day for the reader. */
  day?: (instant: string | null) => string
}

/** Receipt lines about deposits. `id` is the deposit, or empty for lines about all of them. */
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
