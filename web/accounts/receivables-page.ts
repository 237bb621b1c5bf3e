/*
 * Shows what each account owes, split by the age of the debt, with filters for shop and kind, a
 * total, and a CSV file of the rows. Rendering drives the loading: it starts a request if one is
 * due, draws what is there, and the finished request renders the page again. The filters, the last
 * report and the last error live in the closure of `createReceivables`, shared by the page and its
 * actions. A filter action only changes that state and renders, which leads to the new request.
 */
import type { AccountKind } from '../../shared/accounts/rows.ts'
import { type ReceivableRow, type ReceivablesReport, receivablesCsv } from '../../shared/accounts/statement.ts'
import { BYTE_ORDER_MARK } from '../../shared/core/csv.ts'
import { findById } from '../../shared/core/validate.ts'
import { AGE_BUCKETS, type AgeBucket } from '../../shared/value/dues.ts'
import type { ActionTable, Client } from '../client/client.ts'
import { formatDate, t } from '../i18n.ts'
import { download } from '../shell/files.ts'
import { figures } from '../ui/column-table.ts'
import { classes, factLine, html, type Markup } from '../ui/html.ts'
import { chips, ghost, textButton } from '../ui/kit.ts'
import { live } from '../ui/live.ts'
import { longTable } from '../ui/long-table.ts'
import { headlineAmount } from '../ui/money-sheet.ts'
import { reportStoreAccess, shopChips } from '../ui/report-stores.ts'
import { empty, notice, showMore, skeleton } from '../ui/states.ts'
import { actionsHeader, pageHeading } from '../ui/tables.ts'
import { chargingNotice } from './account-method.ts'
import { kindAndTerms } from './account-words.ts'
import type { ServedAccounts } from './served-accounts.ts'

/** The receivables page: all debts by age, the most overdue first. */

const KINDS = ['all', 'customer', 'folio', 'agent', 'company', 'other'] as const
export type KindFilter = (typeof KINDS)[number]

/**
 * Also rejects undefined, which a button without a `data-id` gives.
 */
export const isKindFilter = (value: string | undefined): value is KindFilter => KINDS.some((kind) => kind === value)

export const kindChips = (action: string, value: KindFilter): Markup => {
  const options = KINDS.map((id) => ({ id, label: t(`accounts.kind.${id}`) }))
  return chips({ label: t('accounts.type'), action, value, options })
}

/** Providers, authorities and bearers are shown as one kind. */
export const kindGroup = (kind: AccountKind): KindFilter => KINDS.find((group) => group === kind) ?? 'other'

const CSV_TYPE = 'text/csv;charset=utf-8'

/** Debts of more than 60 days are highlighted. */
const OLD_AGES: readonly AgeBucket[] = ['d90', 'over90']
/**
 * Compared only when the page is rendered: no timer here starts a load.
 */
const RELOAD_MS = 60_000

type ReceivablesClient = Pick<Client, 'state' | 'page' | 'can' | 'money' | 'render' | 'errorText' | 'now'>

export interface ReceivablesDeps {
  /**
   * Needed only for downloading the CSV file.
   */
  document: Document
  served: ServedAccounts
  /** True for shops whose figures the user may see. */
  storeAllowed(storeId: string): boolean
}

const ageName = (age: AgeBucket) => t(`accounts.age.${age}`)

/**
 * Keep reading `state` and `page` through `client`: a copy taken here would miss later changes.
 */
