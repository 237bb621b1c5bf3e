import { prorate, sum } from '../../shared/core/money.ts'
import { findById } from '../../shared/core/validate.ts'
import { ticketPaid } from '../../shared/receipts/held-parts.ts'
import type { BasketLine } from '../../shared/sale/rows.ts'
import { amountToCollect } from '../../shared/sale/value-rows.ts'
import {
  attachCustomer,
  payWithPoints,
  replaceBasket,
  resetBasket,
  setDiningOption,
  setOrderNote,
} from '../client/basket.ts'
import type { ActionTable, Client } from '../client/client.ts'
import { goToTill } from '../client/on-screen.ts'
import { t } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import { type FormValues, formValues } from '../ui/forms.ts'
import { type Content, html, type Markup } from '../ui/html.ts'
import { notice } from '../ui/states.ts'
import type { Basket } from './basket.ts'

/** What holds for the whole order: how it is served, its note, and the points that pay for some of it. */

interface OptionsDeps {
  basket: Pick<Basket, 'safeSale' | 'freezeCatalog'>
  checkout(): void
  /** The order types of the shop, where it set them up; nothing where this store offers none. */
  orderTypes: { optionsFields(): Markup | null; saveOptions(values: FormValues): void }
  /** What plugins ask about the basket. */
  more(): Content
}

const DINING = [
  ['takeaway', 'common.takeaway'],
  ['dine_in', 'common.dineIn'],
  ['delivery', 'common.delivery'],
] as const

type OptionsClient = Pick<Client, 'state' | 'page' | 'money' | 'showModal' | 'closeModal' | 'render'>

export function createBasketOptions(client: OptionsClient, deps: OptionsDeps) {
  const { page } = client

  function dining(): Markup {
    const seated = page.currentTicket || page.pendingTicketName
    return field(
      'diningOption',
      t('ticket.diningOption'),
      page.diningOption || (seated ? 'dine_in' : 'takeaway'),
      'select',
      {
        options: DINING.map(([id, name]) => ({ id, name: t(name) })),
        full: true,
      },
    )
  }

  /** @public */
  function basketOptions(): void {
    const types = deps.orderTypes.optionsFields()
    const body = html`${types ?? dining()}${field('note', t('ticket.note'), page.basketNote, 'textarea', { full: true })}${deps.more()}`
    const save = (form: HTMLFormElement) => {
      const values = formValues(form)
      if (types) deps.orderTypes.saveOptions(values)
      else setDiningOption(page, String(values.diningOption ?? ''))
      setOrderNote(page, String(values.note ?? '').trim())
      client.closeModal()
      client.render()
    }
    client.showModal(t('ticket.options'), body, save, { kind: 'sheet', cta: true, name: 'basket-options' })
  }

  function redeemPoints(): void {
    const { pointsValue } = client.state.settings
    const max = findById(client.state.customers, page.customerId)?.points ?? 0
    const points = field('points', t('points.amount'), 0, 'number', {
      required: true,
      full: true,
      attrs: { min: 0, max, step: 1 },
    })
    const body = html`${points}${notice(t('points.available', { count: max, value: client.money(pointsValue) }))}`
    const use = (form: HTMLFormElement) => {
      const typed = Number(formValues(form).points)
      if (!(typed >= 0 && typed <= max)) throw new Error(t('points.insufficient'))
      // They come off the goods, and what the order adds to its goods goes with them; what is paid, they pay no more.
      const sale = deps.basket.safeSale(undefined, { discount: 0 })
      const goods = sum(sale.lines, ({ redeem, subtotal, discount }) => (redeem ? 0 : subtotal - discount))
      const owed = amountToCollect(sale) - (sale.valueTotal ?? 0)
      const left = Math.max(0, owed - ticketPaid(client.state, page.currentTicket))
      const count = Math.min(typed, Math.floor(prorate(goods, left, owed) / pointsValue))
      // They would take its place.
      const { ticketDiscount } = deps.basket.safeSale()
      if (!page.redeemedPoints && ticketDiscount > count * pointsValue) {
        throw new Error(t('points.lessThanDiscount', { amount: client.money(ticketDiscount) }))
      }
      payWithPoints(page, count, count * pointsValue)
      client.closeModal()
      client.render()
      deps.checkout()
    }
    const options = { kind: 'sheet', cta: true, submit: t('points.submit'), name: 'redeem-points' } as const
    client.showModal(t('points.title'), body, use, options)
  }

  /** An order ahead that its customer comes to collect. @public */
  function setPickup(lines: readonly BasketLine[], customerId: string): void {
    resetBasket(page)
    replaceBasket(page, [...lines])
    attachCustomer(page, customerId)
    goToTill(page)
    deps.basket.freezeCatalog()
    client.render()
  }

  const actions: ActionTable = { 'basket-options': basketOptions, 'redeem-points': redeemPoints }
  return { basketOptions, redeemPoints, setPickup, actions }
}
