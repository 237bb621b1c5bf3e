/*
 * Draws the payment sheet as it stands when it opens, from the client's state and page and from
 * the payment session. `checkoutBody` joins the smaller pieces: the total with its explanations,
 * the method buttons, the payment rows, the shares already paid and the options. Some elements are
 * left empty on purpose, such as `pay-summary`, `pay-share` and `quick-amounts`. `paintedParts`
 * finds them by id or class and fills them, so a name changed here must be changed there too. The
 * functions only return markup, and a piece that doesn't apply is `false`, which draws nothing.
 */
import { orderTypeLabel } from '../../shared/catalogue/order-type-label.ts'
import { offeredOrderTypes } from '../../shared/catalogue/order-types.ts'
import { sum } from '../../shared/core/money.ts'
import { findById, roundQuantity } from '../../shared/core/validate.ts'
import { isConfirmedByCashier } from '../../shared/payments/received-money.ts'
import { ticketParts } from '../../shared/receipts/held-parts.ts'
import { typeNeedsRef } from '../../shared/sale/payment-rules.ts'
import { surchargeRate } from '../../shared/sale/settlement.ts'
import type { TicketPart } from '../../shared/tickets/rows.ts'
import { canRefund } from '../client/can-refund.ts'
import type { Client } from '../client/client.ts'
import { formatDate, formatNumber, t } from '../i18n.ts'
import { colleagueDrawer, type DrawerNameClient } from '../ui/colleague-drawer.ts'
import { field, fieldGroup, switchRow } from '../ui/fields.ts'
import { type Content, classes, factLine, html, joinFacts, type Markup } from '../ui/html.ts'
import { payIcon } from '../ui/icons.ts'
import { dataAttr, ghost, listGroup, listRow, textButton } from '../ui/kit.ts'
import { methodName } from '../ui/method-name.ts'
import { ticketPaidLine } from '../ui/order-state.ts'
import { payDue } from './pay-amounts.ts'
import type { PayMethod, PaySession } from './pay-session.ts'
import { paymentRow } from './sheet-markup.ts'

/** The content of the payment sheet when it opens: the customer, earlier payments and the payment methods. */

type PartsClient = DrawerNameClient & Pick<Client, 'page' | 'money' | 'can' | 'role'>

/**
 * The offer and the note on used points share the action `redeem-points`, so points can still be
 * changed after they were used. A falsy `button` leaves only the text.
 */
const pointsLine = (text: string, button: Content) =>
  html`<p class="pay-loyalty">${text}${button && textButton(button, 'redeem-points')}</p>`

/** Explains a reduced total. */
function usedPointsLine({ state, page, money }: PartsClient): Markup | false {
  const { redeemedPoints: count } = page
  // With 50 redeemed points at a value of 5, the line shows 250 as the amount taken off.
  const amount = money(count * state.settings.pointsValue)
  return count > 0 && pointsLine(t('points.used', { count, amount }), t('common.edit'))
}

/** Left out for a delivery platform: its guests have paid there, and its account collects their points. */
function pointsOffer({ state, page }: PartsClient, { orderType }: PaySession): Markup | false {
  // A customer who isn't found, or who has no points, counts as 0, which leaves out the whole
  // offer.
  const points = findById(state.customers, page.customerId)?.points ?? 0
  // If points have no value, the balance is still shown but without its button, since redeeming
  // them would take nothing off the bill.
  const usable = state.settings.pointsValue > 0
  return (
    points > 0 &&
    !page.redeemedPoints &&
    orderType?.kind !== 'platform' &&
    pointsLine(t('checkout.loyalty', { count: points }), usable && t('points.use'))
  )
}

/** The shares that were paid of an open ticket. */
function ticketPartsHTML(client: PartsClient): Markup | false {
  const { state, page, money } = client
  // Empty pieces are filtered out before joining, so a share without a payer or a tip leaves no
  // stray separator. The `ticket-part-unseen` button needs a share that passes
  // `isConfirmedByCashier` and a state without `thirdParty`. The refund button depends on
  // `canRefund` alone, so a row can have both buttons, one or none.
  const row = (part: TicketPart) =>
    listRow({
      leading: payIcon(part.type),
      title: [methodName(state, part), part.payer].filter(Boolean).join(' · '),
      subtitle: [formatDate(part.at), part.tip && `${t('tip.label')} ${money(part.tip)}`].filter(Boolean).join(' · '),
      trailing: html`<b class="amount">${money(part.amount)}</b>${
        isConfirmedByCashier(part) &&
        !client.state.thirdParty &&
        textButton(t('ticketPay.neverCame'), 'ticket-part-unseen', { id: part.id, small: true })
      }${canRefund(client) && textButton(t('ticketPay.refund'), 'ticket-part-refund', { id: part.id, small: true })}`,
      className: 'with-actions',
      attrs: { 'data-part': part.id },
    })
  const parts = ticketParts(state, page.currentTicket)
  // Without a paid share the heading is left out together with the list.
  return parts.length > 0 && fieldGroup(t('ticketPay.parts'), listGroup(parts.map(row)))
}

