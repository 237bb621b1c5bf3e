/*
 * Checks how the unit price of a sale line is found: which price lists apply and in what order,
 * which entry, tier or rule of a list sets the price, and how it is rounded. Further tests cover
 * negotiated prices, the customer group that a sale's prices depend on, and the refusals when a
 * price list is saved. Except for saving, which runs a command on a shop state, the tests call the
 * pricing functions directly, with lists built by one helper and a shared item with two variants.
 */
import { expect, test } from 'vitest'
import type { PriceList, RoundMode } from '../schemas/price-lists.ts'
import { command, item, NOON, refusal, run, shop } from '../testing/shop.ts'
import {
  eligibleLists,
  itemQuantities,
  listUnitPrice,
  negotiatePrice,
  negotiationFloor,
  resolveLinePrice,
  roundPrice,
  saleGroup,
} from './price-lists.ts'

const list = (id: string, overrides: Partial<PriceList> = {}): PriceList => ({ id, name: id, ...overrides })
const small = { id: 's', name: 'Small', price: 8000 }
const large = { id: 'l', name: 'Large', price: 12_000 }
const juice = item('juice', 10_000, { variants: [small, large] })
/**
 * Must ascend by `minQuantity`: `findTier` takes the last tier that the quantity reaches.
 */
const tiers = [
  { minQuantity: 5, price: 9000 },
  { minQuantity: 10, price: 8000 },
]

// `dining` leads despite its priority of 10, since a dining condition ranks above any priority.
// `members` has no priority and counts as 0, between -5 and 5. `second` and `third` tie, so the
// stable sort keeps their stored order.
test('price lists for a dining option apply first, then the others by priority', () => {
  const state = shop({
    priceLists: [
      list('second', { priority: 5 }),
      list('third', { priority: 5 }),
      list('first', { priority: -5 }),
      list('dining', { priority: 10, diningOptions: ['takeaway'] }),
      list('members', { customerGroupIds: ['vip'] }),
      list('off', { active: false }),
    ],
  })
  const ids = (context: object) => eligibleLists(state, { at: NOON, ...context }).map(({ id }) => id)
  expect(ids({ diningOption: 'takeaway' })).toEqual(['dining', 'first', 'second', 'third'])
  expect(ids({ groupId: 'vip' })).toEqual(['first', 'members', 'second', 'third'])
  expect(eligibleLists(shop(), { at: NOON })).toEqual([])
})

test('a price list’s entry for a variant takes precedence over the one for its item', () => {
  const offer = list('offer', {
    entries: [
      { itemId: 'juice', percent: -10 },
      { itemId: 'juice', variantId: 's', price: 5000 },
    ],
  })
  expect(listUnitPrice(offer, juice, small)).toEqual({ price: 5000 })
  // Without an entry for `l`, the one for the whole item applies, but its percentage is taken from
  // the variant's own price: 12,000 less 10% is 10,800, not 9000.
  expect(listUnitPrice(offer, juice, large)).toEqual({ price: 10_800 })
  // Null rather than the catalogue price, so that `resolveLinePrice` can go on to the next list.
  expect(listUnitPrice(offer, item('tea', 5000), null)).toBeNull()
})

test('a price tier counts the quantity of a line, or of its item in the whole sale', () => {
  const byLine = list('line', { entries: [{ itemId: 'juice', tiers }] })
  const byItem = list('item', { entries: [{ itemId: 'juice', tiers }], tierScope: 'item' })
  // The line with -1 is skipped, not subtracted: 4 + 3 = 7.
  const total = itemQuantities([
    { itemId: 'juice', variantId: 's', quantity: 4 },
    { itemId: 'juice', variantId: 'l', quantity: 3 },
    { itemId: 'juice', quantity: -1 },
  ]).get('juice')
  expect(total).toBe(7)
  // Plain addition of these weights gives 0.9999999999999999, which would miss a tier that starts
  // at 1. The total is therefore rounded after each line.
  const weighed = [0.7, 0.2, 0.1].map((quantity) => ({ itemId: 'fish', quantity }))
  expect(itemQuantities(weighed).get('fish')).toBe(1)
  expect(listUnitPrice(byLine, juice, null, { quantity: 7 })).toEqual({ price: 9000, minQuantity: 5 })
  // The line's own 4 doesn't reach the tier at 5, and the list has no rule to fall back on. With
  // `tierScope: 'item'`, the 7 in the whole sale count instead.
  expect(listUnitPrice(byLine, juice, small, { quantity: 4, itemQuantity: 7 })).toBeNull()
  expect(listUnitPrice(byItem, juice, small, { quantity: 4, itemQuantity: 7 })).toEqual({ price: 9000, minQuantity: 5 })
  // An entry whose tiers are all out of reach doesn't end the search in its list: the general rule
  // still applies, here 10,000 plus 10%.
  const ruled = { ...byLine, rule: { percent: 10, roundTo: 0, roundMode: 'nearest' as const } }
  expect(listUnitPrice(ruled, juice, null, { quantity: 4 })).toEqual({ price: 11_000 })
})

