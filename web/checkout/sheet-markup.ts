/*
 * Draws the pieces of the payment sheet that depend on its payments. `paintedParts` works out the
 * figures once with `payFigures` and hands them to the summary, the submit button and the row
 * notes, so that these agree with each other. It returns markup by CSS selector, and the selectors
 * that end in a row's id belong to the empty elements that `paymentRow` draws. The amount field
 * isn't among them, because replacing an input would drop its focus and caret while someone types.
 */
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
import { excessShares, proposedAmount, roundedDue, shareChange, shareRefund, tipAmount } from './pay-amounts.ts'
import {
  activeRow,
  findProvider,
  isManualQris,
  isReceived,
  isSeen,
  MAX_REFERENCE,
  type PayMethod,
  type PayRow,
  type PaySession,
  paidAheadFor,
  rowMethod,
  sharesToTake,
} from './pay-session.ts'
import { type PayFigures, payFigures, type RowFee } from './rehearsal.ts'
import { partLabel } from './split-draft.ts'

/** The parts of the payment sheet that change with its payments. */

type Money = Client['money']

/**
 * A payment's row. `paintedParts` fills its empty elements at every change, while the amount field is drawn only once.
 */
export function paymentRow({ id, amount }: PayRow, { extras }: PaySession): Markup {
  // The label points to the input by this id, and the row's id keeps it unique when a bill has
  // several payments.
  const fieldId = `pay-amount-${id}`
  const inputAttributes = {
    name: 'amount',
    id: fieldId,
    required: true,
    min: 0,
    step: 0.01,
    inputmode: moneyKeyboard(),
  }
  // The container of an extra is drawn under the same condition, `rowFields`, under which
  // `paintedParts` fills it. If the two differed, a selector would find no element or a container
  // would stay empty.
  return html`<div class="payment-row" data-row="${id}">
    <div id="pay-method-${id}"></div>
    <div class="field tf tf-input tf-money tf-live"><div class="tf-box">${numberInput({ value: amount, money: true, ownAttrs: inputAttributes })}</div><label for="${fieldId}" id="pay-label-${id}"></label><span class="tf-prefix" aria-hidden="true">${currencySymbol()}</span></div>
    ${iconButton('close', t('payment.remove'), 'remove-payment', { id })}
    <div class="full" id="pay-edc-${id}"></div>
    <div class="payment-note wrap" id="pay-note-${id}"></div>
    ${extras.map(({ name, rowFields }) => rowFields && html`<div class="full" id="pay-${name}-${id}"></div>`)}</div>`
}

/** The sums, from the total down to the change. */
function summary(figures: PayFigures, money: Money): Markup {
  const { bill, remaining, change, rounding, collect, fees, tips } = figures
  // Only one of the two last sums is emphasised: what remains while money is owed, and the change
  // once nothing remains.
  const isOwed = remaining > 0
  // A `collect` of null drops the whole breakdown, while 0 keeps it, hence the comparison with
  // null. Rounding can go either way, so it is compared with 0 and shown with its sign, whereas
  // fees and tips appear only above 0.
  const collected = collect !== null && [
    summaryRow(t('common.total'), money(bill)),
    fees > 0 && summaryRow(t('checkout.fees'), money(fees)),
    rounding !== 0 && summaryRow(t('checkout.rounding'), signedMoney(rounding, money)),
    tips > 0 && summaryRow(t('tip.label'), money(tips)),
    summaryRow(t('checkout.toCollect'), money(collect), 'pay-collect'),
  ]
  return html`${collected}${summaryRow(t('checkout.remaining'), money(remaining), isOwed ? 'pay-left total' : 'pay-left')}${summaryRow(
    t('checkout.change'),
    money(change),
    isOwed ? 'pay-change' : 'pay-change total is-ok',
  )}`
}

/**
 * Proposes amounts for the active row only. Without such a row it returns empty markup.
 */
