import { isOpenShift } from '../../shared/access/predicates.ts'
import { rowById } from '../../shared/core/row-index.ts'
import { findById } from '../../shared/core/validate.ts'
import { type ReceiptRecord, receiptNumber } from '../../shared/documents/source.ts'
import { refundedSoFar } from '../../shared/receipts/refund-status.ts'
import type { ReceiptRow } from '../../shared/receipts/rows.ts'
import { tipEligible } from '../../shared/sale/payment-rules.ts'
import { hasPooledTips, tipsEnabled } from '../../shared/sale/payment-tips.ts'
import type { ActionTable, Client } from '../client/client.ts'
import { receiptShift } from '../client/money-shift.ts'
import { otherShopName } from '../client/other-shop.ts'
import { t } from '../i18n.ts'
import { FieldError } from '../shell/form-check.ts'
import { openFormLayer } from '../shell/form-layer.ts'
import { activeStaff } from '../ui/active-staff.ts'
import { field } from '../ui/fields.ts'
import { formText, formValues } from '../ui/forms.ts'
import { type Content, html } from '../ui/html.ts'
import { ghost } from '../ui/kit.ts'

/** Adds a tip to a finished sale, as written on a card slip. */

const MAX_NOTE = 300

interface TipLaterDeps {
  document: Document
  /** Shows the receipt again, with the change if the sale has just ended. */
  backToReceipt(id: string): void
}

export function createTipLater(
  client: Pick<
    Client,
    | 'state'
    | 'page'
    | 'envelope'
    | 'money'
    | 'command'
    | 'can'
    | 'canView'
    | 'role'
    | 'currentShift'
    | 'toast'
    | 'errorText'
  >,
  { document, backToReceipt }: TipLaterDeps,
) {
  function tipLaterOK(sale: ReceiptRow | undefined): boolean {
    return (
      sale?.type === 'SALE' &&
      !sale.archived &&
      sale.total > 0 &&
      client.can('sale.complete') &&
      !otherShopName(client, sale) &&
      tipsEnabled(client.state, sale.storeId) &&
      !refundedSoFar(client.state, sale.id).some((refund) => refund.void || refund.tip)
    )
  }

  const button = ({ id }: Pick<ReceiptRecord, 'id'>): Content =>
    tipLaterOK(rowById(client.state.sales, id)) && ghost(t('tip.add'), 'tip-add', { id, icon: 'cash', small: true })

  /** Opens the form for a tip that a finished sale got later. */
  function tipLater(id: string): void {
    const { state, money } = client
    const sale = rowById(state.sales, id)
    if (!sale || !tipLaterOK(sale)) throw new Error(t('error.TIP_INVALID'))
    const shift = client.currentShift()
    // Refused before the form opens: after the shift, only managers may add tips.
    if (client.role() === 'cashier' && sale.shiftId !== shift?.id) throw new Error(t('error.TIP_WINDOW_CLOSED'))
    // Cash tips need an open shift.
    const methods = state.paymentMethods.filter(
      (method) => method.active !== false && tipEligible(method) && (shift || method.type !== 'cash'),
    )
    const first = methods.find(({ type }) => type === 'cash') ?? methods[0]
    if (!first) throw new Error(t('error.SHIFT_REQUIRED'))
    const team = activeStaff({ state }).map(({ id, name }) => ({ id, name: name || id }))
    openFormLayer(document, {
      id: 'tip-sheet',
      title: t('tip.later'),
      errorText: client.errorText,
      submit: t('tip.add'),
      subtitle: `${t('tip.sale', { number: receiptNumber(sale) })} · ${money(sale.total)}`,
      body: html`${field('amount', t('tip.amount'), '', 'number', { money: true, min: 1, required: true, className: 'tf-large' })}${field(
        'methodId',
        t('tip.method'),
        first.id,
        'select',
        { options: methods },
      )}${
        !hasPooledTips(state, sale.storeId) &&
        field('staffId', t('tip.who'), '', 'select', { options: [{ id: '', name: t('tip.noStaff') }, ...team] })
      }${field('note', t('tip.note'), '', 'text', { attrs: { maxlength: MAX_NOTE } })}`,
      async send(form) {
        const [methodId, staffId] = [formText(form, 'methodId'), formText(form, 'staffId')]
        const amount = Math.floor(Number(formValues(form).amount))
        if (!(amount > 0)) throw new FieldError('amount', t('error.TIP_INVALID'))
        const note = formText(form, 'note')
        // Once the sale's shift is closed, cash goes into the drawer that also pays refunds.
        const isClosed = sale.shiftId && !isOpenShift(findById(state.shifts, sale.shiftId))
        const isCash = findById(methods, methodId)?.type === 'cash'
        await client.command('sale.tip', {
          saleId: id,
          methodId,
          amount,
          ...(isClosed && isCash && receiptShift(client, sale)),
          ...(staffId && { staff: [{ staffId }] }),
          ...(note && { note }),
        })
        client.toast(t('tip.added'))
        backToReceipt(id)
      },
    })
  }

  const actions: ActionTable = { 'tip-add': ({ dataset }) => tipLater(dataset.id ?? '') }
  return { button, actions }
}
