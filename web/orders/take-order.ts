import { rowById } from '../../shared/core/row-index.ts'
import { findById, roundQuantity } from '../../shared/core/validate.ts'
import { asOrdered, type SentLine, type ToldOrder, toldOf } from '../../shared/orders/changes-since.ts'
import type { Engagement, EngagementKind } from '../../shared/orders/rows.ts'
import { orderTotal } from '../../shared/orders/save.ts'
import { orderSettings, ordersEnabled, policyDeposit, policyList } from '../../shared/orders/settings.ts'
import type { BasketLine } from '../../shared/sale/rows.ts'
import type { State } from '../../shared/state/model.ts'
import { engagementPaid, findEngagement, openEngagement } from '../../shared/value/orders.ts'
import type { Client, SheetListener } from '../app/client.ts'

import { t } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import { formText } from '../ui/forms.ts'
import { html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { methodChoice } from '../ui/method-choice.ts'
import { notice } from '../ui/states.ts'
import { nameAmount } from '../ui/submit-amount.ts'
import { depositMethods } from './order-deposit.ts'
import { chip, readWhen, whenChanges, whenFields } from './order-when.ts'
import { numbered } from './order-words.ts'
import { orderedInFields, readOrderedIn } from './ordered-in.ts'
import { orderOfTicket } from './ticket-order.ts'

/** Turns the basket into an order for another day, and changes one that was taken: when, for whom, and what is paid now. */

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
  openSheet(id: string): unknown
}

/** What an order keeps of a line of the basket: all else is of the sale. It counts in pieces, and a pack holds several. */
export function orderedLine({ items }: State, line: BasketLine): SentLine {
  const { itemId, quantity, unitId, variantId, modifierIds, discount, note, engagementLineId: id } = line
  const { factor = 1 } = findById(rowById(items, itemId)?.units, unitId) ?? {}
  return {
    ...(id && { id }),
    ...{ itemId, quantity: roundQuantity(quantity * factor) },
    ...(variantId && { variantId }),
    ...(modifierIds?.length && { modifierIds: [...modifierIds] }),
    ...(discount && { discount }),
    ...(note && { note }),
  }
}

const amountOf = (form: HTMLFormElement, name: string) => Number(formText(form, name) || 0)

