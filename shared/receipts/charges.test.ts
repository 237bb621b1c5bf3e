/*
 * Checks how service charge, order type fee and restaurant tax get into the total of a basket and
 * are divided among its lines, and what the charges preset writes to a state. The first group
 * prices new items with `computeBasket` in a store that `restaurant` sets up, once with prices
 * that exclude the charges and once with prices that include them. The second group runs
 * `chargesPreset` on a state, which it changes in place, and reads the result from that same
 * state.
 */
import { describe, expect, it } from 'vitest'
import { computeBasket } from '../sale/basket.ts'
import { serviceOutOfTaxBase } from '../sale/order-charges.ts'
import type { OrderType } from '../schemas/order-types.ts'
import type { Store } from '../schemas/stores.ts'
import type { State } from '../state/model.ts'
import { command, deepFreeze, item, NOON, refusal, shop } from '../testing/shop.ts'
import { chargesPreset, lineAmount, saleCharges } from './charges.ts'

/**
 * With `pb1` set, the fee is taxed as well: 10% of 2,000 adds 200 to the tax.
 */
const PACKAGING: OrderType = {
  id: 'box',
  name: 'Boxed',
  kind: 'takeaway',
  fee: { name: 'Packaging', amount: 2_000, pb1: true },
}

/** A store with service charge whose food carries the restaurant tax; water takes neither. */
function restaurant(store: Partial<Store> = {}, more: Partial<State> = {}): State {
  // `store` changes single members of the store, while `more` replaces whole lists: `{ taxes: []
  // }` leaves no tax at all.
  return shop({
    stores: [{ id: 'main', name: 'Warung', serviceChargeRate: 5, serviceChargeName: 'Service', ...store }],
    categories: [
      { id: 'food', name: 'Food', taxClass: 'food_beverage' },
      { id: 'retail', name: 'Retail', serviceChargeExempt: true },
    ],
    taxes: [{ id: 'pb1', name: 'PB1', rate: 10, kind: 'pb1', taxClass: 'food_beverage' }],
    orderTypes: [PACKAGING, { id: 'own', name: 'Own rate', kind: 'dine_in', serviceChargeRate: 7.5 }],
    ...more,
  })
}

/**
 * Replaces the items of the state with one per price, all in the same category. Without
 * `orderTypeId` the member is left out, so the basket gets the default order type.
 */
function price(state: State, prices: readonly number[], orderTypeId?: string, categoryId = 'food') {
  const items = prices.map((amount, index) => item(`i${index}`, amount, { categoryId }))
  const lines = items.map(({ id }) => ({ itemId: id, quantity: 1 }))
  return computeBasket({ ...state, items }, { lines, ...(orderTypeId && { orderTypeId }) }, { at: NOON })
}

describe('the charges of an order', () => {
  it('are added to prices that exclude them', () => {
    const basket = price(restaurant(), [100_000])
    // The tax is also due on the service charge: 5% of 100,000 is 5,000, and 10% of 105,000 is
    // 10,500.
    expect(basket).toMatchObject({ serviceCharge: 5_000, serviceChargeRate: 5, tax: 10_500, total: 115_500 })
    expect(saleCharges(basket)).toEqual({
      serviceCharge: 5_000,
      serviceChargeRate: 5,
      serviceChargeName: 'Service',
      pb1: [{ taxId: 'pb1', name: 'PB1', rate: 10, amount: 10_500 }],
      pb1Total: 10_500,
      otherTax: 0,
      restaurant: true,
    })
    expect(basket.lines.map(lineAmount)).toEqual([100_000])
  })

  it('are computed from prices that include them', () => {
    const basket = price(restaurant({ pricesInclude: 'all' }), [115_500])
    // Going backwards, 115,500 / 1.155 gives a base of 100,000. `taxable` still contains the tax
    // here and lacks just the service charge: 115,500 − 5,000 = 110,500.
    const figures = { serviceCharge: 5_000, tax: 10_500, taxable: 110_500, total: 115_500, pricesInclude: 'all' }
    expect(basket).toMatchObject(figures)
    expect(basket.lines).toMatchObject([{ ...figures, taxInclusive: 10_500, taxExclusive: 0 }])
    expect(basket.lines.map(lineAmount)).toEqual([115_500])
  })

  it('are rounded once, and divided among the lines without a remainder', () => {
    const basket = price(restaurant({}, { taxes: [] }), [33_333, 33_333, 33_334])
    expect(basket.serviceCharge).toBe(5_000)
    // Rounding each line by itself would give 1,667 three times, which is 5,001. Instead the first
    // two shares are rounded down and the third line takes the rest: 5,000 − 2 × 1,666 = 1,668.
    expect(basket.lines.map((line) => line.serviceCharge)).toEqual([1_666, 1_666, 1_668])
  })

  it('include the fee of the order type, with tax unless the fee is exempt', () => {
    const taxed = price(restaurant({ serviceChargeRate: 0 }), [30_000, 70_000], 'box')
    expect(taxed).toMatchObject({ orderFee: 2_000, orderFeeName: 'Packaging', tax: 10_200, total: 112_200 })
    // The fee is divided by the amounts of the lines, 30 to 70.
    expect(taxed.lines.map((line) => line.orderFee)).toEqual([600, 1_400])
    const fee = { name: '', amount: 2_000, pb1: false }
    const untaxed = restaurant({ serviceChargeRate: 0 }, { orderTypes: [{ ...PACKAGING, fee }] })
    expect(price(untaxed, [30_000, 70_000], 'box')).toMatchObject({ tax: 10_000, total: 112_000 })
    expect(refusal(() => price(restaurant({ pricesInclude: 'all' }), [30_000], 'box'))).toBe(
      'TAX_MIX_UNSUPPORTED: order type fee "Packaging": the prices of store "Warung" include service and order taxes; a fee on top is not supported there',
    )
  })

  // An exempt category brings the charge to 0, but the basket still reports the store's rate of 5.
  // Takeaway has a rate of 0 itself.
  it.each([
    ['no service for an exempt category', undefined, 'retail', 0, 5],
    ['service at the rate of the order type', 'own', 'food', 7_500, 7.5],
    ['no service for takeaway by default', 'takeaway', 'food', 0, 0],
  ])('include %s', (_rule, orderTypeId, categoryId, serviceCharge, serviceChargeRate) => {
    // The list of `restaurant` has no `takeaway`. The whole member is removed, so that the id is
    // found among the default order types.
    const { orderTypes: _stored, ...seeded } = restaurant()
    const state = orderTypeId === 'takeaway' ? seeded : restaurant()
    const basket = price(state, [100_000], orderTypeId, categoryId)
    expect(basket).toMatchObject({ serviceCharge, serviceChargeRate })
  })

  it.each([
    ['none', 100_000, 115_000, 100_000],
    ['all', 115_000, 115_000, 110_000],
  ] as const)('can exclude service from the taxable amount (prices include %s)', (mode, shown, total, taxable) => {
    const state = restaurant({ pricesInclude: mode })
    const [store] = state.stores
    const { lines } = price(state, [shown])
    // This call changes `lines` in place, so they are compared after it. With service in the tax
    // base, 100,000 has a tax of 10,500; without it, the tax is 10,000 and the total 115,000.
    expect(store && serviceOutOfTaxBase(state, store, lines)).toBe(5_000)
    expect(lines).toMatchObject([{ tax: 10_000, taxable, total }])
  })

  it('can’t be included in the price of an item with its own tax', () => {
    const state = restaurant({ pricesInclude: 'all' }, { taxes: [{ id: 'ppn', name: 'PPN', rate: 11 }] })
    // `price` can't give an item its own `taxIds`, so this test builds the basket itself.
    const items = [item('rice', 1_000, { taxIds: ['ppn'] })]
    const sell = () => computeBasket({ ...state, items }, { lines: [{ itemId: 'rice', quantity: 1 }] }, { at: NOON })
    expect(refusal(sell)).toBe(
      'TAX_MIX_UNSUPPORTED: data.lines[0]: "rice" has its own tax while the store prices include service and order taxes',
    )
  })
})

