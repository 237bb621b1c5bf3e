import { roundCash } from '../../shared/core/money.ts'
import { findById } from '../../shared/core/validate.ts'
import { orderSettings, policyDeposit, policyList } from '../../shared/orders/settings.ts'
import { storeCashRounding } from '../../shared/sale/cash-rounding.ts'
import type { State } from '../../shared/state/model.ts'
import type { Client, SheetListener } from '../client/client.ts'
import { t } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import { formText } from '../ui/forms.ts'
import { html } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { methodChoice } from '../ui/method-choice.ts'
import { createSubmitTotal } from '../ui/submit-total.ts'
import { depositMethods } from './order-deposit.ts'

/** On which terms an order is taken, and what is paid for it now. */

const PAID = [
  { amount: 'depositAmount', method: 'methodId' },
  { amount: 'depositAmount2', method: 'methodId2' },
]

const amountOf = (form: HTMLFormElement, name: string) => Number(formText(form, name) || 0)

/** A deposit is rounded up to an amount that can be paid in coins, and never above what the order costs. */
export function inCoins(state: Pick<State, 'stores'>, storeId: string, deposit: number, total: number): number {
  const rounded = roundCash(deposit, storeCashRounding(state, storeId)?.step, 'up')
  return rounded > total ? deposit : rounded
}

export function createOrderTerms(client: Pick<Client, 'state' | 'money' | 'page'>, document: Document) {
  const { money } = client
  const form = () => document.querySelector<HTMLFormElement>('#modal-form')

  const policyOf = (id: string) => findById(policyList(client.state), id)
  const asked = (id: string, total: number) => {
    const policy = policyOf(id)
    return policy ? policyDeposit(policy, total) : 0
  }
  const askedWords = (amount: number) =>
    amount > 0 ? t('orders.depositAsked', { amount: money(amount) }) : t('orders.depositFree')

  const taken = createSubmitTotal(() => client.state.paymentMethods, money, PAID)
  const showDeposit = () => taken.updateTotal(form())

  function payments(form: HTMLFormElement) {
    const rows = PAID.map(({ amount, method }) => {
      return { methodId: formText(form, method), amount: amountOf(form, amount) }
    }).filter(({ amount }) => amount > 0)
    if (rows.some(({ amount }) => !Number.isInteger(amount))) throw new Error(t('checkout.positive'))
    return rows
  }

  function draw(total: number) {
    const methods = depositMethods(client)
    const policies = policyList(client.state)
    const policyId = (policyOf(orderSettings(client.state).defaultPolicyId) ?? policies[0])?.id ?? ''
    /** What stands in the field by itself; anything else was typed, and stays. */
    const propose = (asks: number) => inCoins(client.state, client.page.activeStore, asks, total)
    let proposed = propose(asked(policyId, total))
    const policy =
      policies.length > 1 &&
      html`<div data-order-policy>${field('policyId', t('orders.policy'), policyId, 'select', {
        options: policies.map(({ id, name }) => ({ id, name: name || t('orders.policy.default') })),
      })}</div>`
    const fields = html`<h3>${t('orders.group.deposit')}</h3>${policy}<p class="muted" data-order-policy-help>${askedWords(asked(policyId, total))}</p>
      ${field('depositAmount', t('orders.depositAmount'), proposed || '', 'number', { money: true, min: 0, help: t('orders.depositHelp') })}${methodChoice('methodId', methods)}
      <details class="fold"><summary>${uiIcon('plus')}${t('orders.depositAmount2')}</summary>${field('depositAmount2', t('orders.depositAmount2'), '', 'number', { money: true, min: 0 })}${methodChoice('methodId2', methods, (methods[1] ?? methods[0])?.id)}</details>`
    const follow: SheetListener['run'] = ({ value }) => {
      const asks = asked(value, total)
      const next = propose(asks)
      const amount = form()?.querySelector<HTMLInputElement>('[name="depositAmount"]')
      if (amount && Number(amount.value || 0) === proposed) amount.value = next ? String(next) : ''
      proposed = next
      const help = form()?.querySelector('[data-order-policy-help]')
      if (help) help.textContent = askedWords(asks)
      showDeposit()
    }
    return { fields, change: { on: '[name="policyId"]', run: follow } }
  }

  return { draw, payments, showDeposit, input: taken.input }
}
