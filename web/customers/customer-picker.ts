import { findById } from '../../shared/core/validate.ts'
import { createCustomerLookup } from '../../shared/customers/sale-customer.ts'
import { customerDraft, exactCustomer, recentCustomerIds, searchCustomers } from '../../shared/customers/search.ts'
import type { Customer } from '../../shared/schemas/people.ts'
import { customerAccountId } from '../../shared/value/account.ts'
import { receivableBalance } from '../../shared/value/ledger.ts'
import { payersText } from '../accounts/account-words.ts'
import type { ActionTable, Client, OpensSheets } from '../client/client.ts'
import { syncInBackground } from '../client/sync-briefly.ts'
import { t } from '../i18n.ts'
import { factLine, fill, html, Markup } from '../ui/html.ts'
import { ghost, primary } from '../ui/kit.ts'
import { type LiveMarkup, longList } from '../ui/live.ts'
import { createPageDrawer } from '../ui/page-drawer.ts'
import { notice, searchBox, tag } from '../ui/states.ts'

/** The sheet in which a cashier finds or adds the customer of a sale. */

export const CUSTOMER_PICKER_LIMIT = 40
const ROW_SIZE = { height: 56 }
/** The shop server is asked after a pause in typing. */
const SEARCH_DELAY_MS = 300
const MIN_LETTERS = 2

interface PickerDeps {
  document: Document
  /** The current total of the basket. */
  total(): number
  /** Sets the customer of the basket. Throws if they can't buy what is in it. */
  sellTo(customerId: string): void
  /** False on phones that only take orders: they hold few customers. */
  hasAllCustomers(): boolean
  /** Loads the customers that match a text from the shop server. */
  fetchCustomers(text: string): Promise<unknown>
  /** Opens the form for a new customer. */
  editCustomer(draft: Partial<Customer>, onSaved: (id: string) => unknown): unknown
}

type PickerClient = Pick<Client, 'state' | 'envelope' | 'page' | 'can' | 'money' | 'sync' | 'networkDown' | OpensSheets>

