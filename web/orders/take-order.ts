import { rowById } from '../../shared/core/row-index.ts'
import { findById, roundQuantity } from '../../shared/core/validate.ts'
import type { Engagement } from '../../shared/orders/rows.ts'
import { orderSettings, ordersEnabled, policyDeposit, policyList } from '../../shared/orders/settings.ts'
import { computeBasket } from '../../shared/sale/basket.ts'
import type { BasketLine } from '../../shared/sale/rows.ts'
import type { State } from '../../shared/state/model.ts'
import { findEngagement } from '../../shared/value/orders.ts'
import type { Client } from '../app/client.ts'
import { formatDate, t } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import { formText } from '../ui/forms.ts'
import { attributes, html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { methodChoice } from '../ui/method-choice.ts'
import { notice } from '../ui/states.ts'
import { nameAmount } from '../ui/submit-amount.ts'
import { depositMethods } from './order-deposit.ts'
import { dayAhead, numbered } from './order-words.ts'

/** Turns the basket into an order for another day: when, for whom, and what is paid now. */

/** Most cakes are ordered for one of these days; the date field takes any other. */
const DAYS_IN_SIGHT = 4
const ZONE = '+08:00'

export type TakeOrderClient = Pick<
  Client,
  | 'state'
  | 'page'
  | 'command'
  | 'money'
  | 'now'
  | 'uid'
  | 'showModal'
  | 'closeModal'
  | 'render'
  | 'toast'
  | 'currentShift'
>

export interface TakeOrderDeps {
  document: Document
  chooseCustomer(): void
  resetBasket(): void
  /** The shop at the prices of the basket. */
  catalog(): State
  /** What the basket comes to at the till. */
  total(): number
  /** The paper that the customer takes home. */
  showPaper(order: Engagement, variant: 'voucher' | 'deposit'): unknown
}

/** What an order keeps of a line of the basket: all else is of the sale. It counts in pieces, and a pack holds several. */
export function orderedLine({ items }: State, line: BasketLine) {
  const { itemId, quantity, unitId, variantId, modifierIds, discount, note } = line
  const { factor = 1 } = findById(rowById(items, itemId)?.units, unitId) ?? {}
  return {
    ...{ itemId, quantity: roundQuantity(quantity * factor) },
    ...(variantId && { variantId }),
    ...(modifierIds?.length && { modifierIds: [...modifierIds] }),
    ...(discount && { discount }),
    ...(note && { note }),
  }
}

const chip = (name: string, value: string, label: string, checked = false): Markup =>
  html`<label class="chip"><input type="radio" ${attributes({ name, value, checked })}>${label}</label>`

const amountOf = (form: HTMLFormElement, name: string) => Number(formText(form, name) || 0)

export function createTakeOrder(client: TakeOrderClient, deps: TakeOrderDeps) {
  const { page, money } = client
  const { document } = deps
  const form = () => document.querySelector<HTMLFormElement>('#modal-form')
  const typed = (name: string) => form()?.querySelector<HTMLInputElement>(`[name="${name}"]`)

  const lines = () => page.basket.map((line) => orderedLine(deps.catalog(), line))

  /** As the shop will write it down. Where that can't be told, what the till shows. */
  function orderTotal(): number {
    const { activeStore: storeId, customerId } = page
    try {
      return computeBasket(
        deps.catalog(),
        { storeId, customerId: customerId || null, lines: lines() },
        { at: client.now() },
      ).total
    } catch {
      return deps.total()
    }
  }

  const policyOf = (id: string) => findById(policyList(client.state), id)
  const asked = (id: string, total: number) => {
    const policy = policyOf(id)
    return policy ? policyDeposit(policy, total) : 0
  }
  const askedWords = (amount: number) =>
    amount > 0 ? t('orders.depositAsked', { amount: money(amount) }) : t('orders.depositNone')

  function showDeposit(): void {
    const open = form()
    const sum = open ? amountOf(open, 'depositAmount') + amountOf(open, 'depositAmount2') : 0
    nameAmount(open, sum > 0 ? money(sum) : '')
  }

  // ---------- when ----------

  function days(): Markup {
    const now = client.now()
    const chips = Array.from({ length: DAYS_IN_SIGHT }, (_, at) => {
      const day = dayAhead(now, at)
      const name = formatDate(`${day}T12:00:00${ZONE}`, { weekday: 'short', day: 'numeric' })
      const known = [t('orders.filter.today'), t('orders.filter.tomorrow')]
      return chip('dueDay', day, known[at] ?? name)
    })
    return html`<div class="chips tick-chips" role="radiogroup" aria-label="${t('orders.dueDate')}">${chips}</div>`
  }

  function dueAt(form: HTMLFormElement): string | null {
    const [day, time] = [formText(form, 'dueDate'), formText(form, 'dueTime')]
    return day && time ? new Date(`${day}T${time}${ZONE}`).toISOString() : null
  }

  // ---------- the sheet ----------

  function payments(form: HTMLFormElement) {
    const rows = [
      { methodId: formText(form, 'methodId'), amount: amountOf(form, 'depositAmount') },
      { methodId: formText(form, 'methodId2'), amount: amountOf(form, 'depositAmount2') },
    ].filter(({ amount }) => amount > 0)
    if (rows.some(({ amount }) => !Number.isInteger(amount))) throw new Error(t('checkout.positive'))
    return rows
  }

  async function save(form: HTMLFormElement): Promise<void> {
    const kind = formText(form, 'kind') || 'order'
    const due = dueAt(form)
    if (!due && kind !== 'layaway') throw new Error(t('orders.dueRequired'))
    const paid = payments(form)
    const amount = paid.reduce((sum, row) => sum + row.amount, 0)
    const shift = client.currentShift()
    if (amount > 0 && !shift && client.state.settings.requireShift !== false) throw new Error(t('orders.needShift'))
    const [name, phone, note] = ['pickupName', 'pickupPhone', 'note'].map((field) => formText(form, field))
    const id = client.uid()
    await client.command('engagement.save', {
      ...{ id, kind, customerId: page.customerId, storeId: page.activeStore, lines: lines() },
      policyId: formText(form, 'policyId') || orderSettings(client.state).defaultPolicyId,
      ...(due && { dueAt: due }),
      ...((name || phone) && { pickupBy: { name, phone } }),
      ...(note && { note }),
      ...(amount > 0 && {
        deposit: { id: client.uid(), amount, payments: paid, ...(shift && { shiftId: shift.id }) },
      }),
    })
    deps.resetBasket()
    client.closeModal()
    client.render()
    client.toast(t('orders.created', { number: numbered({ id }).slice(1) }))
    const order = findEngagement(client.state, id)
    if (order) await deps.showPaper(order, amount > 0 ? 'deposit' : 'voucher')
  }

  return function takeOrder(): void {
    const { state } = client
    if (!ordersEnabled(state)) throw new Error(t('error.ORDERS_DISABLED'))
    if (!page.basket.length) return
    const customer = findById(state.customers, page.customerId)
    if (!customer) {
      client.toast(t('orders.needCustomer'))
      deps.chooseCustomer()
      return
    }
    const methods = depositMethods(client)
    const { layaway, defaultPolicyId } = orderSettings(state)
    const total = orderTotal()
    const atTill = deps.total()
    const policies = policyList(state)
    const policyId = (policyOf(defaultPolicyId) ?? policies[0])?.id ?? ''
    /** What stands in the field by itself; anything else was typed, and stays. */
    let proposed = asked(policyId, total)

    function follow(id: string): void {
      const next = asked(id, total)
      const amount = typed('depositAmount')
      if (amount && Number(amount.value || 0) === proposed) amount.value = next ? String(next) : ''
      proposed = next
      const help = form()?.querySelector('[data-order-policy-help]')
      if (help) help.textContent = askedWords(next)
      showDeposit()
    }

    const kinds =
      layaway &&
      html`<div class="chips tick-chips" role="radiogroup" aria-label="${t('orders.kind')}">${chip('kind', 'order', t('orders.kind.order'), true)}${chip('kind', 'layaway', t('orders.kind.layaway'))}</div>`
    const differs =
      total !== atTill && notice(t('orders.totalDiffers', { amount: money(atTill), total: money(total) }), 'warn')
    const policy =
      policies.length > 1 &&
      html`<div data-order-policy>${field('policyId', t('orders.policy'), policyId, 'select', {
        options: policies.map(({ id, name }) => ({ id, name: name || t('orders.policy.default') })),
      })}</div>`
    const body = html`<div class="pay order-new">
      <div class="pay-headline"><small>${customer.name}</small><div class="checkout-total amount" data-order-total>${money(total)}</div>${differs}</div>
      <div class="pay-main">${kinds}${days()}
        <div class="form-grid">${field('dueDate', t('orders.dueDate'), '', 'date')}${field('dueTime', t('orders.dueTime'), '', 'time')}${field(
          'pickupName',
          t('orders.pickupName'),
          '',
          'text',
          { autocomplete: 'off', attrs: { maxlength: 120 } },
        )}${field('pickupPhone', t('orders.pickupPhone'), customer.phone, 'tel', { attrs: { maxlength: 40 } })}</div>
        ${field('note', t('common.note'), '', 'textarea', { full: true, attrs: { maxlength: 1000 } })}
      </div>
      <div class="pay-options"><h3>${t('orders.group.deposit')}</h3>${policy}<p class="muted" data-order-policy-help>${askedWords(proposed)}</p>
        ${field('depositAmount', t('orders.depositAmount'), proposed || '', 'number', { money: true, min: 0, help: t('orders.depositHelp') })}${methodChoice('methodId', methods)}
        <details class="fold"><summary>${uiIcon('plus')}${t('orders.depositAmount2')}</summary>${field('depositAmount2', t('orders.depositAmount2'), '', 'number', { money: true, min: 0 })}${methodChoice('methodId2', methods, (methods[1] ?? methods[0])?.id)}</details>
      </div></div>`
    client.showModal(t('orders.create'), body, save, {
      wide: true,
      cta: true,
      submit: t('orders.createSubmit'),
      name: 'order-create',
      input: [{ on: '[name="depositAmount"], [name="depositAmount2"]', run: showDeposit }],
      change: [
        { on: '[name="policyId"]', run: ({ value }) => follow(value) },
        {
          on: '[name="dueDay"]',
          run({ value }) {
            const day = typed('dueDate')
            if (day) day.value = value
          },
        },
        {
          on: '[name="dueDate"]',
          run({ value }) {
            for (const chip of form()?.querySelectorAll<HTMLInputElement>('[name="dueDay"]') ?? []) {
              chip.checked = chip.value === value
            }
          },
        },
      ],
    })
    showDeposit()
  }
}
