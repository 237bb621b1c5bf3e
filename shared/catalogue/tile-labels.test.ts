/*
 * Checks labels of single names, labels of names that clash, and the order in which a tile's
 * colour sources are tried.
 */
import { expect, test } from 'vitest'
import { tileColors } from './tile-colors.ts'
import { tileLabel, tileLabels } from './tile-labels.ts'

test.each([
  ['Kopi Susu', 'KS'],
  ['Mineral Water 600 ml', 'MW6'],
  ['Mineral Water 1500 ml', 'MW1'],
  ['2 Roti Bakar', '2RB'],
  ['Roti dan Selai', 'RS'],
  ['Croissant', 'Cr'],
  ['500', '500'],
  ['', '?'],
])('the tile of "%s" is labelled %s', (name, label) => {
  expect(tileLabel(name)).toBe(label)
})

// No single form tells the three "S… M…" names apart, so they pick one by one. The two "Es Teh"
// differ only by id, and the lower id keeps ET.
test.each([
  [
    ['Teh Manis', 'Tahu Mentah'],
    ['TeM', 'TaM'],
  ],
  [
    ['Nasi Goreng', 'Nasi Gurih'],
    ['NGo', 'NGu'],
  ],
  [
    ['Sabun Mandi', 'Sabun Muka', 'Sikat Mandi'],
    ['SM', 'SaM', 'SiM'],
  ],
  [
    ['Es Teh', 'Es Teh'],
    ['ET', 'EsT'],
  ],
])('the tiles of %j have different labels', (names, labels) => {
  const items = names.map((name, at) => ({ id: `i${at}`, name }))
  // Items go in reversed and are read back in id order, which shows that the input order doesn't
  // decide who gets which label.
  expect([...tileLabels(items.toReversed())].sort().map(([, label]) => label)).toEqual(labels)
})

test('a tile has the colour of its item, else of its category, else one derived from the id', () => {
  const item = { id: 'tea', name: 'Tea' }
  expect(tileColors({ ...item, color: ' #ffffff' })).toEqual({ bg: '#ffffff', fg: '#111111' })
  expect(tileColors({ ...item, color: '#000000' }).fg).toBe('#ffffff')
  expect(tileColors({ ...item, color: 'red' })).toEqual(tileColors(item))
  expect(tileColors(item, { id: 'c', color: '#00ff00' }).bg).toBe('hsl(120, 52%, 86%)')
  expect(tileColors(item, { id: 'c', color: '#808080' }).bg).toBe('hsl(80, 8%, 86%)')
  // Neither side has a colour, so both tints come from the hash of "tea", once as category id and
  // once as item id.
  expect(tileColors(item, { id: 'tea' })).toEqual(tileColors(item))
})
