/*
 * Supplies the customer pages with what they need from the till and from extensions, and imports
 * their code through `whenOpened`.
 */
import { customerDraft } from '../../../shared/customers/search.ts'
import { whenOpened } from '../../client/screen.ts'
import { html } from '../../ui/html.ts'
import type { Core } from '../core.ts'
import { openPersonForm } from './new-person.ts'
import type { Subject } from './subject.ts'
import type { Till } from './till.ts'

async function loadCustomerPages({ client, extensions, slots, platform }: Core, { older, basket }: Till) {
  const { createCustomerPages } = await import('../../customers/customers.ts')
  return createCustomerPages(client, {
    document: platform.page,
    ensureCustomer: older.ensureCustomer,
    sellTo: basket.sellTo,
    // Extensions are asked at each call, so content registered after this page was loaded appears
    // too.
    historyContent: (id) => extensions.at('customerPast').map((draw) => draw(id)),
    extraContent: (customer) =>
      html`${extensions.at('customer').map((draw) => draw(customer.id))}${slots.render('customer.panel', { customer })}`,
    // Typed text becomes a draft for the form; blanks alone count as nothing typed and open it
    // empty.
    newCustomer: (typed, onSaved) =>
      openPersonForm(client, 'customers', { prefill: typed.trim() ? customerDraft(typed) : {}, onSaved }),
  })
}

export const customers: Subject = (core, till) => [whenOpened(['customers'], () => loadCustomerPages(core, till))]
