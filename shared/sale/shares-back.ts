import { sum } from '../core/money.ts'
import { allowKeys, assertArray, assertMoney, isPlainObject, optionalText } from '../core/validate.ts'
import { billOf } from '../receipts/held-parts.ts'
import type { ShareOwed } from '../receipts/rows.ts'
import type { State } from '../state/model.ts'
import type { TicketPart, TicketPartRefund } from '../tickets/rows.ts'
import { parseGivenReason } from '../value/named-account.ts'
import type { PaymentInput, PaymentRow, SalePayload } from './rows.ts'

/**
 * Money that came for a table while one of its guests paid a share at another till. What a provider took, or a cashier saw
 * arrive, can't be left out of the sale: the share goes back in cash, by whoever makes the sale. Where they had not heard of it,
 * it is owed to its guests until somebody hands it out.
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

/** Whether the money of a payment is there: on the word of a provider, a cashier or a card terminal's slip. */
const isThere = ({ attemptId, verified, reference }: Partial<PaymentInput>): boolean =>
  Boolean(attemptId || reference) || verified === true

/** How much money is there, among payments that nobody has judged yet: what goes back decides what they have to pay. */
export const moneyThere = (payments: unknown = []): number =>
  sum(assertArray(payments, 'data.payments').filter(isPlainObject).filter(isThere), ({ amount }) =>
    assertMoney(amount, 'data.payments.amount'),
  )

/** How much of the shares on a ticket no longer fits beside money that is there. */
export const sharesOver = (held: number, due: number, there: number): number =>
  Math.min(held, Math.max(0, held + there - due))

type Trail = Pick<TicketPart, 'shiftId' | 'staffId' | 'actor' | 'deviceId' | 'at'>

const MAX_REASON = 300

/** A till says in words alone that a bill was paid twice. */
function whyBack(given: SalePayload['givesBack']): { reason: string; reasonId?: string } {
  if (isPlainObject(given)) return parseGivenReason(allowKeys(given, ['reasonId', 'reason'], 'data.givesBack'))
  return { reason: optionalText(given, 'data.givesBack', { max: MAX_REASON }).trim() }
}

/** As much of the shares goes back in cash as is too much: what is left of the last one pays as its guest had paid. */
export function sharesBack(
  state: State,
  { expectedPaid, offlineAt, payments, givesBack }: SalePayload,
  parts: readonly TicketPart[],
  due: number,
  saleId: string,
  trail: Trail,
) {
  // A till that doesn't say which shares it knew of gives none back: what is too much is refused.
  if (expectedPaid == null) return { amount: 0, owed: [], kept: [...parts], rows: [] }
  const held = sum(parts, (part) => part.amount)
  const there = moneyThere(payments)
  const why = whyBack(givesBack)
  const isWanted = there > 0 || why.reason !== ''
  const over = (shares: number) => (isWanted ? sharesOver(shares, due, there) : 0)
  // Guests who paid a till without its network are gone, with whatever change they had.
  const isTaken = there > 0 || offlineAt !== undefined
  const unheard = isTaken ? held - expectedPaid : 0
  const cash = state.paymentMethods.find(({ type, active }) => type === 'cash' && active !== false)
  const said = cash ? over(Math.min(held, expectedPaid)) : 0
  // A till hands out what it took itself, and then what others had taken first: of these it had heard.
  const isOwn = ({ deviceId }: TicketPart) => deviceId === trail.deviceId
  // With a share, the staff lose its tip: where the till had heard of all, those go back last.
  const isLast = ({ tip }: TicketPart) => held === expectedPaid && Boolean(tip)
  const inTurn = parts.toSorted((a, b) => Number(isLast(a)) - Number(isLast(b)) || Number(isOwn(b)) - Number(isOwn(a)))
  const left = new Map(parts.map((part) => [part, part.amount]))

  /** Takes so much off the shares, part by part. */
  function takeOff(amount: number, shares: readonly TicketPart[]) {
    let rest = amount
    return shares.flatMap((part) => {
      const before = left.get(part) ?? 0
      const less = Math.min(rest, before)
      rest -= less
      left.set(part, before - less)
      return less > 0 ? { part, less, isWhole: less === before } : []
    })
  }

  const rows = takeOff(said, inTurn).flatMap(({ part, less, isWhole }, at): TicketPartRefund[] => {
    if (!cash) return []
    const { id, ticketId, storeId } = part
    const { id: methodId, name, type } = cash
    const money = isWhole ? partBack(part, cash) : { methodId, name, type, amount: less }
    const place = { ticketId, storeId, ...trail }
    return [{ id: `${saleId}:back${at + 1}`, kind: 'refund', refundOf: id, ...place, ...money, ...why }]
  })
  // Whoever makes the sale had read of this money, and hands it out.
  const amount = sum(rows, ({ amount, rounding = 0, tip = 0 }) => amount + rounding + tip)
  // Shares that the till had not heard of are others', and lie where guests had paid them, until somebody hands them out.
  const owed = takeOff(Math.max(unheard, over(held)) - said, inTurn.toReversed()).map(
    ({ part, less, isWhole }): ShareOwed => {
      const { id: shareId, ticketId, methodId, rounding = 0, tip = 0 } = part
      const table = billOf(state, ticketId)?.name
      // Guests get back the coins that they had handed over.
      return { shareId, amount: less + (isWhole ? rounding + tip : 0), methodId, ...(table && { table }) }
    },
  )
  // What is left of the shares is settled by the sale.
  const kept = parts.flatMap((part): TicketPart[] => {
    const { tendered: _notes, change: _coins, ...paid } = part
    const amount = left.get(part) ?? 0
    if (amount === part.amount) return [part]
    return amount > 0 ? [{ ...paid, amount }] : []
  })
  return { amount, owed, kept, rows }
}

export type SharesBack = ReturnType<typeof sharesBack>
