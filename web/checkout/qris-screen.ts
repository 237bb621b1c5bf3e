import { nameOfStore } from '../../shared/state/store-name.ts'
import type { ActionTable, Client } from '../client/client.ts'
import { requireOpenShift } from '../client/money-shift.ts'
import { isMediaRef } from '../device/media.ts'
import { askShop } from '../device/shop-answer.ts'
import { MEDIA_CACHE } from '../device/updates/offline-worker.ts'
import { t } from '../i18n.ts'
import { BACK_BUTTON } from '../shell/layer.ts'
import { field, switchRow } from '../ui/fields.ts'
import { html } from '../ui/html.ts'
import { appBar, primary } from '../ui/kit.ts'
import { notice } from '../ui/states.ts'
import type { Completion, CompletionDeps } from './complete-sale.ts'
import { isReadyToSubmit, tipAmount } from './pay-amounts.ts'
import type { PayRows } from './pay-rows.ts'
import {
  type CheckoutSheet,
  findIncompleteRow,
  isManualQris,
  isReceived,
  isSeen,
  MAX_REFERENCE,
  type PayRow,
  type PaySession,
  rowMethod,
} from './pay-session.ts'
import { payFigures } from './rehearsal.ts'

/** Stores the pictures of the shop's own codes on this device, so that they can be shown offline. */
export async function cacheQrisImages({ envelope, mediaSrc }: Pick<Client, 'envelope' | 'mediaSrc'>): Promise<void> {
  const cache = await globalThis.caches?.open(MEDIA_CACHE)
  for (const { active, qrImage } of envelope?.state.paymentMethods ?? []) {
    const address = mediaSrc(qrImage)
    if (!cache || !active || !isMediaRef(qrImage) || (await cache.match(address))) continue
    const picture = await askShop(address)
    if (picture.ok) await cache.put(address, picture)
  }
}

/** Shows the shop's own QRIS code, which guests scan, and lets the cashier confirm the payment. */

export function createQris(
  client: Pick<Client, 'state' | 'page' | 'money' | 'mediaSrc' | 'currentShift'>,
  { view, inHand }: Pick<CompletionDeps, 'view' | 'inHand'>,
  sheet: CheckoutSheet & PayRows & Completion,
) {
  const { money } = client
  let shownPayment: { session: PaySession; row: PayRow; then?: (() => unknown) | undefined } | undefined

  /** Shows the code of a payment. `then` is called after the confirmation, if the sale was being submitted. */
  function showQris(session: PaySession, row: PayRow, then?: () => unknown): void {
    const method = rowMethod(session, row)
    if (!method) return
    if (!isReceived(row)) sheet.limitToDue(row)
    // Others have paid the bill meanwhile.
    if (!row.amount) return
    shownPayment = { session, row, then }
    const { settings } = client.state
    const shop = settings.businessName || nameOfStore(client.state, client.page.activeStore)
    const image = client.mediaSrc(method.qrImage)
    const fee = payFigures(session).rows[session.rows.indexOf(row)]?.fee ?? 0
    const tip = tipAmount(session, row)
    const total = row.amount + fee
    const amountText = money(total + tip)
    const isVerified = isSeen(row)
    // Shown before the guest pays, and leaves with the phone that has the proof.
    const incomplete = findIncompleteRow(session, [row])
    const reference = { autocomplete: 'off', attrs: { maxlength: MAX_REFERENCE } }
    view.openQris(html`<section id="qris-screen" class="qris-screen" tabindex="-1" role="dialog" aria-modal="true" aria-label="${method.name}">
    ${appBar({ title: method.name, subtitle: shop, leading: { action: 'qris-back', label: t('qris.back'), attrs: BACK_BUTTON } })}
    <div class="qris-body">
      <div class="qris-amount amount">${amountText}</div>
      ${tip > 0 && html`<p class="muted">${t('tip.withTip', { total: money(total), tip: money(tip) })}</p>`}
      ${fee > 0 && html`<p class="muted">${t('checkout.feeIncluded', { fee: money(fee) })}</p>`}
      ${image ? html`<img class="qris-code" src="${image}" alt="${t('qris.alt')}">` : notice(t('qris.noImage'), 'warn')}
      <p class="muted">${t(isVerified ? 'qris.untick' : 'qris.hint')}</p>
      ${incomplete && notice(t('qris.askedNext', { what: incomplete.why }), 'warn')}
      <div class="qris-check">
        ${switchRow({ label: t('qris.verifiedLabel'), name: 'qrisVerified', checked: isVerified })}
        ${field('qrisReference', t('qris.reference'), row.reference, 'text', reference)}
        <p id="qris-error" class="modal-error" role="alert" hidden></p>
        ${primary(isVerified ? t('common.save') : html`${t('qris.confirm')} <span class="amount">${amountText}</span>`, 'qris-confirm')}
      </div>
    </div></section>`)
  }

  /** Shows the code only after the sale was tried and approved, since a guest may pay as soon as they see it. */
  async function requestByQris(session: PaySession, row: PayRow): Promise<void> {
    // If the shift was closed elsewhere, the sale would be refused after the guest has paid.
    requireOpenShift(client)
    // The amount has to be typed before the code is shown.
    if (!row.amount) return view.focusAmount(row.id)
    if (!(await sheet.syncSheet(session)) || sheet.refusal(session)) return
    if (!(await sheet.approveSale(session))) return
    // The method may have been changed meanwhile.
    if (session.rows.includes(row) && isManualQris(rowMethod(session, row))) showQris(session, row)
  }

  /** Stores what the cashier has ticked. Once the money is confirmed, goes on with the sale, or books a share. */
  function confirm(): unknown {
    const answer = view.qrisAnswer()
    if (!shownPayment || shownPayment.session !== sheet.session() || !answer) return undefined
    const { session, row, then } = shownPayment
    if (!answer.verified && !isSeen(row)) return view.showQrisRefusal(t('qris.tickFirst'))
    if (answer.verified) {
      row.reference = answer.reference.trim().slice(0, MAX_REFERENCE)
      inHand.recordSeen(row, session)
      // Selects the next guest's payment.
      session.activeId = session.rows.find((other) => !isReceived(other))?.id ?? row.id
    } else inHand.clearPayment(row)
    view.closeQris()
    sheet.paint()
    if (!answer.verified) return undefined
    if (then) return then()
    return isReadyToSubmit(session) ? view.submit() : sheet.bookShare(row)
  }

  const actions: ActionTable = {
    'qris-show'({ dataset }) {
      const [session, row] = [sheet.session(), sheet.findRow(dataset.id)]
      if (!session || !row) return undefined
      if (isSeen(row)) return showQris(session, row)
      sheet.setPayRow(row.id)
      return requestByQris(session, row)
    },
    'qris-back': view.closeQris,
    'qris-confirm': confirm,
  }

  return { showQris, requestByQris, actions }
}
