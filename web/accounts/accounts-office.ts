/*
 * Builds a screen with a filtered list of account balances and a sheet that opens from a row. The
 * list is computed from the client's state, while the sheet waits for a statement from `served`,
 * the same source that the receivables part gets. Both filters live in the closure: an action
 * changes one, then calls `client.render()` to draw the list again. Buttons carry an action name
 * and an account id, and from that id the sheet loads its statement, then builds its figure,
 * facts, ages, tools and lines from that one answer.
 */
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
import { limitPolicyOf, termsOf } from '../../shared/value/account.ts'
import { accountTitle } from '../../shared/value/describe-move.ts'
import { AGE_BUCKETS } from '../../shared/value/dues.ts'
import type { ActionTable, Client } from '../client/client.ts'
import type { Screen } from '../client/screen.ts'
import { watchPresses } from '../client/watch-presses.ts'
import { t } from '../i18n.ts'
import { downloadAccountantFile } from '../shell/accountant-file.ts'
import { columnTable } from '../ui/column-table.ts'
import { type Content, classes, html, type Markup } from '../ui/html.ts'
import { type IconName, uiIcon } from '../ui/icons.ts'
import { ghost, listGroup, listRow, primary, segmented, summaryRow, tile } from '../ui/kit.ts'
import { live } from '../ui/live.ts'
import { longTable } from '../ui/long-table.ts'
import { createMemo, toMinute } from '../ui/memo.ts'
import { showMoneySheet } from '../ui/money-sheet.ts'
import { empty, showMore, tag } from '../ui/states.ts'
import { pageHeading } from '../ui/tables.ts'
import { createAccountEditors } from './account-editors.ts'
import { chargingNotice } from './account-method.ts'
import { balanceFigure, dayAndMonth, kindAndTerms, kindName, lineDetail, lineTitle } from './account-words.ts'
import {
  createReceivables,
  isKindFilter,
  type KindFilter,
  kindChips,
  kindGroup,
  type ReceivablesDeps,
} from './receivables-page.ts'
import { createServedAccounts } from './served-accounts.ts'
import { stayTile } from './stay-sheet.ts'
import { unsettleRow } from './unsettle-button.ts'

/** The accounts page of the office: a list, and a sheet for each account with its statement and actions. */

const STATUSES = ['open', 'closed', 'all'] as const
type StatusFilter = (typeof STATUSES)[number]
/**
 * Limits only the table in the sheet. The balance and ages come from the statement itself, so
 * older lines still count in them.
 */
const MAX_LINES = 60

