/*
 * Tests the reports and the dashboard by drawing them to text and searching the markup, and calls
 * table columns and period functions directly where no page is needed. A hand-made client with a
 * fixed clock takes the place of the running app. One simulated month is shared by the tests,
 * which spread it into new objects when they need other data. To test a change on the page, a test
 * alters the page memory and draws again.
 */
import { expect, test } from 'vitest'
import { sum } from '../../shared/core/money.ts'
import { salesBreakdown } from '../../shared/reports/breakdown.ts'
import { stockReport } from '../../shared/reports/stock-report.ts'
import { upsert } from '../../shared/testing/entities.ts'
import { busyMonth } from '../../shared/testing/month.ts'
import { command, run, shop } from '../../shared/testing/shop.ts'
import type { Client } from '../client/client.ts'
import { createPageMemory } from '../client/page-memory.ts'
import { hasKey, t } from '../i18n.ts'
import { pageWith } from '../ui/fake-page.ts'
import { html } from '../ui/html.ts'
import { createDashboardUI } from './overview.ts'
import { chosenPeriod, currentBusinessDay, periodForm, typedDays } from './periods.ts'
import { type Labels, reportTable, type TableName } from './report-tables.ts'
import { REPORT_TABS } from './report-tabs.ts'
import { createReportsUI } from './reports.ts'
import { createServedReports } from './served-reports.ts'

/**
 * Built once for the whole file, so a test must copy this state rather than change it, or later
 * tests would see the difference.
 */
const state = busyMonth(3, 4)
const breakdown = salesBreakdown(state, {})
const data = { breakdown, stock: stockReport(state) }
const name = (id: unknown) => String(id)
/**
 * Names are simply ids as text, so the columns can be evaluated without looking anything up in the
 * shop.
 */
const labels: Labels = {
  allStores: true,
  service: true,
  viaMenu: true,
  staff: name,
  store: name,
  receipt: name,
  shift: name,
  reason: name,
  category: ({ categoryId }) => name(categoryId),
  orderType: ({ id }) => id,
}

test.each([
  ['employees', 'reports.col.net'],
  ['hours', 'reports.col.net'],
  ['categories', 'reports.col.net'],
] as const)('the exported report of %s adds up to the net sales', (table, total) => {
  // Grouping must neither lose nor repeat a sale, so the net column over all rows has to equal the
  // net total of the breakdown. If no column carries the label, `Number(undefined)` gives NaN for
  // each row instead of a plausible amount.
  const { columns, rows } = reportTable(table)
  const column = columns(labels).find(({ label }) => label === t(total))
  expect(sum([...rows(data)], (row) => Number(column?.value(row)))).toBe(breakdown.totals.net)
})

test.each([
  ['of a punch card has a name in the language of the screen', { kind: 'line' }, 'Punch card'],
  ['for a reason of the shop keeps its name', { kind: 'line', reasonId: 'own' }, 'Carnet'],
  ['of a promotion keeps its name', { kind: 'promotion' }, 'Carnet'],
] as const)('a reported discount %s', (_title, grant, label) => {
  // The stored reason is the same in all three cases. Only the line discount without a `reasonId`
  // is expected to get the translated name.
  const row = { staffId: 'ayu', staffName: null, reason: 'Carnet', count: 1, amount: 2_500, ...grant }
  const column = reportTable('discounts')
    .columns({ ...labels, reason: (_id, text) => text ?? '' })
    .find((candidate) => candidate.label === t('reports.col.reason'))
  expect(column?.value(row)).toBe(label)
})

/**
 * Passing undefined for `storeAllowed` keeps the default that allows every store, which lets a
 * test replace the state alone.
 */
function openPage(storeAllowed = (_id: string) => true, shown = state) {
  const page = { ...createPageMemory(), view: 'reports' as const, activeStore: 'main' }
  // Holds just the members that these pages need, hence the cast. With `String` as `money`,
  // amounts appear as bare digits, which the VAT test relies on.
  const client = {
    state: shown,
    page,
    envelope: { demo: true },
    money: String,
    can: () => true,
    errorText: String,
    render: () => {},
    // A fixed time keeps the default period of seven days on the same dates in every run.
    now: () => '2026-03-04T04:00:00.000Z',
    hidden: () => false,
  } as unknown as Client
  const older = { partial: () => false, windowFrom: () => '' }
  const { pages } = createReportsUI(client, {
    document: {} as Document,
    storeAllowed,
    // Without an extension, the list consists of the built-in reports alone.
    extension: () => undefined,
    pluginContent: () => [],
    reports: createServedReports(client, older),
    digest: { scopeText: () => 'day', panel: () => ({ text: 'digest' }) as never, actions: {} },
  })
  return { page, draw: () => pages.reports().text }
}

