import { sum } from '../../shared/core/money.ts'
import { cashNotes, dueLine } from '../../shared/sale/payment-rules.ts'
import type { Client } from '../client/client.ts'
import { formatNumber, signedMoney, t } from '../i18n.ts'
import { field, numberInput } from '../ui/fields.ts'
import { html, type Markup } from '../ui/html.ts'
import { payIcon } from '../ui/icons.ts'
import { dataAttr, iconButton, summaryRow, textButton } from '../ui/kit.ts'
import { currencySymbol, moneyKeyboard } from '../ui/money-field.ts'
import { notice } from '../ui/states.ts'
import { givenBack, onTopOf, ownChange, proposedFor, sharesTooMuch, targetOf } from './pay-amounts.ts'
import {
  activeRow,
  isManualQris,
  isSeen,
  isThere,
  MAX_REFERENCE,
  type PayMethod,
  type PayRow,
  type PaySession,
  paidAheadFor,
  providerOf,
  rowMethod,
  sharesAtHand,
} from './pay-session.ts'
import { type PayFigures, payFigures, type RowFee } from './rehearsal.ts'
import { partWords } from './split-draft.ts'

/** Draws what changes with the payments: the sums, the buttons, and what stands beside each amount. */

type Money = Client['money']

/** A payment's row with empty places, which `paintedParts` fills at every change. The amount field is drawn only once. */
export function paymentRow({ id, amount }: PayRow, { extras }: PaySession): Markup {
  const fieldId = `pay-amount-${id}`
  const own = { name: 'amount', id: fieldId, required: true, min: 0, step: 0.01, inputmode: moneyKeyboard() }
  return html`<div class="payment-row" data-row="${id}">
    <div id="pay-method-${id}"></div>
    <div class="field tf tf-input tf-money tf-live"><div class="tf-box">${numberInput({ value: amount, money: true, own })}</div><label for="${fieldId}" id="pay-label-${id}"></label><span class="tf-prefix" aria-hidden="true">${currencySymbol()}</span></div>
    ${iconButton('close', t('payment.remove'), 'remove-payment', { id })}
    <div class="full" id="pay-edc-${id}"></div>
    <div class="payment-note wrap" id="pay-note-${id}"></div>
    ${extras.map(({ name, part }) => part && html`<div class="full" id="pay-${name}-${id}"></div>`)}</div>`
}

