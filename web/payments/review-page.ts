/*
 * Draws the payments of the active shop with their totals, and exports them. Rows are computed
 * from the client's state and any loaded history, then narrowed by the page's search and a filter
 * shared by the whole module. Actions and filter fields write to that filter through
 * `changeFilter`, which renders again. Drawing starts the loading of older payments if needed, and
 * the end of that load causes another draw. The export applies the same filter but ignores the
 * paging.
 */
import { csv } from '../../shared/core/csv.ts'
import { sum } from '../../shared/core/money.ts'
import { findById } from '../../shared/core/validate.ts'
import { storeProofTags } from '../../shared/payments/proofs.ts'
import {
  filterPaymentRows,
  isUnprovenTransfer,
  paymentReviewRows,
  paymentTotalsByMethod,
  type ReviewFilter,
  type ReviewRow,
} from '../../shared/payments/review.ts'
import type { ActionTable, Client } from '../client/client.ts'
import { dayOf } from '../client/page-memory.ts'
import type { Screen } from '../client/screen.ts'
import { t } from '../i18n.ts'
import type { OlderReceipts } from '../sales/older-receipts.ts'
import { download } from '../shell/files.ts'
import { field } from '../ui/fields.ts'
import { classes, html, type Markup } from '../ui/html.ts'
import { dataAttr, ghost } from '../ui/kit.ts'
import { live, longList } from '../ui/live.ts'
import { methodName } from '../ui/method-name.ts'
import { empty, notice, pageSearch, phoneFold } from '../ui/states.ts'
import { reviewedPayment, reviewText, totalsList } from './payment-rows.ts'
import { createReviewHistory } from './review-history.ts'

/** The office's list of payments and their proofs, with a filter for missing ones. */

export const REVIEW_PAGE_SIZE = 25
const ROW = { height: 56 }
const CSV_TYPE = 'text/csv;charset=utf-8'

/**
 * Same order as the cells in `reviewCsvRows`: a new column has to be added in both.
 */
export const REVIEW_CSV_HEADER = [
  ...['date', 'receipt', 'method', 'amount', 'status'],
  ...['proof_photos', 'proof_label', 'proof_tags'],
] as const

/**
 * An empty string means no restriction, and `page` counts from 0. Copied into `filter` at the
 * start and on a reset, so it must hold every key.
 */
const NO_FILTER: Required<Omit<ReviewFilter, 'query'>> & { page: number } = {
  missing: false,
  missingTransfers: false,
  methodId: '',
  from: '',
  to: '',
  tag: '',
  page: 0,
}

/** Kept while other pages are open. */
const filter = { ...NO_FILTER }
/** @public */
export const resetReviewFilters = (): void => void Object.assign(filter, NO_FILTER)

/**
 * One line per payment after the header. An absent label becomes an empty cell, and the tags `a`
 * and `b` share one cell as `a|b`.
 */
export const reviewCsvRows = (rows: readonly ReviewRow[]) => [
  REVIEW_CSV_HEADER,
  ...rows.map(({ at, number, name, amount, status, photos, label, tags }) => [
    ...[at, number, name, amount, status, photos, label ?? '', tags.join('|')],
  ]),
]

type ReviewClient = Pick<
  Client,
  'state' | 'envelope' | 'page' | 'money' | 'render' | 'toast' | 'showError' | 'networkDown' | 'now'
>

