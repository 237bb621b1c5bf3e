/*
 * Checks the two ways to find goods: typed text, which tolerates case and partial words and ranks
 * its matches, and scanned codes, which must match exactly.
 */
import { expect, test } from 'vitest'
import type { Item } from '../schemas/items.ts'
import { codeEntry, searchEntries } from './stock-entries.ts'

const size = (id: string, overrides: object = {}) => ({ id, name: id, price: 1, ...overrides })
const items = [
  { id: 'steak', name: 'Steak', sku: 'S1' },
  { id: 'iced', name: 'Iced tea', barcode: '899' },
  { id: 'tea', name: 'Tea', sku: 'T1', variants: [size('Large', { sku: '899' }), size('Small', { active: false })] },
  { id: 'mug', name: 'Mug', sku: 'TEA-MUG', variants: [size('Red'), size('Blue')] },
  { id: 'gone', name: 'Tea pot', active: false },
] as unknown as Item[]

test('a search for goods first lists names that start with the text, then other names, then codes', () => {
  const labels = searchEntries({ items }, ' TEA ').map(({ label }) => label)
  // In order of rank: the label starts with the text, a later word does, it is inside a word
  // (`Steak`), or only a code starts with it. Both mugs share the last rank, so their labels
  // decide.
  expect(labels).toEqual(['Tea · Large', 'Iced tea', 'Steak', 'Mug · Blue', 'Mug · Red'])
  expect(searchEntries({ items }, 'tea  large').map(({ label }) => label)).toEqual(['Tea · Large'])
  expect(searchEntries({ items }, ' ')).toEqual([])
})

// `899` is also the barcode of the iced tea, which comes first in the list, but codes of variants
// win. `T1` is the item's own code and just one of its variants is active, so nothing is
// ambiguous.
test.each([
  ['899', { itemId: 'tea', variantId: 'Large', ambiguous: false }],
  ['T1', { itemId: 'tea', variantId: 'Large', ambiguous: false }],
  ['TEA-MUG', { itemId: 'mug', variantId: 'Red', ambiguous: true }],
  ['tea-mug', null],
])('a scan of the code %s finds %o', (code, match) => {
  const found = codeEntry({ items }, code)
  expect(found && { itemId: found.itemId, variantId: found.variantId, ambiguous: found.ambiguous }).toEqual(match)
})

test('variants that are no longer sold are found while some are left, so that they can be counted', () => {
  const variants = [size('M'), size('L', { active: false, barcode: '200' }), size('XL', { active: false })]
  const dress = { id: 'dress', name: 'Dress', variants, stockByStore: { main: { M: 2, L: 1, XL: 0 } } }
  const shop = { items: [dress] as unknown as Item[] }
  // `L` is inactive with 1 left, so it stays; `XL` has 0 and is dropped.
  expect(searchEntries(shop, 'dress').map(({ label }) => label)).toEqual(['Dress · L', 'Dress · M'])
  expect(codeEntry(shop, '200')?.variantId).toBe('L')
})
