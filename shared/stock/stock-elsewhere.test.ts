/*
 * Checks which stores and slots the map of stock elsewhere contains, for a whole catalogue and for
 * a single item.
 */
import { expect, test } from 'vitest'
import { item, shop } from '../testing/shop.ts'
import { stockElsewhere, stockElsewhereOf } from './stock-elsewhere.ts'

const stores = ['main', 'depot', 'annex'].map((id) => ({ id, name: id, active: true }))
const sizes = ['s', 'm'].map((id) => ({ id, name: id, price: 10 }))
const goods = (id: string, overrides: object) => item(id, 10, { trackStock: true, ...overrides })

test('an item’s stock in other stores lists only stores that have some', () => {
  const items = [
    goods('tea', { stockByStore: { main: 3, depot: 8, annex: 0 } }),
    goods('shirt', { variants: sizes, stockByStore: { depot: { s: 2, m: -1 }, annex: 5 } }),
    goods('gone', { stockByStore: { main: 0, depot: -4 } }),
    goods('old', { active: false, stockByStore: { depot: 4 } }),
    item('coffee', 10, { trackStock: false, stockByStore: { depot: 4 } }),
  ]
  const state = shop({ stores, items })
  // Zero and negative quantities drop out, as do inactive and untracked items. `annex` keeps one
  // number for all shirts, hence the `_` slot.
  expect(stockElsewhere(state, { exceptStoreId: 'main' })).toEqual({
    tea: { _: { depot: 8 } },
    shirt: { s: { depot: 2 }, _: { annex: 5 } },
  })
  // Known goods with nothing left give an empty result; only an unknown id throws.
  expect(stockElsewhereOf(state, 'gone')).toEqual({ itemId: 'gone', stores: {} })
  expect(() => stockElsewhereOf(state, 'milk')).toThrow('Unknown item')
  // The second store is inactive, which leaves one, so there is no elsewhere.
  expect(
    stockElsewhere(shop({ stores: [...stores.slice(0, 1), { id: 'b', name: 'b', active: false }], items })),
  ).toBeNull()
})