export function createAccountsUI(client: Client, deps: Omit<ReceivablesDeps, 'served'>) {
  const { money } = client
  const served = createServedAccounts(client)
  const receivables = createReceivables(client, { ...deps, served })
  // `openSheet` is a function declaration further down, which is hoisted, so it can be passed here
  // already. `onChange` lets the editors tell the receivables that their figures are out of date.
  const editors = createAccountEditors(client, { openSheet, onChange: receivables.invalidate })
  // Both filters are kept outside the render function, so that they survive each new drawing of
  // the page.
  let kind: KindFilter = 'all'
  let status: StatusFilter = 'open'

  // ---------- the list ----------

  const summariesMemo = createMemo<AccountSummary[]>()

  /** Computed again after a minute, since debts become overdue without any change. */
  function summaries(): AccountSummary[] {
    const { state } = client
    const now = client.now()
    // The key holds the state and the minute, so drawings within one minute share one sorted
    // array. The largest overdue amount comes first, then the largest balance, then the label: an
    // account with 10 overdue of 10 stands above one that owes 500 with nothing overdue.
    return summariesMemo([state, toMinute(now)], () =>
      accountSummaries(state, now).sort(
        (a, b) => b.overdue - a.overdue || b.balance - a.balance || a.account.label.localeCompare(b.account.label),
      ),
    )
  }

  // Filters after the memo, so a change of filter doesn't compute the balances again. An account
  // without a status counts as open.
  const filteredSummaries = () =>
    summaries().filter(
      ({ account }) =>
        (kind === 'all' || kindGroup(account.kind) === kind) &&
        (status === 'all' || (account.status || 'open') === status),
    )

  function accountRow({ account, balance, overdue }: AccountSummary): Markup {
    const { id } = account
    const label = accountTitle(client.state, id)
    const terms = kindAndTerms(account.kind, termsOf(client.state, account, client.page.activeStore))
    const closed = account.status === 'closed' && ` · ${t('accounts.status.closed')}`
    const late = overdue > 0 && html`<span class="is-late">${t('accounts.overdue', { amount: money(overdue) })}</span>`
    // The sign decides the look: 0 gives `amount nil`, -5,000 gives `amount is-credit`, and a debt
    // gives plain `amount`.
    const balanceClass = classes('amount', balance === 0 && 'nil', balance < 0 && 'is-credit')
    const cells = [
      html`<td data-cell="title"><button type="button" class="item-open" data-action="folio-open" data-id="${id}">${label || id}</button><small>${terms}${closed}</small></td>`,
      html`<td class="amount" data-cell="meta">${late}</td>`,
      html`<td class="${balanceClass}" data-cell="amount">${money(balance)}</td>`,
    ]
    return html`<tr>${cells}</tr>`
  }

  function renderAccounts(): Markup {
    // Counts the accounts before filtering. If it counted the filtered ones, a filter that matches
    // nothing would remove the chips needed to undo it, and the page would say that there are no
    // accounts at all.
    const hasAccounts = summaries().length > 0
    const filters =
      hasAccounts &&
      html`<div class="owing-filters">${kindChips('folio-kind', kind)}${segmented({
        label: t('accounts.statusLabel'),
        action: 'folio-status',
        value: status,
        options: STATUSES.map((id) => ({ id, label: t(`accounts.status.${id}`) })),
      })}</div>`
    const add = primary(t('accounts.new'), 'folio-new', '', { icon: 'plus' })
    const head = html`<thead><tr><th>${t('accounts.name')}</th><th><span class="visually-hidden">${t('common.status')}</span></th><th class="amount">${t('accounts.balance')}</th></tr></thead>`
    // Holds all matches, not just those drawn: the table takes the first `listLimit` rows, and
    // `showMore` compares the full count with that limit.
    const rows = filteredSummaries()
    const list = rows.length
      ? longTable(head, rows.slice(0, client.page.listLimit), accountRow, { look: 'owing' })
      : html`<section class="panel">${empty(t(hasAccounts ? 'accounts.empty' : 'accounts.none'), hasAccounts ? '' : t('accounts.noneHelp'), { icon: 'accounts' })}</section>`
    const attrs = { class: 'main office headed receivables' }
    const moreButton = showMore(rows.length, client.page.listLimit) || null
    return live('main', attrs, pageHeading('', '', add), chargingNotice(client) || null, filters, list, moreButton)
  }

  // ---------- one account ----------

  const statementTable = (lines: readonly StatementLine[]): Markup =>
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
    // A pocket with a negative amount is still listed; just those at exactly zero are left out,
    // along with the receivable.
    const otherPockets = BUCKETS.filter((pocket) => pocket !== 'receivable' && pockets[pocket] !== 0)
    const holder = account.kind !== 'customer' && accountHolder(client.state, account)
    // A limit of null means that there is none, and its row is left out. A limit of 0 is a real
    // limit and is shown, which is why the test is against null and not for truth.
    return html`<div>${holder && summaryRow(t('folios.holder'), holder.name)}${
      creditLimit !== null &&
      summaryRow(t('accounts.limit'), html`${money(creditLimit)} ${tag(t(`accounts.policy.${policy}`))}`)
    }${summaryRow(t('accounts.terms'), t('accounts.days', { count: terms }))}${otherPockets.map((pocket) =>
      summaryRow(t(`accounts.pocket.${pocket}`), money(pockets[pocket])),
    )}</div>`
  }

  // Each age is listed, even at zero, so the rows keep their places between accounts. With 0
  // current, 200 current and 200 in an older age, the classes are `nil`, none and `is-late`.
  const ages = ({ aged }: AccountStatement): Markup =>
    html`<section><h3>${t('accounts.aged')}</h3>${AGE_BUCKETS.map((age) =>
      summaryRow(
        t(`accounts.age.${age}`),
        money(aged[age]),
        aged[age] === 0 ? 'nil' : age === 'current' ? '' : 'is-late',
      ),
    )}</section>`

  /** Actions that move or write off money are folded, and open with one tap. */
  function tools({ account, closing }: AccountStatement): Content {
    const { id } = account
    const row = (icon: IconName, title: string, action: string, subtitle?: string, danger?: boolean) =>
      listRow({ title, subtitle, leading: uiIcon(icon), action, id, className: danger ? 'danger' : '' })
    const unsettle = unsettleRow(client, id)
    const canSettle = client.can('account.settle')
    // A closed account offers no transfer, carry, close or write-off, just the way to reopen it
    // and, where there is one, the unsettle row.
    if (account.status === 'closed') {
      return listGroup([row('sync', t('accounts.reopen'), 'folio-reopen'), ...(unsettle ? [unsettle] : [])])
    }
    // Conditions that fail leave a false value in the list instead of a row. Carrying and closing
    // need the right to settle, and a customer's own account can't be closed here. Writing off
    // needs the owner role and a debt above zero, so an account at 0 or in credit doesn't offer
    // it.
    const rows = [
      unsettle,
      row('transfer', t('accounts.transfer'), 'folio-transfer', t('accounts.transferHelp')),
      canSettle && row('sync', t('accounts.carry'), 'folio-carry', t('accounts.carryHelp')),
      canSettle &&
        account.kind !== 'customer' &&
        row('lock', t('accounts.close'), 'folio-close', t('accounts.closeHelp')),
      client.role() === 'owner' &&
        closing > 0 &&
        row('alert', t('accounts.writeoff'), 'folio-writeoff', t('accounts.writeoffHelp'), true),
    ]
    return html`<details class="fold" name="account-tools"><summary>${t('shell.moreActions')}${uiIcon('expand')}</summary>${listGroup(rows)}</details>`
  }

  async function openSheet(id: string): Promise<void> {
    // Must be created before the wait, so that it covers presses made while the statement loads.
    // Without the check after the wait, a slow answer could open this sheet over something the
    // user has gone on to.
    const hasMovedOn = watchPresses(client.page)
    const statement = await served.statementOf(id)
    if (hasMovedOn()) return
    const { account, closing, aged, lines } = statement
    const isOpen = account.status !== 'closed'
    const overdue = overdueAmount(aged, closing)
    const notes = [isOpen ? kindName(account.kind) : `${kindName(account.kind)} · ${t('accounts.status.closed')}`]
    const figure = balanceFigure(money, { label: t('accounts.balance'), amount: closing, late: overdue, notes })
    const tiles = html`<div class="action-tiles">${tile('receipt', t('folios.statement'), 'tf-statement', id)}${isOpen && tile('edit', t('accounts.edit'), 'folio-edit', id)}${stayTile(client, account)}${tile('download', t('accounts.csv'), 'folio-csv', id)}</div>`
    // Settling needs a debt, reminding needs an overdue one: with a closing balance of 300 and
    // nothing overdue, the sheet offers to settle but not to remind. A closed account offers
    // neither.
    const settle =
      isOpen && closing > 0 && client.can('account.settle') && ghost(t('folios.settle'), 'tf-settle', { id })
    const remind = isOpen && overdue > 0 && primary(t('folios.remind'), 'tf-remind', id, { icon: 'whatsapp' })
    const latest = lines.slice(-MAX_LINES).reverse()
    showMoneySheet(client, accountTitle(client.state, id) || id, {
      name: 'account',
      side: html`${figure}${facts(statement)}${ages(statement)}${tiles}${tools(statement)}`,
      next: (settle || remind) && html`${settle}${remind}`,
      main: statementTable(latest),
    })
  }

  const actions: ActionTable = {
    'folio-kind': ({ dataset }) => {
      // The id comes from the page as plain text, so an unknown one keeps the present filter.
      if (isKindFilter(dataset.id)) kind = dataset.id
      client.render()
    },
    'folio-status': ({ dataset }) => {
      // `find` gives back a typed status, or undefined for an unknown id, and then the present
      // filter stays.
      status = STATUSES.find((option) => option === dataset.id) ?? status
      client.render()
    },
    'folio-open': ({ dataset }) => openSheet(dataset.id ?? ''),
    'folio-csv': ({ dataset: { id = '' } }) =>
      downloadAccountantFile(client, deps.document, {
        name: `account-${id}`,
        query: { kind: 'account-entries', accountId: id, storeId: client.page.activeStore },
        // Built from the client's state when called, not from the statement in the sheet, so it
        // isn't cut to the lines shown there. The byte order mark has to come first, since
        // spreadsheet programs use it to recognise UTF-8.
        createLocalTable: () => BYTE_ORDER_MARK + entriesCsv(client.state, id),
      }),
  }
  return { pages: { accounts: renderAccounts }, actions, parts: [receivables, editors] } satisfies Screen
}