function quickButtons(session: PaySession, money: Money): Markup {
  const row = activeRow(session)
  if (!row) return html``
  const due = proposedAmount(session, row)
  // Notes and the button for another amount are offered for cash only. For other methods the
  // single proposal is the whole amount due.
  const cash = rowMethod(session, row)?.type === 'cash'
  const notes = cash ? cashNotes(due) : []
  // The exact button carries no amount in its data, so its handler has to work out the amount when
  // it is pressed. Each note carries its own in `data-amount`.
  return html`<span class="visually-hidden">${t('checkout.quickAmounts')}</span><button type="button" ${dataAttr('pay-exact')}><small>${t(cash ? 'checkout.exact' : 'checkout.whole')}</small> <span class="amount">${money(due)}</span></button>${
    cash && html`<button type="button" ${dataAttr('pay-other')}>${t('checkout.other')}</button>`
  }${notes.map((amount) => html`<button type="button" class="amount" ${dataAttr('pay-amount')} data-amount="${amount}">${money(amount)}</button>`)}`
}

function methodChip({ id, methodId }: PayRow, method: PayMethod | undefined): Markup {
  // If the method isn't found among the session's methods, its id is shown so that the row still
  // says something.
  const name = method?.name ?? methodId
  // The hidden input puts the method into the form's data next to the amount, since the chip is a
  // plain button and has no value of its own.
  return html`<input type="hidden" name="methodId" value="${methodId}"><button type="button" class="chip pay-chip" aria-label="${t('payment.method')}: ${name}" ${dataAttr('pay-row', id)}>${payIcon(method?.type ?? '')}${name}</button>`
}

/** The slip number of a card terminal that isn't connected to the till. */
const slipField = ({ id, edcReference }: PayRow): Markup =>
  field(`edcReference${id}`, t('payment.edcReference'), edcReference, 'text', {
    autocomplete: 'off',
    attrs: { maxlength: MAX_REFERENCE, 'data-edc': true },
  })

/**
 * Joins up to four notes on a payment: its payer, its change, its fee and the button for the QRIS
 * code. Change and fee appear only above 0, so a plain payment can have an empty note.
 */
function rowNote(row: PayRow, session: PaySession, { rate, fee, charge }: RowFee, money: Money): Markup {
  const payer = partLabel(session, row)
  const change = shareChange(session, row)
  const params = { rate: formatNumber(rate), fee: money(fee), charge: money(charge) }
  const confirmedText = ['✓ ', t('qris.verified'), row.reference && ` · ${row.reference}`].filter(Boolean).join('')
  // `isSeen` decides only the wording. The button stays for a manual QRIS payment either way, so
  // the code can be opened again after it was confirmed.
  const code = isSeen(row) ? confirmedText : `▦ ${t('qris.show')}`
  return html`${payer && html`<span class="pay-part">${payer}</span> `}${change > 0 && html`<b class="is-ok">${t('checkout.change')} <span class="amount">${money(change)}</span></b> `}${fee > 0 && html`<span>${t('checkout.feeLine', params)}</span> `}${
    isManualQris(rowMethod(session, row)) && textButton(code, 'qris-show', { id: row.id, small: true })
  }`
}

/** The total of received and prepaid money. */
const receivedAmount = (session: PaySession, { rows }: PayFigures): number => {
  // A prepaid row counts with its own amount, and this is tested first. A received row counts with
  // its charge and its tip: a charge of 102 with a tip of 5 gives 107. A row that is still open
  // adds 0.
  const paid = session.rows.map((row, index) => {
    if (paidAheadFor(session, row)) return row.amount
    return isReceived(row) ? (rows[index]?.charge ?? 0) + tipAmount(session, row) : 0
  })
  return sum(paid, (amount) => amount)
}

