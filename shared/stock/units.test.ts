/*
 * Checks how an item's extra units are looked up, converted to stock quantities, priced and found
 * to be in use. The tests share one cola at 3000 with three units of factor 12: a carton that is
 * sold, a sack that is bought and an inactive one. Refusals are compared by text, so error codes
 * and field paths are pinned too. The last table hides a reference to the carton in a different
 * part of the state for each row.
 */
import { expect, test } from 'vitest'
import type { SaleRow } from '../receipts/rows.ts'
import { findUnit, type ItemUnit } from '../schemas/units.ts'
import type { StaffDocument } from '../staff/rows.ts'
import type { State } from '../state/model.ts'
import { item, refusal, shop } from '../testing/shop.ts'
import type { Ticket } from '../tickets/rows.ts'
import type { PurchaseOrder } from './document-rows.ts'
import { baseQuantity, documentUnit, unitCodes, unitInUse, unitSalePrice } from './units.ts'

/**
 * Neither sold nor bought unless overridden, so each unit states its own permission. The id
 * doubles as the name that messages show.
 */
const unit = (id: string, overrides: Partial<ItemUnit> = {}): ItemUnit => ({
  id,
  name: id,
  factor: 12,
  sellable: false,
  purchasable: false,
  active: true,
  ...overrides,
})
const carton = unit('carton', { sellable: true, barcode: '111', sku: 'C' })
const units = [carton, unit('sack', { purchasable: true }), unit('old', { active: false, sellable: true })]
const cola = item('Cola', 3000, { units })

// Without a usage the unit must be for sale, as the sack shows; without a path the message names
// unitId.
test.each<[string, Parameters<typeof findUnit>[2], string]>([
  ['box', {}, 'UNKNOWN_UNIT: unitId: "Cola" has no unit "box"'],
  ['old', { usage: 'count' }, 'UNIT_INACTIVE: unitId: unit "old" of "Cola" is inactive'],
  [
    'sack',
    { path: 'data.lines[0].unitId' },
    'UNIT_NOT_FOR_SALE: data.lines[0].unitId: unit "sack" of "Cola" is not sold',
  ],
  ['carton', { usage: 'purchase' }, 'UNIT_NOT_FOR_PURCHASE: unitId: unit "carton" of "Cola" is not bought'],
  ['a b', {}, 'INVALID_ID'],
])('findUnit refuses the unit %s with the options %j', (id, options, message) => {
  expect(refusal(() => findUnit(cola, id, options))).toContain(message)
})

test('a unit that is not for sale can be used in recipes and stock documents', () => {
  expect(findUnit(cola, 'carton')).toBe(carton)
  expect(findUnit(cola, 'sack', { usage: 'recipe' }).id).toBe('sack')
  expect(documentUnit(cola, 'sack')).toEqual({ unitId: 'sack', unitName: 'sack', unitFactor: 12 })
  expect(documentUnit(cola, null)).toEqual({})
})

test('a quantity in a unit must convert exactly to the item’s stock quantity', () => {
  const rice = { name: 'Rice', soldByWeight: true }
  // In floating point 0.1 × 0.7 is slightly less than 0.07, which must still pass.
  expect([baseQuantity(cola, 2, 2.5), baseQuantity(rice, 0.1, 0.7)]).toEqual([5, 0.07])
  expect(refusal(() => baseQuantity(cola, 1, 2.5, 'data.quantity'))).toBe(
    'UNIT_PRECISION: data.quantity: 1 × 2.5 is not a valid stock quantity for "Cola"',
  )
  // Goods sold by weight may have fractions, but 0.0999 is too fine and would be changed by
  // rounding.
  expect(refusal(() => baseQuantity(rice, 0.3, 0.333))).toContain('UNIT_PRECISION')
})

test('a variant overrides the price and the codes of a unit', () => {
  const variant = { id: 'zero', name: 'Zero', price: 2500 }
  const override = { ...variant, units: [{ unitId: 'carton', price: 28_000, barcode: '222' }] }
  // No price for the carton itself, so 2500 × 12.
  expect(unitSalePrice(cola, variant, carton)).toBe(30_000)
  expect(unitSalePrice(cola, override, carton)).toBe(28_000)
  expect(unitSalePrice(cola, variant, { ...carton, price: 29_000 })).toBe(29_000)
  expect(unitSalePrice(cola, null, null)).toBe(3000)
  // The override has no sku, so the carton's own stays.
  expect(unitCodes(override, carton)).toEqual({ barcode: '222', sku: 'C' })
})

const line = { itemId: 'Cola', unitId: 'carton', quantity: 1 }
// The document row has no unitId: it must be recognised by the frozen name and factor.
test.each<[string, Partial<State>]>([
  ['old receipts that the till no longer has', { history: { units: { Cola: ['carton'] } } }],
  ['a sale', { sales: [{ id: 's', lines: [line] } as unknown as SaleRow] }],
  ['an open ticket', { tickets: [{ id: 't', lines: [line] } as Ticket] }],
  [
    'a document',
    { documents: [{ id: 'd', lines: [{ itemId: 'Cola', unitName: 'carton', unitFactor: 12 }] } as PurchaseOrder] },
  ],
  [
    'a staff count',
    { staffDocuments: [{ id: 'd', lines: [{ itemId: 'Cola', entries: [{ unitId: 'carton' }] }] } as StaffDocument] },
  ],
  ['a recipe', { items: [item('Mix', 1, { components: [line] })] }],
  [
    'an option',
    { modifierGroups: [{ id: 'g', name: 'g', options: [{ id: 'o', name: 'o', price: 0, ingredient: line }] }] },
  ],
])('a unit counts as in use if it is in %s', (_name, more) => {
  expect(unitInUse(shop(more), 'Cola', carton)).toBe(true)
  // The sack has the carton's factor, so a match on the factor alone would fail here.
  expect(unitInUse(shop(more), 'Cola', unit('sack'))).toBe(false)
  expect(unitInUse(shop(more), 'Tea', carton)).toBe(false)
})
