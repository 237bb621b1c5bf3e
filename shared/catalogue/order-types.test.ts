/*
 * Checks order types from saving them to paying with them: which type a sale may use, what it
 * determines and stores, which payments and fields it needs, and how it is labelled. The tests
 * share one state, whose types each cover a different rule, and spread it into a new object where
 * a case needs other sales or a third-party server. Rules at payment are checked through
 * `assertOrderTypeRules`, and rules on saving through commands run on a shop. `refusal` turns the
 * outcome into text, which starts with `passed` or with the error code.
 */
import { expect, test } from 'vitest'
import { assertOrderTypeRules } from '../checkout/order-type-rules.ts'
import type { SaleRow } from '../receipts/rows.ts'
import type { PaymentRow, PricedBasket } from '../sale/rows.ts'
import type { Ext } from '../schemas/ext.ts'
import { DEFAULT_ORDER_TYPES, type OrderType } from '../schemas/order-types.ts'
import { command, refusal, run, shop } from '../testing/shop.ts'
import { orderTypeLabel } from './order-type-label.ts'
import {
  assertExternalRef,
  estimatedCommission,
  frozenOrderType,
  orderTypeDining,
  orderTypePriceList,
  orderTypeServiceRate,
  resolveOrderType,
  typeListIds,
} from './order-types.ts'

/**
 * Relies on the order of the defaults: dining in is first and takeaway second.
 */
const [dineIn, takeaway] = DEFAULT_ORDER_TYPES as [OrderType, OrderType]
/**
 * It has no `requires`, yet a sale without the platform's order number is refused below: that rule
 * comes with the kind.
 */
const rides: OrderType = {
  id: 'rides',
  name: 'Rides',
  kind: 'platform',
  settlementCustomerId: 'rides-co',
  commission: { percent: 20, fixed: 1000 },
  priceListId: 'app',
}
/**
 * With neither a name nor a key, messages show this type by its id.
 */
const phoned: OrderType = {
  id: 'phoned',
  name: '',
  kind: 'delivery',
  requires: ['phone', 'ticketName'],
  storeIds: ['main'],
}
/**
 * It is inactive as well as limited to cash. `resolveOrderType` refuses it, but the payment cases
 * below still get as far as its payment methods.
 */
const old: OrderType = { id: 'old', name: 'Old', kind: 'takeaway', active: false, paymentMethodIds: ['cash'] }
/**
 * The phone number of `blank` consists of spaces, which must count as missing. The ticket has a
 * name, so that sales on it meet the ticket name rule of `phoned`.
 */
const state = shop({
  orderTypes: [dineIn, takeaway, rides, phoned, old],
  customers: [
    { id: 'rides-co', name: 'Rides' },
    { id: 'blank', name: 'Blank', phone: '  ' },
    { id: 'budi', name: 'Budi', phone: '0812' },
  ],
  tickets: [{ id: 't1', name: 'Table 4', lines: [] }],
})

test('a sale’s order type must be active and offered in its store', () => {
  const resolve = (orderTypeId: unknown, storeId = 'main', of = state) =>
    refusal(() => resolveOrderType(of, { orderTypeId }, storeId)?.id)
  // A shop without order types of its own still offers the default ones.
  expect(resolve('takeaway', 'main', shop())).toBe('passed: "takeaway"')
  // A missing type and an explicit null both mean that no order type rules apply, which differs
  // from an unknown id.
  expect(resolveOrderType(state, {}, 'main')).toBeNull()
  expect(resolveOrderType(state, { orderTypeId: null }, 'main')).toBeNull()
  expect(resolve('boat')).toBe('UNKNOWN_ORDER_TYPE: data.orderTypeId references unknown order type "boat"')
  expect(resolve('old')).toBe('ORDER_TYPE_INACTIVE: data.orderTypeId: order type "Old" is inactive')
  expect(resolve('phoned', 'north')).toBe(
    'ORDER_TYPE_STORE_MISMATCH: data.orderTypeId: order type "phoned" is not offered in store "north"',
  )
})

