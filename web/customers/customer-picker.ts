import { findById } from '../../shared/core/validate.ts'
import { customersOf } from '../../shared/customers/sale-customer.ts'
import { customerDraft, exactCustomer, recentCustomerIds, searchCustomers } from '../../shared/customers/search.ts'
import type { Customer } from '../../shared/schemas/people.ts'
import { customerAccountId } from '../../shared/value/account.ts'
import { receivableBalance } from '../../shared/value/ledger.ts'
import { payersText } from '../accounts/account-words.ts'
import type { ActionTable, Client, OpensSheets } from '../client/client.ts'
import { t } from '../i18n.ts'
import { formText } from '../ui/forms.ts'
import { factLine, fill, html, Markup } from '../ui/html.ts'
import { ghost, primary } from '../ui/kit.ts'
import { type LiveMarkup, longList } from '../ui/live.ts'
import { createPageDrawer } from '../ui/page-drawer.ts'
import { notice, searchBox, tag } from '../ui/states.ts'

/** Whom the sale is for: found by a part of their name or number, or added on the way. */

export const CUSTOMER_PICKER_LIMIT = 40
const ROW = { height: 56 }
/** The shop is asked once somebody stops typing. */
const PAUSE = 300
const LEAST_LETTERS = 2

interface PickerDeps {
  document: Document
  /** The current total of the basket. */
  total(): number
  /** Makes the sale this customer's; throws where they can't have what is in the basket. */
  sellTo(customerId: string): void
  /** Whether this device has all customers: a phone for orders holds few. */
  holdsAll(): boolean
  /** Brings the customers whom the shop knows by this text. */
  seek(text: string): Promise<unknown>
  /** The customer's form, for a new one; `saved` is told who it became. */
  editCustomer(draft: Partial<Customer>, saved: (id: string) => unknown): unknown
}

type PickerClient = Pick<Client, 'state' | 'page' | 'can' | 'money' | OpensSheets>

