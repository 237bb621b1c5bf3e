import { sum } from '../../shared/core/money.ts'
import { roundQuantity } from '../../shared/core/validate.ts'
import { cashNotes, dueLine } from '../../shared/sale/payment-rules.ts'
import { surchargeRate } from '../../shared/sale/settlement.ts'
import type { Client } from '../app/client.ts'
import { formatNumber, signedMoney } from '../i18n.ts'
import { field, numberInput, switchRow } from '../ui/fields.ts'
import { type Content, classes, html, type Markup } from '../ui/html.ts'
import { payIcon } from '../ui/icons.ts'
import { dataAttr, ghost, iconButton, summaryRow, textButton } from '../ui/kit.ts'
import { currencySymbol, moneyKeyboard } from '../ui/money-field.ts'
import { givenBack, onTopOf, ownChange, payDue, proposedFor, sharesTooMuch } from './pay-amounts.ts'
import {
  activeRow,
  isManualQris,
  isPaidAhead,
  isSeen,
  isSettled,
  type PayMethod,
  type PayRow,
  type PaySession,
  providerOf,
  rowMethod,
  sharesAtHand,
} from './pay-session.ts'
import { externalRefField } from './payment-markup.ts'
import { type PayFigures, payFigures } from './rehearsal.ts'

type Texts = Pick<Client, 't' | 'money'>

/** Filled by `paintedParts`, which is drawn again at every change; the amount field itself never is. */
export function paymentRow({ id, amount }: PayRow, { extras }: PaySession, { t }: Texts): Markup {
  const fieldId = `pay-amount-${id}`
  const own = { name: 'amount', id: fieldId, required: true, min: 0, step: 0.01, inputmode: moneyKeyboard() }
  return html`<div class="payment-row" data-row="${id}">
    <div id="pay-method-${id}"></div>
    <div class="field tf tf-input tf-money tf-live"><div class="tf-box">${numberInput({ value: amount, money: true, own })}</div><label for="${fieldId}" id="pay-label-${id}"></label><span class="tf-prefix" aria-hidden="true">${currencySymbol()}</span></div>
    ${iconButton('close', t('payment.remove'), 'remove-payment', { id })}
    <div class="full" id="pay-edc-${id}"></div>
    <div class="payment-note" id="pay-note-${id}"></div>
    ${extras.map(({ name, part }) => part && html`<div class="full" id="pay-${name}-${id}"></div>`)}</div>`
}

const methodButton = (method: PayMethod): Markup => {
  const rate = surchargeRate(method)
  return html`<button type="button" class="method" ${dataAttr('pay-method', method.id)}>${payIcon(method.type)}${method.name}${
    rate > 0 && html`<small>+${formatNumber(rate)}%</small>`
  }</button>`
}

export interface SheetParts {
  quantity: number
  customer: string
  /** The money goes to the shift of another till. */
  booked: Content
  /** What an open ticket had already been paid. */
  held: Content
  parts: Content
  loyalty: Content
  /** Of an open ticket, a share can be paid. */
  keepsOpen: boolean
  fastPay: boolean
  /** Ways to pay that plugins bring. */
  more: Content
}

export function checkoutBody(session: PaySession, parts: SheetParts, texts: Texts): Markup {
  const { t, money } = texts
  const caption = `${t('common.items', { count: formatNumber(roundQuantity(parts.quantity)) })} · ${parts.customer}`
  return html`<div class="pay">
    <div class="pay-headline"><small>${caption}</small><div class="checkout-total amount">${money(session.total)}</div>${parts.held}${parts.booked}${session.extras.map((extra) => extra.headline?.(session))}<div id="pay-refusal" class="pay-refusal" role="status"></div></div>
    <div class="pay-summary" id="pay-summary"></div>
    <div class="pay-main">
      <section class="${classes('methods', session.methods.length > 6 && 'many')}" aria-label="${t('payment.method')}">${session.methods.map(methodButton)}</section>
      ${parts.more}<div class="quick-amounts"></div>
      <div id="payment-rows">${session.rows.map((row) => paymentRow(row, session, texts))}</div>
      ${session.extras.map(({ name, whole }) => whole && html`<div class="full" id="pay-${name}"></div>`)}${externalRefField(session, texts)}${parts.parts}
    </div>
    <div class="pay-options">${ghost(t('split.open'), 'split-open')}${parts.keepsOpen && ghost(html`${t('ticketPay.payPart')} <span id="pay-share" class="amount"></span>`, 'pay-part')}${parts.loyalty}
      ${switchRow({ label: t('checkout.printReceipt'), name: 'printReceipt', checked: session.printReceipt })}
      ${switchRow({
        label: t('checkout.fastPay'),
        help: t('checkout.fastPayHint'),
        checked: parts.fastPay,
        attrs: { 'data-fast-pay': true },
      })}</div></div>`
}

/** From the bill to what the guests hand over, in the order in which one comes to the other. */
function summary(figures: PayFigures, { t, money }: Texts): Markup {
  const { bill, remaining, change, rounding, collect, fees, onTop } = figures
  const owed = remaining > 0
  const beside = collect !== null && [
    summaryRow(t('common.total'), money(bill)),
    fees > 0 && summaryRow(t('checkout.fees'), money(fees)),
    rounding !== 0 && summaryRow(t('checkout.rounding'), signedMoney(rounding, money)),
    onTop > 0 && summaryRow(t('tip.label'), money(onTop)),
    summaryRow(t('checkout.toCollect'), money(collect), 'pay-collect'),
  ]
  return html`${beside}${summaryRow(t('checkout.remaining'), money(remaining), owed ? 'pay-left total' : 'pay-left')}${summaryRow(
    t('checkout.change'),
    money(change),
    owed ? 'pay-change' : 'pay-change total is-ok',
  )}`
}