/** The sums, from the bill down to what guests hand over: each line leads to the next. */
function summary(figures: PayFigures, money: Money): Markup {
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

function quickButtons(session: PaySession, money: Money): Markup {
  const row = activeRow(session)
  if (!row) return html``
  const due = proposedFor(session, row)
  const cash = rowMethod(session, row)?.type === 'cash'
  const notes = cash ? cashNotes(due) : []
  return html`<span class="visually-hidden">${t('checkout.quickAmounts')}</span><button type="button" ${dataAttr('pay-exact')}><small>${t(cash ? 'checkout.exact' : 'checkout.whole')}</small> <span class="amount">${money(due)}</span></button>${
    cash && html`<button type="button" ${dataAttr('pay-other')}>${t('checkout.other')}</button>`
  }${notes.map((amount) => html`<button type="button" class="amount" ${dataAttr('pay-amount')} data-amount="${amount}">${money(amount)}</button>`)}`
}

function methodChip({ id, methodId }: PayRow, method: PayMethod | undefined): Markup {
  const name = method?.name ?? methodId
  return html`<input type="hidden" name="methodId" value="${methodId}"><button type="button" class="chip pay-chip" aria-label="${t('payment.method')}: ${name}" ${dataAttr('pay-row', id)}>${payIcon(method?.type ?? '')}${name}</button>`
}

/** The number on a bank terminal's slip, which no provider tells the till. */
const slipField = ({ id, edcReference }: PayRow): Markup =>
  field(`edcReference${id}`, t('payment.edcReference'), edcReference, 'text', {
    autocomplete: 'off',
    attrs: { maxlength: MAX_REFERENCE, 'data-edc': true },
  })

function note(row: PayRow, session: PaySession, { rate, fee, charge }: RowFee, money: Money): Markup {
  const whose = partWords(session, row)
  const own = ownChange(session, row)
  const params = { rate: formatNumber(rate), fee: money(fee), charge: money(charge) }
  const seen = ['✓ ', t('qris.verified'), row.reference && ` · ${row.reference}`].filter(Boolean).join('')
  const code = isSeen(row) ? seen : `▦ ${t('qris.show')}`
  return html`${whose && html`<span class="pay-part">${whose}</span> `}${own > 0 && html`<b class="is-ok">${t('checkout.change')} <span class="amount">${money(own)}</span></b> `}${fee > 0 && html`<span>${t('checkout.feeLine', params)}</span> `}${
    isManualQris(rowMethod(session, row)) && textButton(code, 'qris-show', { id: row.id, small: true })
  }`
}

/** What nobody is asked for any more: money that has come, and what was left with the shop before. */
const paidAhead = (session: PaySession, { rows }: PayFigures): number => {
  const paid = session.rows.map((row, at) => {
    if (paidAheadFor(session, row)) return row.amount
    return isThere(row) ? (rows[at]?.charge ?? 0) + onTopOf(session, row) : 0
  })
  return sum(paid, (amount) => amount)
}

/** What "Pay a share" would take. */
function shareTaken(session: PaySession): number {
  const rows = sharesAtHand(session)
  const entered = sum(rows, (row) => (row.amount || 0) - ownChange(session, row))
  return Math.min(targetOf({ ...session, rows }), entered)
}

/** What the submit button does, and for how much: nobody is asked for money that is there, or that others have paid. */
function submitText(session: PaySession, figures: PayFigures, money: Money): [does: string, amount: string | false] {
  if (session.isOver) return [t(session.rows.some(isThere) ? 'checkout.backFirst' : 'common.close'), false]
  // A gift card that nobody has read pays nothing yet.
  const asked = Math.max(figures.remaining, (figures.collect ?? figures.bill) - paidAhead(session, figures))
  if (asked > 0) return [t('checkout.submit'), money(asked)]
  if (figures.over > 0 || sharesTooMuch(session) > 0) return [t('checkout.backFirst'), false]
  const back = givenBack(session)
  return [t('checkout.submit'), back > 0 ? t('checkout.handOut', { amount: money(back) }) : t('checkout.settled')]
}

/** Everything on the sheet that follows from the payments, by the place where it stands. */
export function paintedParts(session: PaySession, money: Money): Record<string, Markup> {
  const { extras } = session
  const figures = payFigures(session)
  const due = dueLine(figures)
  const share = shareTaken(session)
  const [does, amount] = submitText(session, figures, money)
  const parts: Record<string, Markup> = {
    '#pay-summary': summary(figures, money),
    '.quick-amounts': quickButtons(session, money),
    '[type="submit"] > span:first-child': html`${does}`,
    '.submit-amount': html`${amount}`,
    '#pay-share': html`${share > 0 && money(share)}`,
    '#pay-waits': html`${extras.map((extra) => {
      const why = extra.waits?.(session)
      return why && notice(why, 'warn')
    })}`,
    '#pay-due': html`<div class="due-line${due.owed && ' is-owed'}"><span>${t(due.key)}</span><span class="amount">${money(due.amount)}</span></div>`,
  }
  for (const [index, row] of session.rows.entries()) {
    const { id } = row
    const method = rowMethod(session, row)
    const hasSlip = method?.type === 'card' && !providerOf(extras, method)
    const fee = figures.rows[index]
    parts[`#pay-method-${id}`] = methodChip(row, method)
    parts[`#pay-label-${id}`] = html`${t(method?.type === 'cash' ? 'payment.received' : 'payment.taken')}`
    parts[`#pay-edc-${id}`] = html`${hasSlip && slipField(row)}`
    parts[`#pay-note-${id}`] = html`${fee && note(row, session, fee, money)}`
    for (const { name, part } of extras) if (part) parts[`#pay-${name}-${id}`] = part(row, session)
  }
  for (const { name, whole } of extras) if (whole) parts[`#pay-${name}`] = whole(session)
  return parts
}
