/*
 * Renders the deposit fields of an order form and reads the payments back from them. depositFields
 * proposes an amount from the selected policy and returns, with the markup, a listener that the
 * sheet must attach for the proposal to follow the policy. readPayments turns the pairs of amount
 * and method into rows, and updateSubmitTotal refreshes the submit total from the same pairs. The
 * names in DEPOSIT_FIELDS tie these parts together, so they must match the names used in the
 * markup.
 */
import { roundCash } from '../../shared/core/money.ts'
import { findById } from '../../shared/core/validate.ts'
import { orderSettings, policyDeposit, policyList } from '../../shared/orders/settings.ts'
import { storeCashRounding } from '../../shared/sale/cash-rounding.ts'
import type { State } from '../../shared/state/model.ts'
import type { Client, SheetListener } from '../client/client.ts'
import { t } from '../i18n.ts'
import { colleagueDrawer, type DrawerNameClient } from '../ui/colleague-drawer.ts'
import { field } from '../ui/fields.ts'
import { formText } from '../ui/forms.ts'
import { html } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { methodChoice } from '../ui/method-choice.ts'
import { createSubmitTotal } from '../ui/submit-total.ts'
import { depositMethods } from './order-deposit.ts'

/** Fields of a new order for its terms and its deposit. */

const DEPOSIT_FIELDS = [
  { amount: 'depositAmount', method: 'methodId' },
  { amount: 'depositAmount2', method: 'methodId2' },
]

/**
 * An empty field counts as 0, which makes readPayments leave its row out.
 */
const typedAmount = (form: HTMLFormElement, name: string) => Number(formText(form, name) || 0)

/** Rounds up to an amount that can be paid in coins, unless that exceeds the order's total. */
export function roundDeposit(state: Pick<State, 'stores'>, storeId: string, deposit: number, total: number): number {
  // With a step of 500, a deposit of 133,403 becomes 133,500. For a deposit of 444,675 on a total
  // of 444,675, rounding would give 445,000, so the exact amount is kept.
  const rounded = roundCash(deposit, storeCashRounding(state, storeId)?.step, 'up')
  return rounded > total ? deposit : rounded
}

export function createOrderTerms(client: DrawerNameClient & Pick<Client, 'money' | 'page'>, document: Document) {
  const { money } = client
  // Looked up anew on each call, because the markup is made before its form is in the document. It
  // can be null, which the callers here allow for.
  const form = () => document.querySelector<HTMLFormElement>('#modal-form')

  const findPolicy = (id: string) => findById(policyList(client.state), id)
  // A policy that can't be found asks for no deposit.
  const requiredDeposit = (policyId: string, total: number) => {
    const policy = findPolicy(policyId)
    return policy ? policyDeposit(policy, total) : 0
  }
  const depositText = (amount: number) =>
    amount > 0 ? t('orders.depositAsked', { amount: money(amount) }) : t('orders.depositFree')

  // The payment methods are passed as a function, so they are read from the state at the time of
  // use.
  const submitTotal = createSubmitTotal(() => client.state.paymentMethods, money, DEPOSIT_FIELDS)
  const updateSubmitTotal = () => submitTotal.updateTotal(form())

  // Rows without a positive amount are dropped, so a form with no deposit gives an empty list. A
  // fraction such as 1000.5 throws. The first pair stays ahead of the second.
  function readPayments(form: HTMLFormElement) {
    const rows = DEPOSIT_FIELDS.map(({ amount, method }) => {
      return { methodId: formText(form, method), amount: typedAmount(form, amount) }
    }).filter(({ amount }) => amount > 0)
    if (rows.some(({ amount }) => !Number.isInteger(amount))) throw new Error(t('checkout.positive'))
    return rows
  }

  function depositFields(total: number) {
    const methods = depositMethods(client)
    const policies = policyList(client.state)
    // Falls back from the default policy to the first of the list and, if there are no policies,
    // to an empty id.
    const policyId = (findPolicy(orderSettings(client.state).defaultPolicyId) ?? policies[0])?.id ?? ''
    const proposedDeposit = (required: number) => roundDeposit(client.state, client.page.activeStore, required, total)
    // The last amount proposed. updateProposal compares the field with it, so it has to move on
    // with each change of policy, even when the field keeps a typed amount.
    let proposed = proposedDeposit(requiredDeposit(policyId, total))
    const policy =
      policies.length > 1 &&
      html`<div data-order-policy>${field('policyId', t('orders.policy'), policyId, 'select', {
        options: policies.map(({ id, name }) => ({ id, name: name || t('orders.policy.default') })),
      })}</div>`
    const fields = html`<h3>${t('orders.group.deposit')}</h3>${policy}<p class="muted" data-order-policy-help>${depositText(requiredDeposit(policyId, total))}</p>
      ${field('depositAmount', t('orders.depositAmount'), proposed || '', 'number', { money: true, min: 0, help: t('orders.depositHelp') })}${methodChoice('methodId', methods)}
      <details class="fold"><summary>${uiIcon('plus')}${t('orders.depositAmount2')}</summary>${field('depositAmount2', t('orders.depositAmount2'), '', 'number', { money: true, min: 0 })}${methodChoice('methodId2', methods, (methods[1] ?? methods[0])?.id)}</details>${colleagueDrawer(client)}`
    /** The proposal in the field follows the terms. Any other amount was typed, and stays. */
    const updateProposal: SheetListener['run'] = ({ value }) => {
      const required = requiredDeposit(value, total)
      const nextProposal = proposedDeposit(required)
      const input = form()?.querySelector<HTMLInputElement>('[name="depositAmount"]')
      // If 133,500 was proposed and still stands in the field, the new proposal replaces it; a
      // typed 200,000 stays. An empty field compares as 0, and a proposal of 0 is written as an
      // empty field.
      if (input && Number(input.value || 0) === proposed) input.value = nextProposal ? String(nextProposal) : ''
      proposed = nextProposal
      const help = form()?.querySelector('[data-order-policy-help]')
      if (help) help.textContent = depositText(required)
      // Setting a value from code fires no input event, so the total must be refreshed here.
      updateSubmitTotal()
    }
    return { fields, change: { on: '[name="policyId"]', run: updateProposal } }
  }

  return { depositFields, readPayments, updateSubmitTotal, input: submitTotal.input }
}
