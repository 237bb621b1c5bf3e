import { assertMenuRules, resolveMenuLine } from '../../shared/catalogue/menus.ts'
import { nullIfRefused } from '../../shared/core/errors.ts'
import { sum } from '../../shared/core/money.ts'
import { rowById } from '../../shared/core/row-index.ts'
import { findById, roundQuantity } from '../../shared/core/validate.ts'
import { menuPartLabel } from '../../shared/documents/sale-body.ts'
import type { OrderLineInput } from '../../shared/orders/changes-since.ts'
import { orderTotal } from '../../shared/orders/order-lines.ts'
import type { Engagement, EngagementKind } from '../../shared/orders/rows.ts'
import { orderSettings } from '../../shared/orders/settings.ts'
import { storeServiceRate } from '../../shared/receipts/charges.ts'
import { ticketPaid } from '../../shared/receipts/held-parts.ts'
import { findUnpricedLine } from '../../shared/sale/open-price.ts'
import type { BasketLine, SalePreview } from '../../shared/sale/rows.ts'
import { amountToCollect } from '../../shared/sale/value-rows.ts'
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
import { displayNumber, showIfChosen } from './order-words.ts'
import { dayListeners, pickupFields, readPickupFields } from './pickup-fields.ts'
import { readSpecialOrderFields, specialOrderFields } from './special-order-fields.ts'

/** Turns the basket into an order for another day: when, for whom, and what is paid now. */

type TakeOrderClient = SyncingClient &
  Pick<Client, 'state' | 'command' | 'money' | 'now' | 'uid' | 'actor' | 'currentShift' | OpensSheets>

export interface TakeOrderDeps {
  document: Document
  chooseCustomer(onChosen: () => unknown): void
  resetBasket(): void
  /** The catalogue that the basket is priced with. */
  catalog(): State
  /** The basket as priced at the till. */
  sale(): SalePreview
  /** The paper that the customer takes home. */
  givePaper(order: Engagement, variant: 'voucher' | 'deposit'): unknown
}

const MAX_NOTE = 300

/** Drops members that only a sale needs. Orders count pieces, so packs are converted. */
export function toOrderLine(state: State, line: BasketLine, storeId: string): OrderLineInput {
  const { itemId, quantity, unitId, variantId, modifierIds, discount, choices, engagementLineId: id } = line
  const item = rowById(state.items, itemId)
  const { factor = 1 } = findById(item?.units, unitId) ?? {}
  // Orders have no choices, so the note lists them for whoever packs the box.
  const menu = item && choices?.length ? resolveMenuLine(state, item, line, { path: 'line', quantity, storeId }) : null
  const contents = menu?.parts.map((part) => menuPartLabel(part, line)) ?? []
  const note = [...contents, line.note].filter(Boolean).join(' · ').slice(0, MAX_NOTE)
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
export function basketLines({ page }: Pick<Client, 'page'>, catalog: State): OrderLineInput[] {
  const nameOf = (line?: BasketLine) => rowById(catalog.items, line?.itemId)?.name ?? ''
  const unpriced = findUnpricedLine(
    catalog,
    page.basket.map(({ price: _, ...line }) => line),
  )
  if (unpriced) throw new Error(t('orders.openPrice', { item: nameOf(unpriced) }))
  // Third-party servers refuse the pickup of a set menu that is incomplete without what was chosen for it.
  const needsChoices = ({ choices: _, ...line }: BasketLine) =>
    nullIfRefused(() => assertMenuRules(catalog, [line])) === null
  const menu = catalog.thirdParty && page.basket.find(needsChoices)
  if (menu) throw new Error(t('orders.menuChoices', { item: nameOf(menu) }))
  return page.basket.map((line) => toOrderLine(catalog, line, page.activeStore))
}

/**
 * Names the open ticket, so that the order replaces it and nobody pays twice. Throws if some of it is already paid or
 * sent to the kitchen.
 */
function ticketData({ state, page }: Pick<Client, 'state' | 'page'>) {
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
    const ticket = ticketData(client)
    const { activeStore: storeId, customerId } = page
    const lines = basketLines(client, deps.catalog())
    const sale = deps.sale()
    const tillTotal = amountToCollect(sale)
    const total = orderTotal(deps.catalog(), { kind: 'order', storeId, customerId }, lines, client.now()) ?? tillTotal
    const deposit = terms.depositFields(total)
    // Special orders are offered only if the basket was begun as an order: otherwise its goods are here already.
    const kinds: EngagementKind[] = [
      'order',
      ...(orderSettings(state).layaway ? (['layaway'] as const) : []),
      ...(page.ordering ? (['special_order'] as const) : []),
    ]

    async function save(form: HTMLFormElement): Promise<void> {
      const kind = formChoice(form, 'kind', kinds) ?? 'order'
      const { note, ...pickupData } = readPickupFields(form)
      if (!pickupData.dueAt && kind !== 'layaway') {
        throw new FieldError(formText(form, 'dueDate') ? 'dueTime' : 'dueDate', t('orders.dueRequired'))
      }
      const paid = terms.readPayments(form)
      const amount = sum(paid, (row) => row.amount)
      const shiftId = amount > 0 ? await requireSyncedShift(client, 'orders.needShift') : null
      const id = client.uid()
      await client.command('engagement.save', {
        id,
        kind,
        customerId: page.customerId,
        storeId: page.activeStore,
        lines: kind === 'special_order' ? readSpecialOrderFields(form, lines) : lines,
        policyId: formText(form, 'policyId') || orderSettings(client.state).defaultPolicyId,
        ...pickupData,
        ...(note && { note }),
        ...ticket,
        ...(amount > 0 && { deposit: { id: client.uid(), amount, payments: paid, shiftId } }),
      })
      deps.resetBasket()
      finishSheet(client, t('orders.created', { number: displayNumber({ id }).slice(1) }))
      const order = findEngagement(client.state, id)
      if (order) await deps.givePaper(order, amount > 0 ? 'deposit' : 'voucher')
    }

    const kindChips =
      kinds.length > 1 &&
      html`<div class="chips tick-chips" role="radiogroup" aria-label="${t('orders.kind')}">${kinds.map((kind) => radioChip('kind', kind, t(`orders.kind.${kind}`), kind === 'order'))}</div>`
    const specialFields =
      page.ordering &&
      html`<div data-ordered-in hidden>${specialOrderFields(state, { storeId, lines: [] }, lines)}</div>`
    // Orders have no order type: they pay the service charge even if the basket's type has none.
    const addsService =
      sale.orderType?.serviceCharge === false && storeServiceRate(findById(state.stores, storeId) ?? {}) > 0
    const textKey = addsService ? 'orders.withService' : 'orders.totalDiffers'
    const totalNotice =
      total !== tillTotal && notice(t(textKey, { amount: money(tillTotal), total: money(total) }), 'warn')
    const body = html`<div class="pay order-new">
      <div class="pay-headline"><small>${customer.name}</small><div class="checkout-total amount" data-order-total>${money(total)}</div>${totalNotice}</div>
      <div class="pay-main">${kindChips}${pickupFields(client, { pickupBy: { name: '', phone: customer.phone ?? '' } })}${specialFields}</div>
      <div class="pay-options">${deposit.fields}</div></div>`
    client.showModal(t('orders.create'), body, save, {
      wide: true,
      cta: true,
      submit: t('orders.createSubmit'),
      name: 'order-create',
      input: terms.input,
      change: [deposit.change, showIfChosen('kind', 'special_order', '[data-ordered-in]'), ...dayListeners],
    })
    terms.updateSubmitTotal()
  }
}
