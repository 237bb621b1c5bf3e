/*
 * Builds small shops in memory and checks how barcodes printed by a shop are drawn, planned,
 * looked up and assigned. Planning and lookup are called directly on a state, while assignment
 * goes through `run` with an `items.barcodes` command, whose result is a new state to inspect.
 * Refusals are compared by the error code at the start of their text.
 */
import { expect, test } from 'vitest'
import type { Item } from '../schemas/items.ts'
import { command, item, refusal, run, shop } from '../testing/shop.ts'
import { type BarcodeTarget, missingBarcodeTargets, planBarcodes, resolveCode } from './barcodes.ts'
import { ean13CheckDigit, ean13Modules, isEan13 } from './ean13.ts'

const carton = (overrides: object = {}) => ({
  id: 'carton',
  name: 'Carton',
  factor: 12,
  sellable: true,
  purchasable: true,
  active: true,
  ...overrides,
})
const variant = (id: string, overrides: object = {}) => ({ id, name: id, price: 1, ...overrides })

test('ean13Modules draws the bars of a code, and refuses a wrong check digit', () => {
  expect(isEan13('2000000000015')).toBe(true)
  expect(ean13Modules('2000000000015')).toBe(
    '10100011010001101010011101001110001101010011101010111001011100101110010111001011001101001110101',
  )
  expect(refusal(() => ean13Modules('2000000000016'))).toMatch(/^INVALID_BARCODE/)
})

/**
 * Each target names item `a`, even when the shop has no items: planning reads the codes in use but
 * never looks up its targets.
 */
const plan = (items: Item[], count = 1) =>
  planBarcodes(
    shop({ items }),
    Array.from({ length: count }, (): BarcodeTarget => ({ itemId: 'a' })),
  ).map((row) => row.barcode)

test('a new barcode follows the highest one in use, even if that is an SKU', () => {
  expect(plan([], 2)).toEqual(['2000000000015', '2000000000022'])
  // The body 200000000010 in use makes the next one 200000000011, with check digit 4. The free
  // numbers 1 to 9 stay unused.
  expect(plan([item('a', 1, { barcode: '2000000000107' })])).toEqual(['2000000000114'])
  expect(plan([item('a', 1, { sku: '2000000000015' })])).toEqual(['2000000000022'])
  // The ten digits after prefix 20 are all nines, so the next number exceeds the limit and the
  // first target is refused.
  const last = `209999999999${ean13CheckDigit('209999999999')}`
  expect(refusal(() => plan([item('a', 1, { barcode: last })]))).toMatch(/^BARCODE_RANGE_FULL: .* 20$/)
})

test('missingBarcodeTargets returns items and variants without a barcode, inactive items only if chosen', () => {
  const items = [
    item('plain', 1),
    item('coded', 1, { barcode: 'x' }),
    item('hidden', 1, { active: false }),
    item('shirt', 1, {
      barcode: 'y',
      variants: [variant('s'), variant('m', { barcode: 'z' }), variant('l', { active: false })],
    }),
  ]
  const named = (itemIds?: string[]) =>
    missingBarcodeTargets(shop({ items }), itemIds ? { itemIds } : {}).map((row) => [row.itemId, row.variantId].join())
  // A null variant joins as an empty string, hence `plain,`. The shirt's own barcode doesn't
  // count, since its variants are what is sold.
  expect(named()).toEqual(['plain,', 'shirt,s'])
  expect(named(['hidden', 'coded'])).toEqual(['hidden,'])
})

test('a scanned code finds the item, its variant and its unit', () => {
  const units = [carton({ barcode: 'box' })]
  const state = shop({
    items: [
      item('one', 1, { units, variants: [variant('s', { sku: 'S' })] }),
      item('two', 1, {
        sku: 'two',
        units: [carton({ barcode: 'case' })],
        variants: [variant('s', { units: [{ unitId: 'carton', barcode: 'own' }] }), variant('m')],
      }),
    ],
  })
  const found = (code: string) => Object.values(resolveCode(state, code) ?? {})
  // The unit belongs to the item, but with `s` as the only variant the code can name it. Item
  // `two` has two variants, so its `case` leaves the variant null.
  expect(found('box')).toEqual(['one', 's', 'carton'])
  expect(found('S')).toEqual(['one', 's', null])
  expect(found('case')).toEqual(['two', null, 'carton'])
  expect(found('own')).toEqual(['two', 's', 'carton'])
  expect(found('two')).toEqual(['two', null, null])
  expect(resolveCode(state, '')).toBeNull()
})

test('items.barcodes refuses all new barcodes if one of them is invalid or taken', () => {
  const items = [item('a', 1), item('b', 1, { barcode: 'x' }), item('shirt', 1, { variants: [variant('s')] })]
  const state = shop({ items })
  const assign = (...assignments: object[]) => command('items.barcodes', { assignments }, { entity: 'items' })
  const a = { itemId: 'a', barcode: '2000000000015' }
  const stored = run(state, assign(a, { itemId: 'shirt', variantId: 's', barcode: '2100000000012' }))
  expect([stored.items[0]?.barcode, stored.items[2]?.variants?.[0]?.barcode]).toEqual([
    '2000000000015',
    '2100000000012',
  ])
  // Each case needs a `state` in which `a` has no barcode yet, or its first row would end in
  // BARCODE_EXISTS. The code 3000000000014 has a valid check digit but doesn't start with 2.
  for (const [code, ...rows] of [
    ['BARCODE_TAKEN', a, { ...a, itemId: 'shirt' }],
    ['DUPLICATE', a, { ...a, barcode: '2000000000022' }],
    ['BARCODE_EXISTS', { ...a, itemId: 'b' }],
    ['INVALID_BARCODE', { itemId: 'a', barcode: '3000000000014' }],
    ['INVALID_BARCODE', { itemId: 'a', barcode: '2000000000016' }],
    ['INVALID_STRING', { itemId: 'a', barcode: '200000000001' }],
    ['UNKNOWN_VARIANT', { ...a, variantId: 's' }],
  ] as const) {
    expect(refusal(() => run(state, assign(...rows))).split(':')[0]).toBe(code)
  }
})