describe('the charges preset', () => {
  const preset = (state: State, data: Record<string, unknown>) => {
    chargesPreset(state, command('settings.chargesPreset', data))
    return state
  }

  it('adds a service charge and a single restaurant tax for a café, also if applied twice', () => {
    const state = shop({
      categories: [
        { id: 'food', name: 'Food' },
        { id: 'retail', name: 'Retail', serviceChargeExempt: true },
      ],
      items: [
        item('soto', 1, { categoryId: 'food' }),
        item('shirt', 1, { categoryId: 'retail' }),
        item('card', 1, { kind: 'value' }),
      ],
    })
    preset(state, { mode: 'cafe' })
    // The second run must find the tax of the first and change its rate from 10 to 11, not add
    // another one.
    preset(state, { mode: 'cafe', pb1Rate: 11 })
    expect(state.taxes).toMatchObject([{ id: 'pb1', name: 'PB1', rate: 11, taxClass: 'food_beverage', active: true }])
    // Just the item in the food category gets the tax. The shirt is in an exempt category, and the
    // card is an item of kind `value`.
    expect(state.items.map(({ taxIds }) => taxIds)).toEqual([['pb1'], undefined, undefined])
    expect(state.categories.map(({ taxClass }) => taxClass)).toEqual(['food_beverage', 'exempt'])
    expect(state.stores[0]).toMatchObject({ serviceChargeRate: 5, updatedAt: NOON })

    // A copy is needed: the preset changes the state in place, and a list compared with itself
    // would be equal whatever was written.
    const taxes = structuredClone(state.taxes)
    preset(state, { mode: 'retail' })
    expect(state.stores[0]?.serviceChargeRate).toBe(0)
    expect(state.taxes).toEqual(taxes)
  })

  it('keeps the tax on entertainment as it is', () => {
    const spa = { id: 'spa', name: 'Spa', rate: 40, kind: 'order', taxClass: 'entertainment' } as const
    const { taxes } = preset(shop({ taxes: [spa] }), { mode: 'cafe' })
    // An entertainment tax doesn't count as the restaurant tax, so a second tax is added at the
    // default rate of 10.
    expect(taxes).toMatchObject([spa, { id: 'pb1', rate: 10 }])
  })

  it('never takes the id of another tax', () => {
    const taken = ['pb1', 'pb1-restaurant'].map((id) => ({ id, name: id, rate: 1 }))
    const { taxes } = preset(shop({ taxes: taken }), { mode: 'cafe' })
    // Three different ids mean that both old taxes are still there and the new one has an id of
    // its own.
    expect(new Set(taxes.map(({ id }) => id)).size).toBe(3)
  })

  it.each([
    [{ mode: 'cafe', storeId: 'ubud' }, 'UNKNOWN_STORE: data.storeId references unknown store "ubud"'],
    [{ mode: 'bar' }, 'INVALID_ENUM: data.mode must be one of cafe, retail'],
    [{ mode: 'cafe', pb1Rate: 10.555 }, 'INVALID_NUMBER: data.pb1Rate allows at most 2 decimals'],
  ])('refuses %j before it writes anything', (data, expected) => {
    // The state is frozen, so a write before the check would throw a `TypeError` in place of the
    // expected refusal.
    expect(refusal(() => preset(deepFreeze(shop()), data))).toBe(expected)
  })
})
