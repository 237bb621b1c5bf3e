import type { Client } from '../app/client.ts'
import { field, switchRow } from '../ui/fields.ts'
import { html, type Markup } from '../ui/html.ts'
import { appBar, primary } from '../ui/kit.ts'
import { notice } from '../ui/states.ts'

export interface QrisPayment {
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
export function qrisScreen(payment: QrisPayment, { t, money }: Pick<Client, 't' | 'money'>): Markup {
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
      <p class="muted">${t('qris.hint')}</p>
      <div class="qris-check">
        ${switchRow({ label: t('qris.verifiedLabel'), name: 'qrisVerified', checked: verified })}
        ${field('qrisReference', t('qris.reference'), reference, 'text', { autocomplete: 'off', attrs: { maxlength: 120 } })}
        <p id="qris-error" class="modal-error" role="alert" hidden></p>
        ${primary(html`${t('qris.confirm')} <span class="amount">${asked}</span>`, 'qris-confirm')}
      </div>
    </div></section>`
}