export function createTakeOrder(client: TakeOrderClient, deps: TakeOrderDeps) {
  const { page, money } = client
  const form = () => deps.document.querySelector<HTMLFormElement>('#modal-form')
  const typed = (name: string) => form()?.querySelector<HTMLInputElement>(`[name="${name}"]`)

  const basketLines = () => page.basket.map((line) => orderedLine(deps.catalog(), line))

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

  function payments(form: HTMLFormElement) {
    const rows = [
      { methodId: formText(form, 'methodId'), amount: amountOf(form, 'depositAmount') },
      { methodId: formText(form, 'methodId2'), amount: amountOf(form, 'depositAmount2') },
    ].filter(({ amount }) => amount > 0)
    if (rows.some(({ amount }) => !Number.isInteger(amount))) throw new Error(t('checkout.positive'))
    return rows
  }

  /** The terms, and what is paid ahead. */
  function depositFields(total: number): { fields: Markup; change: SheetListener['run'] } {
    const methods = depositMethods(client)
    const policies = policyList(client.state)
    const policyId = (policyOf(orderSettings(client.state).defaultPolicyId) ?? policies[0])?.id ?? ''
    /** What stands in the field by itself; anything else was typed, and stays. */
    let proposed = asked(policyId, total)
    const policy =
      policies.length > 1 &&
      html`<div data-order-policy>${field('policyId', t('orders.policy'), policyId, 'select', {
        options: policies.map(({ id, name }) => ({ id, name: name || t('orders.policy.default') })),
      })}</div>`
    const fields = html`<h3>${t('orders.group.deposit')}</h3>${policy}<p class="muted" data-order-policy-help>${askedWords(proposed)}</p>
      ${field('depositAmount', t('orders.depositAmount'), proposed || '', 'number', { money: true, min: 0, help: t('orders.depositHelp') })}${methodChoice('methodId', methods)}
      <details class="fold"><summary>${uiIcon('plus')}${t('orders.depositAmount2')}</summary>${field('depositAmount2', t('orders.depositAmount2'), '', 'number', { money: true, min: 0 })}${methodChoice('methodId2', methods, (methods[1] ?? methods[0])?.id)}</details>`
    const change: SheetListener['run'] = ({ value }) => {
      const next = asked(value, total)
      const amount = typed('depositAmount')
      if (amount && Number(amount.value || 0) === proposed) amount.value = next ? String(next) : ''
      proposed = next
      const help = form()?.querySelector('[data-order-policy-help]')
      if (help) help.textContent = askedWords(next)
      showDeposit()
    }
    return { fields, change }
  }

  const LISTENERS = [{ on: '[name="depositAmount"], [name="depositAmount2"]', run: showDeposit }]

  /** A new order, as the basket stands. */
  function takeNew(): void {
    const { state } = client
    const customer = findById(state.customers, page.customerId)
    if (!customer) {
      client.toast(t('orders.needCustomer'))
      deps.chooseCustomer()
      return
    }
    const ticket = orderOfTicket(client)
    const { activeStore: storeId, customerId } = page
    const lines = basketLines()
    const atTill = deps.total()
    const total = orderTotal(deps.catalog(), { kind: 'order', storeId, customerId }, lines, client.now()) ?? atTill
    const deposit = depositFields(total)
    // Goods that a basket holds are here; what was begun as an order may still have to come.
    const kinds: EngagementKind[] = [
      'order',
      ...(orderSettings(state).layaway ? (['layaway'] as const) : []),
      ...(page.ordering ? (['special_order'] as const) : []),
    ]
    const kindOf = (form: HTMLFormElement) => formText(form, 'kind') || 'order'

    async function save(form: HTMLFormElement): Promise<void> {
      const kind = kindOf(form)
      const { note, ...when } = readWhen(form)
      if (!when.dueAt && kind !== 'layaway') throw new Error(t('orders.dueRequired'))
      const paid = payments(form)
      const amount = paid.reduce((sum, row) => sum + row.amount, 0)
      const shift = client.currentShift()
      if (amount > 0 && !shift && client.state.settings.requireShift !== false) throw new Error(t('orders.needShift'))
      const id = client.uid()
      await client.command('engagement.save', {
        ...{ id, kind, customerId: page.customerId, storeId: page.activeStore },
        lines: kind === 'special_order' ? readOrderedIn(form, lines) : lines,
        policyId: formText(form, 'policyId') || orderSettings(client.state).defaultPolicyId,
        ...when,
        ...(note && { note }),
        ...ticket,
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

    const kindChips =
      kinds.length > 1 &&
      html`<div class="chips tick-chips" role="radiogroup" aria-label="${t('orders.kind')}">${kinds.map((kind) => chip('kind', kind, t(`orders.kind.${kind}`), kind === 'order'))}</div>`
    const orderedIn =
      page.ordering && html`<div data-ordered-in hidden>${orderedInFields(state, { storeId, lines: [] }, lines)}</div>`
    const differs =
      total !== atTill && notice(t('orders.totalDiffers', { amount: money(atTill), total: money(total) }), 'warn')
    const body = html`<div class="pay order-new">
      <div class="pay-headline"><small>${customer.name}</small><div class="checkout-total amount" data-order-total>${money(total)}</div>${differs}</div>
      <div class="pay-main">${kindChips}${whenFields(client, { pickupBy: { name: '', phone: customer.phone ?? '' } })}${orderedIn}</div>
      <div class="pay-options">${deposit.fields}</div></div>`
    client.showModal(t('orders.create'), body, save, {
      wide: true,
      cta: true,
      submit: t('orders.createSubmit'),
      name: 'order-create',
      input: LISTENERS,
      change: [
        { on: '[name="policyId"]', run: deposit.change },
        {
          on: '[name="kind"]',
          run: ({ value }) =>
            form()
              ?.querySelector('[data-ordered-in]')
              ?.toggleAttribute('hidden', value !== 'special_order'),
        },
        ...whenChanges,
      ],
    })
    showDeposit()
  }

  /** An order that was taken: its day and its note, or its goods as they stand in the basket. */
  function change(id: string, changedFrom: ToldOrder, lines: SentLine[], done: () => unknown): void {
    const order = openEngagement(client.state, id, 'order')
    const { kind, storeId, customerId, customerName, mode } = order
    const isSpecial = kind === 'special_order'
    const total = orderTotal(deps.catalog(), order, lines, client.now()) ?? order.total

    async function save(form: HTMLFormElement): Promise<void> {
      const when = readWhen(form, order.dueAt)
      if (!when.dueAt && kind !== 'layaway') throw new Error(t('orders.dueRequired'))
      await client.command('engagement.save', {
        ...{ id, kind, storeId, customerId, mode, changedFrom, ...when },
        lines: isSpecial ? readOrderedIn(form, lines) : lines,
      })
      done()
      client.closeModal()
      client.render()
      client.toast(t('orders.created', { number: numbered(order).slice(1) }))
      deps.openSheet(id)
    }

    const paid = t('orders.sheetHeld', { paid: money(engagementPaid(client.state, id)), total: money(total) })
    const body = html`<div class="order-change"><div><small>${customerName}</small><div class="checkout-total amount" data-order-total>${money(total)}</div><p class="muted">${paid}</p></div>
      ${whenFields(client, order)}${isSpecial && orderedInFields(client.state, order, lines)}</div>`
    client.showModal(t('orders.change'), body, save, {
      cta: true,
      submit: t('orders.createSubmit'),
      name: 'order-change',
      change: whenChanges,
    })
  }

  function takeOrder(): void {
    if (!ordersEnabled(client.state)) throw new Error(t('error.ORDERS_DISABLED'))
    if (!page.basket.length) return
    const { id, changedFrom } = page.ordering ?? {}
    if (id && changedFrom) change(id, changedFrom, basketLines(), deps.resetBasket)
    else takeNew()
  }

  const changeOrder = (order: Engagement) =>
    change(order.id, toldOf(order), order.lines.map(asOrdered), () => undefined)

  return { takeOrder, changeOrder }
}
