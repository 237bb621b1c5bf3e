/*
 * Adds up the amounts in a form with the fees of the chosen payment methods, and writes the sum on
 * the submit button. `input` recomputes it on events from these fields, and `updateTotal` does the
 * same when called directly. Each run reads the form and `methods()` anew, so no total is stored
 * between runs.
 */
import { findById } from '../../shared/core/validate.ts'
import { surchargeFor } from '../../shared/sale/payment-rules.ts'
import { surchargeRate } from '../../shared/sale/settlement.ts'
import type { PaymentMethod } from '../../shared/schemas/payment-methods.ts'
import type { SheetListener } from '../client/client.ts'
import { formatNumber, t } from '../i18n.ts'
import { formText } from './forms.ts'
import { setSubmitAmount } from './submit-amount.ts'

const DEFAULT_FIELDS = [{ amount: 'amount', method: 'methodId' }] as const

/** Keeps the total on the submit button in step with the fields, including the payment method's fee. */
export function createSubmitTotal(
  methods: () => readonly PaymentMethod[],
  money: (amount: number) => string,
  fields: ReadonlyArray<{ amount: string; method: string }> = DEFAULT_FIELDS,
) {
  function updateTotal(form: HTMLFormElement | null): void {
    if (!form) return
    let total = 0
    for (const names of fields) {
      // Text that isn't a number counts as 0, and so does a negative amount.
      const amount = Math.max(0, Number(formText(form, names.amount)) || 0)
      const method = findById(methods(), formText(form, names.method))
      const fee = surchargeFor(method, amount)
      // An amount of 100 with a fee of 3 adds 103.
      total += amount + fee
      const line = form.querySelector(`[data-fee="${names.method}"]`)
      const rate = formatNumber(method ? surchargeRate(method) : 0)
      if (line)
        line.textContent = fee ? t('checkout.feeLine', { rate, fee: money(fee), charge: money(amount + fee) }) : ''
    }
    // At zero the empty text takes the amount off the button.
    setSubmitAmount(form, total > 0 ? money(total) : '')
  }
  const selector = fields.map(({ amount, method }) => `[name="${amount}"], [name="${method}"]`).join(', ')
  const input: readonly SheetListener[] = [{ on: selector, run: ({ form }) => updateTotal(form) }]
  return { updateTotal, input }
}
