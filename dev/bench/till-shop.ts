/*
 * Builds two complete shop states in memory from one table of products. Both pass through `shop`,
 * which lays the same settings, tax, staff, customer and promotion over a fresh state, so they
 * differ only in their items. An item's id comes from its position (`i0`, `i1` and so on), and
 * whatever names an item by id, such as the promotion, depends on that order.
 */
import type { State } from '../../shared/engine/model.ts'
import { createState } from '../../shared/engine/state.ts'
import type { Item } from '../../shared/schemas/items.ts'
import { item } from '../../shared/testing/shop.ts'

/** Two shops for the till's own page: a café to look at, and a large catalogue to be measured on. */

const CATEGORIES = ['Coffee', 'Cold drinks', 'Rice and noodles', 'Grill', 'Desserts', 'Shop'].map((name, at) => ({
  id: `cat${at}`,
  name,
}))

/**
 * The category is an index into `CATEGORIES`, and the row's own index becomes the item's id. A row
 * inserted above `Kelapa muda` would move the promotion on `i8` to another product.
 */
const CAFE: readonly [
  name: string,
  price: number,
  category: number,
  emoji?: string | undefined,
  more?: Partial<Item>,
][] = [
  ['Kopi susu', 28_000, 0, '☕️', { modifiers: [{ id: 'oat', name: 'Oat milk', price: 8_000 }] }],
  ['Es kopi gula aren', 32_000, 0, '🧊'],
  ['Matcha latte', 38_000, 0, '🍵'],
  ['Nasi goreng kampung', 45_000, 2],
  ['Mie goreng', 42_000, 2],
  ['Jus alpukat', 30_000, 1, '🥑'],
  ['Sate ayam (10)', 55_000, 3, undefined, { trackStock: true, stockByStore: { main: 4 } }],
  ['Gado-gado', 38_000, 2],
  ['Kelapa muda', 25_000, 1, '🥥'],
  ['Pisang goreng', 24_000, 4, undefined, { trackStock: true, stockByStore: { main: 0 } }],
  ['Klepon cake', 34_000, 4, '🍰'],
  ['Es teh manis', 12_000, 1, '🥤'],
  ['Bebek tutu', 95_000, 3],
  ['Ayam betutu', 78_000, 3],
  ['Nasi putih', 10_000, 2, '🍚'],
  ['Soto ayam', 40_000, 2, '🥣'],
  ['Ikan bakar', 32_000, 3, undefined, { soldByWeight: true, unit: 'kg' }],
  ['Kopi Bali bubuk 200 g', 65_000, 5, undefined, { trackStock: true, stockByStore: { main: 18 } }],
  [
    'Kaos Bali',
    120_000,
    5,
    '👕',
    {
      trackStock: true,
      stockByStore: { main: { s: 3, m: 0, l: 6 } },
      variants: [
        { id: 's', name: 'S', price: 110_000 },
        { id: 'm', name: 'M', price: 120_000 },
        { id: 'l', name: 'L', price: 130_000 },
      ],
    },
  ],
]

/**
 * Fields that are not named here keep their values from `createState`. Stores get a new name and
 * service charge but keep their ids, which the stock of the items is keyed by.
 */
function shop(items: Item[]): State {
  const state = createState()
  return {
    ...state,
    settings: { ...state.settings, businessName: 'Warung Senja', requireShift: false },
    stores: state.stores.map((store) => ({ ...store, name: 'Warung Senja', serviceChargeRate: 5 })),
    taxes: [{ id: 'pb1', name: 'PB1', rate: 10, kind: 'order', included: false, active: true }],
    categories: CATEGORIES,
    staff: [{ id: 'sari', name: 'Sari', role: 'owner', active: true }],
    customers: [{ id: 'wayan', name: 'Wayan', points: 0, visits: 0, totalSpent: 0 }],
    promotions: [
      { id: 'happy', name: 'Happy hour', type: 'percent', value: 20, itemIds: ['i8'], active: true },
    ] as State['promotions'],
    items,
  }
}

/**
 * `more` is spread last, so a row's extra fields win over the common ones. A row without an emoji
 * gets no `emoji` key at all, since spreading `undefined` adds nothing.
 */
export const cafe = (): State =>
  shop(
    CAFE.map(([name, price, category, emoji, more], at) =>
      item(`i${at}`, price, { name, taxIds: ['pb1'], categoryId: `cat${category}`, ...(emoji && { emoji }), ...more }),
    ),
  )

/**
 * Each property follows from the index, so a given count makes the same catalogue each time. The
 * 19 café names repeat with the index appended: `i19` is `Kopi susu 19` at 11,900 in `cat1`,
 * untracked and without an emoji, while `i6` costs 10,600, tracks its stock and has one.
 */
export const warehouse = (count: number): State =>
  shop(
    Array.from({ length: count }, (_, at) =>
      item(`i${at}`, 10_000 + at * 100, {
        name: `${CAFE[at % CAFE.length]?.[0]} ${at}`,
        categoryId: `cat${at % CATEGORIES.length}`,
        trackStock: at % 2 === 0,
        stockByStore: { main: 500 },
        ...(at % 3 === 0 && { emoji: '🍵' }),
      }),
    ),
  )
