import { accountHolder } from '../../shared/accounts/folios.ts'
import { BUCKETS } from '../../shared/accounts/pockets.ts'
import {
  type AccountStatement,
  type AccountSummary,
  accountSummaries,
  entriesCsv,
  overdueAmount,
  type StatementLine,
} from '../../shared/accounts/statement.ts'
import { BYTE_ORDER_MARK } from '../../shared/core/csv.ts'
import type { State } from '../../shared/state/model.ts'
import { limitPolicyOf, termsOf } from '../../shared/value/account.ts'
import { accountTitle } from '../../shared/value/describe-move.ts'
import { AGE_BUCKETS } from '../../shared/value/dues.ts'
import type { ActionTable, Client } from '../client/client.ts'
import type { Screen } from '../client/screen.ts'
import { watchPresses } from '../client/watch-presses.ts'
import { t } from '../i18n.ts'
import { accountantFile } from '../shell/accountant-file.ts'
import { columnTable } from '../ui/column-table.ts'
import { type Content, classes, html, type Markup } from '../ui/html.ts'
import { type IconName, uiIcon } from '../ui/icons.ts'
import { ghost, listGroup, listRow, primary, segmented, summaryRow, tile } from '../ui/kit.ts'
import { live } from '../ui/live.ts'
import { longTable } from '../ui/long-table.ts'
import { showMoneySheet } from '../ui/money-sheet.ts'
import { empty, showMore, tag } from '../ui/states.ts'
import { pageHeading } from '../ui/tables.ts'
import { createAccountEditors } from './account-editors.ts'
import { balanceFigure, dayAndMonth, kindAndTerms, kindName, lineDetail, lineTitle } from './account-words.ts'
import { chargingNotice } from './charging.ts'
import {
  createReceivables,
  isKind,
  type KindFilter,
  kindChips,
  kindGroup,
  type ReceivablesDeps,
} from './receivables-page.ts'
import { createServedAccounts } from './served-accounts.ts'
import { stayTile } from './stay-sheet.ts'
import { unsettleRow } from './unsettle-button.ts'

/** The accounts of the shop: who has one, what they owe, and everything that the office does about it. */

const STATUSES = ['open', 'closed', 'all'] as const
type StatusFilter = (typeof STATUSES)[number]
const MAX_LINES = 60

