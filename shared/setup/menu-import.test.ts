/*
 * Follows a menu import from a printed price to the commands that change a shop. Prices and
 * remarks are parsed on their own first, then small menus go through normalizeMenu and their draft
 * lines are compared as short texts. The catalogue block builds one shop and one draft, which its
 * tests turn into commands or a migration. The last tests cover drafts with open errors, the
 * content tag and malformed input.
 */
import { describe, expect, test } from 'vitest'
import type { State } from '../state/model.ts'
import { upsert } from '../testing/entities.ts'
import { deepFreeze, NOON, refusal, run } from '../testing/shop.ts'
import type { DraftItem } from './menu-document.ts'
import { normalizeMenu } from './menu-draft.ts'
import { detectCharges, parsePrice } from './menu-prices.ts'
import { contentTag, draftCommands, draftToMigration, validateDraft } from './menu-review.ts'
import { createState } from './new-shop.ts'

// The third column marks prices that state their own size, such as 18K, 5rb or Gratis. writePrices
// never multiplies these, while a bare 25 may still become 25,000.
test.each<[printed: unknown, value: number, explicit?: true]>([
  ['Rp 42.500,-', 42_500],
  ['42.500 IDR', 42_500],
  ['1.250.000', 1_250_000],
  ['IDR18K', 18_000, true],
  ['2,5jt', 2_500_000, true],
  ['+5rb', 5_000, true],
  ['12.500,75', 12_500.75],
  ['32,5', 32.5],
  ['25=-', 25],
  ['Gratis', 0, true],
  [15_000, 15_000],
])('a menu import reads the price %j', (printed, value, explicit = undefined) => {
  expect(parsePrice(printed)).toEqual({ ok: true, value, explicit: explicit === true })
})

// The two codes have different results: a foreign currency takes the line out of the import, while
// an unreadable price keeps the line and waits for a correction.
test.each<[printed: unknown, code: string]>([
  ['$4', 'IMPORT_FOREIGN_CURRENCY'],
  ['4 usd', 'IMPORT_FOREIGN_CURRENCY'],
  ['4gbp', 'IMPORT_PRICE_UNREADABLE'],
  ['2500.000', 'IMPORT_PRICE_UNREADABLE'],
  ['1.2.3', 'IMPORT_PRICE_UNREADABLE'],
  ['1.000,500', 'IMPORT_PRICE_UNREADABLE'],
  ['', 'IMPORT_PRICE_UNREADABLE'],
  [-1, 'IMPORT_PRICE_UNREADABLE'],
  [null, 'IMPORT_PRICE_UNREADABLE'],
])('a menu import can’t read the price %j', (printed, code) => {
  expect(parsePrice(printed)).toEqual({ ok: false, code })
})

// All remarks of a menu are judged together, so two that contradict each other give a conflict
// instead of the first or last one winning.
test.each([
  [['Prices ++'], 'added'],
  [['harga nett'], 'inclusive'],
  [['sudah termasuk pajak'], 'inclusive'],
  [['harga nett', 'belum termasuk pajak'], 'conflict'],
  [['not include tax', 'open daily'], null],
])('the remarks %j on a menu give the charges mode %s', (mentions, mode) => {
  expect(detectCharges(mentions).mode).toBe(mode)
})

const menu = (...items: object[]) => normalizeMenu({ categories: [{ name: 'Makanan', items }] })
/**
 * Only undefined parts are dropped. A null price stays and joins as empty text, which is why some
 * expected texts start with a space. A question mark precedes each doubtful field.
 */
const brief = ({ price, action, flags, low, error }: DraftItem) =>
  [price, action, ...flags, ...low.map((field) => `?${field}`), error].filter((part) => part !== undefined).join(' ')