test('an order type determines the service charge, the commission and the price list', () => {
  // Price lists and slips know no platform option, so a platform type counts as delivery.
  expect([dineIn, takeaway, rides].map(orderTypeDining)).toEqual(['dine_in', 'takeaway', 'delivery'])
  expect(orderTypeServiceRate(null, 5)).toBe(5)
  expect(orderTypeServiceRate(dineIn, 5)).toBe(5)
  expect(orderTypeServiceRate(takeaway, 5)).toBe(0)
  // A rate of 0 is a real rate and must not fall back to the store's 5, as a check for truthiness
  // would make it.
  expect(orderTypeServiceRate({ ...dineIn, serviceChargeRate: 0 }, 5)).toBe(0)
  // 20% of 150,000 is 30,000, plus the fixed 1,000.
  expect(estimatedCommission(rides, 150_000)).toBe(31_000)
  expect(estimatedCommission(dineIn, 150_000)).toBe(0)
  expect([...typeListIds(state)]).toEqual(['app'])
  const lists = [{ id: 'app', name: 'App' }]
  expect(orderTypePriceList(shop({ priceLists: lists }), rides)).toEqual(lists[0])
  // An inactive list gives null, just like a missing one, so the caller has a single case to
  // handle.
  expect(orderTypePriceList(shop({ priceLists: [{ id: 'app', name: 'App', active: false }] }), rides)).toBeNull()
})

// Compared as JSON text because `toEqual` ignores the order of keys. The empty name of takeaway is
// left out, while `serviceCharge` is written even if the type doesn't set it. The settlement
// customer of `rides` isn't copied.
test('a sale stores only the fields of its order type that apply, in a fixed order', () => {
  expect(JSON.stringify(frozenOrderType(takeaway))).toBe(
    '{"id":"takeaway","key":"takeaway","kind":"takeaway","serviceCharge":false}',
  )
  expect(JSON.stringify(frozenOrderType(rides))).toBe(
    '{"id":"rides","name":"Rides","kind":"platform","serviceCharge":true,"priceListId":"app","commission":{"percent":20,"fixed":1000}}',
  )
})

test('a platform’s order number is trimmed, and refused if it is empty or too long', () => {
  expect(assertExternalRef(' F-12 ', 'data.externalRef')).toBe('F-12')
  // The length is checked before trimming, so three blanks pass the minimum of 1 and become an
  // empty string.
  expect(assertExternalRef('   ', 'data.externalRef')).toBe('')
  // 61 characters are one more than `EXTERNAL_REF_MAX` allows.
  for (const value of ['', 'x'.repeat(61)]) {
    expect(refusal(() => assertExternalRef(value, 'data.externalRef'))).toContain('INVALID_STRING: data.externalRef')
  }
})

const account = { methodId: 'acc', name: 'On account', type: 'account', amount: 1 }
const cash = { methodId: 'cash', name: 'Cash', type: 'cash', amount: 1 }
/**
 * The id of a ticket payment marks a share that was paid earlier, which is accepted even if the
 * type doesn't list its method.
 */
const held = { ...account, ticketPaymentId: 'p1' }
const ref = { orderTypeId: 'rides', externalRef: 'ab-12' }

// Each row has the fields that differ from the basic sale, the payments, and a part of the
// expected outcome. An unknown type passes here although `resolveOrderType` refuses it: a type may
// be deleted between the order and its payment.
test.each<[string, Partial<PricedBasket>, PaymentRow[], string]>([
  ['a platform order on account is accepted', ref, [account], 'passed'],
  ['an order number is accepted if only another store has used it', { ...ref, storeId: 'north' }, [account], 'passed'],
  ['an order number is accepted if its last use was weeks ago', { ...ref, externalRef: 'N-8' }, [account], 'passed'],
  [
    'an order number is refused if the store used it a few days ago',
    { ...ref, externalRef: 'N-7' },
    [account],
    'EXTERNAL_REF_TAKEN: data.externalRef: order number N-7 is already on a sale of this store',
  ],
  [
    'a platform order without a number is refused',
    { orderTypeId: 'rides' },
    [account],
    'ORDER_TYPE_FIELD_REQUIRED: data.externalRef: order type "Rides" needs the platform order number',
  ],
  [
    'a platform order in cash is refused',
    ref,
    [account, cash],
    "PAYMENT_METHOD_NOT_ALLOWED: data.payments[1]: a Rides order is settled on the platform's account, not by Cash",
  ],
  [
    'a platform order without a payment is refused',
    ref,
    [],
    "PAYMENT_METHOD_NOT_ALLOWED: data.payments: a Rides order is charged to the platform's account",
  ],
  ['a platform order with nothing due needs no payment', { ...ref, total: 0 }, [], 'passed'],
  [
    'a payment method that the order type doesn’t list is refused',
    { orderTypeId: 'old' },
    [account],
    'PAYMENT_METHOD_NOT_ALLOWED: data.payments[0]: order type "Old" does not accept On account',
  ],
  [
    'a deposit is accepted although the order type doesn’t list it',
    { orderTypeId: 'old' },
    [{ ...cash, type: 'deposit' }],
    'passed',
  ],
  [
    'a share is accepted although the order type no longer lists its payment method',
    { orderTypeId: 'old' },
    [held],
    'passed',
  ],
  [
    'a customer without a phone number is refused if the order type needs one',
    { orderTypeId: 'phoned', customerId: 'blank' },
    [cash],
    'ORDER_TYPE_FIELD_REQUIRED: data: order type "phoned" needs a customer with a phone number',
  ],
  [
    'a customer with a phone number is accepted if the order type needs one',
    { orderTypeId: 'phoned', customerId: 'budi' },
    [cash],
    'passed',
  ],
  ['a sale with a deleted order type is accepted', { orderTypeId: 'boat' }, [], 'passed'],
])('at payment, %s', (_name, sale, payments, outcome) => {
  // The stored number differs from `N-7` in case and has a trailing blank, so the refusal proves
  // that neither matters when numbers are compared. The sale is 36 hours older than `now`.
  const earlier = {
    id: 's1',
    type: 'SALE',
    storeId: 'main',
    externalRef: 'n-7 ',
    at: '2026-03-01T15:00:00.000Z',
  } as SaleRow
  // Eleven days before `now`, which is long enough for the number to be used again.
  const longAgo = { ...earlier, id: 's0', externalRef: 'N-8', at: '2026-02-20T03:00:00.000Z' }
  const now = '2026-03-03T03:00:00.000Z'
  // The fields of the case come last so that they can replace the store, the customer or the
  // total, such as the total of 0 that needs no payment.
  const priced = { storeId: 'main', customerId: null, total: 50_000, ...sale } as PricedBasket
  const check = () =>
    assertOrderTypeRules({ ...state, sales: [longAgo, earlier] }, priced, payments, { lines: [], ticketId: 't1' }, now)
  // Compares a part of the text, since a passed check also has its result after the word.
  expect(refusal(check)).toContain(outcome)
})

