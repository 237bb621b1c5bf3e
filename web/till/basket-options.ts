/*
 * Builds two sheets that change the whole order, and fills the basket for a collected preorder.
 * Each sheet writes to the shared page state only when it is submitted, then closes and redraws
 * the till. Redeeming points also prices the basket twice, without and with its discount, before
 * it stores anything, and goes on to the payment afterwards.
 */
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

/** Options of the whole order: dining option, note and points. */

interface OptionsDeps {
  basket: Pick<Basket, 'safeSale' | 'freezeCatalog'>
  checkout(): void
  /** `optionsFields` returns null if the store has no order types. */
  orderTypes: { optionsFields(): Markup | null; saveOptions(values: FormValues): void }
  /** Fields that plugins add. */
  more(): Content
}

/**
 * Each pair holds the stored id and a label key. Labels are translated when the field is built, so
 * they follow the current language.
 */
const DINING_OPTIONS = [
  ['takeaway', 'common.takeaway'],
  ['dine_in', 'common.dineIn'],
  ['delivery', 'common.delivery'],
] as const

type OptionsClient = Pick<Client, 'state' | 'page' | 'money' | 'showModal' | 'closeModal' | 'render'>

export function createBasketOptions(client: OptionsClient, deps: OptionsDeps) {
  const { page } = client

  function diningField(): Markup {
    // Without a chosen option, an open ticket or a pending ticket name preselects dine_in;
    // otherwise takeaway is preselected.
    const isAtTable = page.currentTicket || page.pendingTicketName
    return field(
      'diningOption',
      t('ticket.diningOption'),
      page.diningOption || (isAtTable ? 'dine_in' : 'takeaway'),
      'select',
      {
        options: DINING_OPTIONS.map(([id, name]) => ({ id, name: t(name) })),
        full: true,
      },
    )
  }

  /** Opens the sheet with the options of the whole order. @public */
  function basketOptions(): void {
    const types = deps.orderTypes.optionsFields()
    const body = html`${types ?? diningField()}${field('note', t('ticket.note'), page.basketNote, 'textarea', { full: true })}${deps.more()}`
    const save = (form: HTMLFormElement) => {
      const values = formValues(form)
      // The same `types` that chose the field chooses how to save it. With order types shown, the
      // form has no dining field of its own, and saving one would store an empty option.
      if (types) deps.orderTypes.saveOptions(values)
      else setDiningOption(page, String(values.diningOption ?? ''))
      setOrderNote(page, String(values.note ?? '').trim())
      client.closeModal()
      client.render()
    }
    client.showModal(t('ticket.options'), body, save, { kind: 'sheet', cta: true, name: 'basket-options' })
  }

  /** Asks how many points to redeem, and then opens the payment. */
  function redeemPoints(): void {
    const { pointsValue } = client.state.settings
    // Without a customer the maximum is 0, so only 0 is accepted.
    const max = findById(client.state.customers, page.customerId)?.points ?? 0
    const points = field('points', t('points.amount'), 0, 'number', {
      required: true,
      full: true,
      attrs: { min: 0, max, step: 1 },
    })
    const body = html`${points}${notice(t('points.available', { count: max, value: client.money(pointsValue) }))}`
    const applyPoints = (form: HTMLFormElement) => {
      const requested = Number(formValues(form).points)
      // Written as a negation so that NaN is refused too: each comparison with it is false.
      if (!(requested >= 0 && requested <= max)) throw new Error(t('points.insufficient'))
      // Points pay for goods and their share of the charges, but not for what has been paid already.
      const sale = deps.basket.safeSale(undefined, { discount: 0 })
      // Lines paid by a punch card count as 0, so points aren't spent on them as well.
      const goodsTotal = sum(sale.lines, ({ redeem, subtotal, discount }) => (redeem ? 0 : subtotal - discount))
      const owed = amountToCollect(sale) - (sale.valueTotal ?? 0)
      const unpaid = Math.max(0, owed - ticketPaid(client.state, page.currentTicket))
      // Rounds down to whole points, so they never exceed the amount they may cover: room for 30.5
      // points turns a request for 50 into 30.
      const count = Math.min(requested, Math.floor(prorate(goodsTotal, unpaid, owed) / pointsValue))
      // Points replace the discount, so they must be worth more.
      const { ticketDiscount } = deps.basket.safeSale()
      // Equal worth passes. With a discount of 500 and points worth 10, 49 points are refused and
      // 50 accepted. Once points are on the basket, this check is skipped.
      if (!page.redeemedPoints && ticketDiscount > count * pointsValue) {
        throw new Error(t('points.lessThanDiscount', { amount: client.money(ticketDiscount) }))
      }
      payWithPoints(page, count, count * pointsValue)
      client.closeModal()
      client.render()
      deps.checkout()
    }
    const options = { kind: 'sheet', cta: true, submit: t('points.submit'), name: 'redeem-points' } as const
    client.showModal(t('points.title'), body, applyPoints, options)
  }

  /** Fills the basket with a preorder that its customer collects. @public */
  function setPickup(lines: readonly BasketLine[], customerId: string): void {
    resetBasket(page)
    replaceBasket(page, [...lines])
    attachCustomer(page, customerId)
    goToTill(page)
    // Runs before the redraw, which prices the basket on the frozen catalogue. With lines present,
    // a catalogue the page already holds is kept.
    deps.basket.freezeCatalog()
    client.render()
  }

  // `setPickup` has no entry because it needs lines and a customer from its caller.
  const actions: ActionTable = { 'basket-options': basketOptions, 'redeem-points': redeemPoints }
  return { basketOptions, redeemPoints, setPickup, actions }
}
