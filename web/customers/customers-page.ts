/*
 * Renders the customers page as a table of rows or an empty state, and sums up the purchases of a
 * customer. Each render takes the customers that match the search text, cuts them to the page's
 * list limit, and fills each row from the client state: purchases, ledger balance and payers. The
 * purchase function is built apart from the page and passed in, so that other views can share its
 * memo. When the customer list has become another array, a render also schedules timed batches
 * that prepare the search.
 */
import { valueById } from '../../shared/core/validate.ts'
import { createCustomerLookup } from '../../shared/customers/sale-customer.ts'
import {
  addStats,
  type CustomerStats,
  customerStats,
  findCustomers,
  getSearchEntries,
  getSearchEntry,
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

/** The list of customers, with contact, purchases and balance. */

export type StatsOf = (customerId: string) => CustomerStats

/**
 * Returns a function that gives a customer's purchases. They are computed once for each state of the receipts, and not
 * at each letter typed in the search.
 */
export function createStats(client: Pick<Client, 'state'>): StatsOf {
  const memoizedStats = createMemo<Map<string, CustomerStats>>()
  return (customerId) => {
    const { sales, saleCustomers = [] } = client.state
    // The lengths are keys as well, so a sale pushed onto the same array gives new figures.
    // `saleCustomers` counts by its length alone: its default `[]` is a new array at each call,
    // which as a key would never match the one before.
    const stats = memoizedStats([sales, sales.length, saleCustomers.length], () =>
      customerStats(sales, signedTotal, createCustomerLookup(client.state)),
    )
    // A customer without sales in the current state has no entry in the map, and starts from zero.
    const recent = stats.get(customerId) ?? { count: 0, total: 0 }
    // Purchases in `history.bought` come on top of the recent ones. The history may be missing.
    return addStats(valueById(client.state.history?.bought, customerId), recent)
  }
}

/** Customers prepared for the search at a time, few enough for a slow tablet. */
const BATCH_SIZE = 1_000

const ROW_SIZE = { height: 50 }

/**
 * Stands for a missing phone number and for a balance of exactly 0.
 */
const NO_VALUE = html`<span class="nil">—</span>`

/**
 * Call it once and keep the returned function. `indexedList` lives in this closure, so creating
 * the page again at each render would also start the search preparation again.
 */
export function createCustomersPage(
  client: Pick<Client, 'state' | 'page' | 'money' | 'hidden' | 'can'>,
  statsOf: StatsOf,
) {
  const { money } = client

  /** Debts are highlighted, credit isn't. */
  const accountTag = (balance: number): Content =>
    balance === 0 ? NO_VALUE : tag(money(balance), balance > 0 ? 'orange' : undefined)

  // The list whose preparation was scheduled last, or null before the first render. Batches
  // compare their own list with it to see if they are still wanted.
  let indexedList: readonly Customer[] | null = null

  /** Prepares all customers for the search, in batches, before the first letter is typed. */
  function fillSearchCache(customers: readonly Customer[], from = 0): void {
    // Another list has taken over, so the timers for this one end here.
    if (indexedList !== customers) return
    // The result is dropped, since the call only has to leave the entry prepared.
    for (const customer of customers.slice(from, from + BATCH_SIZE)) getSearchEntry(customer)
    // The timer between batches lets typing and taps through. With 2,500 customers, batches start
    // at 0, 1,000 and 2,000. The call at 3,000 finds an empty slice and finishes with the whole
    // list, as the first call does if there are no customers.
    if (from < customers.length) setTimeout(() => fillSearchCache(customers, from + BATCH_SIZE))
    else getSearchEntries(customers)
  }

  return function renderCustomers(): Markup {
    const { state, page } = client
    if (indexedList !== state.customers) {
      // Set before the timer runs, so that a second render in the meantime doesn't schedule the
      // same list twice.
      indexedList = state.customers
      setTimeout(() => fillSearchCache(state.customers))
    }
    // Decides on both the points cell in `row` and its heading, which have to agree for the
    // columns to line up.
    const loyalty = !client.hidden('customers', 'loyalty')

    function row({ id, name, phone, email, points }: Customer): Markup {
      // With the function from `createStats`, the first row computes the figures of all customers
      // and the others just look theirs up.
      const { count, total } = statsOf(id)
      // Positive means that the customer owes: 50,000 gets an orange tag, -20,000 a plain one, and
      // 0 the dash.
      const balance = receivableBalance(state, customerAccountId(id))
      const payers = payersText(client, id)
      const titleAttrs = attributes({ 'data-cell': 'title', 'data-initial': initialsAttribute(name) })
      const details = [
        email && html`<small>${email}</small>`,
        payers && html`<small class="payers">${factLine(payers)}</small>`,
      ]
      const pointsText = t('customers.points', { points: formatNumber(points ?? 0) })
      const cells = [
        html`<td ${titleAttrs}>${name}${details}</td>`,
        html`<td data-cell="meta">${phone || NO_VALUE}</td>`,
        loyalty && html`<td class="amount" data-cell="meta">${pointsText}</td>`,
        html`<td class="amount purchases" data-cell="meta">${count} · ${money(total)}</td>`,
        html`<td class="amount" data-cell="amount">${accountTag(balance)}</td>`,
        html`<td data-cell="action">${rowButton(t('common.open'), 'customer-detail', { id })}</td>`,
      ]
      return html`<tr>${cells}</tr>`
    }

    const matches = findCustomers(state.customers, page.search)
    // `matches` stays whole because `showMore` needs both counts: 120 matches with a limit of 50
    // give 50 rows and `showMore(120, 50)`.
    const visible = matches.slice(0, page.listLimit)
    // In the same order as the amount cells in `row`.
    const titles = [...(loyalty ? [t('customers.loyalty')] : []), t('customers.purchases'), t('account.balanceDue')]
    const head = html`<thead><tr><th>${t('common.customer')}</th><th>${t('common.phone')}</th>${titles.map((title) => html`<th class="amount">${title}</th>`)}${actionsHeader()}</tr></thead>`
    const canWrite = client.can('customers.write')
    // A search of only spaces counts as none for the empty state, so no customer with a blank name
    // is offered.
    const text = page.search.trim()
    // The search text becomes the name, phone number or e-mail of the new customer.
    const addButton = canWrite && ghost(t('customer.quickAdd', { text }), 'add-customer', { icon: 'plus' })
    // With search text, the empty state names it and offers to add that customer, if the user may
    // write. Without text it shows the general help and no button.
    const list = visible.length
      ? live('table', {}, head, longList('tbody', {}, visible, row, ROW_SIZE))
      : empty(text ? t('customer.noMatch', { text }) : t('customer.none'), text ? '' : t('customer.noneHelp'), {
          icon: 'customers',
          action: text && addButton,
        })
    return live(
      'main',
      { class: 'main office customers-page' },
      pageHeading('', '', canWrite && primary(t('common.customer'), 'add-customer', '', { icon: 'plus' })),
      pageSearch(t('customers.search')),
      live(
        'section',
        {},
        live('div', { class: 'table-wrap as-cards' }, list),
        showMore(matches.length, visible.length) || null,
      ),
    )
  }
}