/** The amount that "Pay a share" books. */
function shareAmount(session: PaySession): number {
  // The rounded due is worked out on a copy that holds only the rows to take, which leaves the
  // session unchanged. An empty or invalid amount counts as 0, and change is taken off: 100 handed
  // over with 20 change counts as 80. If only 60 is due, 60 is booked.
  const rows = sharesToTake(session)
  const entered = sum(rows, (row) => (row.amount || 0) - shareChange(session, row))
  return Math.min(roundedDue({ ...session, rows }), entered)
}

/** The label and the amount of the submit button. Received money isn't counted. */
function submitParts(session: PaySession, figures: PayFigures, money: Money): [does: string, amount: string | false] {
  // A session that is over takes no more money, so this comes before any sum. The button then
  // closes the sheet, or says that received money has to go back first.
  if (session.isOver) return [t(session.rows.some(isReceived) ? 'checkout.backFirst' : 'common.close'), false]
  // A gift card counts only once its code was entered.
  const toCollect = Math.max(figures.remaining, (figures.collect ?? figures.bill) - receivedAmount(session, figures))
  // The larger sum counts: with 45 remaining, 110 to collect and 50 received, the button asks for
  // 60. Open money is tested before an excess, so the excess shows only once nothing is left to
  // collect.
  if (toCollect > 0) return [t('checkout.submit'), money(toCollect)]
  if (figures.excess > 0 || excessShares(session) > 0) return [t('checkout.backFirst'), false]
  // Nothing is owed at this point, so the button names the money to hand out, or says that the
  // bill is settled.
  const refund = shareRefund(session)
  return [t('checkout.submit'), refund > 0 ? t('checkout.handOut', { amount: money(refund) }) : t('checkout.settled')]
}

/** The markup of the changing parts, by their selectors. */
export function paintedParts(session: PaySession, money: Money): Record<string, Markup> {
  const { extras } = session
  const figures = payFigures(session)
  const due = dueLine(figures)
  const share = shareAmount(session)
  const [does, amount] = submitParts(session, figures, money)
  // A piece that doesn't apply is mostly returned as empty markup instead of being left out, so
  // that its former content goes away. `#pay-share`, for example, becomes empty when the share
  // falls to 0.
  const parts: Record<string, Markup> = {
    '#pay-summary': summary(figures, money),
    '.quick-amounts': quickButtons(session, money),
    '[type="submit"] > span:first-child': html`${does}`,
    '.submit-amount': html`${amount}`,
    '#pay-share': html`${share > 0 && money(share)}`,
    '#pay-waits': html`${extras.map((extra) => {
      const why = extra.blockedBy?.(session)
      return why && notice(why, 'warn')
    })}`,
    '#pay-due': html`<div class="due-line${due.owed && ' is-owed'}"><span>${t(due.key)}</span><span class="amount">${money(due.amount)}</span></div>`,
  }
  for (const [index, row] of session.rows.entries()) {
    const { id } = row
    const method = rowMethod(session, row)
    // A card method that has a provider among the extras gets no slip field.
    const hasSlip = method?.type === 'card' && !findProvider(extras, method)
    // Figures are matched to rows by position, so `payFigures` must keep the order of
    // `session.rows`. A row without figures gets an empty note.
    const fee = figures.rows[index]
    parts[`#pay-method-${id}`] = methodChip(row, method)
    parts[`#pay-label-${id}`] = html`${t(method?.type === 'cash' ? 'payment.received' : 'payment.taken')}`
    parts[`#pay-edc-${id}`] = html`${hasSlip && slipField(row)}`
    parts[`#pay-note-${id}`] = html`${fee && rowNote(row, session, fee, money)}`
    for (const { name, rowFields } of extras) if (rowFields) parts[`#pay-${name}-${id}`] = rowFields(row, session)
  }
  // The selector is the same for an extra above the methods and for one below them, since
  // `checkoutBody` builds both ids from the name.
  for (const { name, billFields } of extras) if (billFields) parts[`#pay-${name}`] = billFields(session)
  return parts
}
