import { nameOfStore } from '../../shared/state/store-name.ts'
import type { ActionTable, Client } from '../client/client.ts'
import { moneyShift } from '../client/money-shift.ts'
import { isMediaRef } from '../device/media.ts'
import { askShop } from '../device/own-answer.ts'
import { MEDIA_CACHE } from '../device/updates/offline-worker.ts'
import { t } from '../i18n.ts'
import { BACK } from '../shell/layer.ts'
import { field, switchRow } from '../ui/fields.ts'
import { html } from '../ui/html.ts'
import { appBar, primary } from '../ui/kit.ts'
import { notice } from '../ui/states.ts'
import type { Completion, CompletionDeps } from './complete-sale.ts'
import { isAllSaid, onTopOf } from './pay-amounts.ts'
import type { PayRows } from './pay-rows.ts'
import {
  firstGap,
  isManualQris,
  isSeen,
  isThere,
  MAX_REFERENCE,
  type PayRow,
  type PaySession,
  rowMethod,
  type ShownSheet,
} from './pay-session.ts'
import { payFigures } from './rehearsal.ts'

/** Keeps pictures of the shop's own codes on this device: the first guest who scans one may stand where no network is. */
export async function keepCodes({ envelope, mediaSrc }: Pick<Client, 'envelope' | 'mediaSrc'>): Promise<void> {
  const photos = await globalThis.caches?.open(MEDIA_CACHE)
  for (const { active, qrImage } of envelope?.state.paymentMethods ?? []) {
    const address = mediaSrc(qrImage)
    if (!photos || !active || !isMediaRef(qrImage) || (await photos.match(address))) continue
    const picture = await askShop(address)
    if (picture.ok) await photos.put(address, picture)
  }
}

/** The shop's own code, large enough to scan across the counter, and the cashier's word that the money came. */

export function createQris(
  client: Pick<Client, 'state' | 'page' | 'money' | 'mediaSrc' | 'currentShift'>,
  { view, inHand }: Pick<CompletionDeps, 'view' | 'inHand'>,
  /** The payment sheet, over which the code lies. */
  sheet: ShownSheet & PayRows & Completion,
) {
  const { money } = client
  let shown: { session: PaySession; row: PayRow; then?: (() => unknown) | undefined } | undefined

  /** Shows the code of a payment. Once its money was seen, `then` goes on, if somebody was about to pay. */
  function showQris(session: PaySession, row: PayRow, then?: () => unknown): void {
    const method = rowMethod(session, row)
    if (!method) return
    shown = { session, row, then }
    if (!isThere(row)) sheet.keepToDue(row)
    const { settings } = client.state
    const shop = settings.businessName || nameOfStore(client.state, client.page.activeStore)
    const image = client.mediaSrc(method.qrImage)
    const fee = payFigures(session).rows[session.rows.indexOf(row)]?.fee ?? 0
    const tip = onTopOf(session, row)
    const total = row.amount + fee
    const asked = money(total + tip)
    const verified = isSeen(row)
    // What this payment lacks is said before the guest has paid, and has left with the phone that proves it.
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

  /** A code asks for money: the shop takes the sale, and a manager what is theirs to agree to, before anybody sees it. */
  async function askByCode(session: PaySession, row: PayRow): Promise<void> {
    // Where the shift was closed elsewhere, the sale would be refused after the guest has paid.
    moneyShift(client)
    // Nobody scans a code for nothing: how much is paid this way is said first.
    if (!row.amount) return view.focusAmount(row.id)
    if (!(await sheet.isUpToDate(session)) || sheet.refusal(session)) return
    await sheet.rehearse(session)
    // Meanwhile the guest may have chosen another way to pay.
    if (session.rows.includes(row) && isManualQris(rowMethod(session, row))) showQris(session, row)
  }

  function confirm(): unknown {
    const answer = view.qrisAnswer()
    if (!shown || shown.session !== sheet.session() || !answer) return undefined
    const { session, row, then } = shown
    if (!answer.verified && !isSeen(row)) return view.refuseQris(t('qris.tickFirst'))
    if (answer.verified) {
      row.reference = answer.reference.trim().slice(0, MAX_REFERENCE)
      inHand.recordSeen(row, session)
      // What is tapped next is about the next guest.
      session.activeId = session.rows.find((other) => !isThere(other))?.id ?? row.id
    } else inHand.clearPayment(row)
    view.closeQris()
    sheet.paint()
    if (!answer.verified) return undefined
    if (then) return then()
    return isAllSaid(session) ? view.submit() : sheet.keepShare(row)
  }

  const actions: ActionTable = {
    'qris-show'({ dataset }) {
      const [session, row] = [sheet.session(), sheet.rowNamed(dataset.id)]
      if (!session || !row) return undefined
      if (isSeen(row)) return showQris(session, row)
      sheet.setPayRow(row.id)
      return askByCode(session, row)
    },
    'qris-back': view.closeQris,
    'qris-confirm': confirm,
  }

  return { showQris, askByCode, actions }
}
