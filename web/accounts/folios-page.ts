/*
 * Draws the page of open folios and opens new ones. Each render reads the rows for the active
 * store again and splits them into guests who leave and guests who stay. The button for a new
 * folio shows a form, whose submit sends `account.open` and then opens the sheet of the new
 * account through the `openSheet` callback.
 */
import { FOLIO_KINDS, type OpenFolio, openRows } from '../../shared/accounts/folios.ts'
import { OPEN_KINDS } from '../../shared/accounts/open.ts'
import type { ActionTable, Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { t } from '../i18n.ts'
import { requiredText } from '../shell/form-check.ts'
import { field, radioChip } from '../ui/fields.ts'
import { formChoice, formText } from '../ui/forms.ts'
import { classes, html, type Markup } from '../ui/html.ts'
import { ghost, listGroup, listRow, primary } from '../ui/kit.ts'
import { empty } from '../ui/states.ts'
import { pageHeading } from '../ui/tables.ts'
import { chargingNotice } from './account-method.ts'
import { accountDetails, folioNameField } from './account-words.ts'
import { folioId } from './folio-id.ts'
import { createStayFields, noonOnDay } from './stay-fields.ts'

/** The open folios of the shop. Guests who leave today are one tap away from their check-out. */

type FoliosClient = Pick<Client, 'state' | 'page' | 'command' | 'money' | 'uid' | 'now' | 'role' | 'can' | OpensSheets>

const heading = (title: string, count: number): Markup =>
  html`<h2>${title}<span class="option-count">${count}</span></h2>`

/**
 * The stay fields and their `listeners` are created once for the page, and the listeners are
 * handed to the modal whenever the form opens.
 */
export function createFoliosPage(client: FoliosClient, openSheet: (id: string) => void, document: Document) {
  const { stayFields, listeners } = createStayFields(client, document)
  const details = ({ account }: OpenFolio) => accountDetails(client, account)

  // The card has two separate targets: the large button opens the account sheet, and the small one
  // goes straight to the check-out. They are siblings because HTML doesn't allow a button inside
  // another.
  const departureCard = (folio: OpenFolio): Markup => {
    const { account, balance } = folio
    const { id, label } = account
    return html`<article class="panel leaving"><button type="button" class="leaving-open" data-action="tf-open" data-id="${id}"><b>${label}</b><small>${details(folio)}</small></button><b class="amount">${client.money(balance)}</b>${ghost(t('folios.checkout'), 'tf-checkout', { id })}</article>`
  }

  const folioRow = (folio: OpenFolio): Markup =>
    listRow({
      title: folio.account.label,
      subtitle: details(folio),
      trailing: html`<b class="${classes('amount', folio.balance < 0 && 'is-credit')}">${client.money(folio.balance)}</b>`,
      action: 'tf-open',
      id: folio.account.id,
    })

  /** @public */
  function renderFolios(): Markup {
    // Both lists filter the same rows on the same flag, so a folio appears in exactly one of them.
    // With 5 folios of which 2 leave, the headings count 2 and 3. A list without rows is left out
    // with its heading.
    const folios = openRows(client.state, client.page.activeStore, client.now())
    const leaving = folios.filter((folio) => folio.leaving)
    const staying = folios.filter((folio) => !folio.leaving)
    const add = primary(t('folios.new'), 'tf-create', '', { icon: 'plus' })
    const parts = folios.length
      ? html`${leaving.length > 0 && html`<section class="leaving-today">${heading(t('folios.departToday'), leaving.length)}${leaving.map(departureCard)}</section>`}${
          staying.length > 0 &&
          html`<section class="staying">${heading(t('folios.list'), staying.length)}${listGroup(staying.map(folioRow))}</section>`
        }`
      : html`<section class="panel">${empty(t('folios.list'), t('folios.empty'), { icon: 'folios' })}</section>`
    return html`<main class="main office folios-page">${pageHeading('', '', add)}${parts}${chargingNotice(client)}</main>`
  }

  // ---------- new folio ----------

  /** Opens the form of a new folio. */
  function createSheet(): void {
    // `folio` is preselected, and it is also what `createFolio` falls back to if the form gives no
    // known kind.
    const kinds = FOLIO_KINDS.map((kind) => radioChip('kind', kind, t(`folios.kind.${kind}`), kind === 'folio'))
    const name = folioNameField('label', '', true)
    // Cashiers open accounts without credit terms.
    const terms =
      client.role() !== 'cashier' && field('creditLimit', t('folios.limit'), '', 'number', { money: true, min: 0 })
    const body = html`${name}
      <div class="chips tick-chips" role="radiogroup" aria-label="${t('folios.kind')}">${kinds}</div>
      ${stayFields()}${terms}`
    client.showModal(t('folios.new'), body, createFolio, {
      cta: true,
      submit: t('folios.create'),
      name: 'folio-create',
      autofocus: '[name="label"]',
      ...listeners,
    })
  }

  // Optional values that are blank are left out of the command, so the account is opened without
  // them rather than with empty ones.
  async function createFolio(form: HTMLFormElement): Promise<void> {
    const label = requiredText(form, 'label', 'accounts.nameRequired')
    const [customerId, day] = [formText(form, 'customerId'), formText(form, 'to')]
    // Keeps only the digits, so a grouped `1.500` becomes 1500. The test below is on the string: a
    // typed 0 is still sent as a limit of 0, while a blank field sends no limit.
    const limit = formText(form, 'creditLimit').replace(/\D/g, '')
    // The id is made here, before the command, so that the new account's sheet can be opened
    // without reading an id from the answer.
    const id = folioId(client.uid())
    await client.command('account.open', {
      id,
      kind: formChoice(form, 'kind', OPEN_KINDS) ?? 'folio',
      label,
      ...(customerId && { customerId }),
      ...(day && { to: noonOnDay(day) }),
      ...(limit && { creditLimit: Number(limit) }),
    })
    finishSheet(client, t('folios.created', { label }))
    openSheet(id)
  }

  const actions: ActionTable = { 'tf-create': createSheet }
  return { pages: { folios: renderFolios }, renderFolios, actions }
}
