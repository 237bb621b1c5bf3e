/*
 * Lists open accounts and customers in a layer over the page, and hands the confirmed one to the
 * caller. `choose` resets the shared variables and opens the layer; typing and taps change those
 * variables, and `paint` redraws the lists and the footer from them. The search box lies outside
 * the redrawn parts, so it keeps its text and focus. A tap on a row merely selects it: `confirm`
 * checks the holder's name if the shop asks for that, closes the layer and calls back.
 */
import { isNameVerified, matchesAccount, type OpenFolio, openRows } from '../../shared/accounts/folios.ts'
import { findById } from '../../shared/core/validate.ts'
import { searchCustomers } from '../../shared/customers/search.ts'
import { type Account, customerAccountId, findAccount, termsOf } from '../../shared/value/account.ts'
import { accountTitle } from '../../shared/value/describe-move.ts'
import { receivableBalance } from '../../shared/value/ledger.ts'
import type { ActionTable, Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { type Layer, openLayer } from '../shell/layer.ts'
import { field } from '../ui/fields.ts'
import { type Content, fill, html, joinFacts, type Markup } from '../ui/html.ts'
import { appBar, ghost, listGroup, listRow, primary, textButton } from '../ui/kit.ts'
import { searchBox } from '../ui/states.ts'
import { accountDetails, chargeText, folioNameField, limitLine, termsText } from './account-words.ts'
import { folioId } from './folio-id.ts'

/**
 * Chooses the account that a payment charges: a folio of the shop, or a customer's own. Opens on top of the payment.
 */

const MAX_CUSTOMERS = 12
/**
 * Counted from the end of the sales. Their customers are passed to the search as recent ones.
 */
const RECENT_RECEIPTS = 40

interface PickedAccount {
  accountId: string
  customerId: string | null
  label: string
  account: Account
}

/**
 * Confirming calls `onPick`, going back calls `onCancel`. If the caller closes the picker or opens
 * it again, neither is called.
 */
interface PickerOptions {
  /** The initial search, such as the name of the ticket. */
  query?: string
  onPick(picked: PickedAccount): void
  onCancel?(): void
}

type PickerClient = Pick<Client, 'state' | 'page' | 'command' | 'money' | 'uid' | 'now'>

export function createAccountPicker(client: PickerClient, document: Document) {
  // `state` isn't taken out here: a command such as `account.open` changes it, so it is read from
  // the client on each use.
  const { page, money } = client
  let layer: Layer | null = null
  let options: PickerOptions | null = null
  let query = ''
  // Empty if nothing is selected. Never set while `creating` is true, as the footer has room for
  // one of the two.
  let selectedId = ''
  let creating = false

  /** True if the shop checks the holder's name before it charges an account. */
  const verifyName = (): boolean => findById(client.state.stores, page.activeStore)?.accountVerifyName === true
  // Null while the picker is closed, so callers need no check of their own.
  const findElement = <E extends HTMLElement>(selector: string) => layer?.root.querySelector<E>(selector) ?? null

  function accountRow(id: string, label: string, balance: number, details: Content): Markup {
    const isSelected = id === selectedId
    return listRow({
      title: label,
      subtitle: details,
      trailing:
        balance > 0 && html`<span class="amount owes">${t('folios.pick.due', { amount: money(balance) })}</span>`,
      chevron: false,
      action: 'pick-account',
      id,
      className: isSelected ? 'active' : '',
      attrs: { 'aria-pressed': String(isSelected) },
    })
  }

  function lists(): Markup {
    const { state } = client
    const buyer = findById(state.customers, page.customerId)?.name
    // Without a customer on the page this is false for each folio. The sort is stable and then
    // keeps the order of `openRows`.
    const matchesBuyer = ({ account }: OpenFolio) => Boolean(buyer && matchesAccount(state, account, buyer))
    const folios = openRows(state, page.activeStore, client.now())
      .filter(({ account }) => matchesAccount(state, account, query))
      // Folios that match the customer come first: a cashier who changes the account usually means one of them.
      .sort((a, b) => Number(matchesBuyer(b)) - Number(matchesBuyer(a)))
      .map(({ account, balance }) => accountRow(account.id, account.label, balance, accountDetails(client, account)))
    // The set counts a customer with five recent receipts once; receipts without a customer add
    // nothing.
    const recent = new Set(state.sales.slice(-RECENT_RECEIPTS).flatMap((sale) => sale.customerId ?? []))
    const matches = searchCustomers(state.customers, query, { limit: MAX_CUSTOMERS, recent: [...recent] })
    const people = matches.rows.flatMap(({ id, name, phone }) => {
      const account = findAccount(state, customerAccountId(id))
      if (!account) return []
      const terms = termsText(termsOf(state, account, page.activeStore))
      return accountRow(account.id, name, receivableBalance(state, account.id), joinFacts([phone, terms]))
    })
    // An empty section disappears unless it has a button. The one for folios therefore stays, and
    // a new folio can be opened even when the search finds nothing.
    const section = (title: string, rows: readonly Markup[], button?: Markup) =>
      (rows.length > 0 || button) &&
      html`<section><div class="panel-head"><h3>${title}</h3>${button}</div>${rows.length > 0 && listGroup(rows)}</section>`
    // At the top, in reach however long the lists are.
    const newButton = textButton(t('folios.new'), 'pick-new', { icon: 'plus' })
    const emptyText = !folios.length && !people.length && html`<p class="muted">${t('folios.pick.none')}</p>`
    return html`${section(t('folios.pick.folios'), folios, newButton)}${section(t('folios.pick.customers'), people)}${emptyText}`
  }

  function newFolioFooter(): Markup {
    // Falls back on the name that the picker was opened with, even if `choose` didn't search for
    // it. A ticket named “DD 1234 AB” thus starts with an empty search but suggests that name for
    // the new folio.
    const name = folioNameField('newFolioLabel', query || (options?.query ?? ''))
    return html`${name}${ghost(t('common.cancel'), 'pick-new-cancel')}${primary(t('folios.create'), 'pick-create')}`
  }

  /** An error replaces the facts, so that the button doesn't move. */
  function confirmFooter(account: Account, isWrongName: boolean): Markup {
    const balance = money(receivableBalance(client.state, account.id))
    const facts = [
      chargeText(client, account),
      t('folios.pick.dueBefore', { amount: balance }),
      limitLine(client, account),
    ]
    const message = isWrongName
      ? html`<p class="modal-error" role="alert">${t('folios.pick.verifyFail')}</p>`
      : html`<div class="picked">${facts.map((fact) => fact && html`<p>${fact}</p>`)}</div>`
    // Read before the footer is replaced, so that a wrong name stays in the field and can be
    // corrected.
    const typedName = findElement<HTMLInputElement>('[name="verifyName"]')?.value ?? ''
    const nameField =
      verifyName() &&
      field('verifyName', t('folios.pick.verify'), typedName, 'text', { full: true, autocomplete: 'off' })
    return html`${message}${nameField}${primary(t('folios.pick.confirm', { label: accountTitle(client.state, account.id) }), 'pick-confirm')}`
  }

  function paintFooter(isWrongName = false): void {
    const footer = findElement('.modal-footer')
    const account = selectedId ? findAccount(client.state, selectedId) : null
    if (!footer) return
    // Also hidden if the selected id no longer finds an account.
    footer.hidden = !creating && !account
    fill(footer, creating ? newFolioFooter() : account ? confirmFooter(account, isWrongName) : html``)
  }

  // Redraws the footer without the error, so a complaint about a wrong name goes away with the
  // next tap or search.
  function paint(): void {
    const list = findElement('.account-lists')
    if (list) fill(list, lists())
    paintFooter()
  }

  // Also clears `options`, so callers must take the callbacks out first. Does nothing if the
  // picker is closed.
  function closePicker(): void {
    layer?.close()
    layer = null
    options = null
  }

  // Looks in the same two places as `lists`. One customer is enough to know.
  const hasMatches = (text: string): boolean =>
    openRows(client.state, page.activeStore, client.now()).some((row) =>
      matchesAccount(client.state, row.account, text),
    ) || searchCustomers(client.state.customers, text, { limit: 1 }).rows.length > 0

  /** Opens the picker. */
  function choose(newOptions: PickerOptions): void {
    closePicker()
    options = newOptions
    // A ticket may be named after something else, such as a number plate: searching for that would hide all accounts.
    query = newOptions.query && hasMatches(newOptions.query) ? newOptions.query : ''
    selectedId = ''
    creating = false
    const title = t('folios.pick.title')
    const bar = appBar({
      title,
      leading: { action: 'pick-back', label: t('qris.back'), attrs: { 'data-back': true } },
    })
    // `lists` reads the search and the selection, so both must be reset before this line.
    const body = html`<div class="modal-body">${searchBox(query, t('folios.pick.search'), 'account-search')}<div class="account-lists">${lists()}</div></div>`
    const screen = html`<div class="modal-backdrop is-page account-screen"><section class="modal is-page wide" role="dialog" aria-modal="true" aria-label="${title}">${bar}${body}<footer class="modal-footer" hidden></footer></section></div>`
    layer = openLayer(document, screen)
    // Listens on the layer, so the fields of a redrawn footer are covered without new listeners.
    layer.root.addEventListener('input', ({ target }) => {
      const input = target as HTMLInputElement
      // Typing a name in the footer must not repaint, as that would replace the very field being
      // typed in.
      if (input.id !== 'account-search') return
      query = input.value
      // Otherwise the footer could confirm an account that the new search has hidden.
      selectedId = ''
      paint()
    })
    layer.root.addEventListener('keydown', (event) => {
      if (event.key !== 'Enter' || !(event.target instanceof HTMLInputElement)) return
      event.preventDefault()
      // Enter chooses the first result, and confirms it the second time.
      const isConfirming = selectedId || event.target.id !== 'account-search'
      // In a field of the footer, Enter presses its main button, which creates the folio or
      // confirms the account. Without a result nothing is clicked.
      findElement(isConfirming ? '.modal-footer .primary' : '.list-row')?.click()
    })
  }

  async function createFolio(): Promise<void> {
    const label = findElement<HTMLInputElement>('[name="newFolioLabel"]')?.value.trim()
    if (!label) return
    // Made here and not read back from the command, so that the new folio can be selected below.
    const id = folioId(client.uid())
    // If this fails, the lines below don't run, and the form stays open with the typed name.
    await client.command('account.open', { id, kind: 'folio', label })
    creating = false
    selectedId = id
    query = label
    const search = findElement<HTMLInputElement>('#account-search')
    // `paint` doesn't redraw the search box, so its text has to follow `query` by hand.
    if (search) search.value = label
    // The new folio is now selected but not yet picked: the cashier still confirms it.
    paint()
  }

  function confirm(): void {
    const { state } = client
    const account = findAccount(state, selectedId)
    if (!account) return
    const typedName = findElement<HTMLInputElement>('[name="verifyName"]')?.value ?? ''
    // On a wrong name the picker stays open with the account selected, and nothing reaches the
    // caller.
    if (verifyName() && !isNameVerified(state, account, typedName)) {
      paintFooter(true)
      return
    }
    // Taken out before `closePicker` clears the options. Closing first also lets `onPick` open
    // another layer, or this picker again.
    const { onPick } = options ?? {}
    closePicker()
    onPick?.({ accountId: account.id, customerId: account.customerId, label: account.label, account })
  }

  const actions: ActionTable = {
    'pick-account': ({ dataset }) => {
      selectedId = dataset.id ?? ''
      creating = false
      paint()
    },
    'pick-new': () => {
      selectedId = ''
      creating = true
      paint()
      // The field exists only after `paint` has drawn the footer.
      findElement<HTMLInputElement>('[name="newFolioLabel"]')?.focus()
    },
    'pick-new-cancel': () => {
      creating = false
      paint()
    },
    'pick-create': createFolio,
    'pick-confirm': confirm,
    'pick-back': () => {
      const { onCancel } = options ?? {}
      closePicker()
      onCancel?.()
    },
  }
  // `closePicker` and `verifyName` are for callers too: closing this way tells nobody, and the
  // name check can be asked for without opening the picker.
  return { choose, closePicker, verifyName, actions }
}

export type AccountPicker = ReturnType<typeof createAccountPicker>
