import { sum } from '../core/money.ts'
import { assertArray, assertMoney, isPlainObject } from '../core/validate.ts'
import type { State } from '../state/model.ts'
import type { TicketPart, TicketPartRefund, TicketPayment } from '../tickets/rows.ts'
import type { PaymentInput, PaymentRow, SalePayload } from './rows.ts'

/**
 * Money that came for a table while one of its guests paid a share at another till. What a provider took, or a cashier saw
 * arrive, can't be left out of the sale: the share goes back, in cash, by whoever makes the sale.
 */

/** What goes back of a part by a method: its tip too, its fee by its own alone, and its coins from cash to cash. */
export function partBack(part: TicketPart, method: Pick<PaymentRow, 'name' | 'type'> & { id: string }) {
  const { amount, surchargeRate: rate, surcharge, rounding, tip } = part
  return {
    methodId: method.id,
    name: method.name,
    type: method.type,
    amount,
    ...(method.id === part.methodId && surcharge && { surchargeRate: rate ?? 0, surcharge }),
    ...(method.type === 'cash' && part.type === 'cash' && rounding && { rounding }),
    ...(tip && { tip }),
  }
}

/** On a provider's word, a cashier's, or that of a card terminal's slip. */
const isThere = ({ attemptId, verified, reference }: Partial<PaymentInput>): boolean =>
  Boolean(attemptId || reference) || verified === true

/** How much of the shares on a ticket no longer fits beside money that is there. */
export const sharesOver = (held: number, due: number, there: number): number =>
  Math.min(held, Math.max(0, held + there - due))

export interface SharesBack {
  amount: number
  /** The shares that the sale still settles. */
  kept: TicketPart[]
  /** What is written down beside it. */
  rows: TicketPayment[]
}

type Trail = Pick<TicketPart, 'shiftId' | 'staffId' | 'actor' | 'deviceId' | 'at'>

/** A share goes back whole, and leaves as another one what of it still pays for the table. */
export function sharesBack(
  state: State,
  { expectedPaid, offlineAt, payments = [], givesBack }: SalePayload,
  parts: readonly TicketPart[],
  due: number,
  saleId: string,
  trail: Trail,
): SharesBack {
  const held = sum(parts, (part) => part.amount)
  // Nobody has judged the payments yet: the shares that they leave decide what they have to pay.
  const there = sum(assertArray(payments, 'data.payments').filter(isPlainObject).filter(isThere), ({ amount }) =>
    assertMoney(amount, 'data.payments.amount'),
  )
  // Guests who paid a till without its network are gone, with whatever change they had.
  const isTaken = there > 0 || offlineAt !== undefined
  const unheard = isTaken && expectedPaid != null ? held - expectedPaid : 0
  const amount = Math.max(unheard, there > 0 || givesBack === true ? sharesOver(held, due, there) : 0)
  const cash = state.paymentMethods.find(({ type, active }) => type === 'cash' && active !== false)
  // One with a tip is the last that goes back: the staff would lose that too.
  const kept = parts.toSorted((one, other) => Number(!one.tip) - Number(!other.tip))
  if (amount <= 0 || !cash) return { amount: 0, kept, rows: [] }

  const rows: TicketPayment[] = []
  let left = amount
  while (left > 0) {
    const part = kept.pop()
    if (!part) break
    const { ticketId, storeId } = part
    const place = { ticketId, storeId, ...trail }
    const returned: TicketPartRefund = {
      id: `${saleId}:back${rows.length + 1}`,
      kind: 'refund',
      refundOf: part.id,
      ...place,
      ...partBack(part, cash),
      reason: '',
    }
    rows.push(returned)
    left -= part.amount
  }
  const last = rows.at(-1)
  if (left < 0 && last) {
    const { ticketId, storeId } = last
    const { id: methodId, name, type } = cash
    const place = { ticketId, storeId, ...trail }
    const rest: TicketPart = { id: `${saleId}:rest`, kind: 'payment', ...place, methodId, name, type, amount: -left }
    rows.push(rest)
    kept.push(rest)
  }
  const tips = sum(rows, ({ kind, tip = 0 }) => (kind === 'refund' ? tip : 0))
  return { amount: amount + tips, kept, rows }
}