export function createReceivables(client: ReceivablesClient, { document, served, storeAllowed }: ReceivablesDeps) {
  const { money } = client
  let store = ''
  let kind: KindFilter = 'all'
  let report: ReceivablesReport | null = null
  let error = ''
  let pending = false
  // `key` belongs to the request started last, `at` is the time when the last one ended, whether
  // it succeeded or failed.
  let loaded = { key: '', at: 0 }

  /** Without “all shops”, if the user may only see some of them. */
  const shopOptions = () => reportStoreAccess(client.state.stores, storeAllowed, '').options(store)
  /** The previous member may have chosen a shop that this one doesn't manage. */
  const selectedShop = () => (findById(shopOptions(), store) ?? shopOptions()[0])?.id ?? ''
  /** Changes with the filters, after an outage, and with each payment or transfer that this device knows of. */
  const key = () => {
    const { accountPayments, valueReceipts, valueEntries } = client.state
    // Only the lengths count, so a change that adds or removes no row doesn't alter the key.
    const moveCounts = [accountPayments, valueReceipts, valueEntries].map((rows) => rows?.length)
    return [selectedShop(), kind, client.page.reconnects, ...moveCounts].join('|')
  }
  const nowMs = () => Date.parse(client.now())

  async function load(): Promise<void> {
    // A filter changed during a request isn't lost: the rendering at the end finds another key and
    // loads again.
    if (pending) return
    pending = true
    error = ''
    const requestKey = key()
    // Stored before the answer, so that a failed request is remembered too and `loadIfDue` doesn't
    // repeat it.
    loaded = { ...loaded, key: requestKey }
    try {
      const storeId = selectedShop()
      // No account has the kind “other”: its rows are filtered from those of all kinds.
      const accountKind = kind === 'all' || kind === 'other' ? undefined : kind
      const answer = await served.receivables({
        at: client.now(),
        ...(storeId && { storeId }),
        ...(accountKind && { accountKind }),
      })
      // The filters or the data may have changed during the wait. An answer to the earlier
      // question is then dropped, so it can't appear under the new filters.
      if (requestKey === key()) report = answer
    } catch (refusal) {
      // The previous report is kept, so its figures stay visible below the error.
      error = client.errorText(refusal)
    }
    pending = false
    // Keeps the current `key` instead of writing `requestKey` again: `invalidate` may have emptied
    // it during the request.
    loaded = { ...loaded, at: nowMs() }
    if (client.page.view === 'receivables') client.render()
  }

  /**
   * Loads the report if its key has changed, or if it is older than a minute. A failed load isn't repeated by itself.
   */
  function loadIfDue(): void {
    // Without the check for an error, the rendering after a failed load would start the next
    // request at once, in an endless loop.
    if (pending || (error && loaded.key === key())) return
    // A report loaded at 12:00:00 is still used at 12:01:00, exactly 60,000 ms later, and is
    // replaced by the first rendering after that.
    if (!report || loaded.key !== key() || nowMs() - loaded.at > RELOAD_MS) void load()
  }

  const filteredRows = (): ReceivableRow[] =>
    (report?.rows ?? []).filter((row) => kind === 'all' || kindGroup(row.kind) === kind)

  // ---------- the page ----------

  const overdueTotal = (row: ReceivableRow) => row.total - row.current

  function receivableRow(row: ReceivableRow): Markup {
    const { accountId, label, balance } = row
    const cell = (age: AgeBucket) => {
      // An amount of 30,000 in `d90` is marked as late, while a zero there is only dimmed as
      // `nil`.
      const className = classes('amount', row[age] === 0 && 'nil', OLD_AGES.includes(age) && row[age] > 0 && 'is-late')
      return html`<td class="${className}" data-cell="meta" data-age>${money(row[age])}</td>`
    }
    // Narrow screens have no columns for the ages: those with an amount are listed under the name.
    const ages = AGE_BUCKETS.filter((age) => row[age] !== 0).map(
      (age) =>
        html` · <span class="${classes('one-age', OLD_AGES.includes(age) && 'is-late')}">${ageName(age)} ${money(row[age])}</span>`,
    )
    // A row with a total of 45,000, all of it current, has 0 overdue and gets no button.
    const remindButton =
      overdueTotal(row) > 0 && textButton(t('folios.remind'), 'tf-remind', { id: accountId, small: true })
    const terms = kindAndTerms(row.kind, row.termsDays)
    const cells = [
      html`<td data-cell="title"><button type="button" class="item-open" data-action="folio-open" data-id="${accountId}">${label}</button><small>${terms}<span class="held-ages">${factLine(ages)}</span></small></td>`,
      AGE_BUCKETS.map(cell),
      html`<td class="${classes('amount', balance < 0 && 'is-credit')}" data-cell="amount">${money(balance)}</td>`,
      html`<td data-cell="action">${remindButton}</td>`,
    ]
    return html`<tr>${cells}</tr>`
  }

  function filters(): Markup {
    const kinds = kindChips('receivables-kind', kind)
    return html`<div class="owing-filters">${kinds}${shopChips(shopOptions(), 'receivables-store', selectedShop())}</div>`
  }

  // `rows` must be all filtered rows, not just those listed, or the sums for “other” would be too
  // low.
  function sums({ totals, at }: ReceivablesReport, rows: readonly ReceivableRow[]): Markup {
    // The report has no totals for “other”, which combines several kinds.
    const ageTotal = (age: AgeBucket | 'total') =>
      kind === 'other' ? rows.reduce((total, row) => total + row[age], 0) : totals[age]
    // With totals of 50,000 and 35,000 of that current, 15,000 is overdue.
    const overdue = ageTotal('total') - ageTotal('current')
    const total = headlineAmount({
      label: t('accounts.total'),
      amount: money(ageTotal('total')),
      late: overdue > 0 && t('accounts.overdue', { amount: money(overdue) }),
      notes: [t('accounts.asOf', { date: formatDate(at) })],
    })
    const aged = figures(
      AGE_BUCKETS.map((age) => ({
        label: ageName(age),
        value: html`<span class="${OLD_AGES.includes(age) && ageTotal(age) > 0 && 'is-late'}">${money(ageTotal(age))}</span>`,
      })),
    )
    return html`<section class="panel aged" aria-label="${t('accounts.aged')}">${total}${aged}</section>`
  }

  function list(rows: readonly ReceivableRow[]): Markup {
    if (!rows.length)
      return html`<section class="panel">${empty(t('accounts.noReceivables'), t('accounts.noneOwes'), { icon: 'receivables' })}</section>`
    // The columns must match the cells of `receivableRow`: name, one per age, balance, action.
    const head = html`<thead><tr><th>${t('accounts.name')}</th>${AGE_BUCKETS.map((age) => html`<th class="amount" data-age>${ageName(age)}</th>`)}<th class="amount">${t('accounts.balance')}</th>${actionsHeader()}</tr></thead>`
    return longTable(head, rows, receivableRow, { look: 'owing' })
  }

  function renderReceivables(): Markup {
    // Comes first because a load that starts here clears the old error at once, so this rendering
    // no longer shows it.
    loadIfDue()
    const actions = [
      ghost(t('accounts.refresh'), 'receivables-reload', { icon: 'sync' }),
      ghost(t('accounts.csv'), 'receivables-csv', { icon: 'download', disabled: !report }),
    ]
    const errorNotice =
      error &&
      notice(error, 'error', { actions: textButton(t('accounts.retry'), 'receivables-reload', { small: true }) })
    // With 25 rows and a limit of 10, the table gets 10, but the sums and `showMore` work with all
    // 25.
    const rows = filteredRows()
    return live(
      'main',
      { class: 'main office headed receivables' },
      pageHeading('', '', actions),
      chargingNotice(client) || null,
      filters(),
      errorNotice,
      report && sums(report, rows),
      report
        ? list(rows.slice(0, client.page.listLimit))
        : !error && html`<section class="panel" aria-label="${t('accounts.loading')}">${skeleton()}</section>`,
      showMore(rows.length, client.page.listLimit) || null,
    )
  }

  const actions: ActionTable = {
    'receivables-store': ({ dataset }) => {
      store = dataset.id ?? ''
      // Otherwise the figures of the previous shop would stand under the new one until the answer
      // comes.
      report = null
      client.render()
    },
    'receivables-kind': ({ dataset }) => {
      if (isKindFilter(dataset.id)) kind = dataset.id
      report = null
      client.render()
    },
    'receivables-reload': () => {
      if (error) report = null
      // Calls `load` directly, since `loadIfDue` would refuse a fresh report or a request that has
      // just failed.
      return load()
    },
    'receivables-csv': () => {
      if (!report) return
      const name = `receivables-${report.at.slice(0, 10)}.csv`
      // Holds all rows of the chosen kind, beyond the limit of the list too. The byte order mark
      // lets spreadsheet programs recognise UTF-8.
      download(document, name, `${BYTE_ORDER_MARK}${receivablesCsv({ rows: filteredRows() })}`, CSV_TYPE)
    },
  }
  return {
    pages: { receivables: renderReceivables },
    actions,
    /** Reloads the report when its page is shown next. */
    invalidate() {
      // A real key contains separators and is never empty, so the next rendering loads. The old
      // report stays visible until then.
      loaded = { ...loaded, key: '' }
    },
  }
}