describe('a menu with prices such as 25', () => {
  test('is read in thousands', () => {
    // The base prices 25, 32.5, 18 and 20 are all below 1,000, so the menu counts as scaled.
    // Option prices have no say in that, but a bare 5 is still multiplied, while +5rb is 5,000
    // already. Teh has no price of its own and takes the 18,000 of its cheapest size.
    const draft = menu(
      { name: 'Soto', price: '25' },
      {
        name: 'Kopi',
        price: 32.5,
        optionGroups: [
          {
            name: 'Extra',
            options: [
              { name: 'Gula', price: 5 },
              { name: 'Susu', price: '+5rb' },
            ],
          },
        ],
      },
      { name: 'Teh', sizes: [{ name: 'S', price: 18 }, { price: '20' }] },
    )
    expect(draft.items.map(brief)).toEqual(['25000 create scaled', '32500 create scaled', '18000 create scaled'])
    expect(draft.groups[0]?.options.map(({ price }) => price)).toEqual([5_000, 5_000])
    expect(draft.items[2]?.variants).toMatchObject([
      { name: 'S', price: 18_000 },
      { name: '#2', price: 20_000 },
    ])
    expect(draft.warnings).toEqual([{ code: 'IMPORT_PRICES_SCALED' }])
  })

  // One base price of 18,000 is enough to turn scaling off for the whole menu. The 25 then stays
  // as printed and is only marked as doubtful.
  test('is not read in thousands if one dish has a full price', () => {
    expect(menu({ name: 'Soto', price: 25 }, { name: 'Nasi', price: '18rb' }).items.map(brief)).toEqual([
      '25 create ?price',
      '18000 create',
    ])
  })
})

test('a menu import skips duplicates and foreign prices, and marks doubtful lines', () => {
  // The second line equals the first once case and punctuation are gone, so it is skipped; the
  // third differs in price and stays. The two Chinese names normalize to nothing, so they are left
  // out of the comparison and don't become duplicates despite their equal price.
  const { items } = menu(
    { name: 'Nasi Goreng', price: '25.000' },
    { name: 'nasi goreng!', price: '25.000' },
    { name: 'NASI GORENG', price: '27.000' },
    { name: 'Wine', price: '$9' },
    { name: '', price: '10.000' },
    { name: '奶茶', price: '10.000' },
    { name: '咖啡', price: '10.000' },
    { name: 'Ikan', price: 'ask' },
  )
  expect(items.map(brief)).toEqual([
    '25000 create',
    '25000 skip duplicate',
    '27000 create same-name ?name',
    ' skip ?price IMPORT_FOREIGN_CURRENCY',
    '10000 create ?name IMPORT_NAME_MISSING',
    '10000 create',
    '10000 create',
    ' create ?price IMPORT_PRICE_UNREADABLE',
  ])
})

