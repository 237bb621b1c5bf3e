import { sum } from '../../shared/core/money.ts'
import { findById } from '../../shared/core/validate.ts'
import type { Client } from '../app/client.ts'
import type { MoneyInHand } from '../payments/money-in-hand.ts'
import { field, switchRow } from '../ui/fields.ts'
import { html, type Markup } from '../ui/html.ts'
import { appBar, primary } from '../ui/kit.ts'
import { notice } from '../ui/states.ts'
import { moneyShift } from './drawer.ts'
import { onTopOf, payDue } from './pay-amounts.ts'
import { isSeen, isSettled, type PayRow, type PaySession, rowMethod } from './pay-session.ts'
import type { PayView } from './pay-view.ts'
import { payFigures } from './rehearsal.ts'

type QrisClient = Pick<Client, 'state' | 'page' | 't' | 'money' | 'mediaSrc' | 'currentShift'>

interface QrisPayment {
  methodName: string
  businessName: string
  /** Where the shop's printed code is read from; empty without one. */
  image: string
  /** Without the fee. */
  amount: number
  fee: number
  tip: number
  verified: boolean
  reference: string
}

/** The shop's own code, large enough to scan across the counter, and the cashier's word that the money came. */
function qrisScreen(payment: QrisPayment, { t, money }: Pick<Client, 't' | 'money'>): Markup {
  const { methodName, businessName, image, fee, tip, verified, reference } = payment
  const total = payment.amount + fee
  const asked = money(total + tip)
  return html`<section id="qris-screen" class="qris-screen" tabindex="-1" role="dialog" aria-modal="true" aria-label="${methodName}">
    ${appBar({ title: methodName, subtitle: businessName, leading: { action: 'qris-back', label: t('qris.back') } })}
    <div class="qris-body">
      <div class="qris-amount amount">${asked}</div>
      ${tip > 0 && html`<p class="muted">${t('tip.withTip', { total: money(total), tip: money(tip) })}</p>`}
      ${fee > 0 && html`<p class="muted">${t('checkout.feeIncluded', { fee: money(fee) })}</p>`}
      ${image ? html`<img class="qris-code" src="${image}" alt="${t('qris.alt')}">` : notice(t('qris.noImage'), 'warn')}
      <p class="muted">${t(verified ? 'qris.untick' : 'qris.hint')}</p>
      <div class="qris-check">
        ${switchRow({ label: t('qris.verifiedLabel'), name: 'qrisVerified', checked: verified })}
        ${field('qrisReference', t('qris.reference'), reference, 'text', { autocomplete: 'off', attrs: { maxlength: 120 } })}
        <p id="qris-error" class="modal-error" role="alert" hidden></p>
        ${primary(verified ? t('common.save') : html`${t('qris.confirm')} <span class="amount">${asked}</span>`, 'qris-confirm')}
      </div>
    </div></section>`
}

/** What it asks of the payment sheet that it lies over. */
interface ShownFor {
  session(): PaySession | null
  /** Nobody is asked for more than is due. */
  keepToDue(row: PayRow): void
  paint(): void
  money: Pick<MoneyInHand, 'seen' | 'wentBack'>
  /** One guest has paid theirs, and others are still to pay. */
  othersPay(row: PayRow): unknown
}

export function createQris(client: QrisClient, view: PayView, sheet: ShownFor) {
  const { t } = client
  let shown: { session: PaySession; row: PayRow; then?: (() => unknown) | undefined } | undefined

  /** `then` waits for this money; nothing does where its code was only chosen, or its tick is looked at again. */
  function show(session: PaySession, row: PayRow, then?: () => unknown): void {
    // Closed elsewhere by now, it would have the sale refused after the customer paid.
    moneyShift(client)
    const method = rowMethod(session, row)
    if (!method) return
    shown = { session, row, then }
    if (!isSettled(row)) sheet.keepToDue(row)
    const { settings, stores } = client.state
    const payment = {
      methodName: method.name,
      businessName: settings.businessName || (findById(stores, client.page.activeStore)?.name ?? ''),
      image: client.mediaSrc(method.qrImage),
      amount: row.amount,
      fee: payFigures(session).rows[session.rows.indexOf(row)]?.fee ?? 0,
      tip: onTopOf(session, row),
      verified: isSeen(row),
      reference: row.reference,
    }
    view.openQris(qrisScreen(payment, client))
  }

  function confirm(): unknown {
    const answer = view.qrisAnswer()
    if (!shown || shown.session !== sheet.session() || !answer) return undefined
    const { session, row, then } = shown
    if (!answer.verified && isSeen(row)) {
      sheet.money.wentBack(row)
      view.closeQris()
      sheet.paint()
      return undefined
    }
    if (!answer.verified) {
      view.refuseQris(t('qris.tickFirst'))
      return undefined
    }
    row.reference = answer.reference.trim().slice(0, 120)
    sheet.money.seen(row, session)
    // What is tapped next is about the next guest.
    session.activeId = session.rows.find((other) => !isSettled(other))?.id ?? row.id
    view.closeQris()
    sheet.paint()
    if (then) return then()
    // What the next guest pays by is still theirs to say.
    const isSaid = session.rows.every((each) => each.picked || isSettled(each) || !each.amount)
    if (!isSaid || sum(session.rows, (each) => each.amount) < payDue(session)) return sheet.othersPay(row)
    view.submit()
    return undefined
  }

  return { show, confirm }
}