/** The order number of the delivery platform. */
export function externalRefField({
  orderType,
  externalRef,
}: Pick<PaySession, 'orderType' | 'externalRef'>): Markup | false {
  // The order type may be missing or have no name, so its key and then an empty string stand in
  // for the label.
  const name = orderType?.name || orderType?.key || ''
  // `required` is what tells the cashier about a missing number: `refusal` tries the sale with the
  // sale's id in its place and so doesn't report it.
  return (
    typeNeedsRef(orderType) &&
    field('externalRef', t('orderType.externalRef', { name }), externalRef, 'text', {
      required: true,
      full: true,
      autocomplete: 'off',
      help: t('orderType.externalRefHint'),
      className: 'pay-external-ref',
      attrs: { 'data-external-ref': true },
    })
  )
}

const methodButton = (method: PayMethod): Markup => {
  // The surcharge is shown before the guest chooses: a rate of 2 adds "+2%" to the button, and a
  // rate of 0 adds nothing.
  const rate = surchargeRate(method)
  return html`<button type="button" class="method" ${dataAttr('pay-method', method.id)}>${payIcon(method.type)}${method.name}${
    rate > 0 && html`<small>+${formatNumber(rate)}%</small>`
  }</button>`
}

/** Messages under the total. */
export const headlines = (session: PaySession): Markup =>
  html`${session.extras.map((extra) => extra.headline?.(session))}`

/**
 * The total comes from the session, but the customer, the item count and the ticket come from the
 * page, so both must belong to the same sale.
 */
export function checkoutBody(
  client: PartsClient,
  session: PaySession,
  { fastPay, pluginMethods }: { fastPay: boolean; pluginMethods: Content },
): Markup {
  const { state, page, money } = client
  const { extras, methods, orderType } = session
  // With a single order type on offer there is nothing to tell apart, so `served` is false and the
  // line under the headline omits it.
  const types = offeredOrderTypes(state.orderTypes, page.activeStore)
  // Phones hide the basket, and the service charge depends on the order type.
  const served = types.length > 1 && orderTypeLabel(orderType, t)
  // Counts quantities, not lines: two of one dish and one of another give 3. Quantities can be
  // fractions, and 0.1 + 0.2 gives 0.30000000000000004 in JavaScript, so the sum is rounded before
  // it is formatted.
  const count = formatNumber(roundQuantity(sum(page.basket, ({ quantity }) => quantity)))
  const customer = findById(state.customers, page.customerId)?.name ?? t('common.walkIn')
  // What was paid before is the total less what is still due: a total of 100 with 60 due gives 40
  // paid.
  const due = payDue(session)
  const paid = ticketPaidLine({ paid: session.total - due, due }, client)
  // Shares are offered only for an open ticket. Without one this is falsy, and the `pay-part`
  // button is left out as well.
  const share = page.currentTicket && html`${t('ticketPay.payPart')} <span id="pay-share" class="amount"></span>`
  // An extra with `isAboveMethods` gets its container here, and the others get theirs below the
  // payment rows if they have `billFields`. The two conditions exclude each other, so an extra's
  // id isn't drawn twice.
  const headline = [
    html`<small>${factLine(joinFacts([t('common.items', { count }), customer, served]))}</small>`,
    html`<div class="checkout-total amount">${money(session.total)}</div>`,
    usedPointsLine(client),
    paid,
    html`<div id="pay-headline" class="pay-news">${headlines(session)}</div>`,
    extras.map(({ name, isAboveMethods }) => isAboveMethods && html`<div class="pay-first" id="pay-${name}"></div>`),
    html`<div id="pay-refusal" class="pay-news" role="status"></div>`,
  ]
  // The class `many` starts at seven methods. Rows that the session already holds are drawn at
  // once, so payments entered earlier show up when the sheet opens again.
  return html`<div class="pay">
    <div class="pay-headline">${headline}</div>
    <div class="pay-summary" id="pay-summary"></div>
    <div class="pay-main">
      <section class="${classes('methods', methods.length > 6 && 'many')}" aria-label="${t('payment.method')}">${methods.map(methodButton)}</section>${colleagueDrawer(client)}
      ${pluginMethods}<div class="quick-amounts wrap"></div>
      <div id="payment-rows" class="stack">${session.rows.map((row) => paymentRow(row, session))}</div>
      ${extras.map(({ name, billFields, isAboveMethods }) => billFields && !isAboveMethods && html`<div class="full" id="pay-${name}"></div>`)}${ticketPartsHTML(client)}
    </div>
    <div class="pay-options">${ghost(t('split.open'), 'split-open')}${share && ghost(share, 'pay-part')}${pointsOffer(client, session)}
      ${switchRow({ label: t('checkout.printReceipt'), name: 'printReceipt', checked: session.printReceipt })}
      ${switchRow({
        label: t('checkout.fastPay'),
        help: t('checkout.fastPayHint'),
        checked: fastPay,
        attrs: { 'data-fast-pay': true },
      })}</div></div>`
}
