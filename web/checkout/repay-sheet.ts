import { accountToCharge } from '../../shared/accounts/folios.ts'
import { findById } from '../../shared/core/validate.ts'
import { paymentProvider } from '../../shared/schemas/hooks.ts'
import { accountTitle } from '../../shared/value/about-line.ts'
import { chargeText, chargeTo } from '../accounts/account-words.ts'
import type { Client, OpensSheets } from '../client/client.ts'
import { sheetDone } from '../client/sheet-done.ts'
import { t } from '../i18n.ts'
import type { Reasons } from '../till/reasons.ts'
import { fieldGroup } from '../ui/fields.ts'
import { formValues } from '../ui/forms.ts'
import { html, joined } from '../ui/html.ts'
import { methodChoice } from '../ui/method-choice.ts'
import { notice } from '../ui/states.ts'
import { namesTaken } from '../ui/taken-money.ts'
import { saleNamed } from './giving-back.ts'
import { payMethods } from './open-session.ts'
import { repayment } from './refund-data.ts'
import type { createVoidRules } from './void-rules.ts'

const REASON = 'reasonId'

export interface RepayDeps
  extends Pick<Reasons, 'reasonChoices' | 'readReason'>,
    Pick<ReturnType<typeof createVoidRules>, 'canRepay'> {
  document: Document
  showReceipt(id: string): unknown
}

/** Corrects by which method a recorded sale was paid. */
export function createRepaySheet(
  client: Pick<Client, 'state' | 'page' | 'now' | 'money' | 'command' | 'uid' | OpensSheets>,
  deps: RepayDeps,
) {
  const { money } = client

  function repaySale(id: string | undefined): void {
    const sale = saleNamed(client.state, id)
    if (!deps.canRepay(sale)) throw new Error(t('error.REPAY_NOT_ALLOWED'))
    const methods = payMethods(client.state).filter(
      (method) => paymentProvider(method) === 'manual' && (method.type !== 'account' || sale.customerId),
    )
    // Once it is put down to an account, somebody is asked for it: who, and until when.
    const later = methods.find(({ type }) => type === 'account')
    const payer = later && sale.customerId && accountToCharge(client.state, sale.customerId, sale.storeId)
    const whom = payer && `${later.name}: ${joined([accountTitle(client.state, payer.id), chargeText(client, payer)])}`
    const used = new Set(sale.payments.map((row) => row.methodId))
    const first = methods.find((method) => !used.has(method.id)) ?? methods[0]
    const amounts = namesTaken(() => methods, money, [{ amount: 'repayAmount', method: 'repayMethod' }])
    const body = html`${notice(t('repay.help'))}<div class="checkout-total amount">${money(sale.total)}</div><input type="hidden" name="repayAmount" value="${sale.total}">
      ${fieldGroup(t('repay.method'), methodChoice('repayMethod', methods, first?.id), whom ? { help: whom } : {})}
      ${fieldGroup(t('repay.reason'), deps.reasonChoices('void', REASON))}`

    async function submit(form: HTMLFormElement): Promise<void> {
      const values = formValues(form)
      const why = deps.readReason(values, REASON)
      const method = findById(methods, values.repayMethod)
      if (!method) throw new Error(t('checkout.noMethod'))
      const charge = payer && method.type === 'account' && chargeTo(client, payer)
      const payments = [{ ...repayment(client.state, sale, method), ...charge }]
      await client.command('sale.repay', { id: client.uid(), saleId: sale.id, payments, ...why })
      sheetDone(client, t('repay.done'))
      await deps.showReceipt(sale.id)
    }
    const { input } = amounts
    client.showModal(t('repay.action'), body, submit, { cta: true, submit: t('repay.action'), input })
    amounts.tell(deps.document.querySelector('#modal-form'))
  }

  return repaySale
}
