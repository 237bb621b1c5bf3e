import { orderTypeLabel } from '../../shared/catalogue/order-type-label.ts'
import { offeredOrderTypes, orderTypeDining, typeOfDining } from '../../shared/catalogue/order-types.ts'
import { nullIfRefused } from '../../shared/core/errors.ts'
import { findById } from '../../shared/core/validate.ts'
import { ticketPaid } from '../../shared/receipts/held-parts.ts'
import { amountToCollect } from '../../shared/sale/value-rows.ts'
import type { OrderType } from '../../shared/schemas/order-types.ts'
import { attachCustomer, isPickup, setDiningOption, snapshotTerms } from '../client/basket.ts'
import type { ActionTable, Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import type { FormValues } from '../ui/forms.ts'
import { html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { dataAttr, listGroup, listRow, segmented } from '../ui/kit.ts'
import type { Basket } from './basket.ts'
import type { OrderTypeChoice } from './basket-pricing.ts'
import type { TillPreferences } from './preferences.ts'

/** How the order is served, which may change its price: chosen with one tap, and never behind the customer's back. */

const typeName = (type: OrderType): string => orderTypeLabel(type, t)

type OrderTypeClient = Pick<Client, 'state' | 'page' | 'money' | 'now' | 'render' | 'showModal' | 'closeModal'>

interface OrderTypeDeps {
  basket: Pick<Basket, 'salePayload' | 'tried'>
  preferences: Pick<TillPreferences, 'cramped' | 'defaultOrderType' | 'saveDefaultOrderType'>
}

export function createOrderTypeUI(client: OrderTypeClient, deps: OrderTypeDeps) {
  const { page, money } = client
  const { preferences } = deps

  // ---------- which one it is ----------

  /**
   * The order types that a shop has set up; those that it never touched leave the till as it was. A table whose type was switched
   * off since stays with it, and with its prices.
   */
  function types(): OrderType[] {
    const known = page.basketCatalog?.orderTypes ?? client.state.orderTypes
    const offered = offeredOrderTypes(known, page.activeStore)
    const own = findById(known, findById(client.state.tickets, page.currentTicket)?.orderTypeId)
    return own && !offered.includes(own) ? [...offered, own] : offered
  }

  /** What somebody ordered for another day has the price that they were told, however it leaves. */
  const isOrder = (): boolean => page.ordering !== null || isPickup(page)

  /** The type that the basket is sold as; none for an order, and for a ticket of before the shop had types. */
  function chosen(): OrderType | undefined {
    if (isOrder()) return undefined
    const offered = types()
    const raw = page.diningOption
    const picked = findById(offered, page.orderTypePick)
    // A ticket or a table that was taken to the till since then decides before this.
    if (picked && (!raw || raw === orderTypeDining(picked))) return picked
    if (page.currentTicket !== null) {
      return findById(offered, findById(client.state.tickets, page.currentTicket)?.orderTypeId)
    }
    const isOpen = raw === '' && page.pendingTicketName === ''
    const usual = isOpen ? findById(offered, preferences.defaultOrderType()) : undefined
    // Where nobody says otherwise, a basket is priced as eaten in.
    return usual ?? typeOfDining(offered, raw || 'dine_in')
  }

  const shown = (): OrderType | undefined => chosen() ?? typeOfDining(types(), page.diningOption || 'dine_in')

  function payload(): OrderTypeChoice {
    const type = chosen()
    return type ? { orderTypeId: type.id, diningOption: orderTypeDining(type) } : {}
  }

  // ---------- changing it ----------

  const owing = (type: OrderType | undefined): string => (type?.kind === 'platform' && type.settlementCustomerId) || ''

  /** A platform owes its own orders; who pays the next one is not the platform. */
  function customerWith(type: OrderType): string {
    const platform = owing(type)
    if (platform) return platform
    return page.customerId && page.customerId === owing(chosen()) ? '' : page.customerId
  }

  function choose(type: OrderType): void {
    attachCustomer(page, customerWith(type))
    setDiningOption(page, orderTypeDining(type), type.id)
  }

  function apply(type: OrderType): void {
    choose(type)
    client.closeModal()
    client.render()
  }

  /** What the guest pays. */
  const totalNow = (): number => amountToCollect(deps.basket.tried({ ...deps.basket.salePayload(), ...payload() }))

  /** What the basket would cost with a type. Afterwards it is as it was. */
  function totalWith(type: OrderType): number {
    const goBack = snapshotTerms(page)
    try {
      choose(type)
      return totalNow()
    } finally {
      goBack()
    }
  }

  function setType(id: string | undefined): void {
    const type = findById(types(), id)
    if (!type) return
    client.closeModal()
    const isPaid = ticketPaid(client.state, page.currentTicket) > 0
    if (type.id === (isPaid ? shown() : chosen())?.id) return
    if (isPaid) throw new Error(t('error.ORDER_TYPE_PAID'))
    // Where the basket can't be sold as it stands, another type may mend that.
    const before = page.basket.length ? nullIfRefused(totalNow) : null
    const after = page.basket.length ? totalWith(type) : null
    if (before === null || before === after) {
      apply(type)
      return
    }
    const totals = html`<p class="order-type-totals amount">${money(before)} → <b>${money(after ?? 0)}</b></p>`
    const body = html`<p>${t('orderType.previewBody', { name: typeName(type) })}</p>${totals}`
    client.showModal(t('orderType.previewTitle'), body, () => apply(type), {
      kind: 'dialog',
      submit: t('orderType.apply'),
      name: 'order-type-change',
    })
  }

  // ---------- what is seen of it ----------

  function control(): Markup | false {
    const offered = types()
    if (!offered.length || isOrder()) return false
    const type = shown()
    if (!preferences.cramped()) {
      const options = offered.map((one) => ({ id: one.id, label: typeName(one) }))
      return segmented({
        label: t('orderType.title'),
        action: 'order-type-set',
        value: type?.id,
        options,
        className: 'order-types',
      })
    }
    const label = type ? typeName(type) : t('orderType.none')
    return html`<button type="button" class="context-button set" aria-label="${t('orderType.change')}: ${label}" ${dataAttr('order-type-sheet')}><span>${label}</span>${uiIcon('expand')}</button>`
  }

  function typeRow(type: OrderType, on: boolean): Markup {
    const { fee, kind, name } = type
    const facts = [
      (kind === 'platform' || name) && t(`orderType.kind.${kind}`),
      fee && `${fee.name || t('orderType.fee')} ${money(fee.amount)}`,
    ]
    return listRow({
      title: typeName(type),
      subtitle: facts.filter(Boolean).join(' · '),
      trailing: on && uiIcon('check'),
      chevron: false,
      action: 'order-type-set',
      id: type.id,
    })
  }

  function openSheet(): void {
    const current = shown()?.id
    const rows = types().map((type) => typeRow(type, type.id === current))
    client.showModal(t('orderType.title'), listGroup(rows), null, { kind: 'sheet', footer: false, name: 'order-type' })
  }

  // ---------- what this till starts with ----------

  function optionsFields(): Markup | null {
    const offered = types()
    if (!offered.length) return null
    const usual = offered.filter((type) => type.kind !== 'platform')
    const options = [
      { id: '', name: t('orderType.defaultNone') },
      ...usual.map((type) => ({ id: type.id, name: typeName(type) })),
    ]
    const value = findById(usual, preferences.defaultOrderType())?.id
    return field('defaultOrderType', t('orderType.default'), value, 'select', {
      options,
      full: true,
      help: t('orderType.defaultHelp'),
    })
  }

  const saveOptions = (values: FormValues): void => {
    preferences.saveDefaultOrderType(String(values.defaultOrderType ?? ''))
  }

  const actions: ActionTable = {
    'order-type-set': ({ dataset }) => setType(dataset.id),
    'order-type-sheet': openSheet,
  }
  return { types, chosen, shown, payload, control, optionsFields, saveOptions, actions }
}
