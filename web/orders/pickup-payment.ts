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
import { numbered } from './order-words.ts'

/** What was paid ahead pays first for an order that is picked up; the till asks for the rest. */

const left = ({ remaining }: HeldDeposit) => remaining

export function createPickupPayment(client: Pick<Client, 'state' | 'page' | 'money' | 'now'>): PayExtra {
  /** Those of the order, then what its customer left for nothing in particular. */
  function pool(engagementId: string | undefined): HeldDeposit[] {
    const order = findEngagement(client.state, engagementId)
    if (!order) return []
    const free = deposits(client.state, { customerId: order.customerId }).filter((row) => !row.engagementId)
    return [...engagementDeposits(client.state, order.id), ...free].filter((row) => left(row) > 0)
  }

  const total = ({ engagementId }: SalePayload) => sum(pool(engagementId), left)

  /** What the payments before took, while one sale is put together. */
  let taken = new Map<string, number>()

  function shares({ amount, ...payment }: PaymentInput, engagementId: string): PaymentInput[] {
    let open = amount
    const parts = pool(engagementId).flatMap((deposit) => {
      const before = taken.get(deposit.id) ?? 0
      const share = Math.min(open, left(deposit) - before)
      if (share <= 0) return []
      taken.set(deposit.id, before + share)
      open -= share
      return [{ ...payment, amount: share, depositId: deposit.id }]
    })
    if (open > 0) throw new Error(t('error.DEPOSIT_INSUFFICIENT'))
    return parts
  }

  /** Whoever came for their order may have been served at a table: what is held for it pays that order alone. */
  function heldToday(): Markup {
    const { state, page, money, now } = client
    const isToday = (order: Engagement) => order.customerId === page.customerId && dayOf(order.dueAt) === dayOf(now())
    return html`${openEngagements(state)
      .filter(isToday)
      .map((order) => {
        const held = engagementHeld(state, order.id)
        const text = held > 0 && t('orders.heldToday', { amount: money(held), order: numbered(order) })
        return text && statusLine(text, 'warn', 'ticket-paid')
      })}`
  }

  return {
    name: 'pickup',
    methods(payload) {
      const amount = total(payload)
      const name = `${t('value.deposit')}\u00a0· ${client.money(amount)}`
      return amount > 0 ? [{ id: DEPOSIT_METHOD_ID, name, type: 'deposit' }] : []
    },
    prepayment(payload, due) {
      const amount = Math.min(due, total(payload))
      return amount > 0 ? { methodId: DEPOSIT_METHOD_ID, amount } : null
    },
    // The cashier asks for the rest, and not for the price.
    headline(session) {
      const order = pickupOrderId(session)
      if (!order) return heldToday()
      const paid = Math.min(session.total, sum(pool(order), left))
      const rest = engagementHeld(client.state, order) - session.total
      return html`${ticketPaidLine({ paid, due: session.total - paid }, client)}${
        rest > 0 && statusLine(t('receipt.depositRest', { amount: client.money(rest) }), 'warn', 'ticket-paid')
      }`
    },
    maxAmount(row, session) {
      const engagementId = pickupOrderId(session)
      if (!engagementId || row.methodId !== DEPOSIT_METHOD_ID) return undefined
      const before = session.rows.slice(0, session.rows.indexOf(row)).filter((other) => other.methodId === row.methodId)
      return Math.max(0, sum(pool(engagementId), left) - sum(before, ({ amount }) => amount))
    },
    saleData() {
      taken = new Map()
      return {}
    },
    splitPayment(payment, session) {
      const engagementId = pickupOrderId(session)
      return engagementId && payment.methodId === DEPOSIT_METHOD_ID ? shares(payment, engagementId) : [payment]
    },
  }
}