export function createAccountsUI(client: Client, deps: Omit<ReceivablesDeps, 'served'>) {
  const { money } = client
  const served = createServedAccounts(client)
  const receivables = createReceivables(client, { ...deps, served })
  const editors = createAccountEditors(client, { openSheet, wrote: receivables.outdated })
  let kind: KindFilter = 'all'
  let status: StatusFilter = 'open'

  // ---------- the list ----------

  /** Counted once for each state, however often the page is drawn. */
  let known: { state: State; rows: AccountSummary[] } | null = null

  function summaries(): AccountSummary[] {
    const { state } = client
    if (known?.state === state) return known.rows
    const rows = accountSummaries(state, client.now()).sort(
      (a, b) => b.overdue - a.overdue || b.balance - a.balance || a.account.label.localeCompare(b.account.label),
    )
    known = { state, rows }
    return rows
  }

  const shown = () =>
    summaries().filter(
      ({ account }) =>
        (kind === 'all' || kindGroup(account.kind) === kind) &&
        (status === 'all' || (account.status || 'open') === status),
    )

  function rowOf({ account, balance, overdue }: AccountSummary): Markup {
    const { id } = account
    const label = accountTitle(client.state, id)
    const closed = account.status === 'closed' && ` · ${t('accounts.status.closed')}`
    return html`<tr><td data-cell="title"><button type="button" class="item-open" data-action="folio-open" data-id="${id}">${label || id}</button><small>${kindAndTerms(account.kind, termsOf(client.state, account, client.page.activeStore))}${closed}</small></td><td class="amount" data-cell="meta">${overdue > 0 && html`<span class="is-late">${t('accounts.overdue', { amount: money(overdue) })}</span>`}</td><td class="${classes('amount', balance === 0 && 'nil', balance < 0 && 'is-credit')}" data-cell="amount">${money(balance)}</td></tr>`
  }

  function renderAccounts(): Markup {
    const some = summaries().length > 0
    const filters =
      some &&
      html`<div class="owing-filters">${kindChips('folio-kind', kind)}${segmented({
        label: t('accounts.statusLabel'),
        action: 'folio-status',
        value: status,
        options: STATUSES.map((id) => ({ id, label: t(`accounts.status.${id}`) })),
      })}</div>`
    const add = primary(t('accounts.new'), 'folio-new', '', { icon: 'plus' })
    const head = html`<thead><tr><th>${t('accounts.name')}</th><th><span class="visually-hidden">${t('common.status')}</span></th><th class="amount">${t('accounts.balance')}</th></tr></thead>`
    const rows = shown()
    const list = rows.length
      ? longTable(head, rows.slice(0, client.page.listLimit), rowOf, { look: 'owing' })
      : html`<section class="panel">${empty(t(some ? 'accounts.empty' : 'accounts.none'), some ? '' : t('accounts.noneHelp'), { icon: 'accounts' })}</section>`
    const own = { class: 'main office headed receivables accounts-page' }
    const more = showMore(rows.length, client.page.listLimit) || null
    return live('main', own, pageHeading('', '', add), chargingNotice(client) || null, filters, list, more)
  }

  // ---------- one account ----------

  const statement = (lines: readonly StatementLine[]): Markup =>
    html`<section><h3>${t('accounts.statement')}</h3>${
      lines.length
        ? columnTable<StatementLine>({
            caption: t('accounts.statement'),
            money,
            rows: lines,
            columns: [
              { label: t('common.type'), type: 'text', value: lineTitle },
              { label: t('accounts.for'), type: 'text', value: (line) => lineDetail(line, money) },
              { label: t('common.date'), type: 'text', value: ({ at }) => dayAndMonth(at) },
              {
                label: t('statement.dueBy'),
                type: 'text',
                value: ({ dueAt, amount }) => (dueAt && amount > 0 ? dayAndMonth(dueAt) : ''),
                named: true,
              },
              {
                label: t('common.amount'),
                type: 'money',
                main: true,
                value: ({ amount }) => amount,
                shown: ({ amount }) => html`<span class="${amount < 0 && 'is-credit'}">${money(amount)}</span>`,
              },
            ],
          })
        : html`<p class="muted">${t('accounts.noLines')}</p>`
    }</section>`

  function facts({ account, pockets }: AccountStatement): Markup {
    const { creditLimit } = account
    const policy = limitPolicyOf(client.state, account, client.page.activeStore)
    const terms = termsOf(client.state, account, client.page.activeStore)
    const others = BUCKETS.filter((pocket) => pocket !== 'receivable' && pockets[pocket] !== 0)
    const holder = account.kind !== 'customer' && accountHolder(client.state, account)
    return html`<div>${holder && summaryRow(t('folios.holder'), holder.name)}${
      creditLimit !== null &&
      summaryRow(t('accounts.limit'), html`${money(creditLimit)} ${tag(t(`accounts.policy.${policy}`))}`)
    }${summaryRow(t('accounts.terms'), t('accounts.days', { count: terms }))}${others.map((pocket) =>
      summaryRow(t(`accounts.pocket.${pocket}`), money(pockets[pocket])),
    )}</div>`
  }

  const ages = ({ aged }: AccountStatement): Markup =>
    html`<section><h3>${t('accounts.aged')}</h3>${AGE_BUCKETS.map((age) =>
      summaryRow(
        t(`accounts.age.${age}`),
        money(aged[age]),
        aged[age] === 0 ? 'nil' : age === 'current' ? '' : 'is-late',
      ),
    )}</section>`

  /** What is done often stands open; whatever moves or writes off money waits behind one tap. */
  function tools({ account, closing }: AccountStatement): Content {
    const { id } = account
    const row = (icon: IconName, title: string, action: string, subtitle?: string, danger?: boolean) =>
      listRow({ title, subtitle, leading: uiIcon(icon), action, id, className: danger ? 'danger' : '' })
    const correct = unsettleRow(client, id)
    const settles = client.can('account.settle')
    if (account.status === 'closed') {
      return listGroup([row('sync', t('accounts.reopen'), 'folio-reopen'), ...(correct ? [correct] : [])])
    }
    const rows = [
      correct,
      row('transfer', t('accounts.transfer'), 'folio-transfer', t('accounts.transferHelp')),
      settles && row('sync', t('accounts.carry'), 'folio-carry', t('accounts.carryHelp')),
      settles &&
        account.kind !== 'customer' &&
        row('lock', t('accounts.close'), 'folio-close', t('accounts.closeHelp')),
      client.role() === 'owner' &&
        closing > 0 &&
        row('alert', t('accounts.writeoff'), 'folio-writeoff', t('accounts.writeoffHelp'), true),
    ]
    return html`<details class="fold" name="account-tools"><summary>${t('shell.moreActions')}${uiIcon('expand')}</summary>${listGroup(rows)}</details>`
  }

  async function openSheet(id: string): Promise<void> {
    const goneOn = watchPresses(client.page)
    const read = await served.statementOf(id)
    if (goneOn()) return
    const { account, closing, aged, lines } = read
    const open = account.status !== 'closed'
    const late = overdueAmount(aged, closing)
    const notes = [open ? kindName(account.kind) : `${kindName(account.kind)} · ${t('accounts.status.closed')}`]
    const figure = balanceFigure(money, { label: t('accounts.balance'), amount: closing, late, notes })
    const tiles = html`<div class="action-tiles">${tile('receipt', t('folios.statement'), 'tf-statement', id)}${open && tile('edit', t('accounts.edit'), 'folio-edit', id)}${stayTile(client, account)}${tile('download', t('accounts.csv'), 'folio-csv', id)}</div>`
    const settle = open && closing > 0 && client.can('account.settle') && ghost(t('folios.settle'), 'tf-settle', { id })
    const remind = open && late > 0 && primary(t('folios.remind'), 'tf-remind', id, { icon: 'whatsapp' })
    const latest = lines.slice(-MAX_LINES).reverse()
    showMoneySheet(client, accountTitle(client.state, id) || id, {
      name: 'account',
      side: html`${figure}${facts(read)}${ages(read)}${tiles}${tools(read)}`,
      next: (settle || remind) && html`${settle}${remind}`,
      main: statement(latest),
    })
  }

  const actions: ActionTable = {
    'folio-kind': ({ dataset }) => {
      if (isKind(dataset.id)) kind = dataset.id
      client.render()
    },
    'folio-status': ({ dataset }) => {
      status = STATUSES.find((one) => one === dataset.id) ?? status
      client.render()
    },
    'folio-open': ({ dataset }) => openSheet(dataset.id ?? ''),
    'folio-csv': ({ dataset: { id = '' } }) =>
      accountantFile(client, deps.document, {
        name: `account-${id}`,
        query: { kind: 'account-entries', accountId: id, storeId: client.page.activeStore },
        createLocalTable: () => BYTE_ORDER_MARK + entriesCsv(client.state, id),
      }),
  }
  return { pages: { accounts: renderAccounts }, actions, parts: [receivables, editors] } satisfies Screen
}
