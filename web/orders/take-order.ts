import { resolveMenuLine } from '../../shared/catalogue/menus.ts'
import { sum } from '../../shared/core/money.ts'
import { rowById } from '../../shared/core/row-index.ts'
import { findById, roundQuantity } from '../../shared/core/validate.ts'
import { menuPartLabel } from '../../shared/documents/sale-body.ts'
import type { SentLine } from '../../shared/orders/changes-since.ts'
import { orderTotal } from '../../shared/orders/order-lines.ts'
import type { Engagement, EngagementKind } from '../../shared/orders/rows.ts'
import { orderSettings } from '../../shared/orders/settings.ts'
import { storeServiceRate } from '../../shared/receipts/charges.ts'
import { ticketPaid } from '../../shared/receipts/held-parts.ts'
import { findUnpricedLine } from '../../shared/sale/open-price.ts'
import type { BasketLine, SalePreview } from '../../shared/sale/rows.ts'
import type { State } from '../../shared/state/model.ts'
import { sentDishes } from '../../shared/tickets/station-picture.ts'
import { findEngagement } from '../../shared/value/orders.ts'
import type { Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { requireSyncedShift } from '../client/money-shift.ts'
import type { SyncingClient } from '../client/sync-briefly.ts'
import { t } from '../i18n.ts'
import { FieldError } from '../shell/form-check.ts'
import { radioChip } from '../ui/fields.ts'
import { formChoice, formText } from '../ui/forms.ts'
import { html } from '../ui/html.ts'
import { notice } from '../ui/states.ts'
import { createOrderTerms } from './order-terms.ts'
import { readWhen, whenChanges, whenFields } from './order-when.ts'
import { numbered, shownWith } from './order-words.ts'
import { orderedInFields, readOrderedIn } from './ordered-in.ts'

/** Turns the basket into an order for another day: when, for whom, and what is paid now. */

type TakeOrderClient = SyncingClient &
  Pick<Client, 'state' | 'command' | 'money' | 'now' | 'uid' | 'role' | 'roleId' | 'currentShift' | OpensSheets>

export interface TakeOrderDeps {
  document: Document
  chooseCustomer(then: () => unknown): void
  resetBasket(): void
  /** The shop at the prices of the basket. */
  catalog(): State
  /** What the basket comes to at the till. */
  sale(): Pick<SalePreview, 'total' | 'orderType'>
  /** The paper that the customer takes home. */
  givePaper(order: Engagement, variant: 'voucher' | 'deposit'): unknown
}

const MAX_NOTE = 300

/** What an order keeps of a basket's line: all else is the sale's. Orders count pieces, and a pack holds several. */
export function orderedLine(state: State, line: BasketLine, storeId: string): SentLine {
  const { itemId, quantity, unitId, variantId, modifierIds, discount, choices, engagementLineId: id } = line
  const item = rowById(state.items, itemId)
  const { factor = 1 } = findById(item?.units, unitId) ?? {}
  // An order has no choices: whoever packs the box reads them in its note.
  const menu = item && choices?.length ? resolveMenuLine(state, item, line, { path: 'line', quantity, storeId }) : null
  const inside = menu?.parts.map((part) => menuPartLabel(part, line)) ?? []
  const note = [...inside, line.note].filter(Boolean).join(' · ').slice(0, MAX_NOTE)
  return {
    ...(id && { id }),
    itemId,
    quantity: roundQuantity(quantity * factor),
    ...(variantId && { variantId }),
    ...(modifierIds?.length && { modifierIds: [...modifierIds] }),
    ...(discount && { discount }),
    ...(note && { note }),
  }
}

/** The basket's lines as an order keeps them. Refuses a dish with an open price, since the typed one would be lost. */
export function basketLines({ page }: Pick<Client, 'page'>, catalog: State): SentLine[] {
  const open = findUnpricedLine(
    catalog,
    page.basket.map(({ price: _, ...line }) => line),
  )
  if (open) throw new Error(t('orders.openPrice', { item: rowById(catalog.items, open.itemId)?.name ?? '' }))
  return page.basket.map((line) => orderedLine(catalog, line, page.activeStore))
}

/** A ticket that becomes an order is open no more: nobody pays it twice. What is paid or cooked already is no order. */
function orderOfTicket({ state, page }: Pick<Client, 'state' | 'page'>) {
  const { currentTicket: id, ticketLines } = page
  if (!id) return {}
  const ticket = findById(state.tickets, id)
  if (!ticket) throw new Error(t('error.TICKET_CLOSED'))
  if (ticketPaid(state, id) > 0) throw new Error(t('error.TICKET_HAS_PAYMENTS'))
  if (sentDishes(state, id).length) throw new Error(t('orders.ticketSent'))
  const { lines, firstIds } = ticket
  return { ticketId: id, ticketCopy: { lines: ticketLines ?? lines, ...(firstIds && { firstIds }) } }
}

export function createTakeOrder(client: TakeOrderClient, deps: TakeOrderDeps) {
  const { page, money } = client
  const terms = createOrderTerms(client, deps.document)

  return function takeOrder(): void {
    const { state } = client
    const customer = findById(state.customers, page.customerId)
    if (!customer) {
      client.toast(t('orders.needCustomer'))
      deps.chooseCustomer(takeOrder)
      return
    }
    const ticket = orderOfTicket(client)
    const { activeStore: storeId, customerId } = page
    const lines = basketLines(client, deps.catalog())
    const { total: atTill, orderType } = deps.sale()
    const total = orderTotal(deps.catalog(), { kind: 'order', storeId, customerId }, lines, client.now()) ?? atTill
    const deposit = terms.draw(total)
    // Goods that a basket holds are here; what was begun as an order may still have to come.
    const kinds: EngagementKind[] = [
      'order',
      ...(orderSettings(state).layaway ? (['layaway'] as const) : []),
      ...(page.ordering ? (['special_order'] as const) : []),
    ]

    async function save(form: HTMLFormElement): Promise<void> {
      const kind = formChoice(form, 'kind', kinds) ?? 'order'
      const { note, ...when } = readWhen(form)
      if (!when.dueAt && kind !== 'layaway') {
        throw new FieldError(formText(form, 'dueDate') ? 'dueTime' : 'dueDate', t('orders.dueRequired'))
      }
      const paid = terms.payments(form)
      const amount = sum(paid, (row) => row.amount)
      const shiftId = amount > 0 ? await requireSyncedShift(client, 'orders.needShift') : null
      const id = client.uid()
      await client.command('engagement.save', {
        id,
        kind,
        customerId: page.customerId,
        storeId: page.activeStore,
        lines: kind === 'special_order' ? readOrderedIn(form, lines) : lines,
        policyId: formText(form, 'policyId') || orderSettings(client.state).defaultPolicyId,
        ...when,
        ...(note && { note }),
        ...ticket,
        ...(amount > 0 && { deposit: { id: client.uid(), amount, payments: paid, shiftId } }),
      })
      deps.resetBasket()
      finishSheet(client, t('orders.created', { number: numbered({ id }).slice(1) }))
      const order = findEngagement(client.state, id)
      if (order) await deps.givePaper(order, amount > 0 ? 'deposit' : 'voucher')
    }

    const kindChips =
      kinds.length > 1 &&
      html`<div class="chips tick-chips" role="radiogroup" aria-label="${t('orders.kind')}">${kinds.map((kind) => radioChip('kind', kind, t(`orders.kind.${kind}`), kind === 'order'))}</div>`
    const orderedIn =
      page.ordering && html`<div data-ordered-in hidden>${orderedInFields(state, { storeId, lines: [] }, lines)}</div>`
    // An order has no order type: what is taken home at once may be free of service.
    const serves = orderType?.serviceCharge === false && storeServiceRate(findById(state.stores, storeId) ?? {}) > 0
    const why = serves ? 'orders.withService' : 'orders.totalDiffers'
    const differs = total !== atTill && notice(t(why, { amount: money(atTill), total: money(total) }), 'warn')
    const body = html`<div class="pay order-new">
      <div class="pay-headline"><small>${customer.name}</small><div class="checkout-total amount" data-order-total>${money(total)}</div>${differs}</div>
      <div class="pay-main">${kindChips}${whenFields(client, { pickupBy: { name: '', phone: customer.phone ?? '' } })}${orderedIn}</div>
      <div class="pay-options">${deposit.fields}</div></div>`
    client.showModal(t('orders.create'), body, save, {
      wide: true,
      cta: true,
      submit: t('orders.createSubmit'),
      name: 'order-create',
      input: terms.input,
      change: [deposit.change, shownWith('kind', 'special_order', '[data-ordered-in]'), ...whenChanges],
    })
    terms.showDeposit()
  }
}
