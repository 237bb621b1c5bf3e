/*
 * Opens a sheet to choose another payment method for one payment of a recorded sale, and sends the
 * result as `sale.repay`. The methods, the payer and the list of payments are worked out once when
 * the sheet opens, and the submit and change handlers use those same values. A payment is known by
 * its index in `sale.payments` throughout. The hidden `repayAmount` field feeds the total on the
 * submit button, so it has to follow the selected payment.
 */
import { accountToCharge } from '../../shared/accounts/folios.ts'
import { findById } from '../../shared/core/validate.ts'
import { paymentProvider } from '../../shared/schemas/hooks.ts'
import { accountTitle } from '../../shared/value/describe-move.ts'
import { chargeData, chargeText } from '../accounts/account-words.ts'
import type { Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { t } from '../i18n.ts'
import type { Reasons } from '../till/reasons.ts'
import { field, fieldGroup } from '../ui/fields.ts'
import { formValues } from '../ui/forms.ts'
import { html, joinFacts } from '../ui/html.ts'
import { methodChoice } from '../ui/method-choice.ts'
import { methodName } from '../ui/method-name.ts'
import { notice } from '../ui/states.ts'
import { createSubmitTotal } from '../ui/submit-total.ts'
import { payMethods } from './open-session.ts'
import { repayments } from './refund-data.ts'
import { requireSale } from './refund-flow.ts'
import type { createVoidRules } from './void-rules.ts'

const REASON = 'reasonId'

export interface RepayDeps
  extends Pick<Reasons, 'reasonChoices' | 'readReason'>,
    Pick<ReturnType<typeof createVoidRules>, 'canRepay'> {
  document: Document
  showReceipt(id: string): unknown
}

/** Corrects the payment method of a recorded sale. */
export function createRepaySheet(
  client: Pick<Client, 'state' | 'page' | 'now' | 'money' | 'command' | 'uid' | OpensSheets>,
  deps: RepayDeps,
) {
  const { money } = client

  /** Opens the sheet in which the right method is chosen. */
  function repaySale(id: string | undefined): void {
    const sale = requireSale(client.state, id)
    if (!deps.canRepay(sale)) throw new Error(t('error.REPAY_NOT_ALLOWED'))
    const methods = payMethods(client.state).filter(
      (method) => paymentProvider(method) === 'manual' && (method.type !== 'account' || sale.customerId),
    )
    // Charging an account shows who will pay, and when.
    const accountMethod = methods.find(({ type }) => type === 'account')
    // Falsy unless an account method is offered and the sale has a customer. The help text and the
    // submitted charge both use this payer, so the sheet names the account that will be charged.
    const payer = accountMethod && sale.customerId && accountToCharge(client.state, sale.customerId, sale.storeId)
    const accountHelp =
      payer && `${accountMethod.name}: ${joinFacts([accountTitle(client.state, payer.id), chargeText(client, payer)])}`
    const usedIds = new Set(sale.payments.map((row) => row.methodId))
    // Preselects a method that the sale hasn't used, since the recorded one was wrong. For a sale
    // paid in cash with cash and bank on offer, that is bank. If all were used, the first one is
    // taken.
    const first = methods.find((method) => !usedIds.has(method.id)) ?? methods[0]
    const amounts = createSubmitTotal(() => methods, money, [{ amount: 'repayAmount', method: 'repayMethod' }])
    const parts = sale.payments.map((row, index) => {
      return { id: String(index), name: `${methodName(client.state, row)} · ${money(row.amount)}` }
    })
    const figure =
      parts.length > 1
        ? field('repayPart', t('repay.part'), '0', 'select', { full: true, options: parts })
        : html`<div class="checkout-total amount">${money(sale.total)}</div>`
    // The hidden amount starts with the first payment, which matches the preselected part 0.
    const body = html`${notice(t('repay.help'))}${figure}<input type="hidden" name="repayAmount" value="${sale.payments[0]?.amount}">
      ${fieldGroup(t('repay.method'), methodChoice('repayMethod', methods, first?.id), accountHelp ? { help: accountHelp } : {})}
      ${fieldGroup(t('repay.reason'), deps.reasonChoices('void', REASON))}`

    async function submit(form: HTMLFormElement): Promise<void> {
      const values = formValues(form)
      const reason = deps.readReason(values, REASON)
      const method = findById(methods, values.repayMethod)
      // Throws before anything is sent if no offered method was chosen.
      if (!method) throw new Error(t('checkout.noMethod'))
      const charge = payer && method.type === 'account' && chargeData(client, payer)
      // A sale with one payment shows no select, so a missing value means index 0.
      const part = Number(values.repayPart ?? 0)
      const payments = repayments(client.state, sale, method, part)
      // Only the corrected payment gets the account data. For other methods `charge` is falsy, and
      // `Object.assign` then adds nothing.
      Object.assign(payments[part] ?? {}, charge)
      await client.command('sale.repay', { id: client.uid(), saleId: sale.id, payments, ...reason })
      // Runs only after the command has succeeded. If it fails, the sheet isn't finished and no
      // receipt is shown.
      finishSheet(client, t('repay.done'))
      await deps.showReceipt(sale.id)
    }
    const { input } = amounts
    function changePart({ form, value }: HTMLInputElement): void {
      const amount = form?.querySelector<HTMLInputElement>('[name="repayAmount"]')
      if (amount) amount.value = String(sale.payments[Number(value)]?.amount)
      // Setting a value from code fires no input event, so the total has to be updated here.
      amounts.updateTotal(form)
    }
    const change = [{ on: '[name="repayPart"]', run: changePart }]
    client.showModal(t('repay.action'), body, submit, { cta: true, submit: t('repay.action'), input, change })
    // The form exists only once the modal is shown, so the first total can't be set earlier.
    amounts.updateTotal(deps.document.querySelector('#modal-form'))
  }

  return repaySale
}
