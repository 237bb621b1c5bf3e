/*
 * Voids a whole sale through one sheet. `voidSale` first throws if the sale can't be voided, then
 * plans the refund, shows it and asks for a reason. Choosing another method plans and draws the
 * refund again, and submitting plans it once more for the chosen way before `recordRefund` gets
 * the data. The parts shared with other refunds come in through `RefundFlow`.
 */
import { AS_PAID, planRefund, remainingRefundPayments } from '../../shared/checkout/way-back.ts'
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
import { allRefundEntries, refundMethods } from './refund-data.ts'
import { type RefundFlow, requireSale } from './refund-flow.ts'
import type { createVoidRules } from './void-rules.ts'

const REASON = 'reasonId'

export interface VoidDeps
  extends Pick<Reasons, 'reasonChoices' | 'readReason'>,
    Pick<ReturnType<typeof createVoidRules>, 'canVoid'> {}

/** Voids a recorded sale as a whole. */
export function createVoidSheet(
  client: Pick<Client, 'state' | 'now' | 'money' | 'showModal'>,
  deps: VoidDeps,
  { openWayFilter, methodField, refundRows, cashText, showRefund, refundPayments, recordRefund }: RefundFlow,
) {
  /** Opens the sheet that asks for the reason, and then voids the sale. */
  function voidSale(id: string | undefined): void {
    const { state } = client
    const sale = requireSale(state, id)
    if (!deps.canVoid(sale)) throw new Error(t('error.VOID_NOT_ALLOWED'))
    // A tip can only be refunded as money, but this sale was paid with a debt, a deposit or a balance.
    const isTipped = saleTipTotal(state, sale) > 0
    // `every` is also true for an empty list, so a tipped sale with nothing left to pay back stops
    // here too.
    if (isTipped && remainingRefundPayments(state, sale, client.now()).rows.every(isCredit))
      throw new Error(t('voids.tipStays'))
    const lines = allRefundEntries(sale)
    // The first drawing, each change of method and the submit all plan through this function, so
    // they differ only in `way` and in the time, which is read anew on each call.
    const refundBy = (way: string) => planRefund(state, sale, { lines, way, at: client.now(), voided: true })
    const methods = refundMethods(state, sale, t, client.now(), openWayFilter(state, sale, lines, true))
    // `AS_PAID` applies where the sheet offers no choice of method. Otherwise the preselected
    // method is planned, so that the rows first shown match the field.
    const defaultWay = methods.needsOtherMethod ? methods.selected : AS_PAID
    const refund = refundBy(defaultWay)
    const text = t('voids.saleNotice', { number: receiptNumber(sale), total: client.money(listedTotal(sale)) })
    const note = { full: true, attrs: { maxlength: MAX_REASON_NOTE } }
    const body = html`${notice(text, 'warn')}${sale.engagementId && html`<p>${t('voids.orderClosed')}</p>`}${methods.needsOtherMethod && methodField(sale, methods)}
      <h3 class="refund-title">${t('refund.back')}</h3><div class="refund-back" data-refund-back role="status">${refundRows(sale, refund, true)}</div>
      ${deps.reasonChoices('void', REASON)}${field('reasonNote', t('reasons.note'), '', 'text', note)}`

    async function submit(form: HTMLFormElement): Promise<void> {
      const values = formValues(form)
      const reason = deps.readReason(values, REASON)
      const note = String(values.reasonNote ?? '').trim()
      // The form has no `refundMethod` if the method field wasn't drawn, and the default way then
      // holds.
      const way = String(values.refundMethod ?? defaultWay)
      // Sent explicitly, since another till may have changed the payment methods meanwhile.
      const payments = refundPayments(sale, refundBy(way), way)
      // A void gives back the tip in any case. With `refundTip`, its approval includes it.
      const tip = isTipped && { refundTip: true }
      // Parts that don't apply add no key: spreading `false` or an empty string gives nothing. A
      // note of only spaces is trimmed to an empty one and left out.
      const data = { void: true, lines, ...payments, ...tip, ...reason, ...(note && { note }) }
      await recordRefund(sale, state, data, t('voids.saleDone'))
    }
    // The amount on the button starts from the plan for the default way, like the rows in the
    // body. A change of method passes a new plan to `showRefund`.
    client.showModal(t('voids.saleTitle'), body, submit, {
      kind: 'sheet',
      cta: true,
      danger: true,
      submit: t('voids.saleSubmit'),
      amount: cashText(refund),
      name: 'reason-sheet',
      change: [
        { on: '[name="refundMethod"]', run: ({ form, value }) => showRefund(form, sale, refundBy(value), true) },
      ],
    })
  }

  return voidSale
}
