/*
 * Holds a small catalogue for each type of business and turns the chosen one into rows for import.
 * The tables store only keys, figures and looks; `sampleCatalogue` adds translated names, ids and
 * article codes. The key types are derived from the translation keys, so a sample without a text
 * fails to compile.
 */
import type { BusinessType } from '../../shared/setup/profile.ts'
import type { TextKey } from '../i18n.ts'

/** A few items for each kind of business, so that a new owner can try the till at once. */

type TextNames<Kind extends string> =
  Extract<TextKey, `onboarding.sample.${Kind}.${string}`> extends `onboarding.sample.${Kind}.${infer Key}` ? Key : never
type CategoryKey = TextNames<'category'>
type ItemKey = TextNames<'item'>

interface SampleCatalogue {
  trackStock: boolean
  categories: ReadonlyArray<readonly [key: CategoryKey, color: string]>
  /**
   * The type accepts a category of any business, so take care that it is listed in the
   * `categories` of the same catalogue. Otherwise the item points to a category that isn't
   * imported.
   */
  items: ReadonlyArray<readonly [key: ItemKey, category: CategoryKey, price: number, cost: number, emoji: string]>
}

/**
 * Both figures apply only to catalogues with `trackStock`, for every item alike.
 */
const STOCK = 20
const LOW_STOCK = 5

/**
 * A category key may recur: `drinks` gives the id `sample-drinks` for both the cafe and the villa
 * shop. Item ids include the type, so `sunscreen` stays distinct in the two shops that have it.
 */
export const SAMPLE_CATALOGUES: Readonly<Record<BusinessType, SampleCatalogue>> = {
  shop: {
    trackStock: true,
    categories: [
      ['clothing', '#e9dfcf'],
      ['beach', '#d9e8ef'],
      ['essentials', '#e2eadb'],
    ],
    items: [
      ['tshirt', 'clothing', 120_000, 50_000, '👕'],
      ['sarong', 'clothing', 85_000, 35_000, '🧣'],
      ['hat', 'beach', 75_000, 30_000, '👒'],
      ['sunglasses', 'beach', 95_000, 40_000, '🕶️'],
      ['sunscreen', 'essentials', 150_000, 95_000, '🧴'],
      ['water', 'essentials', 10_000, 4_000, '💧'],
    ],
  },
  cafe: {
    trackStock: false,
    categories: [
      ['coffee', '#e9dfcf'],
      ['drinks', '#e2eadb'],
      ['food', '#f1dfd4'],
    ],
    items: [
      ['espresso', 'coffee', 25_000, 7_000, '☕'],
      ['cappuccino', 'coffee', 35_000, 10_000, '☕'],
      ['icedLatte', 'coffee', 40_000, 12_000, '🧊'],
      ['icedTea', 'drinks', 15_000, 3_000, '🍹'],
      ['juice', 'drinks', 35_000, 12_000, '🍊'],
      ['nasiGoreng', 'food', 45_000, 15_000, '🍛'],
      ['smoothieBowl', 'food', 60_000, 22_000, '🥣'],
      ['pancake', 'food', 35_000, 10_000, '🥞'],
    ],
  },
  villa_shop: {
    trackStock: true,
    categories: [
      ['drinks', '#e2eadb'],
      ['snacks', '#f1dfd4'],
      ['essentials', '#d9e8ef'],
    ],
    items: [
      ['bigWater', 'drinks', 15_000, 6_000, '💧'],
      ['beer', 'drinks', 55_000, 32_000, '🍺'],
      ['soda', 'drinks', 20_000, 9_000, '🥤'],
      ['chips', 'snacks', 25_000, 12_000, '🥔'],
      ['noodles', 'snacks', 15_000, 5_000, '🍜'],
      ['sunscreen', 'essentials', 150_000, 95_000, '🧴'],
      ['repellent', 'essentials', 60_000, 30_000, '🦟'],
      ['towel', 'essentials', 120_000, 55_000, '🏖️'],
    ],
  },
}

/** The rows to import. Their ids are fixed, so that a second try creates no duplicates. */
export function sampleCatalogue(type: BusinessType, storeId: string, t: (key: TextKey) => string) {
  const { trackStock, categories, items } = SAMPLE_CATALOGUES[type]
  // The first two letters serve for the others, `SH` and `CA`; the villa shop would get `VI`
  // without this case.
  const prefix = type === 'villa_shop' ? 'VS' : type.slice(0, 2).toUpperCase()
  // For a cafe, `icedLatte` gets the id `sample-cafe-icedLatte`, the code `CA-ICEDLATTE` and the
  // category `sample-coffee`. Without stock tracking, the stock fields are left out altogether and
  // `storeId` has no effect.
  return {
    categories: categories.map(([key, color], sortOrder) => ({
      id: `sample-${key}`,
      name: t(`onboarding.sample.category.${key}`),
      color,
      sortOrder,
    })),
    items: items.map(([key, category, price, cost, emoji]) => ({
      id: `sample-${type}-${key}`,
      name: t(`onboarding.sample.item.${key}`),
      price,
      cost,
      categoryId: `sample-${category}`,
      emoji,
      sku: `${prefix}-${key.toUpperCase()}`,
      active: true,
      trackStock,
      ...(trackStock && { stockByStore: { [storeId]: STOCK }, lowStockThreshold: LOW_STOCK }),
    })),
  }
}
