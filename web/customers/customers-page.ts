import { valueById } from '../../shared/core/validate.ts'
import { customersOf } from '../../shared/customers/sale-customer.ts'
import {
  addStats,
  type CustomerStats,
  customerStats,
  findCustomers,
  searched,
  searchedIn,
} from '../../shared/customers/search.ts'
import { signedTotal } from '../../shared/receipts/receipt-lists.ts'
import type { Customer } from '../../shared/schemas/people.ts'
import { customerAccountId } from '../../shared/value/account.ts'
import { receivableBalance } from '../../shared/value/ledger.ts'
import { payersText } from '../accounts/account-words.ts'
import type { Client } from '../client/client.ts'
import { formatNumber, t } from '../i18n.ts'
import { attributes, type Content, factLine, html, type Markup } from '../ui/html.ts'
import { ghost, primary } from '../ui/kit.ts'
import { live, longList } from '../ui/live.ts'
import { createMemo } from '../ui/memo.ts'
import { empty, pageSearch, showMore, tag } from '../ui/states.ts'
import { actionsHeader, initialsAttribute, pageHeading, rowButton } from '../ui/tables.ts'

/** Who buys here: how to reach them, and what they owe. */

export type StatsOf = (customerId: string) => CustomerStats

/** Read once for each state of the receipts, however often somebody types a letter. */
export function createStats(client: Pick<Client, 'state'>): StatsOf {
  const known = createMemo<Map<string, CustomerStats>>()
  return (customerId) => {
    const { sales, saleCustomers = [] } = client.state
    const stats = known([sales, sales.length, saleCustomers.length], () =>
      customerStats(sales, signedTotal, customersOf(client.state)),
    )
    const recent = stats.get(customerId) ?? { count: 0, total: 0 }
    return addStats(valueById(client.state.history?.bought, customerId), recent)
  }
}

/** Customers made ready for the search in one go: less than a blink on a slow tablet. */
const READY = 1_000

const ROW = { height: 50 }

const NONE = html`<span class="nil">—</span>`

export function createCustomersPage(
  client: Pick<Client, 'state' | 'page' | 'money' | 'hidden' | 'can'>,
  statsOf: StatsOf,
) {
  const { money } = client

  /** What somebody owes asks for a look; a credit is said plainly. */
  const accountTag = (balance: number): Content =>
    balance === 0 ? NONE : tag(money(balance), balance > 0 ? 'orange' : undefined)

  let ready: readonly Customer[] | null = null

  /** A piece at a time, before the first letter is typed. */
  function getReady(customers: readonly Customer[], from = 0): void {
    if (ready !== customers) return
    for (const customer of customers.slice(from, from + READY)) searched(customer)
    if (from < customers.length) setTimeout(() => getReady(customers, from + READY))
    else searchedIn(customers)
  }

  return function renderCustomers(): Markup {
    const { state, page } = client
    if (ready !== state.customers) {
      ready = state.customers
      setTimeout(() => getReady(state.customers))
    }
    const loyalty = !client.hidden('customers', 'loyalty')

    function row({ id, name, phone, email, points }: Customer): Markup {
      const { count, total } = statsOf(id)
      const balance = receivableBalance(state, customerAccountId(id))
      const payers = payersText(client, id)
      return html`<tr><td ${attributes({ 'data-cell': 'title', 'data-initial': initialsAttribute(name) })}>${name}${email && html`<small>${email}</small>`}${payers && html`<small class="payers">${factLine(payers)}</small>`}</td><td data-cell="meta">${phone || NONE}</td>${loyalty && html`<td class="amount" data-cell="meta">${t('customers.points', { points: formatNumber(points ?? 0) })}</td>`}<td class="amount purchases" data-cell="meta">${count} · ${money(total)}</td><td class="amount" data-cell="amount">${accountTag(balance)}</td><td data-cell="action">${rowButton(t('common.open'), 'customer-detail', { id })}</td></tr>`
    }

    const found = findCustomers(state.customers, page.search)
    const shown = found.slice(0, page.listLimit)
    const titles = [...(loyalty ? [t('customers.loyalty')] : []), t('customers.purchases'), t('account.balanceDue')]
    const head = html`<thead><tr><th>${t('common.customer')}</th><th>${t('common.phone')}</th>${titles.map((title) => html`<th class="amount">${title}</th>`)}${actionsHeader()}</tr></thead>`
    const writes = client.can('customers.write')
    const text = page.search.trim()
    // What was typed is already a name, a phone or an e-mail.
    const add = writes && ghost(t('customer.quickAdd', { text }), 'add-customer', { icon: 'plus' })
    const list = shown.length
      ? live('table', {}, head, longList('tbody', {}, shown, row, ROW))
      : empty(text ? t('customer.noMatch', { text }) : t('customer.none'), text ? '' : t('customer.noneHelp'), {
          icon: 'customers',
          action: text && add,
        })
    return live(
      'main',
      { class: 'main office customers-page' },
      pageHeading('', '', writes && primary(t('common.customer'), 'add-customer', '', { icon: 'plus' })),
      pageSearch(t('customers.search')),
      live(
        'section',
        {},
        live('div', { class: 'table-wrap as-cards' }, list),
        showMore(found.length, shown.length) || null,
      ),
    )
  }
}
