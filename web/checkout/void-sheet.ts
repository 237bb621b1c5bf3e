import { AS_PAID, openRefundWays, planRefund } from '../../shared/checkout/way-back.ts'
import { receiptNumber } from '../../shared/documents/source.ts'
import { listedTotal } from '../../shared/receipts/receipt-lists.ts'
import { isCredit } from '../../shared/receipts/records.ts'
import { saleTipTotal } from '../../shared/sale/tips.ts'
import { MAX_REASON_NOTE } from '../../shared/state/reasons.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import type { Reasons } from '../till/reasons.ts'
import { field } from '../ui/fields.ts'
import { formValues } from '../ui/forms.ts'
import { html } from '../ui/html.ts'
import { notice } from '../ui/states.ts'
import { type GivingBack, saleNamed } from './giving-back.ts'
import { refundMethods, wholeSale } from './refund-data.ts'
import type { createVoidRules } from './void-rules.ts'

const REASON = 'reasonId'

export interface VoidDeps
  extends Pick<Reasons, 'reasonChoices' | 'readReason'>,
    Pick<ReturnType<typeof createVoidRules>, 'canVoid'> {}

/** Takes back a recorded sale as a whole, as if nobody had made it. */
export function createVoidSheet(
  client: Pick<Client, 'state' | 'now' | 'money' | 'showModal'>,
  deps: VoidDeps,
  { opens, viaField, backRows, amountOf, showBack, paymentsOf, recorded }: GivingBack,
) {
  function voidSale(id: string | undefined): void {
    const { state } = client
    const sale = saleNamed(state, id)
    if (!deps.canVoid(sale)) throw new Error(t('error.VOID_NOT_ALLOWED'))
    // A tip goes back as money, and this sale was paid with nothing but a debt, a deposit or a balance.
    const isTipped = saleTipTotal(state, sale) > 0
    if (isTipped && openRefundWays(state, sale, client.now()).rows.every(isCredit)) throw new Error(t('voids.tipStays'))
    const lines = wholeSale(sale)
    const backBy = (by: string) => planRefund(state, sale, { lines, by, at: client.now(), voided: true })
    const methods = refundMethods(state, sale, t, client.now(), opens(state, sale, lines, true))
    const usual = methods.qris ? methods.selected : AS_PAID
    const back = backBy(usual)
    const about = t('voids.saleNotice', { number: receiptNumber(sale), total: client.money(listedTotal(sale)) })
    const note = { full: true, attrs: { maxlength: MAX_REASON_NOTE } }
    const body = html`${notice(about, 'warn')}${sale.engagementId && html`<p>${t('voids.orderClosed')}</p>`}${methods.qris && viaField(sale, methods)}
      <h3 class="refund-title">${t('refund.back')}</h3><div class="refund-back" data-refund-back role="status">${backRows(sale, back, true)}</div>
      ${deps.reasonChoices('void', REASON)}${field('reasonNote', t('reasons.note'), '', 'text', note)}`

    async function submit(form: HTMLFormElement): Promise<void> {
      const values = formValues(form)
      const why = deps.readReason(values, REASON)
      const note = String(values.reasonNote ?? '').trim()
      const by = String(values.refundMethod ?? usual)
      // Named, for another till may have put the sale down to other methods meanwhile.
      const payments = paymentsOf(sale, backBy(by), by)
      const data = { void: true, lines, ...payments, ...why, ...(note && { note }) }
      await recorded(sale, state, data, t('voids.saleDone'))
    }
    client.showModal(t('voids.saleTitle'), body, submit, {
      kind: 'sheet',
      cta: true,
      danger: true,
      submit: t('voids.saleSubmit'),
      amount: amountOf(back),
      name: 'reason-sheet',
      change: [{ on: '[name="refundMethod"]', run: ({ form, value }) => showBack(form, sale, backBy(value), true) }],
    })
  }

  return voidSale
}
