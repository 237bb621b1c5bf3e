import { describe, expect, it } from 'vitest'
import type { Item } from '../schemas/items.ts'
import type { Promotion } from '../schemas/promotions.ts'
import type { State } from '../state/model.ts'
import { deepFreeze, item, NOON, refusal, shop } from '../testing/shop.ts'
import { calculateSale, computeBasket } from './basket.ts'
import type { BasketLine, SalePayload } from './rows.ts'

const line = (itemId: string, more: Partial<BasketLine> = {}): BasketLine => ({ itemId, quantity: 1, ...more })

function price(state: State, lines: BasketLine[], more: Partial<SalePayload> = {}, at = NOON) {
  return computeBasket(deepFreeze(state), { lines, ...more }, { at })
}

const HAPPY_HOUR: Promotion = { id: 'happy', name: 'Happy hour', type: 'percent', value: 10, itemIds: ['coffee'] }

describe('a priced basket', () => {
  it('has the fields of a plain sale in a fixed order', () => {
    const basket = price(shop(), [line('coffee', { quantity: 2, modifierIds: [] })])
    expect(JSON.stringify(basket)).toBe(
      JSON.stringify({
        storeId: 'main',
        storeName: 'Main store',
        customerId: null,
        customerName: null,
        lines: [
          {
            id: 1,
            itemId: 'coffee',
            name: 'coffee',
            sku: '',
            barcode: '',
            categoryId: null,
            quantity: 2,
            unit: '',
            soldByWeight: false,
            variantId: null,
            variantName: null,
            modifierIds: [],
            modifiers: [],
            basePrice: 25_000,
            unitPrice: 25_000,
            subtotal: 50_000,
            discount: 0,
            discountDetail: null,
            costTotal: 0,
            note: '',
            ticketDiscount: 0,
            taxable: 50_000,
            tax: 0,
            taxExclusive: 0,
            taxInclusive: 0,
            taxDetails: [],
            total: 50_000,
            serviceCharge: 0,
          },
        ],
        itemCount: 2,
        subtotal: 50_000,
        lineDiscount: 0,
        ticketDiscount: 0,
        ticketDiscountDetail: null,
        discount: 0,
        taxable: 50_000,
        tax: 0,
        taxExclusive: 0,
        taxInclusive: 0,
        taxSummary: [],
        serviceCharge: 0,
        serviceChargeRate: 0,
        serviceChargeName: '',
        total: 50_000,
        costTotal: 0,
        redeemedPoints: 0,
        loyaltyEarned: 0,
        note: '',
        diningOption: null,
      }),
    )
  })

  it('adds fields for units, promotions and order types in a fixed order', () => {
    const state = shop({
      promotions: [{ ...HAPPY_HOUR, itemIds: ['beer'] }],
      orderTypes: [{ id: 'box', name: 'Boxed', kind: 'takeaway', commission: { percent: 20, fixed: 1_000 } }],
      customerGroups: [{ id: 'staff', name: 'Staff' }],
      customers: [{ id: 'budi', name: 'Budi', groupId: 'staff' }],
      items: [
        item('beer', 10_000, {
          cost: 6_000,
          units: [{ id: 'crate', name: 'Crate', factor: 12, sellable: true, purchasable: true, active: true }],
          modifiers: [{ id: 'ice', name: 'Ice', price: 500, cost: 100 }],
        }),
      ],
    })
    const sell = () =>
      price(state, [line('beer', { unitId: 'crate', quantity: 2, modifierIds: ['ice'] })], {
        orderTypeId: 'box',
        customerId: 'budi',
        externalRef: ' A-1 ',
        pricedAt: NOON,
      })
    const basket = sell()
    expect(JSON.stringify(sell())).toBe(JSON.stringify(basket))
    const [sold] = basket.lines
    expect(Object.keys(sold ?? {}).slice(6, 12)).toEqual([
      'quantity',
      'unit',
      'unitId',
      'unitName',
      'unitFactor',
      'baseQuantity',
    ])
    expect(sold).toMatchObject({
      baseQuantity: 24,
      unitPrice: 120_500,
      subtotal: 241_000,
      promotion: 24_100,
      discount: 24_100,
      costTotal: 144_200,
    })
    expect(JSON.stringify(basket)).toContain(
      '"diningOption":"takeaway","orderTypeId":"box","orderType":{"id":"box","name":"Boxed","kind":"takeaway","serviceCharge":true,' +
        `"commission":{"percent":20,"fixed":1000}},"channelCommission":44380,"externalRef":"A-1","pricedAt":"${NOON}","customerGroupId":"staff"}`,
    )
  })

  it('spreads the ticket discount over its lines to the last rupiah', () => {
    const state = shop({ items: [item('sweet', 333)] })
    const basket = price(state, [line('sweet'), line('sweet'), line('sweet')], { discount: 10 })
    expect(basket.lines.map(({ ticketDiscount }) => ticketDiscount)).toEqual([3, 3, 4])
    expect(basket).toMatchObject({ ticketDiscount: 10, discount: 10, total: 989 })
  })

  it('rounds the price of a weighed item to whole rupiah', () => {
    const state = shop({ items: [item('beef', 12_345, { soldByWeight: true })] })
    expect(price(state, [line('beef', { quantity: 0.333 })])).toMatchObject({ subtotal: 4_111, itemCount: 0.333 })
  })

  it.each<[string, Partial<BasketLine>, number]>([
    ['a plain line', {}, 2_500],
    ['a line with a manual discount of 0', { discount: { type: 'percent', value: 0 } }, 2_500],
    ['no line with a manual discount', { discount: 1_000 }, 1_000],
    ['no line with a negotiated price', { negotiatedPrice: 24_000 }, 0],
  ])('applies a promotion to %s', (_which, more, discount) => {
    const state = shop({
      promotions: [HAPPY_HOUR],
      items: [item('coffee', 25_000, { negotiable: { maxPercent: 10 } })],
    })
    expect(price(state, [line('coffee', more)]).lineDiscount).toBe(discount)
  })

  it('uses the promotions of the time when it was priced', () => {
    const state = shop({ promotions: [{ ...HAPPY_HOUR, startDate: '2026-03-02', endDate: '2026-03-02' }] })
    const later = '2026-03-09T04:00:00.000Z'
    expect(price(state, [line('coffee')], {}, later).lineDiscount).toBe(0)
    expect(price(state, [line('coffee')], { pricedAt: NOON }, later).lineDiscount).toBe(2_500)
  })

  it('counts ingredients and options at their cost', () => {
    const state = shop({
      items: [
        item('milk', 0, { cost: 20, trackStock: true }),
        item('latte', 30_000, {
          cost: 9_999,
          components: [{ itemId: 'milk', quantity: 200 }],
          modifierGroupIds: ['more'],
        }),
      ],
      modifierGroups: [
        {
          id: 'more',
          name: 'More',
          options: [{ id: 'double', name: 'Double', price: 5_000, ingredient: { itemId: 'milk', quantity: 50 } }],
        },
      ],
    })
    const [sold] = price(state, [line('latte', { quantity: 2, modifierIds: ['double'] })]).lines
    expect(sold).toMatchObject({
      unitPrice: 35_000,
      costTotal: 10_000,
      modifiers: [{ id: 'double', name: 'Double', price: 5_000, groupId: 'more', groupName: 'More' }],
      stockComponents: [{ itemId: 'milk', totalQuantity: 400 }],
      optionComponents: [{ itemId: 'milk', totalQuantity: 100 }],
    })
  })

  it('has one line for a set menu, and splits its price over the dishes', () => {
    const choices = [{ itemId: 'coffee', supplement: 0, isDefault: true as const }]
    const steps = [
      { id: 'drink', name: 'Drink', min: 1, max: 1, choices },
      { id: 'cake', name: 'Cake', min: 1, max: 1, choices: [{ itemId: 'cake', supplement: 5_000 }] },
    ]
    const items = [
      item('coffee', 25_000, { cost: 8_000 }),
      item('cake', 20_000, { cost: 4_000 }),
      item('set', 40_000, { menu: { steps, allocation: 'list' } }),
    ]
    const picks = [
      { stepId: 'drink', itemId: 'coffee' },
      { stepId: 'cake', itemId: 'cake' },
    ]
    const [sold] = price(shop({ items }), [line('set', { choices: picks })], { discount: 5_000 }).lines
    expect(sold).toMatchObject({ unitPrice: 45_000, taxable: 40_000, costTotal: 12_000 })
    expect(sold?.menu?.parts.map(({ net }) => net)).toEqual([20_000, 20_000])
  })

  it('uses the price list of its order type before others', () => {
    const lists = [
      { id: 'all', name: 'All', entries: [{ itemId: 'coffee', price: 24_000 }] },
      {
        id: 'app',
        name: 'App',
        entries: [
          { itemId: 'coffee', price: 30_000 },
          { itemId: 'tea', hidden: true as const },
        ],
      },
    ]
    const state = shop({
      priceLists: lists,
      orderTypes: [{ id: 'app', name: 'App', kind: 'takeaway', priceListId: 'app' }],
    })
    expect(price(state, [line('coffee')]).total).toBe(24_000)
    expect(price(state, [line('coffee')], { orderTypeId: 'app' }).total).toBe(30_000)
    expect(refusal(() => price(state, [line('tea')], { orderTypeId: 'app' }))).toBe(
      'ITEM_HIDDEN_FOR_ORDER_TYPE: data.lines[0]: "tea" is not sold as App',
    )
  })

  it('refuses an item that its price list hides, except as part of a set menu', () => {
    const crate = {
      id: 'crate',
      name: 'Crate',
      factor: 12,
      price: 400_000,
      sellable: true,
      purchasable: true,
      active: true,
    }
    const choices = [{ itemId: 'beer', supplement: 0, isDefault: true as const }]
    const steps = [{ id: 'drink', name: 'Drink', min: 1, max: 1, choices }]
    const items = [
      item('beer', 40_000, { units: [crate] }),
      item('lunch', 60_000, { menu: { steps, allocation: 'list' } }),
    ]
    const dry = shop({
      items,
      priceLists: [{ id: 'dry', name: 'Dry', entries: [{ itemId: 'beer', hidden: true as const }] }],
    })
    for (const unit of [{}, { unitId: 'crate' }]) {
      expect(refusal(() => price(dry, [line('beer', unit)]))).toContain('ITEM_HIDDEN_FOR_PRICE_LIST')
    }
    expect(price(dry, [line('lunch')]).total).toBe(60_000)
  })

  it('charges a platform order to its platform', () => {
    const state = shop({
      customers: [
        { id: 'gofood', name: 'GoFood' },
        { id: 'budi', name: 'Budi' },
      ],
      orderTypes: [{ id: 'go', name: 'GoFood', kind: 'platform', settlementCustomerId: 'gofood' }],
    })
    const basket = price(state, [line('tea')], { orderTypeId: 'go' })
    expect(basket).toMatchObject({ customerId: 'gofood', diningOption: 'delivery' })
    expect(refusal(() => price(state, [line('tea')], { orderTypeId: 'go', customerId: 'budi' }))).toBe(
      'ORDER_TYPE_CUSTOMER_MISMATCH: data.customerId: a GoFood order belongs to its settlement customer',
    )
  })

  it('never reads the sales history', () => {
    const state = shop()
    Object.defineProperty(state, 'sales', {
      get: () => {
        throw new Error('the history was read')
      },
    })
    expect(calculateSale(state, { lines: [line('coffee')] }, { at: NOON }).total).toBe(25_000)
  })
})

