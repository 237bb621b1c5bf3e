/*
 * Gathers what the payment sheet shows around the payments: the item count, the customer, points,
 * shares paid before and a warning about the drawer. `sheetParts` reads them from the client and
 * the session, and passes on the caller's offers as they are. The helpers return `false` for a
 * block that doesn't apply. The result is a snapshot, so it has to be built again after the page
 * or the session changes.
 */
import { sum } from '../../shared/core/money.ts'
import { rowsWith } from '../../shared/core/row-index.ts'
import { findById } from '../../shared/core/validate.ts'
import { ticketParts } from '../../shared/sale/held-parts.ts'
import type { Client } from '../app/client.ts'
import { formatDate } from '../i18n.ts'
import { ticketPaidLine } from '../tickets/ticket-words.ts'
import { type Content, html, type Markup } from '../ui/html.ts'
import { textButton } from '../ui/kit.ts'
import { staffName } from '../ui/staff-name.ts'
import { notice } from '../ui/states.ts'
import { payDue } from './pay-amounts.ts'
import type { PaySession } from './pay-session.ts'
import { ticketPartsHTML } from './payment-markup.ts'
import type { SheetParts } from './sheet-markup.ts'

type PartsClient = Pick<Client, 'state' | 'envelope' | 'page' | 't' | 'money' | 'can' | 'role' | 'currentShift'>

/** What this till can do beside taking money: the rest is not drawn. */
export type Offers = Pick<SheetParts, 'keepsOpen' | 'fastPay' | 'more'>

const changePoints = (about: string, button: Content) =>
  html`<p class="pay-loyalty">${about}${button && textButton(button, 'redeem-points')}</p>`

/** Why less is due than the order comes to. */
function usedPoints({ state, page, t, money }: PartsClient): Markup | false {
  const { redeemedPoints: count } = page
  const amount = money(count * state.settings.pointsValue)
  return count > 0 && changePoints(t('points.used', { count, amount }), t('common.edit'))
}

function loyalty({ state, page, t }: PartsClient): Markup | false {
  const points = findById(state.customers, page.customerId)?.points ?? 0
  // The balance is shown even if points are worth nothing, but then without the button.
  const usable = state.settings.pointsValue > 0
  return (
    points > 0 &&
    !page.redeemedPoints &&
    changePoints(t('checkout.loyalty', { count: points }), usable && t('points.use'))
  )
}

/** Said until the first sale here: whoever counts the other drawer would miss this money. */
function bookedElsewhere({ state, envelope, t, currentShift }: PartsClient): Markup | false {
  const shift = currentShift()
  const deviceId = envelope?.deviceId
  // There is no warning without a shift, for a shift that names no device, or for a shift of this
  // very device.
  if (!shift?.deviceId || shift.deviceId === deviceId) return false
  // One sale by this device in the shift is enough to end the warning. Sales by other devices in
  // the same shift don't count.
  if (rowsWith(state.sales, 'shiftId', shift.id).some((sale) => sale.deviceId === deviceId)) return false
  const name = staffName(state, shift.staffId)
  return notice(t('checkout.shiftElsewhere', { name }), 'warn')
}

/** Who pays for how much, and what was paid before. */
export function sheetParts(client: PartsClient, session: PaySession, offers: Offers): SheetParts {
  const { state, page, t, money } = client
  // A share can be refunded only with the permission `sale.refund` and the role of owner or
  // manager. Either one alone isn't enough.
  return {
    ...offers,
    quantity: sum(page.basket, (line) => line.quantity),
    customer: findById(state.customers, page.customerId)?.name ?? t('common.walkIn'),
    booked: bookedElsewhere(client),
    held: [usedPoints(client), ticketPaidLine({ paid: session.total - payDue(session), due: payDue(session) }, client)],
    parts: ticketPartsHTML(ticketParts(state, page.currentTicket), {
      t,
      money,
      // The current name of the method wins, and the recorded one serves when the method is no
      // longer in the list.
      methodName: (id, recorded) => findById(state.paymentMethods, id)?.name ?? recorded,
      time: (instant) => formatDate(instant),
      canRefund: client.can('sale.refund') && ['owner', 'manager'].includes(client.role()),
    }),
    loyalty: loyalty(client),
  }
}