function quickButtons(session: PaySession, { t, money }: Texts): Markup | false {
  const row = activeRow(session)
  if (!row) return false
  const due = proposedFor(session, row)
  const cash = rowMethod(session, row)?.type === 'cash'
  const notes = cash ? cashNotes(due) : []
  return html`<span class="visually-hidden">${t('checkout.quickAmounts')}</span><button type="button" ${dataAttr('pay-exact')}><small>${t(cash ? 'checkout.exact' : 'checkout.whole')}</small> <span class="amount">${money(due)}</span></button>${
    cash && html`<button type="button" ${dataAttr('pay-other')}>${t('checkout.other')}</button>`
  }${notes.map((amount) => html`<button type="button" class="amount" ${dataAttr('pay-amount')} data-amount="${amount}">${money(amount)}</button>`)}`
}

function methodChip(row: PayRow, method: PayMethod | undefined, { t }: Texts): Markup {
  const name = method?.name ?? row.methodId
  return html`<input type="hidden" name="methodId" value="${row.methodId}"><button type="button" class="chip pay-chip" aria-label="${t('payment.method')}: ${name}" ${dataAttr('pay-row', row.id)}>${payIcon(method?.type ?? '')}${name}</button>`
}

function note(row: PayRow, session: PaySession, fee: PayFigures['rows'][number], texts: Texts): Markup {
  const method = rowMethod(session, row)
  const own = ownChange(session, row)
  const { t, money } = texts
  const params = { rate: formatNumber(fee.rate), fee: money(fee.fee), charge: money(fee.charge) }
  const seen = ['✓ ', t('qris.verified'), row.reference && ` · ${row.reference}`].filter(Boolean).join('')
  return html`${row.partText && html`<span class="pay-part">${row.partText}</span> `}${own > 0 && html`<b class="is-ok">${t('checkout.change')} <span class="amount">${money(own)}</span></b> `}${fee.fee > 0 && html`<span>${t('checkout.feeLine', params)}</span> `}${
    isManualQris(method) &&
    (isSeen(row)
      ? textButton(seen, 'qris-show', { id: row.id, small: true })
      : textButton(`▦ ${t('qris.show')}`, 'qris-show', { id: row.id, small: true }))
  }`
}

/** What is in the shop already, and nobody is asked for. */
const paidAhead = (session: PaySession, { rows }: PayFigures): number => {
  const paid = session.rows.map((row, at) => {
    if (isPaidAhead(rowMethod(session, row))) return row.amount
    return isSettled(row) ? (rows[at]?.charge ?? 0) + onTopOf(session, row) : 0
  })
  return sum(paid, (amount) => amount)
}

/** What "Pay a share" would take. */
const shareTaken = (session: PaySession): number =>
  Math.min(
    payDue(session),
    sum(sharesAtHand(session), (row) => (row.amount || 0) - ownChange(session, row)),
  )

/** What is left to do: nobody is asked for money that is there, or that others have paid. */
function submitParts(session: PaySession, figures: PayFigures, { t, money }: Texts): Record<string, Markup> {
  const parts = (does: string, amount: Content) => ({
    '[type="submit"] > span:first-child': html`${does}`,
    '.submit-amount': html`${amount}`,
  })
  if (session.isOver) return parts(t(session.rows.some(isSettled) ? 'checkout.backFirst' : 'common.close'), false)
  const asked = (figures.collect ?? payDue(session)) - paidAhead(session, figures)
  const isOver = figures.over > 0 || sharesTooMuch(session) > 0
  const back = givenBack(session)
  const rest = back > 0 ? t('checkout.handOut', { amount: money(back) }) : t('checkout.settled')
  return parts(
    t(isOver && asked <= 0 ? 'checkout.backFirst' : 'checkout.submit'),
    asked > 0 ? money(asked) : !isOver && rest,
  )
}

/** Everything on the sheet that follows from its rows, by the place where it stands. */
export function paintedParts(session: PaySession, texts: Texts): Record<string, Markup> {
  const { t, money } = texts
  const figures = payFigures(session)
  const due = dueLine(figures)
  const share = shareTaken(session)
  const parts: Record<string, Markup> = {
    '#pay-summary': summary(figures, texts),
    '.quick-amounts': quickButtons(session, texts) || html``,
    ...submitParts(session, figures, texts),
    '#pay-share': html`${share > 0 && money(share)}`,
    '#pay-due': html`<div class="due-line${due.owed && ' is-owed'}"><span>${t(due.key)}</span><span class="amount">${money(due.amount)}</span></div>`,
  }
  for (const [index, row] of session.rows.entries()) {
    const method = rowMethod(session, row)
    const fee = figures.rows[index]
    parts[`#pay-method-${row.id}`] = methodChip(row, method, texts)
    parts[`#pay-label-${row.id}`] = html`${t(method?.type === 'cash' ? 'payment.received' : 'payment.taken')}`
    parts[`#pay-edc-${row.id}`] = html`${
      method?.type === 'card' &&
      !providerOf(session.extras, method) &&
      field(`edcReference${row.id}`, t('payment.edcReference'), row.edcReference, 'text', {
        autocomplete: 'off',
        attrs: { maxlength: 120, 'data-edc': method.id },
      })
    }`
    parts[`#pay-note-${row.id}`] = html`${fee && note(row, session, fee, texts)}`
    for (const { name, part } of session.extras) if (part) parts[`#pay-${name}-${row.id}`] = part(row, session)
  }
  for (const { name, whole } of session.extras) if (whole) parts[`#pay-${name}`] = whole(session)
  return parts
}