describe('loyalty points', () => {
  const state = shop({
    settings: { ...shop().settings, loyaltyRate: 1, pointsValue: 1_000 },
    customers: [{ id: 'budi', name: 'Budi', points: 10 }],
    items: [item('soto', 25_999)],
  })
  it('are earned on the total if the sale has a customer', () => {
    expect(price(state, [line('soto')], { customerId: 'budi' }).loyaltyEarned).toBe(259)
    expect(price(state, [line('soto')]).loyaltyEarned).toBe(0)
    // 11,000 × 0.7 is a little under 7,700 in binary fractions.
    const slow = { ...state, settings: { ...state.settings, loyaltyRate: 0.7 }, items: [item('soto', 11_000)] }
    expect(price(slow, [line('soto')], { customerId: 'budi' }).loyaltyEarned).toBe(77)
  })

  it.each<[Partial<SalePayload>, string]>([
    [
      { redeemedPoints: 10, discount: 9_999 },
      'INVALID_POINTS: Redeemed points must be covered by the receipt discount',
    ],
    [{ redeemedPoints: 11, discount: 20_000 }, 'INSUFFICIENT_POINTS: Insufficient loyalty points'],
    [{ redeemedPoints: 1, discount: 20_000, customerId: null }, 'INSUFFICIENT_POINTS: Insufficient loyalty points'],
    [{ redeemedPoints: 1.5, discount: 20_000 }, 'INVALID_POINTS: Redeemed points must be a nonnegative integer'],
  ])('are refused for %j', (more, expected) => {
    expect(refusal(() => price(state, [line('soto')], { customerId: 'budi', ...more }))).toBe(expected)
  })

  it('can be redeemed if the ticket discount covers them', () => {
    const more = { customerId: 'budi', redeemedPoints: 10, discount: 10_000 }
    expect(price(state, [line('soto')], more)).toMatchObject({ redeemedPoints: 10, total: 15_999 })
  })
})

