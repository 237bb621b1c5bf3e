/*
 * Keeps the declarations in `LOOKUPS` in step with the code around them. One test runs each lookup
 * function on fixed rows and compares the values with a table whose keys hold the version. The
 * other two search the source text of the server for calls, so they see only calls written in the
 * forms that their patterns match. None of them opens a database.
 */
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { serverFiles } from '../versions.ts'
import { LOOKUPS, type Lookup } from './looked-for.ts'
import { readValues } from './row-finder.ts'

/**
 * The second sale's time has an offset: 04:00 at +08:00 is 20:00 UTC of the day before, so
 * `utcDay` must give 2026-03-01. The first refund has only `createdAt`, and the time of the last
 * one can't be parsed, which gives `suspect`. The expected values follow the order of these rows,
 * so a new row needs an entry for each function of its list.
 */
const ROWS: Record<string, object[]> = {
  sales: [
    {
      type: 'SALE',
      at: '2026-03-02T04:00:00.000Z',
      storeId: 'main',
      orderTypeId: 'dine',
      lines: [
        { itemId: 'tea', unitId: 'pot', stockComponents: [{ itemId: 'leaves' }, { itemId: 'milk', variantId: 'oat' }] },
      ],
      payments: [
        { type: 'transfer', amount: 1, attemptId: 'asked', proof: { label: 'Déjeuner É', tags: ['birthday'] } },
      ],
    },
    {
      type: 'SALE',
      at: '2026-03-02T04:00:00+08:00',
      storeId: 'main',
      customerId: 'budi',
      lines: [{ itemId: 'tea' }],
      payments: [
        { type: 'account', accountId: 'villa', amount: 1 },
        { type: 'deposit', depositId: 'down', amount: 1 },
        { type: 'prepaid', lots: [{ lotId: 'punch', amount: 1 }] },
      ],
    },
    {
      type: 'REFUND',
      createdAt: '2026-03-03T04:00:00.000Z',
      storeId: 'beach',
      originalSaleId: 'first',
      void: true,
      lines: [],
      payments: [{ type: 'credit', newLot: {}, account: 'villa', amount: 1 }],
      valueLines: [{ lotId: 'card' }],
    },
    { type: 'REFUND', at: 'once', storeId: 'beach', originalSaleId: 'second', lines: [], payments: [] },
  ],
  audit: [
    { at: '2026-03-02T04:00:00.000Z', approval: {}, deviceId: 'bar' },
    { at: '2026-03-02T04:00:00+08:00', approval: {} },
    { at: '2026-03-02T04:00:00.000Z' },
  ],
  stockMovements: ['purchase_receipt', 'purchase', 'reception', 'sale'].map((type) => ({ type, itemId: type })),
  kitchenOrders: [{ left: [{ to: 'table' }, { saleId: 'paid' }] }, {}],
  paymentExceptions: [{}, { resolved: {} }],
}

/** Expected values by function and version. */
const EXPECTED_VALUES: Record<string, string[][]> = {
  'utcDay 1': [['2026-03-02'], ['2026-03-01'], ['2026-03-03'], ['suspect']],
  'refundOf 1': [[], [], ['first'], ['second']],
  'voidOf 1': [[], [], ['first'], []],
  'charged 1': [[], ['true'], [], []],
  'chargedAccounts 1': [[], ['villa', 'cust:budi'], [], []],
  'hasValue 1': [[], ['true'], ['true'], []],
  'namedValue 1': [[], ['down', 'punch'], ['card'], []],
  'givesCredit 1': [[], [], ['true'], []],
  'creditedAccounts 1': [[], [], ['villa'], []],
  'storeIn 1': [['main'], ['main'], ['beach'], ['beach']],
  'orderTypeIn 1': [['dine'], [], [], []],
  'ingredientsIn 1': [['leaves', 'milk', 'milk oat'], [], [], []],
  'unitsIn 1': [['tea pot'], [], [], []],
  'unproven 1': [['true'], [], [], []],
  'moneyIn 2': [['asked'], [], [], []],
  'textsIn 2': [['déjeuner é birthday'], ['villa'], [], []],
  'approvalDay 1': [['2026-03-02'], [''], []],
  'sentFrom 1': [['bar'], [], []],
  'boughtItem 1': [['purchase_receipt'], ['purchase'], ['reception'], []],
  'wentTo 1': [['table'], []],
  'soldWith 1': [['paid'], []],
  'isUnsettled 1': [['true'], []],
}

// Values of old rows are stored, and computed again only when the version changes. A new result
// under the same number would leave old rows with the former values, so it fails here until the
// table is edited.
test('a lookup function that finds other values in old rows needs a new version number', () => {
  const lists: Array<[string, Lookup]> = Object.entries(LOOKUPS)
  const found = lists.flatMap(([list, { functions }]) =>
    Object.entries(functions).map(([name, [key, version]]) => {
      // The key has no list name, so functions of two lists may not share a name and version: the
      // later one would replace the other.
      return [`${name} ${version}`, ROWS[list]?.map((row) => readValues(row as never, key))]
    }),
  )
  expect(Object.fromEntries(found), 'Raise its number in looked-for.ts, and write here what it finds').toEqual(
    EXPECTED_VALUES,
  )
})

/** Finds calls that look up rows, with the list and the member or function. */
const LOOKUP_CALLS =
  /\b(?:rows\w+|firstNaming|newestWith|valuesOf|placesWhere)\(\s*(?:\w+\??\.)*(\w+)(?: as [^,]+)?,\s*'?(\w+)/g

const readRules = () =>
  serverFiles()
    .filter((name) => !name.includes('/testing'))
    .map((name) => readFileSync(name, 'utf8'))

test('every field that rules look up in long lists is declared in LOOKUPS', () => {
  const lists: Readonly<Record<string, Lookup>> = LOOKUPS
  // For `valuesOf(state.sales, utcDay)` the pattern gives the list `sales` and `by` as `utcDay`.
  // Calls on a name that isn't a list in `LOOKUPS` are dropped.
  const looks = readRules()
    .flatMap((text) => [...text.matchAll(LOOKUP_CALLS)])
    .map(([, list = '', by = '']) => ({ list, by, looked: lists[list] }))
    .filter(({ looked }) => looked)
  // Without this, a pattern that matches nothing any more would let the test pass.
  expect(looks.length).toBeGreaterThan(0)
  const unnamed = looks.filter(
    ({ by, looked }) => looked && ![looked.at, ...looked.members, ...Object.keys(looked.functions)].includes(by),
  )
  expect(unnamed.map(({ list, by }) => `${list} by ${by}`)).toEqual([])
})

test('no rule uses findById on a long list, where an unknown id would read all rows', () => {
  const lists = Object.keys(LOOKUPS).join('|')
  // Matches both `findById(state.sales, id)` and `findById(state, 'sales', id)`. The rest of the
  // line is taken along so that a failure shows the call.
  const searches = new RegExp(`\\bfindById\\([^,)]*(?:\\.|, ')(?:${lists})\\b.*`, 'g')
  expect(readRules().flatMap((text) => text.match(searches) ?? [])).toEqual([])
})