describe('a menu import into a shop that has some of its items', () => {
  const options = [{ name: 'Pedas', price: '2.000' }]
  // A minimum of 3 can't be met with at most 2 choices, so readGroup lowers it to 2, the smallest
  // of 3, the 3 options and the maximum. Options without a price are free.
  const level = { name: 'Level', min: 3, max: 2, options: [...options, { name: 'Sedang' }, { name: 'Tidak' }] }
  const extraction = {
    mentions: ['++ tax'],
    categories: [
      {
        name: 'MAKANAN',
        items: [
          { name: 'Soto', price: '27.000', sizes: [{ name: 'Besar', price: '30.000' }] },
          { name: 'Rawon', price: '30.000' },
          { name: 'Mie', price: '20.000', optionGroups: [level], tags: ['Pedas', 'pedas'] },
          { name: 'Bakso', price: '22.000', optionGroups: [level], description: ' enak\n' },
        ],
      },
      {
        name: 'Minuman',
        items: [
          {
            name: 'Teh',
            sizes: [
              { name: 'Kecil', price: '5.000' },
              { name: 'Besar', price: '8.000' },
            ],
          },
        ],
      },
    ],
  }
  // Each stored item stands for one case: Soto gets a new price, Rawon has the same price as on
  // the menu, and the inactive Mie must not be matched, so the import creates a second one.
  const shop: State = run(
    createState(),
    upsert('categories', { id: 'food', name: 'Makanan' }),
    upsert('items', { id: 'soto', name: 'Soto', price: 25_000, categoryId: 'food' }),
    upsert('items', { id: 'rawon', name: 'Rawon', price: 30_000, stockByStore: { main: 3 } }),
    upsert('items', { id: 'mie', name: 'Mie', price: 1, active: false }),
  )
  // The tests below share this draft, so a function that changed it would spoil the others.
  const draft = deepFreeze(normalizeMenu(extraction, { catalog: shop }))
  const job = { jobId: 'ab12', at: NOON }

  test('changes only prices of existing items, and creates a shared option group once', () => {
    // Five lines were read, but items is 4, the 3 created plus the 1 updated, without the
    // unchanged Rawon. MAKANAN matches the stored Makanan, which leaves Minuman as the only new
    // category.
    expect(draft.summary).toEqual({
      items: 4,
      create: 3,
      update: 1,
      unchanged: 1,
      skipped: 0,
      categories: 1,
      groups: 1,
      low: 0,
    })
    const state = run(shop, ...draftCommands(draft, job))
    // Soto costs 30,000 and not the printed 27,000, because the cheapest size replaces a line's
    // own price. Rawon stays without a category although the menu lists it under one.
    expect(
      state.items.map(({ name, price, categoryId, modifierGroupIds }) => [
        name,
        price,
        categoryId,
        modifierGroupIds?.length,
      ]),
    ).toEqual([
      ['Soto', 30_000, 'food', 0],
      ['Rawon', 30_000, null, 0],
      ['Mie', 1, null, 0],
      ['Mie', 20_000, 'food', 1],
      ['Bakso', 22_000, 'food', 1],
      ['Teh', 5_000, 'imp-ab12-cat-1', 0],
    ])
    expect(state.modifierGroups).toMatchObject([{ name: 'Level', selection: 'multiple', min: 2, max: 2 }])
    // Importing the same menu again must create nothing. Lines with sizes still count as updates,
    // so only the creating counts are compared.
    expect(normalizeMenu(extraction, { catalog: state }).summary).toMatchObject({ create: 0, groups: 0, categories: 0 })
  })

  test('gives a corrected line a new command id, but the same row id', () => {
    const corrected = {
      ...draft,
      items: draft.items.map((item) => (item.name === 'Bakso' ? { ...item, price: 23_000 } : item)),
    }
    const before = draftCommands(draft, job)
    const after = draftCommands(corrected, job)
    expect(after.map(({ data }) => data.id)).toEqual(before.map(({ data }) => data.id))
    // Both lists keep the order of the draft, so commands are compared by position.
    expect(after.filter(({ id }, index) => id !== before[index]?.id).map(({ data }) => data.name)).toEqual(['Bakso'])
  })

  test('can be converted into a migration from another system', () => {
    const moved = draftToMigration(draft, job)
    expect(moved.entities).toHaveLength(6)
    expect(moved.decisions[0]?.proposal).toEqual({ pricesInclude: 'none', serviceCharge: true })
  })
})

test('a menu import creates nothing until all its lines are corrected', () => {
  const draft = menu({ name: '', price: '10.000' }, { name: 'Ikan', price: 'ask' })
  const job = { jobId: 'ab12', at: NOON }
  expect(validateDraft(draft).map(({ code }) => code)).toEqual(['IMPORT_NAME_MISSING', 'IMPORT_PRICE_UNREADABLE'])
  expect(refusal(() => draftCommands(draft, job))).toBe('2 line(s) to fix before creating')
  // The spread keeps the old error on each item, yet the commands go through: what counts is the
  // corrected name and price. The three commands are one category and two items.
  const mended = { ...draft, items: draft.items.map((item) => ({ ...item, name: item.name || 'Tahu', price: 9_000 })) }
  expect(draftCommands(mended, job)).toHaveLength(3)
  expect(refusal(() => draftCommands(mended, { ...job, jobId: 'AB12' }))).toBe('Invalid import job id')
})

test('the content tag of an imported row treats an emoji as one character', () => {
  // The emoji takes two UTF-16 units in a string, so a loop by index would see two halves. The
  // literal tag reveals a change in how it is computed.
  const data = { sortOrder: 0, name: 'Mie 🍜', id: 'imp-ab12-cat-0' }
  expect(contentTag({ entity: 'categories', data })).toBe('e4def84a')
})

// In the last row each category stays below the limit with 600 items, so only the running total
// over all categories can refuse the menu.
test.each<[extraction: unknown, message: string]>([
  [[], 'The extraction must be an object'],
  [{ categories: {} }, 'categories must be an array'],
  [{ categories: [{ items: [1] }] }, 'An item must be an object'],
  [{ categories: [{ items: [{ sizes: Array(21) }] }] }, 'sizes: at most 20'],
  [{ categories: [{ items: Array(600).fill({}) }, { items: Array(600).fill({}) }] }, 'At most 1000 items'],
])('an invalid menu is refused: $1', (extraction, message) => {
  expect(refusal(() => normalizeMenu(extraction))).toBe(message)
})