test('the first price list with an entry for an item sets its price or hides it', () => {
  const none = list('none', { entries: [{ itemId: 'tea', price: 1 }] })
  const priced = list('priced', { entries: [{ itemId: 'juice', tiers }], updatedAt: NOON })
  const hides = list('hides', { entries: [{ itemId: 'juice', hidden: true }] })
  // `none` has no price for juice and is passed over, `priced` settles it, and `hides` is never
  // reached. In the reverse order below, the same lists refuse the sale.
  expect(resolveLinePrice([none, priced, hides], juice, null, { quantity: 5 })).toEqual({
    price: 9000,
    priceList: { id: 'priced', name: 'priced', version: NOON, catalogPrice: 10_000, minQuantity: 5 },
  })
  expect(refusal(() => resolveLinePrice([hides, priced], juice, null, { path: 'data.lines[0]' }))).toBe(
    'ITEM_HIDDEN_FOR_PRICE_LIST: data.lines[0]: "juice" is not sold with the price list "hides"',
  )
  // An item with a free price returns before any list is read, so even a list that hides it causes
  // no refusal.
  expect(resolveLinePrice([hides], { ...juice, variablePrice: true }, null)).toBeNull()
})

// Exact halves go up with `nearest`: 8500 is 8.5 steps of 1000 and becomes 9000, and 13.5 without
// a step becomes 14. In the `up` case, 20,700 is 41.4 steps of 500, so 42 steps make 21,000.
test.each<[number, number, number, RoundMode, number]>([
  [12_000, 12.5, 500, 'nearest', 13_500],
  [10_000, -15, 1000, 'up', 9000],
  [10_000, -15, 1000, 'down', 8000],
  [10_000, -15, 1000, 'nearest', 9000],
  [23_000, -10, 500, 'up', 21_000],
  [15, -10, 0, 'nearest', 14],
])('a price of %i changed by %f percent, rounded to %i (%s), is %i', (base, percent, roundTo, roundMode, price) => {
  const rule = { percent, roundTo, roundMode }
  expect(listUnitPrice(list('rule', { rule }), item('x', base), null)).toEqual({ price })
  expect(roundPrice((base * (100 + percent)) / 100, roundTo, roundMode)).toBe(price)
})

// 15,000 less 10% is already a multiple of 100 and stays. The last floor, 135 rounded up to 200,
// exceeds the list price of 150; `negotiatePrice` has to cap it.
test.each([
  [15_000, 10, 13_500],
  [12_345, 13, 10_800],
  [25_000, 15, 21_300],
  [150, 10, 200],
])('negotiationFloor rounds %i less %i percent up to %i', (price, percent, floor) => {
  expect(negotiationFloor(price, percent)).toBe(floor)
})

test('a negotiated price must be between the lowest allowed price and the listed one', () => {
  const rug = item('rug', 15_000, { negotiable: { maxPercent: 10 } })
  const negotiate = (value: unknown, of = rug, price = 15_000) =>
    refusal(() => negotiatePrice(of, price, value, 'data.lines[0]'))
  expect(negotiatePrice(rug, 15_000, 13_500, 'line')).toEqual({ listPrice: 15_000, price: 13_500, floor: 13_500 })
  // The floor is capped at the list price. Uncapped it would be 200, and the item couldn't even be
  // sold at its listed 150.
  expect(negotiatePrice(rug, 150, 150, 'line').floor).toBe(150)
  expect(negotiate(13_499)).toBe('PRICE_BELOW_FLOOR: data.lines[0]: 13499 is below the floor 13500 of "rug"')
  expect(negotiate(15_001)).toBe('PRICE_ABOVE_LIST: data.lines[0]: 15001 is above the price 15000')
  // 14,000 is below the list price, so the refusal comes from the missing `negotiable` alone,
  // which is checked before the bounds.
  expect(negotiate(14_000, juice)).toBe('PRICE_NOT_NEGOTIABLE: data.lines[0]: "juice" has no negotiable price')
  expect(negotiate('14000')).toContain('INVALID_MONEY')
})

