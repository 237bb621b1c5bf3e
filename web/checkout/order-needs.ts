/*
 * Adds fields and buttons to the payment sheet for what the order type requires: a phone number or
 * a name for the ticket. What can be filled in on the sheet is saved from there and the sheet is
 * painted again. Choosing a customer or naming the order leaves the sheet, and checkout runs
 * afterwards to open it anew.
 */
import { findById } from '../../shared/core/validate.ts'
import type { Client } from '../client/client.ts'
import type { Screen } from '../client/screen.ts'
import { t } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import { html } from '../ui/html.ts'
import { ghost } from '../ui/kit.ts'
import type { OpenSheet, PayExtra } from './pay-session.ts'
import { externalRefField } from './sheet-body.ts'

/** Asks for the details that an order type requires, before anybody pays. */

interface NeedsDeps {
  sheet: Pick<OpenSheet, 'session' | 'paint'>
  /** Leaves the payment sheet, as `nameOrder` does. `then` reopens it. */
  chooseCustomer(then: () => unknown): void
  nameOrder(then: (ticketId: string) => unknown): void
  loadTicket(id: string): void
  checkout(): void
}

type NeedsClient = Pick<Client, 'state' | 'page' | 'can' | 'command'>

export function createOrderNeeds(client: NeedsClient, deps: NeedsDeps): PayExtra & Screen {
  const { page } = client
  // Looked up on each call, because both the chosen customer and their saved details can change
  // while the sheet is open.
  const customer = () => findById(client.state.customers, page.customerId)

  // Gives false once the customer has a phone number. Typing one needs a customer to save it to
  // and the right to edit them; otherwise a button leads to choosing a customer.
  function phoneField() {
    if (customer()?.phone?.trim()) return false
    const label = t('orderTypes.requires.phone')
    if (!customer() || !client.can('customers.write')) return ghost(label, 'pay-customer', { icon: 'person-add' })
    return field('customerPhone', label, '', 'tel', {
      full: true,
      autocomplete: 'off',
      attrs: { maxlength: 40, 'data-needed-phone': true },
    })
  }

  function ticketNameButton() {
    if (findById(client.state.tickets, page.currentTicket)?.name?.trim()) return false
    return ghost(t('orderTypes.requires.ticketName'), 'pay-name-order', { icon: 'edit' })
  }

  return {
    name: 'needs',
    isAboveMethods: true,
    billFields(session) {
      const needs = session.orderType?.requires ?? []
      // Requirements that are met or don't apply leave false here, and the wrapper below is left
      // out if nothing else remains.
      const fields = [needs.includes('phone') && phoneField(), needs.includes('ticketName') && ticketNameButton()]
      return html`${fields.some(Boolean) && html`<div class="chips wrap">${fields}</div>`}${externalRefField(session)}`
    },
    actions: {
      'pay-customer': () => deps.chooseCustomer(deps.checkout),
      'pay-name-order': () =>
        deps.nameOrder((id) => {
          // The named ticket is loaded before checkout, which must open the payment for that
          // order.
          deps.loadTicket(id)
          deps.checkout()
        }),
    },
    input: [
      {
        in: 'anywhere',
        on: '[data-external-ref]',
        run({ value }) {
          // Without an open session the value goes to a throwaway object and is lost.
          Object.assign(deps.sheet.session() ?? {}, { externalRef: value })
          deps.sheet.paint()
        },
      },
    ],
    change: [
      {
        in: 'anywhere',
        on: '[data-needed-phone]',
        // Blank input is ignored, so it can't overwrite a number. The repaint waits for the
        // command, and doesn't happen if that fails.
        async run({ value }) {
          if (!value.trim()) return
          await client.command('entity.upsert', { id: page.customerId, phone: value.trim() }, { entity: 'customers' })
          deps.sheet.paint()
        },
      },
    ],
  }
}