export function createCustomerPicker(client: PickerClient, deps: PickerDeps) {
  const { page } = client
  const { document } = deps
  let customerPick = ''
  let recentIds: readonly string[] = []
  let searchTimer: ReturnType<typeof setTimeout> | undefined
  let isShopUnreachable = false
  /** Continues what needed a customer first, such as an order. */
  let afterChoice: (() => unknown) | undefined

  function customerRow(
    customer: Pick<Customer, 'id'> & Partial<Customer>,
    isRecent = false,
    isOutsideResults = false,
  ): Markup {
    const { id, name, phone, email, points } = customer
    const details = id && [phone, email, t('customer.points', { count: points ?? 0 })].filter(Boolean).join(' · ')
    // Cashiers should see a debt before they sell more to this customer.
    const balance = id ? receivableBalance(client.state, customerAccountId(id)) : 0
    const debt =
      balance > 0 && html`<small class="owes">${t('folios.pick.due', { amount: client.money(balance) })}</small>`
    const payers = id && payersText(client, id)
    return html`<label class="choice" ${isOutsideResults && html`data-kept`}><input type="radio" name="customerId" value="${id}" ${id === customerPick && html`checked`}><span class="choice-name"><span>${name} ${isRecent && tag(t('customer.recent'))}</span>${debt}${[details, payers].map((text) => text && html`<small class="about">${factLine(text)}</small>`)}</span></label>`
  }

  const renderList = createPageDrawer(() => findPart('list') as Element)

  function customerPickerRows(query: string): { list: LiveMarkup; foot: Markup } {
    const { customers } = client.state
    const searchText = query.trim()
    const { rows, total } = searchCustomers(customers, query, { recent: recentIds, limit: CUSTOMER_PICKER_LIMIT })
    const picked = findById(customers, customerPick)
    const selectedRow = picked && !rows.includes(picked) ? [customerRow(picked, false, true)] : []
    const walkIn = customerRow({ id: '', name: t('common.walkIn') })
    const attrs = { class: 'customer-list stack tight', role: 'radiogroup', 'aria-label': t('customer.chooseTitle') }
    const renderRow = (entry: Markup | Customer) =>
      entry instanceof Markup ? entry : customerRow(entry, !searchText && recentIds.includes(entry.id))
    // If something needs a customer, "walk-in" is no choice.
    const list = longList(
      'div',
      attrs,
      [...(afterChoice ? [] : [walkIn]), ...selectedRow, ...rows],
      renderRow,
      ROW_SIZE,
    )

    // No button to add a customer while the server is still searching, since it may find them.
    if (searchTimer) return { list, foot: html`` }
    const emptyText = searchText !== '' && rows.length === 0 && t('customer.noMatch', { text: searchText })
    const moreText = total > rows.length && t('customer.moreResults', { shown: rows.length, total })
    const isNew = searchText !== '' && !exactCustomer(customers, query)
    const addButton = isNew
      ? primary(t('customer.quickAdd', { text: searchText }), 'quick-customer', '', { icon: 'plus' })
      : ghost(t('customer.create'), 'quick-customer', { icon: 'plus' })
    return {
      list,
      foot: html`${searchText !== '' && isShopUnreachable && notice(t('customer.onlyOfTables'), 'warn')}${(emptyText || moreText) && html`<p class="muted">${emptyText || moreText}</p>`}${client.can('customers.write') && addButton}`,
    }
  }

  const searchField = () => document.querySelector<HTMLInputElement>('#modal-root #customer-search')
  const findPart = (name: 'list' | 'foot') => document.querySelector(`#modal-root [data-customer-${name}]`)

  function showRows({ list, foot }: ReturnType<typeof customerPickerRows>): void {
    const footer = findPart('foot')
    if (!footer) return
    renderList('customers', list, true)
    fill(footer, foot)
  }

  const refreshCustomerPicker = () => showRows(customerPickerRows(searchField()?.value ?? ''))

  function handleSearchInput(): void {
    clearTimeout(searchTimer)
    const text = searchField()?.value.trim() ?? ''
    const asksShop = !deps.hasAllCustomers() && text.length >= MIN_LETTERS
    searchTimer = asksShop ? setTimeout(() => searchShop(text), SEARCH_DELAY_MS) : undefined
    refreshCustomerPicker()
  }

  async function searchShop(text: string): Promise<void> {
    const timer = searchTimer
    const isReached = await deps.fetchCustomers(text).then(
      () => true,
      () => false,
    )
    if (searchTimer !== timer) return
    searchTimer = undefined
    isShopUnreachable = !isReached
    refreshCustomerPicker()
  }

  /** Opens the picker. `onChosen` continues what needs a customer first, such as an order. */
  function chooseCustomer(onChosen?: () => unknown): void {
    afterChoice = onChosen
    customerPick = page.customerId
    // Computed once per sheet: in a shop with mostly walk-ins, this reads many sales.
    recentIds = recentCustomerIds(client.state.sales, { storeId: page.activeStore }, createCustomerLookup(client.state))
    const rows = customerPickerRows('')
    const body = html`${searchBox('', t('customer.searchPlaceholder'), 'customer-search')}<div data-customer-list></div><div class="stack tight" data-customer-foot>${rows.foot}</div>`
    const saveChoice = () => {
      const previousTotal = page.basket.length > 0 && deps.total()
      // Stays as it was if nobody is chosen: phones may not know the customer of a table.
      const customerId = customerPick
      if (onChosen && !customerId) throw new Error(t('customer.chooseTitle'))
      deps.sellTo(customerId)
      client.closeModal()
      client.render()
      const newTotal = deps.total()
      if (previousTotal !== false && previousTotal !== newTotal) {
        client.toast(t('priceList.repriced', { before: client.money(previousTotal), after: client.money(newTotal) }))
      }
      afterChoice?.()
    }
    client.showModal(t('customer.chooseTitle'), body, saveChoice, {
      kind: 'sheet',
      cta: true,
      submit: t('customer.attach'),
      name: 'customer-picker',
      // People who order for another day are seldom among the recent customers.
      ...(onChosen && { autofocus: '#customer-search' }),
      input: [{ on: '#customer-search', run: handleSearchInput }],
      change: [{ on: '[name="customerId"]', run: ({ value }) => (customerPick = value) }],
      enter: [{ on: '#customer-search', run: chooseOnlyMatch }],
    })
    showRows(rows)
    // Another till may have just added the customer.
    const { customers } = client.state
    void syncInBackground(client).then(() => client.state.customers !== customers && refreshCustomerPicker())
  }

  /** Opens the form for a new customer, filled with the search text, and then sells to them. @public */
  function quickCustomer(): unknown {
    const draft = customerDraft(searchField()?.value ?? '')
    return deps.editCustomer(draft, (id) => {
      deps.sellTo(id)
      client.render()
      afterChoice?.()
    })
  }

  /** Enter chooses the customer if only one matches. Returns true, since the key is handled in any case. */
  function chooseOnlyMatch(field: HTMLInputElement): boolean {
    refreshCustomerPicker()
    const rows = [...document.querySelectorAll<HTMLInputElement>('[data-customer-list] label:not([data-kept]) input')]
    const [only, second] = rows.filter((radio) => radio.value)
    if (only && !second) {
      only.checked = true
      customerPick = only.value
      field.form?.requestSubmit()
    }
    return true
  }

  const actions: ActionTable = { 'choose-customer': () => chooseCustomer(), 'quick-customer': quickCustomer }
  return { chooseCustomer, quickCustomer, actions }
}