const needsName = 'ORDER_TYPE_FIELD_REQUIRED: data: order type "phoned" needs a ticket name'

// A table takes the place of a ticket name, except on a third-party server, where the same sale is
// refused.
test.each<[string, typeof state, Ext, string]>([
  ['refuses a sale without a ticket', state, {}, needsName],
  ['accepts a sale at a table', state, { restaurant: { tableId: 'm1' } }, 'passed: undefined'],
  [
    'refuses a sale at a table on a third-party server',
    { ...state, thirdParty: true },
    { restaurant: { tableId: 'm1' } },
    needsName,
  ],
])('an order type that needs a ticket name %s', (_name, of, ext, outcome) => {
  // This customer has a phone number, so the ticket name is the one requirement of `phoned` left
  // to fail.
  const priced = { storeId: 'main', customerId: 'budi', orderTypeId: 'phoned' } as PricedBasket
  const data = { lines: [], ticketId: null, ext }
  expect(refusal(() => assertOrderTypeRules(of, priced, [cash], data, '2026-03-03T03:00:00.000Z'))).toBe(outcome)
})

// The same eleven days are accepted in the table of cases above. With `thirdParty` set, the age of
// the earlier sale no longer helps. Paying on account rules out a refusal for the payment.
test('a third-party server refuses an order number that the platform used weeks ago', () => {
  const longAgo = { type: 'SALE', storeId: 'main', externalRef: 'N-8', at: '2026-02-20T03:00:00.000Z' } as SaleRow
  const priced = { storeId: 'main', customerId: null, orderTypeId: 'rides', externalRef: 'n-8' } as PricedBasket
  const elsewhere = { ...state, sales: [longAgo], thirdParty: true as const }
  const check = () => assertOrderTypeRules(elsewhere, priced, [account], { lines: [] }, '2026-03-03T03:00:00.000Z')
  expect(refusal(check)).toContain('EXTERNAL_REF_TAKEN')
})

// The counterpart of the accepted deposit above: the type lists cash alone, and on a third-party
// server a deposit is no exception to that.
test('a third-party server refuses a deposit if the order type doesn’t list it', () => {
  const priced = { storeId: 'main', customerId: null, orderTypeId: 'old', total: 1 } as PricedBasket
  const deposit = { methodId: 'deposit', name: 'Deposit', type: 'deposit', amount: 1 }
  const check = () => assertOrderTypeRules({ ...state, thirdParty: true }, priced, [deposit], { lines: [] }, '')
  expect(refusal(check)).toContain('PAYMENT_METHOD_NOT_ALLOWED: data.payments[0]')
})

/**
 * Starts from a new shop on each call, so one saved type can't affect the next case.
 */
const save = (data: Record<string, unknown>) => run(shop(), command('entity.upsert', data, { entity: 'orderTypes' }))