test('each tab of the reports has its texts, and shows no undefined values', () => {
  const { page, draw } = openPage()
  // A tab with one table shares its name with that table, so only tabs with several need a text
  // for each table. The digest has no export and so needs no file text.
  for (const { id, tables } of REPORT_TABS) {
    page.tab = id
    expect(draw()).not.toMatch(/undefined|NaN|\[object/)
    const names: readonly TableName[] = tables.length > 1 ? tables : []
    const keys = [id, ...names].map((key) => `reports.tab.${key}`)
    if (id !== 'digest') keys.push(`reports.file.${id}`)
    expect(keys.filter((key) => !hasKey(key))).toEqual([])
  }
})

test('the reports offer a manager only the stores that they may see', () => {
  const { page, draw } = openPage((id) => id === 'annex')
  page.activeStore = 'annex'
  // The lazy match ends at the first closing tag, and the `s` flag lets it cross line breaks. The
  // value pattern below also matches an empty value, so an option for all stores would fail the
  // test.
  const [options] = /<select.*?<\/select>/s.exec(draw()) ?? []
  expect(options?.match(/value="[^"]*"/g)).toEqual(['value="annex"'])
})

test('the reports change to another store with the active store', () => {
  const { page, draw } = openPage()
  // Draws the page again on each call, so the second call sees the changed active store.
  const chosen = () => /value="([^"]*)" selected/.exec(draw())?.[1]
  const before = chosen()
  page.activeStore = 'annex'
  expect([before, chosen()]).toEqual(['main', 'annex'])
})

test('the dashboard names a payment method that was deleted since', () => {
  const client = {
    state: { ...state, paymentMethods: [] },
    page: createPageMemory(),
    envelope: { demo: true },
    money: String,
    now: () => '2026-03-04T04:00:00.000Z',
    can: () => true,
    canView: () => true,
    roleId: () => 'owner',
    actor: () => 'owner',
  } as unknown as Client
  const reports = createServedReports(client, { partial: () => false, windowFrom: () => '' })
  const { pages } = createDashboardUI(client, { document: {} as Document, reports, saleTable: () => html`` })
  expect(pages.dashboard().text).toMatch(/>Cash</)
})

test('the business day goes on after midnight until the hour at which the store’s day begins', () => {
  const stores = state.stores.map((store) => ({ ...store, dayStartsAt: '04:00' }))
  const client = { state: { ...state, stores }, now: () => '2026-03-04T16:30:00.000Z' }
  // At 16:30 UTC it is past midnight in the shop but not yet 04:00, so 4 March is still going on.
  // Seven days including that one are four in March and three in February, starting on the 26th.
  expect(currentBusinessDay(client, 'main')).toBe('2026-03-04')
  expect(chosenPeriod('7', currentBusinessDay(client, 'main'))).toEqual({ from: '2026-02-26', to: '2026-03-04' })
})

test('a period applied with the dates of "Today" goes on with the days', () => {
  const form = { name: 'reports', today: '2026-12-31', rangeAction: '', applyAction: '' }
  const page = pageWith(periodForm({ ...form, period: { from: form.today, to: form.today } }))
  // The typed dates both equal today, so the choice must come back as a range relative to today
  // rather than as fixed dates. Resolved a day later, it therefore gives 1 January.
  const chosen = typedDays(page, 'reports', form.today)
  expect(chosenPeriod(chosen, '2027-01-01')).toEqual({ from: '2027-01-01', to: '2027-01-01' })
})

test('the report by category never shows the id of a deleted category', () => {
  // The breakdown still has sales with category ids, but the emptied list offers no names for
  // them.
  const { page, draw } = openPage(undefined, { ...state, categories: [] })
  page.tab = 'categories'
  expect(draw()).toContain(t('reports.deletedCategory'))
})

test('the reports show collected VAT in a shop without service charge and PB1', () => {
  const sale = { lines: [{ itemId: 'tin', quantity: 1 }], payments: [{ methodId: 'cash', amount: 111_000 }] }
  const sold = run(
    shop(),
    upsert('taxes', { id: 'vat', name: 'PPN', rate: 11, included: true }),
    upsert('items', { id: 'tin', name: 'Paint', price: 111_000, trackStock: false, taxIds: ['vat'] }),
    command('sale.complete', sale),
  )
  // The price includes the tax, so 111,000 × 11 / 111 = 11,000 is collected. The page shows it as
  // the tax that remains after subtracting PB1.
  expect(openPage(undefined, sold).draw()).toMatch(/Other taxes.*?11000</s)
})
