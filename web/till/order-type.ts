import { orderTypeLabel } from '../../shared/catalogue/order-type-label.ts'
import { findTypeByDining, offeredOrderTypes, orderTypeDining } from '../../shared/catalogue/order-types.ts'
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

/** Chooses the order type. If that changes the price, the user confirms it first. */

const typeName = (type: OrderType): string => orderTypeLabel(type, t)

type OrderTypeClient = Pick<Client, 'state' | 'page' | 'money' | 'hidden' | 'render' | 'showModal' | 'closeModal'>

interface OrderTypeDeps {
  basket: Pick<Basket, 'salePayload' | 'priceSale'>
  preferences: Pick<TillPreferences, 'isCramped' | 'defaultOrderType' | 'saveDefaultOrderType'>
}

export function createOrderTypeUI(client: OrderTypeClient, deps: OrderTypeDeps) {
  const { page, money } = client
  const { preferences } = deps

  // ---------- which one it is ----------

  /**
   * Empty if the shop has none, or works without them. Includes a ticket's own type even if it was switched off, so that
   * its prices stay.
   */
  function types(): OrderType[] {
    const allTypes = page.basketCatalog?.orderTypes ?? client.state.orderTypes
    const offered = client.hidden('settings', 'orderTypes') ? [] : offeredOrderTypes(allTypes, page.activeStore)
    const ticketType = findById(allTypes, findById(client.state.tickets, page.currentTicket)?.orderTypeId)
    return ticketType && !offered.includes(ticketType) ? [...offered, ticketType] : offered
  }

  /** True for preorders, which keep the price that the customer was told, whatever the order type. */
  const isOrder = (): boolean => page.ordering !== null || isPickup(page)

  /** Undefined for a preorder, and for a ticket from before the shop had order types. */
  function chosen(): OrderType | undefined {
    if (isOrder()) return undefined
    const offered = types()
    const dining = page.diningOption
    const picked = findById(offered, page.orderTypePick)
    // The pick no longer counts if a ticket or table opened since says otherwise.
    if (picked && (!dining || dining === orderTypeDining(picked))) return picked
    if (page.currentTicket !== null) {
      return findById(offered, findById(client.state.tickets, page.currentTicket)?.orderTypeId)
    }
    const isUnset = dining === '' && page.pendingTicketName === ''
    const defaultType = isUnset ? findById(offered, preferences.defaultOrderType()) : undefined
    // By default, prices are those for eating in.
    return defaultType ?? findTypeByDining(offered, dining || 'dine_in')
  }

  /** The type to show. Unlike `chosen`, it is also known for preorders and old tickets, by their dining option. */
  const shown = (): OrderType | undefined => chosen() ?? findTypeByDining(types(), page.diningOption || 'dine_in')

  function payload(): OrderTypeChoice {
    const type = chosen()
    return type ? { orderTypeId: type.id, diningOption: orderTypeDining(type) } : {}
  }

  // ---------- changing it ----------

  const platformCustomerId = (type: OrderType | undefined): string =>
    (type?.kind === 'platform' && type.settlementCustomerId) || ''

  /**
   * Id of the customer with this type. Platforms pay for their own orders, so the platform is the customer, and is
   * removed with another type.
   */
  function customerIdWith(type: OrderType): string {
    const platform = platformCustomerId(type)
    if (platform) return platform
    return page.customerId && page.customerId === platformCustomerId(chosen()) ? '' : page.customerId
  }

  function applyToBasket(type: OrderType): void {
    attachCustomer(page, customerIdWith(type))
    setDiningOption(page, orderTypeDining(type), type.id)
  }

  function applyAndClose(type: OrderType): void {
    applyToBasket(type)
    client.closeModal()
    client.render()
  }

  /** The amount to pay, without what punch cards pay. */
  const currentTotal = (): number =>
    amountToCollect(deps.basket.priceSale({ ...deps.basket.salePayload(), ...payload() }))

  /** The amount to pay with another order type. Leaves the basket unchanged. */
  function totalWith(type: OrderType): number {
    const restore = snapshotTerms(page)
    try {
      applyToBasket(type)
      return currentTotal()
    } finally {
      restore()
    }
  }

  /** Chooses a type, after a question if it changes the price. */
  function setType(id: string | undefined): void {
    const type = findById(types(), id)
    if (!type) return
    client.closeModal()
    const isPaid = ticketPaid(client.state, page.currentTicket) > 0
    if (type.id === (isPaid ? shown() : chosen())?.id) return
    if (isPaid) throw new Error(t('error.ORDER_TYPE_PAID'))
    // Another type may fix a basket that can't be sold.
    const before = page.basket.length ? nullIfRefused(currentTotal) : null
    const after = page.basket.length ? totalWith(type) : null
    if (before === null || before === after) {
      applyAndClose(type)
      return
    }
    const totals = html`<p class="order-type-totals amount">${money(before)} → <b>${money(after ?? 0)}</b></p>`
    const body = html`<p>${t('orderType.previewBody', { name: typeName(type) })}</p>${totals}`
    client.showModal(t('orderType.previewTitle'), body, () => applyAndClose(type), {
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
    if (!preferences.isCramped()) {
      const options = offered.map((option) => ({ id: option.id, label: typeName(option) }))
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

  function typeRow(type: OrderType, isCurrent: boolean): Markup {
    const { fee, kind, name } = type
    const facts = [
      (kind === 'platform' || name) && t(`orderType.kind.${kind}`),
      fee && `${fee.name || t('orderType.fee')} ${money(fee.amount)}`,
    ]
    return listRow({
      title: typeName(type),
      subtitle: facts.filter(Boolean).join(' · '),
      trailing: isCurrent && uiIcon('check'),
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

  /** The choice of the type that new orders at this till begin with. Null if the shop has no types. */
  function optionsFields(): Markup | null {
    const offered = types()
    if (!offered.length) return null
    const shopTypes = offered.filter((type) => type.kind !== 'platform')
    const options = [
      { id: '', name: t('orderType.defaultNone') },
      ...shopTypes.map((type) => ({ id: type.id, name: typeName(type) })),
    ]
    const value = findById(shopTypes, preferences.defaultOrderType())?.id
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
