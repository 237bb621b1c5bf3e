import { sum } from '../core/money.ts'
import { allowKeys, assertArray, assertMoney, isPlainObject, optionalText } from '../core/validate.ts'
import { findOpenTicket } from '../receipts/held-parts.ts'
import type { ShareOwed } from '../receipts/rows.ts'
import type { State } from '../state/model.ts'
import type { TicketPart, TicketPartRefund } from '../tickets/rows.ts'
import { parseGivenReason } from '../value/named-account.ts'
import type { PaymentInput, PaymentRow, SalePayload } from './rows.ts'

/**
 * Two payments may come for one ticket: a guest pays a share at one till while another till sells the whole. Money that
 * a provider confirmed, or a cashier saw arrive, must be part of the sale. So the share is refunded in cash by the
 * cashier who completes the sale. If their till didn't know of it, it is owed to the guest until somebody hands it out.
 */

/**
 * The payment by which a share is refunded, with its tip. Its surcharge returns only by the same method, its rounding
 * only from cash to cash.
 */
export function partRefund(part: TicketPart, method: Pick<PaymentRow, 'name' | 'type'> & { id: string }) {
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

/** True if a provider, a cashier or the slip of a card terminal confirms the money. */
const isReceived = ({ attemptId, verified, reference }: Partial<PaymentInput>): boolean =>
  Boolean(attemptId || reference) || verified === true

/** Sums confirmed payments before they are validated, since the refund of shares decides how much they have to pay. */
export const receivedTotal = (payments: unknown = []): number =>
  sum(assertArray(payments, 'data.payments').filter(isPlainObject).filter(isReceived), ({ amount }) =>
    assertMoney(amount, 'data.payments.amount'),
  )

/** The part of the held shares that exceeds what is due after confirmed payments. */
export const surplusOfShares = (held: number, due: number, received: number): number =>
  Math.min(held, Math.max(0, held + received - due))

type Trail = Pick<TicketPart, 'shiftId' | 'staffId' | 'actor' | 'deviceId' | 'at'>

const MAX_REASON_LENGTH = 300

/** If a bill was paid twice, tills send a plain text. */
function refundReason(spec: SalePayload['givesBack']): { reason: string; reasonId?: string } {
  if (isPlainObject(spec)) return parseGivenReason(allowKeys(spec, ['reasonId', 'reason'], 'data.givesBack'))
  return { reason: optionalText(spec, 'data.givesBack', { max: MAX_REASON_LENGTH }).trim() }
}

/** Works out which shares are refunded in cash, which are owed to guests, and which are left to pay for the sale. */
export function planSharesBack(
  state: State,
  { expectedPaid, offlineAt, payments, givesBack }: SalePayload,
  parts: readonly TicketPart[],
  due: number,
  saleId: string,
  trail: Trail,
) {
  // A till that doesn't send `expectedPaid` refunds nothing: the sale is refused if the shares exceed it.
  if (expectedPaid == null) return { amount: 0, owed: [], kept: [...parts], rows: [] }
  const held = sum(parts, (part) => part.amount)
  const received = receivedTotal(payments)
  const returnReason = refundReason(givesBack)
  const canReturn = received > 0 || returnReason.reason !== ''
  const surplusOf = (shares: number) => (canReturn ? surplusOfShares(shares, due, received) : 0)
  // Guests who paid at an offline till have left with their change.
  const isPaid = received > 0 || offlineAt !== undefined
  const unknownShares = isPaid ? held - expectedPaid : 0
  const cash = state.paymentMethods.find(({ type, active }) => type === 'cash' && active !== false)
  const knownSurplus = cash ? surplusOf(Math.min(held, expectedPaid)) : 0
  // A till refunds the shares that it took itself first, then those of others.
  const isOwn = ({ deviceId }: TicketPart) => deviceId === trail.deviceId
  // If a share is refunded, the staff lose its tip: if the till knew all shares, those with a tip are refunded last.
  const isLast = ({ tip }: TicketPart) => held === expectedPaid && Boolean(tip)
  const ownFirst = parts.toSorted(
    (a, b) => Number(isLast(a)) - Number(isLast(b)) || Number(isOwn(b)) - Number(isOwn(a)),
  )
  const remaining = new Map(parts.map((part) => [part, part.amount]))

  /** Deducts the amount from the shares, one after the other. */
  function deduct(amount: number, shares: readonly TicketPart[]) {
    let rest = amount
    return shares.flatMap((part) => {
      const available = remaining.get(part) ?? 0
      const deducted = Math.min(rest, available)
      rest -= deducted
      remaining.set(part, available - deducted)
      return deducted > 0 ? { part, deducted, isWhole: deducted === available } : []
    })
  }

  const rows = deduct(knownSurplus, ownFirst).flatMap(({ part, deducted, isWhole }, at): TicketPartRefund[] => {
    if (!cash) return []
    const { id, ticketId, storeId } = part
    const { id: methodId, name, type } = cash
    const money = isWhole ? partRefund(part, cash) : { methodId, name, type, amount: deducted }
    const place = { ticketId, storeId, ...trail }
    return [{ id: `${saleId}:back${at + 1}`, kind: 'refund', refundOf: id, ...place, ...money, ...returnReason }]
  })
  // The till showed this amount to its cashier, who hands it out.
  const amount = sum(rows, ({ amount, rounding = 0, tip = 0 }) => amount + rounding + tip)
  // Shares that the till didn't know are still in the drawers that took them. They are owed to their guests until
  // somebody hands them out.
  const owed = deduct(Math.max(unknownShares, surplusOf(held)) - knownSurplus, ownFirst.toReversed()).map(
    ({ part, deducted, isWhole }): ShareOwed => {
      const { id: shareId, ticketId, methodId, rounding = 0, tip = 0 } = part
      const table = findOpenTicket(state, ticketId)?.name
      // Includes the coins by which the guest's cash was rounded.
      return { shareId, amount: deducted + (isWhole ? rounding + tip : 0), methodId, ...(table && { table }) }
    },
  )
  // The remaining shares pay for the sale.
  const kept = parts.flatMap((part): TicketPart[] => {
    const { tendered: _notes, change: _coins, ...paid } = part
    const amount = remaining.get(part) ?? 0
    if (amount === part.amount) return [part]
    return amount > 0 ? [{ ...paid, amount }] : []
  })
  return { amount, owed, kept, rows }
}

export type SharesBack = ReturnType<typeof planSharesBack>
