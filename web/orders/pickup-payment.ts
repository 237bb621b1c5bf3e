import { sum } from '../../shared/core/money.ts'
import type { Engagement } from '../../shared/orders/rows.ts'
import type { PaymentInput, SalePayload } from '../../shared/sale/rows.ts'
import { deposits, type HeldDeposit } from '../../shared/value/deposits.ts'
import { engagementDeposits, engagementHeld, findEngagement, openEngagements } from '../../shared/value/orders.ts'
import { DEPOSIT_METHOD_ID } from '../../shared/value/payments.ts'
import type { PayExtra } from '../checkout/pay-session.ts'
import { pickupOrderId } from '../client/basket.ts'
import type { Client } from '../client/client.ts'
import { dayOf } from '../client/page-memory.ts'
import { t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { statusLine } from '../ui/kit.ts'
import { ticketPaidLine } from '../ui/order-state.ts'
import { displayNumber } from './order-words.ts'

/** Deposits pay first for an order that is picked up; the till asks for the rest. */

const remainingAmount = ({ remaining }: HeldDeposit) => remaining

export function createPickupPayment(client: Pick<Client, 'state' | 'page' | 'money' | 'now'>): PayExtra {
  /** Deposits of the order, then those that its customer made for no order. */
  function usableDeposits(engagementId: string | undefined): HeldDeposit[] {
    const order = findEngagement(client.state, engagementId)
    if (!order) return []
    const unassigned = deposits(client.state, { customerId: order.customerId }).filter((row) => !row.engagementId)
    return [...engagementDeposits(client.state, order.id), ...unassigned].filter((row) => remainingAmount(row) > 0)
  }

  const usableDepositTotal = ({ engagementId }: SalePayload) => sum(usableDeposits(engagementId), remainingAmount)

  /** Used amount per deposit, while the payments of one sale are put together. */
  let usedAmounts = new Map<string, number>()

  /** Returns one payment for each deposit that is used, and notes the amounts in `usedAmounts`. */
  function splitByDeposit({ amount, ...payment }: PaymentInput, engagementId: string): PaymentInput[] {
    let missing = amount
    const parts = usableDeposits(engagementId).flatMap((deposit) => {
      const used = usedAmounts.get(deposit.id) ?? 0
      const share = Math.min(missing, remainingAmount(deposit) - used)
      if (share <= 0) return []
      usedAmounts.set(deposit.id, used + share)
      missing -= share
      return [{ ...payment, amount: share, depositId: deposit.id }]
    })
    if (missing > 0) throw new Error(t('error.DEPOSIT_INSUFFICIENT'))
    return parts
  }

  /**
   * Reminds of the customer's orders for today and of late ones: somebody who came for one may be paying for a meal, and
   * the deposit pays for that order alone.
   */
  function heldForOrders(): Markup {
    const { state, page, money, now } = client
    const isDue = (order: Engagement) => dayOf(order.dueAt) <= dayOf(now())
    return html`${openEngagements(state)
      .filter((order) => order.customerId === page.customerId && isDue(order))
      .map((order) => {
        const heldAmount = engagementHeld(state, order.id)
        const text =
          heldAmount > 0 && t('orders.heldForOrder', { amount: money(heldAmount), order: displayNumber(order) })
        return text && statusLine(text, 'warn', 'ticket-paid')
      })}`
  }

  return {
    name: 'pickup',
    methods(payload) {
      const amount = usableDepositTotal(payload)
      const name = `${t('value.deposit')}\u00a0· ${client.money(amount)}`
      return amount > 0 ? [{ id: DEPOSIT_METHOD_ID, name, type: 'deposit' }] : []
    },
    prepayment(payload, due) {
      const amount = Math.min(due, usableDepositTotal(payload))
      return amount > 0 ? { methodId: DEPOSIT_METHOD_ID, amount } : null
    },
    // The cashier asks for the rest, and not for the price.
    headline(session) {
      const order = pickupOrderId(session)
      if (!order) return heldForOrders()
      const paid = Math.min(session.total, sum(usableDeposits(order), remainingAmount))
      const surplus = engagementHeld(client.state, order) - session.total
      return html`${ticketPaidLine({ paid, due: session.total - paid }, client)}${
        surplus > 0 && statusLine(t('receipt.depositRest', { amount: client.money(surplus) }), 'warn', 'ticket-paid')
      }`
    },
    maxAmount(row, session) {
      const engagementId = pickupOrderId(session)
      if (!engagementId || row.methodId !== DEPOSIT_METHOD_ID) return undefined
      const earlierRows = session.rows
        .slice(0, session.rows.indexOf(row))
        .filter((earlierRow) => earlierRow.methodId === row.methodId)
      return Math.max(0, sum(usableDeposits(engagementId), remainingAmount) - sum(earlierRows, ({ amount }) => amount))
    },
    saleData() {
      usedAmounts = new Map()
      return {}
    },
    splitPayment(payment, session) {
      const engagementId = pickupOrderId(session)
      return engagementId && payment.methodId === DEPOSIT_METHOD_ID ? splitByDeposit(payment, engagementId) : [payment]
    },
  }
}
