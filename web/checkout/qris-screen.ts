import { sum } from '../../shared/core/money.ts'
import { findById } from '../../shared/core/validate.ts'
import type { Client } from '../app/client.ts'
import { t } from '../i18n.ts'
import type { MoneyInHand } from '../payments/money-in-hand.ts'
import { BACK } from '../shell/layer.ts'
import { field, switchRow } from '../ui/fields.ts'
import { html } from '../ui/html.ts'
import { appBar, primary } from '../ui/kit.ts'
import { notice } from '../ui/states.ts'
import { onTopOf, payDue } from './pay-amounts.ts'
import { firstGap, isSeen, isThere, MAX_REFERENCE, type PayRow, type PaySession, rowMethod } from './pay-session.ts'
import type { PayView } from './pay-view.ts'
import { payFigures } from './rehearsal.ts'

/** The shop's own code, large enough to scan across the counter, and the cashier's word that the money came. */

/** What it asks of the payment sheet that it lies over. */
interface ShownFor {
  session(): PaySession | null
  /** Nobody is asked for more than is due. */
  keepToDue(row: PayRow): void
  paint(): void
  inHand: Pick<MoneyInHand, 'seen' | 'wentBack'>
  /** One guest has paid theirs, and others are still to pay, perhaps at another till. */
  othersPay(row: PayRow): unknown
}

export function createQris(
  client: Pick<Client, 'state' | 'page' | 'money' | 'mediaSrc'>,
  view: PayView,
  sheet: ShownFor,
) {
  const { money } = client
  let shown: { session: PaySession; row: PayRow; then?: (() => unknown) | undefined } | undefined

  /** `then` waits for this money; nothing does where its code was only chosen, or its tick is looked at again. */
  function show(session: PaySession, row: PayRow, then?: () => unknown): void {
    const method = rowMethod(session, row)
    if (!method) return
    shown = { session, row, then }
    if (!isThere(row)) sheet.keepToDue(row)
    const { settings, stores } = client.state
    const shop = settings.businessName || (findById(stores, client.page.activeStore)?.name ?? '')
    const image = client.mediaSrc(method.qrImage)
    const fee = payFigures(session).rows[session.rows.indexOf(row)]?.fee ?? 0
    const tip = onTopOf(session, row)
    const total = row.amount + fee
    const asked = money(total + tip)
    const verified = isSeen(row)
    // Before the guest has paid, and gone with the phone that shows it.
    const lacks = firstGap(session, [row])
    const reference = { autocomplete: 'off', attrs: { maxlength: MAX_REFERENCE } }
    view.openQris(html`<section id="qris-screen" class="qris-screen" tabindex="-1" role="dialog" aria-modal="true" aria-label="${method.name}">
    ${appBar({ title: method.name, subtitle: shop, leading: { action: 'qris-back', label: t('qris.back'), attrs: BACK } })}
    <div class="qris-body">
      <div class="qris-amount amount">${asked}</div>
      ${tip > 0 && html`<p class="muted">${t('tip.withTip', { total: money(total), tip: money(tip) })}</p>`}
      ${fee > 0 && html`<p class="muted">${t('checkout.feeIncluded', { fee: money(fee) })}</p>`}
      ${image ? html`<img class="qris-code" src="${image}" alt="${t('qris.alt')}">` : notice(t('qris.noImage'), 'warn')}
      <p class="muted">${t(verified ? 'qris.untick' : 'qris.hint')}</p>
      ${lacks && notice(t('qris.askedNext', { what: lacks.why }), 'warn')}
      <div class="qris-check">
        ${switchRow({ label: t('qris.verifiedLabel'), name: 'qrisVerified', checked: verified })}
        ${field('qrisReference', t('qris.reference'), row.reference, 'text', reference)}
        <p id="qris-error" class="modal-error" role="alert" hidden></p>
        ${primary(verified ? t('common.save') : html`${t('qris.confirm')} <span class="amount">${asked}</span>`, 'qris-confirm')}
      </div>
    </div></section>`)
  }

  function confirm(): unknown {
    const answer = view.qrisAnswer()
    if (!shown || shown.session !== sheet.session() || !answer) return undefined
    const { session, row, then } = shown
    if (!answer.verified && !isSeen(row)) return view.refuseQris(t('qris.tickFirst'))
    if (answer.verified) {
      row.reference = answer.reference.trim().slice(0, MAX_REFERENCE)
      sheet.inHand.seen(row, session)
      // What is tapped next is about the next guest.
      session.activeId = session.rows.find((other) => !isThere(other))?.id ?? row.id
    } else sheet.inHand.wentBack(row)
    view.closeQris()
    sheet.paint()
    if (!answer.verified) return undefined
    if (then) return then()
    // What the next guest pays by is still theirs to say.
    const isSaid = session.rows.every((each) => each.picked || isThere(each) || !each.amount)
    const isCovered = sum(session.rows, (each) => each.amount) >= payDue(session)
    return isSaid && isCovered ? view.submit() : sheet.othersPay(row)
  }

  return { show, confirm }
}