// The three default types are stored along with the new one. Otherwise saving a single type would
// make them disappear from the shop. Their names are empty because they are labelled by key.
test('the first saved order type is added to the default ones', () => {
  expect(save({ id: 'drive', name: ' Drive-through ', kind: 'takeaway' }).orderTypes?.map(({ name }) => name)).toEqual([
    '',
    '',
    '',
    'Drive-through',
  ])
  // An id of a default type changes that type in place: there are still three, and the key and
  // kind that weren't sent are kept.
  const renamed = save({ id: 'dine_in', name: 'Here' }).orderTypes
  expect(renamed).toHaveLength(3)
  expect(renamed?.[0]).toMatchObject({ name: 'Here', key: 'dine_in', kind: 'dine_in' })
})

// Each change is laid over a valid takeaway type, so it alone causes the refusal. A platform type
// may lack its settlement customer while it is inactive, which allows adding it before it is set
// up. Listing cash is refused even then.
test.each<[Record<string, unknown>, string]>([
  [{ name: ' ' }, 'REQUIRED_FIELD: data.name'],
  [
    { kind: 'platform' },
    'ORDER_TYPE_FIELD_REQUIRED: data.settlementCustomerId: a platform type is charged to its settlement customer',
  ],
  [
    { kind: 'platform', active: false, paymentMethodIds: ['cash'] },
    'PAYMENT_METHOD_NOT_ALLOWED: data.paymentMethodIds: a platform type is settled on account only',
  ],
  [{ kind: 'platform', active: false }, 'passed'],
  [{ priceListId: 'app' }, 'UNKNOWN_REFERENCE: data.priceListId references unknown priceLists "app"'],
  [{ fee: { amount: 0 } }, 'INVALID_MONEY: data.fee.amount must be >= 1'],
  [{ serviceChargeRate: 7.555 }, 'INVALID_NUMBER: data.serviceChargeRate allows at most 2 decimals'],
])('saving an order type with %j results in %s', (change, outcome) => {
  expect(refusal(() => save({ id: 'new', name: 'New', kind: 'takeaway', ...change }))).toContain(outcome)
})

test('an order type is shown by its name, or by the translation of its key', () => {
  // Returns an empty text for the other keys, as if their translation were missing.
  const t = (key: string) => (key === 'common.dineIn' ? 'Dine in' : '')
  expect(orderTypeLabel({ id: 'x', name: 'Drive-through', key: 'dine_in' }, t)).toBe('Drive-through')
  expect(orderTypeLabel(dineIn, t)).toBe('Dine in')
  // An empty key counts as missing, and the id is looked up instead.
  expect(orderTypeLabel({ id: 'dine_in', key: '' }, t)).toBe('Dine in')
  // Its key is known but has no translation here, so the key itself is shown rather than an empty
  // label.
  expect(orderTypeLabel(takeaway, t)).toBe('takeaway')
  expect(orderTypeLabel({ id: 'counter' }, t)).toBe('counter')
  expect(orderTypeLabel(null, t, 'None')).toBe('None')
})

test('an order type loses deleted payment methods, and can’t have a fee if prices include all charges', () => {
  const upsert = (entity: string, data: Record<string, unknown>) => command('entity.upsert', data, { entity })
  const remove = (id: string) => command('entity.delete', { id }, { entity: 'paymentMethods' })
  const meals = { id: 'meals', name: 'Staff meals', kind: 'takeaway', paymentMethodIds: ['qris', 'transfer'] }
  // The type lists two methods, so that deleting one leaves a list to check and deleting the
  // other, further down, empties it.
  const start = run(shop(), upsert('orderTypes', meals), remove('qris'))
  expect(start.orderTypes?.at(-1)?.paymentMethodIds).toEqual(['transfer'])
  const included = upsert('stores', { id: 'main', pricesInclude: 'all' })
  const fee = upsert('orderTypes', { id: 'meals', fee: { name: 'Box', amount: 500 } })
  // The fee and the store setting conflict whichever is saved first, so both commands have to
  // check for the other. Deleting the last listed method must pass.
  const cases: ReadonlyArray<readonly [code: string, ...records: object[]]> = [
    ['TAX_MIX_UNSUPPORTED', included, fee],
    ['TAX_MIX_UNSUPPORTED', fee, included],
    ['passed', remove('transfer')],
  ]
  // Keeps the part before the first colon, which is the error code or `passed`, since a passed run
  // is followed by its result.
  for (const [code, ...records] of cases) expect(refusal(() => run(start, ...records)).split(':')[0]).toBe(code)
})