describe('a basket that cannot be sold', () => {
  const state = shop({
    stores: [
      { id: 'main', name: 'Main' },
      { id: 'old', name: 'Old', active: false },
    ],
    customers: [{ id: 'gone', name: 'Gone', active: false }],
    items: [
      item('coffee', 1_000),
      item('off', 1_000, { active: false }),
      item('ubud', 1_000, { availability: { storeIds: ['old'] } }),
      item('card', 1_000, { kind: 'value' }),
      item('shirt', 1_000, {
        variants: [
          { id: 's', name: 'S', price: 1_000 },
          { id: 'm', name: 'M', price: 1_000, active: false },
        ],
      } satisfies Partial<Item>),
    ],
  })
  it.each<[string, unknown[], object]>([
    ['UNKNOWN_STORE: data.storeId references unknown store "x"', [line('coffee')], { storeId: 'x' }],
    ['STORE_INACTIVE: data.storeId: store "Old" is inactive', [line('coffee')], { storeId: 'old' }],
    ['UNKNOWN_CUSTOMER: data.customerId references unknown customer "x"', [line('coffee')], { customerId: 'x' }],
    ['CUSTOMER_INACTIVE: data.customerId: customer "Gone" is inactive', [line('coffee')], { customerId: 'gone' }],
    ['UNKNOWN_FIELD: data.total is not a known field', [line('coffee')], { total: 1 }],
    ['INVALID_ARRAY: data.lines needs at least 1 item', [], {}],
    ['INVALID_TYPE: data.lines[1] must be an object', [line('coffee'), null], {}],
    ['UNKNOWN_ITEM: data.lines[1].itemId references unknown item "x"', [line('coffee'), line('x')], {}],
    ['ITEM_INACTIVE: data.lines[0]: item "off" is inactive', [line('off')], {}],
    ['ITEM_NOT_IN_STORE: data.lines[0]: "ubud" is not sold in this store', [line('ubud')], {}],
    ['VALUE_ITEM_INVALID: data.lines[0]: "card" is sold at the payment only', [line('card')], {}],
    ['INVALID_LINE: data.lines[0].code is for a value line', [line('coffee', { code: 'x' })], {}],
    [
      'INVALID_LINE: data.lines[0].redeem: a punch card is used at the payment only',
      [line('coffee', { redeem: {} })],
      {},
    ],
    [
      'UNKNOWN_ENGAGEMENT: data.lines[0].engagementLineId needs data.engagementId',
      [line('coffee', { engagementLineId: 1 })],
      {},
    ],
    ['VARIANT_REQUIRED: data.lines[0]: item "shirt" requires a variant', [line('shirt')], {}],
    ['VARIANT_INACTIVE: data.lines[0]: variant "M" is inactive', [line('shirt', { variantId: 'm' })], {}],
    [
      'UNKNOWN_VARIANT: data.lines[0].variantId "x" does not belong to "shirt"',
      [line('shirt', { variantId: 'x' })],
      {},
    ],
    ['UNKNOWN_VARIANT: data.lines[0]: item "coffee" has no variants', [line('coffee', { variantId: 'x' })], {}],
    ['PRICE_LOCKED: data.lines[0].price: "coffee" is not a variable-priced item', [line('coffee', { price: 1 })], {}],
    [
      'DUPLICATE: data.lines[0].modifierIds contains duplicate modifier "a"',
      [line('coffee', { modifierIds: ['a', 'a'] })],
      {},
    ],
    [
      'INVALID_QUANTITY: data.lines[0].quantity must be a whole number for this item',
      [line('coffee', { quantity: 0.5 })],
      {},
    ],
  ])('is refused with %s', (expected, lines, more) => {
    expect(refusal(() => computeBasket(state, { lines, ...more }, { at: NOON }))).toBe(expected)
  })
})
