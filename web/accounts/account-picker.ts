import { knowsName, matchesAccount, type OpenFolio, openRows } from '../../shared/accounts/folios.ts'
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
import { aboutAccount, chargeText, folioName, limitLine, within } from './account-words.ts'
import { folioId } from './folio-id.ts'

/** Which account a payment is charged to: a folio of the shop, or a customer's own. It lies over the payment. */

const MAX_CUSTOMERS = 12
const RECENT_RECEIPTS = 40

interface Picked {
  accountId: string
  customerId: string | null
  label: string
  account: Account
}

interface Picking {
  /** What is looked for at first, such as the name of the ticket. */
  query?: string
  onPick(picked: Picked): void
  onCancel?(): void
}

type PickerClient = Pick<Client, 'state' | 'page' | 'command' | 'money' | 'uid' | 'now' | 'showError'>

export function createAccountPicker(client: PickerClient, document: Document) {
  const { page, money } = client
  let layer: Layer | null = null
  let asked: Picking | null = null
  let query = ''
  let selected = ''
  let creating = false

  const verifyName = (): boolean => findById(client.state.stores, page.activeStore)?.accountVerifyName === true
  const place = <E extends HTMLElement>(selector: string) => layer?.root.querySelector<E>(selector) ?? null

  function row(id: string, label: string, balance: number, about: Content): Markup {
    const on = id === selected
    return listRow({
      title: label,
      subtitle: about,
      trailing:
        balance > 0 && html`<span class="amount owes">${t('folios.pick.due', { amount: money(balance) })}</span>`,
      chevron: false,
      action: 'pick-account',
      id,
      className: on ? 'active' : '',
      attrs: { 'aria-pressed': String(on) },
    })
  }

  function lists(): Markup {
    const { state } = client
    const buyer = findById(state.customers, page.customerId)?.name
    const ofBuyer = ({ account }: OpenFolio) => Boolean(buyer && matchesAccount(state, account, buyer))
    const folios = openRows(state, page.activeStore, client.now())
      .filter(({ account }) => matchesAccount(state, account, query))
      // Whoever changes the account mostly means another one of that name: it needs no looking for among many rooms.
      .sort((a, b) => Number(ofBuyer(b)) - Number(ofBuyer(a)))
      .map(({ account, balance }) => row(account.id, account.label, balance, aboutAccount(client, account)))
    const recent = new Set(state.sales.slice(-RECENT_RECEIPTS).flatMap((sale) => sale.customerId ?? []))
    const found = searchCustomers(state.customers, query, { limit: MAX_CUSTOMERS, recent: [...recent] })
    const people = found.rows.flatMap(({ id, name, phone }) => {
      const account = findAccount(state, customerAccountId(id))
      if (!account) return []
      const terms = within(termsOf(state, account, page.activeStore))
      return row(account.id, name, receivableBalance(state, account.id), joinFacts([phone, terms]))
    })
    const part = (title: string, rows: readonly Markup[], add?: Markup) =>
      (rows.length > 0 || add) &&
      html`<section><div class="panel-head"><h3>${title}</h3>${add}</div>${rows.length > 0 && listGroup(rows)}</section>`
    // In reach however long the lists are.
    const add = textButton(t('folios.new'), 'pick-new', { icon: 'plus' })
    const none = !folios.length && !people.length && html`<p class="muted">${t('folios.pick.none')}</p>`
    return html`${part(t('folios.pick.folios'), folios, add)}${part(t('folios.pick.customers'), people)}${none}`
  }

  function createFoot(): Markup {
    const name = folioName('newFolioLabel', query || (asked?.query ?? ''))
    return html`${name}${ghost(t('common.cancel'), 'pick-new-cancel')}${primary(t('folios.create'), 'pick-create')}`
  }

  /** A refusal takes the place of the facts, so that the button stays where it is. */
  function confirmFoot(account: Account, wrong: boolean): Markup {
    const balance = money(receivableBalance(client.state, account.id))
    const facts = [
      chargeText(client, account),
      t('folios.pick.dueBefore', { amount: balance }),
      limitLine(client, account),
    ]
    const said = wrong
      ? html`<p class="modal-error" role="alert">${t('folios.pick.verifyFail')}</p>`
      : html`<div class="picked">${facts.map((fact) => fact && html`<p>${fact}</p>`)}</div>`
    const typed = place<HTMLInputElement>('[name="verifyName"]')?.value ?? ''
    const check =
      verifyName() && field('verifyName', t('folios.pick.verify'), typed, 'text', { full: true, autocomplete: 'off' })
    return html`${said}${check}${primary(t('folios.pick.confirm', { label: accountTitle(client.state, account.id) }), 'pick-confirm')}`
  }

  function paintFoot(wrong = false): void {
    const foot = place('.modal-footer')
    const account = selected ? findAccount(client.state, selected) : null
    if (!foot) return
    foot.hidden = !creating && !account
    fill(foot, creating ? createFoot() : account ? confirmFoot(account, wrong) : html``)
  }

  function paint(): void {
    const list = place('.account-lists')
    if (list) fill(list, lists())
    paintFoot()
  }

  function closePicker(): void {
    layer?.close()
    layer = null
    asked = null
  }

  /** Whether a search finds anybody. */
  const finds = (text: string): boolean =>
    openRows(client.state, page.activeStore, client.now()).some((row) =>
      matchesAccount(client.state, row.account, text),
    ) || searchCustomers(client.state.customers, text, { limit: 1 }).rows.length > 0

  function choose(options: Picking): void {
    closePicker()
    asked = options
    // The number plate on a company's order is no account's name: it would hide them all.
    query = options.query && finds(options.query) ? options.query : ''
    selected = ''
    creating = false
    const title = t('folios.pick.title')
    const bar = appBar({
      title,
      leading: { action: 'pick-back', label: t('qris.back'), attrs: { 'data-back': true } },
    })
    const body = html`<div class="modal-body">${searchBox(query, t('folios.pick.search'), 'account-search')}<div class="account-lists">${lists()}</div></div>`
    const screen = html`<div class="modal-backdrop is-page account-screen"><section class="modal is-page wide" role="dialog" aria-modal="true" aria-label="${title}">${bar}${body}<footer class="modal-footer" hidden></footer></section></div>`
    layer = openLayer(document, screen)
    layer.root.addEventListener('input', ({ target }) => {
      const typed = target as HTMLInputElement
      if (typed.id !== 'account-search') return
      query = typed.value
      selected = ''
      paint()
    })
    layer.root.addEventListener('keydown', (event) => {
      if (event.key !== 'Enter' || !(event.target instanceof HTMLInputElement)) return
      event.preventDefault()
      // What was found first is chosen, then charged.
      const charges = selected || event.target.id !== 'account-search'
      place(charges ? '.modal-footer .primary' : '.list-row')?.click()
    })
  }

  async function create(): Promise<void> {
    const label = place<HTMLInputElement>('[name="newFolioLabel"]')?.value.trim()
    if (!label) return
    const id = folioId(client.uid())
    await client.command('account.open', { id, kind: 'folio', label })
    creating = false
    selected = id
    query = label
    const search = place<HTMLInputElement>('#account-search')
    if (search) search.value = label
    paint()
  }

  function confirm(): void {
    const { state } = client
    const account = findAccount(state, selected)
    if (!account) return
    const typed = place<HTMLInputElement>('[name="verifyName"]')?.value ?? ''
    if (verifyName() && !knowsName(state, account, typed)) {
      paintFoot(true)
      return
    }
    const { onPick } = asked ?? {}
    closePicker()
    onPick?.({ accountId: account.id, customerId: account.customerId, label: account.label, account })
  }

  const actions: ActionTable = {
    'pick-account': ({ dataset }) => {
      selected = dataset.id ?? ''
      creating = false
      paint()
    },
    'pick-new': () => {
      selected = ''
      creating = true
      paint()
      place<HTMLInputElement>('[name="newFolioLabel"]')?.focus()
    },
    'pick-new-cancel': () => {
      creating = false
      paint()
    },
    'pick-create': create,
    'pick-confirm': confirm,
    'pick-back': () => {
      const { onCancel } = asked ?? {}
      closePicker()
      onCancel?.()
    },
  }
  return { choose, closePicker, verifyName, actions }
}

export type AccountPicker = ReturnType<typeof createAccountPicker>
