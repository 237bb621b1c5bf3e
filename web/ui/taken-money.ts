import { findById } from '../../shared/core/validate.ts'
import { surchargeFor } from '../../shared/sale/payment-rules.ts'
import { surchargeRate } from '../../shared/sale/settlement.ts'
import type { PaymentMethod } from '../../shared/schemas/payment-methods.ts'
import type { SheetListener } from '../client/client.ts'
import { formatNumber, t } from '../i18n.ts'
import { formText } from './forms.ts'
import { nameAmount } from './submit-amount.ts'

/** The fields of an amount, and of the way by which it comes. */
const ONE = [{ amount: 'amount', method: 'methodId' }] as const

/** A sheet that takes money names all of it on its button: a method with a fee collects that beside the amount. */
export function namesTaken(
  methods: () => readonly PaymentMethod[],
  money: (amount: number) => string,
  fields: ReadonlyArray<{ amount: string; method: string }> = ONE,
) {
  function tell(form: HTMLFormElement | null): void {
    if (!form) return
    let whole = 0
    for (const names of fields) {
      const amount = Math.max(0, Number(formText(form, names.amount)) || 0)
      const method = findById(methods(), formText(form, names.method))
      const fee = surchargeFor(method, amount)
      whole += amount + fee
      const line = form.querySelector(`[data-fee="${names.method}"]`)
      const rate = formatNumber(method ? surchargeRate(method) : 0)
      if (line)
        line.textContent = fee ? t('checkout.feeLine', { rate, fee: money(fee), charge: money(amount + fee) }) : ''
    }
    nameAmount(form, whole > 0 ? money(whole) : '')
  }
  const on = fields.map(({ amount, method }) => `[name="${amount}"], [name="${method}"]`).join(', ')
  const input: readonly SheetListener[] = [{ on, run: ({ form }) => tell(form) }]
  return { tell, input }
}