export function createPaymentReview(client: ReviewClient, deps: { document: Document; older: OlderReceipts }) {
  const { page, money } = client
  const history = createReviewHistory(client, deps.older)

  let cache: { of: unknown[]; rows: ReviewRow[] } | null = null
  // The search of the last draw. A difference tells the next draw that the user has searched
  // since.
  let drawnSearch = page.search

  /** Recomputed when receipts change, not on each key of a search. */
  function allRows(): ReviewRow[] {
    const sources = [client.state, history.loadedLists(), page.activeStore]
    // Compares by identity, so a state changed in place would keep the old rows. Without a cache,
    // the optional chain gives undefined and the rows are computed.
    if (!cache?.of.every((each, at) => each === sources[at])) {
      const rows = paymentReviewRows(history.stateWithHistory(), { storeId: page.activeStore })
      // Puts the resolved method name on a copy of each row; the export's method column takes it
      // from here.
      cache = { of: sources, rows: rows.map((row) => ({ ...row, name: methodName(client.state, row) })) }
    }
    return cache.rows
  }

  /**
   * The methods and tags on offer, and the chosen ones. A choice that is no longer offered, such as a tag of another
   * shop, counts as none: its field shows "All".
   */
  function filterChoices(all: readonly ReviewRow[]) {
    // A method that was switched off stays on offer while payments of it are in the list, so they
    // can still be found.
    const used = new Set(all.map(({ methodId }) => methodId))
    const methods = client.state.paymentMethods.filter(({ id, active }) => active !== false || used.has(id))
    const tags = new Set([...storeProofTags(client.state, page.activeStore), ...all.flatMap((row) => row.tags)])
    const methodId = findById(methods, filter.methodId)?.id ?? ''
    // `filter` itself isn't changed, so a tag chosen in one shop applies again when the user
    // returns to that shop.
    return { methods, tags, methodId, tag: tags.has(filter.tag) ? filter.tag : '' }
  }

  function shownRows(all: readonly ReviewRow[]): ReviewRow[] {
    const { methodId, tag } = filterChoices(all)
    // The checked method and tag must come after the spread, since they replace the raw choices in
    // `filter`.
    return filterPaymentRows(all, { ...filter, methodId, tag, query: page.search })
  }

  function toggleButton(
    name: 'missing' | 'missingTransfers',
    label: string,
    options: { asks?: boolean; disabled?: boolean } = {},
  ) {
    // A button that asks for attention stops doing so while it is on.
    const on = filter[name]
    return html`<button type="button" class="${classes('chip', on && 'active', options.asks && !on && 'is-asking')}" ${dataAttr('payrev-toggle', name)} aria-pressed="${String(on)}" ${options.disabled && html`disabled`}>${label}</button>`
  }

  function filterFields(all: readonly ReviewRow[]): readonly Markup[] {
    const { methods, tags, methodId, tag } = filterChoices(all)
    // The name is also the key in `filter` that the field's change event sets, so it must match
    // that key exactly.
    const attrsFor = (name: string) => ({ attrs: { 'data-payrev': name } })
    const choice = (key: string, rows: ReadonlyArray<{ id: string; name: string }>) => [
      { id: '', name: reviewText(key) },
      ...rows,
    ]
    const tagRows = [...tags].map((name) => ({ id: name, name }))
    // Counts only the fields inside the fold; the two quick filters and the search are drawn
    // outside it.
    const isFiltered = Boolean(methodId || tag || filter.from || filter.to)
    return [
      phoneFold(reviewText('filters'), isFiltered),
      html`<div class="payment-filters" role="group" aria-label="${reviewText('filters')}">
      ${field('methodId', reviewText('method'), methodId, 'select', { options: choice('allMethods', methods), ...attrsFor('methodId') })}${field('tag', reviewText('tag'), tag, 'select', { options: choice('allTags', tagRows), ...attrsFor('tag') })}
      ${field('from', reviewText('from'), filter.from, 'date', attrsFor('from'))}${field('to', reviewText('to'), filter.to, 'date', attrsFor('to'))}</div>`,
    ]
  }

  /** Also moves `filter.page` back to the last page if there are fewer now: call this before using it. */
  function pageButtons(rowCount: number): Markup | false {
    // 60 rows make three pages, so a page index of 5 becomes 2. No rows still make one page, which
    // keeps the index at 0 instead of -1.
    const pageCount = Math.max(1, Math.ceil(rowCount / REVIEW_PAGE_SIZE))
    filter.page = Math.min(filter.page, pageCount - 1)
    // The step travels as the button's id, and `payrev-page` adds it to the current page.
    const pageButton = (key: string, step: number, disabled: boolean) =>
      ghost(reviewText(key), 'payrev-page', { id: step, small: true, disabled })
    return (
      pageCount > 1 &&
      html`<nav class="payment-pages" aria-label="${reviewText('list', { count: rowCount })}">${pageButton('prev', -1, filter.page === 0)}<span class="muted">${reviewText('pageOf', { page: filter.page + 1, pages: pageCount })}</span>${pageButton('next', 1, filter.page === pageCount - 1)}</nav>`
    )
  }

  function historyNotice({ pending, notice: key }: ReturnType<typeof history.loadIfNeeded>): Markup | null {
    // Loading comes first. The other notices, for a failed load or a missing network, offer a
    // retry.
    if (pending) return notice(reviewText('historyLoading'), 'off')
    return key === null
      ? null
      : notice(t(key), 'off', { actions: ghost(t('boot.retry'), 'payrev-retry', { small: true }) })
  }

  function renderPaymentReviewPage(): Markup {
    // A search shows its newest payments, whatever page was open before.
    if (page.search !== drawnSearch) filter.page = 0
    drawnSearch = page.search
    // Only schedules the load. This draw shows what is already there, and the rest follows when
    // the load has ended.
    const loading = history.loadIfNeeded()
    const all = allRows()
    const rows = shownRows(all)
    // Taken from all rows, so the count and amount on the button don't change with the filter or
    // the search.
    const transfers = all.filter(isUnprovenTransfer)
    const missing = { count: transfers.length, amount: money(sum(transfers, ({ amount }) => amount)) }
    const pagination = pageButtons(rows.length)
    // `pageButtons` has limited `filter.page` just before. With 60 rows, page index 2 starts at 50
    // and the slice holds the last 10.
    const start = filter.page * REVIEW_PAGE_SIZE
    const list = rows.slice(start, start + REVIEW_PAGE_SIZE)
    // Adds up the filtered rows of all pages, not just the page on screen.
    const totals = paymentTotalsByMethod(rows)
    // Waits for the history, or the saved file would lack the older payments.
    const save = ghost(reviewText('export'), 'payrev-export', {
      icon: 'download',
      small: true,
      disabled: !rows.length || loading.pending,
    })
    const quickFilters = html`<div class="payment-asks wrap">${toggleButton(
      'missingTransfers',
      reviewText('transfersMissing', missing),
      {
        asks: transfers.length > 0,
        disabled: loading.pending,
      },
    )}${toggleButton('missing', reviewText('missing'))}</div>`
    // An empty list has two texts: one for when the filter or the search hides all payments, the
    // other for when there are none.
    const results = live(
      'section',
      { class: 'panel' },
      html`<header class="panel-head"><h2>${reviewText('list', { count: rows.length })}</h2>${save}</header>`,
      list.length
        ? [longList('div', { class: 'list-group' }, list, (row) => reviewedPayment(row, money), ROW), pagination]
        : empty(reviewText(all.length ? 'empty' : 'none'), '', { icon: 'payment-review' }),
    )
    return live(
      'main',
      { class: 'main payments' },
      historyNotice(loading),
      quickFilters,
      live('div', { class: 'payment-search' }, pageSearch(reviewText('search'))),
      filterFields(all),
      live('div', { class: 'payment-columns' }, results, totals.length > 0 && totalsList(totals, money)),
    )
  }

  function changeFilter(next: Partial<typeof filter>): void {
    // The page goes back to the first unless `next` names one: `{ tag: 'bank' }` resets it, `{
    // page: 2 }` keeps 2.
    Object.assign(filter, { page: 0 }, next)
    client.render()
  }

  // The two quick filters exclude each other. Switching the one for transfers also clears the
  // chosen method, which could otherwise hide them. Paging stops at 0 here, and at the last page
  // when drawn.
  const actions: ActionTable = {
    'payrev-toggle': ({ dataset }) =>
      dataset.id === 'missing'
        ? changeFilter({ missing: !filter.missing, missingTransfers: false })
        : changeFilter({ missingTransfers: !filter.missingTransfers, missing: false, methodId: '' }),
    'payrev-page': ({ dataset }) => changeFilter({ page: Math.max(0, filter.page + Number(dataset.id)) }),
    'payrev-retry'() {
      // Without this, the failed request would still match the current key, and the render would
      // show its notice again instead of loading.
      history.reset()
      client.render()
    },
    'payrev-export'() {
      const name = `tobrena-payments-${dayOf(client.now())}.csv`
      // Filters afresh at the click, so the file holds the rows of all pages.
      download(deps.document, name, csv(reviewCsvRows(shownRows(allRows()))), CSV_TYPE)
      client.toast(t('export.done'))
    },
  }
  return {
    pages: { 'payment-review': renderPaymentReviewPage },
    actions,
    change: [
      {
        in: 'page:payment-review',
        on: '[data-payrev]',
        // Redraws only after this event, since the field must still exist while it loses focus.
        run: ({ dataset, value }) => void setTimeout(() => changeFilter({ [dataset.payrev ?? '']: value })),
      },
    ],
  } satisfies Screen
}