export function createCustomerPicker(client: PickerClient, deps: PickerDeps) {
  const { page } = client
  const { document } = deps
  let customerPick = ''
  let recent: readonly string[] = []
  let seeking: ReturnType<typeof setTimeout> | undefined
  let isUnheard = false
  /** What waited for a customer, and goes on with them. */
  let goOn: (() => unknown) | undefined

  function row(customer: Pick<Customer, 'id'> & Partial<Customer>, recent = false, kept = false): Markup {
    const { id, name, phone, email, points } = customer
    const about = id && [phone, email, t('customer.points', { count: points ?? 0 })].filter(Boolean).join(' · ')
    // Said before more is sold to them.
    const balance = id ? receivableBalance(client.state, customerAccountId(id)) : 0
    const owes =
      balance > 0 && html`<small class="owes">${t('folios.pick.due', { amount: client.money(balance) })}</small>`
    const payers = id && payersText(client, id)
    return html`<label class="choice" ${kept && html`data-kept`}><input type="radio" name="customerId" value="${id}" ${id === customerPick && html`checked`}><span class="choice-name"><span>${name} ${recent && tag(t('customer.recent'))}</span>${owes}${[about, payers].map((text) => text && html`<small class="about">${factLine(text)}</small>`)}</span></label>`
  }

  let drawList = createPageDrawer(() => place('list') as Element)

  function customerPickerRows(query: string): { list: LiveMarkup; foot: Markup } {
    const { customers } = client.state
    const asked = query.trim()
    const { rows, total } = searchCustomers(customers, query, { recent, limit: CUSTOMER_PICKER_LIMIT })
    const picked = findById(customers, customerPick)
    const kept = picked && !rows.includes(picked) ? [row(picked, false, true)] : []
    const walkIn = row({ id: '', name: t('common.walkIn') })
    const own = { class: 'customer-list stack tight', role: 'radiogroup', 'aria-label': t('customer.chooseTitle') }
    const draw = (one: Markup | Customer) => (one instanceof Markup ? one : row(one, !asked && recent.includes(one.id)))
    // What waits for a customer can't go on with none.
    const list = longList('div', own, [...(goOn ? [] : [walkIn]), ...kept, ...rows], draw, ROW)

    // While the shop still looks for somebody, nobody enters them a second time.
    if (seeking) return { list, foot: html`` }
    const none = asked !== '' && rows.length === 0 && t('customer.noMatch', { text: asked })
    const more = total > rows.length && t('customer.moreResults', { shown: rows.length, total })
    const isNew = asked !== '' && !exactCustomer(customers, query)
    const add = isNew
      ? primary(t('customer.quickAdd', { text: asked }), 'quick-customer', '', { icon: 'plus' })
      : ghost(t('customer.create'), 'quick-customer', { icon: 'plus' })
    return {
      list,
      foot: html`${asked !== '' && isUnheard && notice(t('customer.onlyOfTables'), 'warn')}${(none || more) && html`<p class="muted">${none || more}</p>`}${client.can('customers.write') && add}`,
    }
  }

  const searchField = () => document.querySelector<HTMLInputElement>('#modal-root #customer-search')
  const place = (name: 'list' | 'foot') => document.querySelector(`#modal-root [data-customer-${name}]`)

  function show({ list, foot }: ReturnType<typeof customerPickerRows>): void {
    const footer = place('foot')
    if (!footer) return
    drawList('customers', list, true)
    fill(footer, foot)
  }

  const refreshCustomerPicker = () => show(customerPickerRows(searchField()?.value ?? ''))

  function search(): void {
    clearTimeout(seeking)
    const text = searchField()?.value.trim() ?? ''
    const isAsked = !deps.holdsAll() && text.length >= LEAST_LETTERS
    seeking = isAsked ? setTimeout(() => seek(text), PAUSE) : undefined
    refreshCustomerPicker()
  }

  async function seek(text: string): Promise<void> {
    const own = seeking
    const isHeard = await deps.seek(text).then(
      () => true,
      () => false,
    )
    if (seeking !== own) return
    seeking = undefined
    isUnheard = !isHeard
    refreshCustomerPicker()
  }

  function chooseCustomer(then?: () => unknown): void {
    goOn = then
    customerPick = page.customerId
    // Looked for once a sheet: a shop of walk-ins has a long way back to its last known customers.
    recent = recentCustomerIds(client.state.sales, { storeId: page.activeStore }, customersOf(client.state))
    const rows = customerPickerRows('')
    const body = html`${searchBox('', t('customer.searchPlaceholder'), 'customer-search')}<div data-customer-list></div><div class="stack tight" data-customer-foot>${rows.foot}</div>`
    const attach = (form: HTMLFormElement) => {
      const before = page.basket.length > 0 && deps.total()
      const customerId = formText(form, 'customerId')
      if (then && !customerId) throw new Error(t('customer.chooseTitle'))
      deps.sellTo(customerId)
      client.closeModal()
      client.render()
      const after = deps.total()
      if (before !== false && before !== after) {
        client.toast(t('priceList.repriced', { before: client.money(before), after: client.money(after) }))
      }
      goOn?.()
    }
    client.showModal(t('customer.chooseTitle'), body, attach, {
      kind: 'sheet',
      cta: true,
      submit: t('customer.attach'),
      name: 'customer-picker',
      // Whoever orders a cake for Saturday is seldom among the last customers.
      ...(then && { autofocus: '#customer-search' }),
      input: [{ on: '#customer-search', run: search }],
      change: [{ on: '[name="customerId"]', run: ({ value }) => (customerPick = value) }],
      enter: [{ on: '#customer-search', run: takeOnly }],
    })
    drawList = createPageDrawer(() => place('list') as Element)
    show(rows)
  }

  /** @public */
  function quickCustomer(): unknown {
    const draft = customerDraft(searchField()?.value ?? '')
    return deps.editCustomer(draft, (id) => {
      deps.sellTo(id)
      client.render()
      goOn?.()
    })
  }

  /** Enter takes the only customer that is left. */
  function takeOnly(field: HTMLInputElement): boolean {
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