// An absent `customerGroupId` means the customer's own group, while null explicitly means none.
// The switched-off `old` is ignored when it comes from the customer, but accepted when the sale
// names it.
test('a sale uses its customer’s active group, unless it names a customer group itself', () => {
  const state = shop({
    customerGroups: [
      { id: 'vip', name: 'VIP' },
      { id: 'old', name: 'Old', active: false },
    ],
  })
  const member = { id: 'm', name: 'M', groupId: 'vip' }
  const former = { id: 'f', name: 'F', groupId: 'old' }
  expect(saleGroup(state, {}, member, 'data')).toBe('vip')
  expect(saleGroup(state, {}, former, 'data')).toBeNull()
  expect(saleGroup(state, {}, null, 'data')).toBeNull()
  expect(saleGroup(state, { customerGroupId: null }, member, 'data')).toBeNull()
  expect(saleGroup(state, { customerGroupId: 'old' }, member, 'data')).toBe('old')
  expect(refusal(() => saleGroup(state, { customerGroupId: 'vip' }, null, 'data'))).toBe(
    'CUSTOMER_REQUIRED_FOR_PRICE_GROUP: data.customerGroupId needs a customer on the sale',
  )
  expect(refusal(() => saleGroup(state, { customerGroupId: 'gone' }, member, 'data'))).toBe(
    'UNKNOWN_CUSTOMER_GROUP: data.customerGroupId references an unknown customer group',
  )
})

// Some of these rules protect the lookups: with reversed tiers, a quantity of 10 would get the
// price for 5, and of two entries with the same key, the index would keep only the last. `hidden:
// false` doesn't count as one of the four choices.
test.each<[Record<string, unknown>, string]>([
  [{}, 'PRICE_LIST_EMPTY: data: give a rule or at least one entry'],
  [{ entries: [{ itemId: 'cake', price: 1 }] }, 'UNKNOWN_REFERENCE: data.entries[0].itemId references an unknown item'],
  [
    { entries: [{ itemId: 'free', price: 1 }] },
    'PRICE_LOCKED: data.entries[0]: "free" has a free price, a list cannot price it',
  ],
  [
    { entries: [{ itemId: 'juice', variantId: 'xl', price: 1 }] },
    'UNKNOWN_VARIANT: data.entries[0].variantId does not belong to "juice"',
  ],
  [
    { entries: [{ itemId: 'juice', hidden: false }] },
    'PRICE_LIST_INVALID_ENTRY: data.entries[0]: give exactly one of price, percent, tiers or hidden',
  ],
  [
    { entries: [{ itemId: 'juice', price: 1, percent: 5 }] },
    'PRICE_LIST_INVALID_ENTRY: data.entries[0]: give exactly one of price, percent, tiers or hidden',
  ],
  [
    { entries: [{ itemId: 'juice', tiers: [...tiers].reverse() }] },
    'PRICE_LIST_INVALID_TIERS: data.entries[0].tiers: each tier needs a larger quantity and a lower price than the one before',
  ],
  [
    { entries: [{ itemId: 'juice', tiers: [{ minQuantity: 5, price: 0 }] }] },
    'PRICE_LIST_INVALID_TIERS: data.entries[0].tiers[0].price must be above zero',
  ],
  [
    {
      entries: [
        { itemId: 'juice', price: 1 },
        { itemId: 'juice', price: 2 },
      ],
    },
    'DUPLICATE: data.entries contains duplicate entry "juice:"',
  ],
  [{ rule: { percent: 5, roundTo: 50 } }, 'INVALID_NUMBER: data.rule.roundTo must be one of 0, 100, 500, 1000, 5000'],
  [{ rule: { percent: -90.5 } }, 'INVALID_NUMBER: data.rule.percent must be >= -90'],
])('saving a price list with %j is refused', (change, message) => {
  const state = shop({ items: [juice, item('free', 0, { variablePrice: true })] })
  const record = command('entity.upsert', { id: 'offer', name: 'Offer', ...change }, { entity: 'priceLists' })
  expect(refusal(() => run(state, record))).toBe(message)
})
