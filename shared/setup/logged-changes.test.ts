/*
 * Saves an item twice and then a staff PIN, each on the state of the save before, and compares the
 * newest audit entry after every step.
 */
import { expect, test } from 'vitest'
import { upsert } from '../testing/entities.ts'
import { run, shop } from '../testing/shop.ts'

test('the activity log has the old and new prices of an item and its variants, but no PINs', () => {
  const sizes = [{ id: 'big', name: 'Besar', price: 30_000 }]
  const before = run(shop(), upsert('items', { id: 'latte', name: 'Kopi latte', price: 30_000, variants: sizes }))
  const later = run(before, upsert('items', { id: 'latte', price: 35_000, variants: [{ ...sizes[0], price: 40_000 }] }))
  const withPin = run(later, upsert('staff', { id: 'ana', pinHash: 'a'.repeat(64) }))
  // The first entry has no changes because a new row has nothing to compare; pinHash isn't among
  // the logged fields.
  expect([before, later, withPin].map(({ audit }) => audit.at(-1)?.data)).toEqual([
    { name: 'Kopi latte' },
    {
      name: 'Kopi latte',
      changes: [
        { field: 'price', from: 30_000, to: 35_000 },
        { of: 'Besar', field: 'price', from: 30_000, to: 40_000 },
      ],
    },
    { name: 'Ana' },
  ])
})
