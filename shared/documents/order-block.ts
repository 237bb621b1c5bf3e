import { DEFAULT_TIME_ZONE, zonedDay } from '../core/time.ts'
import { findById } from '../core/validate.ts'
import { rowsOf } from '../schemas/fields.ts'
import type { State } from '../state/model.ts'
import { type ReceiptSource, receiptTime } from './source.ts'

/** The order that a receipt handed over, with the deposits that had paid for a part of it. */
export interface OrderBlock {
  engagementId: string
  number: string
  deposits: Array<{ depositId: string; at: string | null; amount: number }>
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
  const taken = rowsOf<{ id: string; at?: string }>(state, 'valueReceipts')
  const deposits = payments.flatMap(({ type, depositId, amount }) => {
    if (type !== 'deposit' || !depositId) return []
    return [{ depositId, at: findById(taken, depositId)?.at ?? receiptTime(sale), amount }]
  })
  return { engagementId, number: orderNumber(engagementId), deposits }
}

export interface DepositWords {
  t: (key: 'receipt.orderDeposit', params: { date: string; amount: string }) => string
  money: (amount: number) => string
  /** A day as the reader writes it. */
  day?: (instant: string | null) => string
}

export const depositNoteLine = (
  { at, amount }: Pick<OrderBlock['deposits'][number], 'at' | 'amount'>,
  { t, money, day = shortDay }: DepositWords,
): string => t('receipt.orderDeposit', { date: day(at), amount: money(amount) })
