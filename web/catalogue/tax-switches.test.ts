/*
 * Flips tax switches of a stored item and checks which taxes each store charges for the result,
 * rather than which boxes end up ticked. `taxFacet` draws the switches, `switchClass` runs after
 * each flip, and `readTaxes` gives what would be saved, which `resolveTaxes` then applies store by
 * store.
 */
import { expect, it } from 'vitest'
import { resolveTaxes } from '../../shared/sale/taxes.ts'
import type { Tax } from '../../shared/schemas/catalogue.ts'
import { item, shop } from '../../shared/testing/shop.ts'
import { formWith } from '../ui/fake-page.ts'
import { createTaxSwitches } from './tax-switches.ts'

const regionalTax = (id: string, rest: Partial<Tax>): Tax => ({ id, name: id, rate: 10, kind: 'order', ...rest })
/**
 * The hotel tax holds in denpasar alone, so for a room the stores differ: denpasar charges hotel,
 * while ubud falls back on the ticked pb1.
 */
const state = shop({
  stores: ['denpasar', 'ubud'].map((id) => ({ id, name: id, active: true })),
  categories: [
    { id: 'rooms', name: 'Rooms', taxClass: 'hotel' },
    { id: 'tours', name: 'Tours', taxClass: 'activity' },
  ],
  taxes: [
    regionalTax('own', {}),
    regionalTax('pb1', { taxClass: 'food_beverage' }),
    regionalTax('hotel', { taxClass: 'hotel', storeIds: ['denpasar'] }),
  ],
})

it.each([
  ['pays what it did if a tax is switched off and on again', 'rooms', ['hotel', 'hotel'], ['hotel', 'pb1']],
  ['pays no tax that was hidden behind one that is switched off', 'tours', ['pb1'], ['', '']],
])('an item %s', (_rule, categoryId, switchedIds, expected) => {
  const stored = item('tour', 1, { categoryId, taxIds: ['own', 'pb1'] })
  const { taxFacet, switchClass, readTaxes } = createTaxSwitches({ state })
  const form = formWith(taxFacet(stored))
  for (const id of switchedIds) {
    const box = form.querySelector<HTMLInputElement>(`[value="${id}"]`)
    if (!box) throw new Error(id)
    box.checked = !box.checked
    switchClass(box, new Event('change'))
  }
  const { taxIds, taxClass } = readTaxes(form, categoryId, stored)
  const saved = { categoryId, taxIds, ...(taxClass && { taxClass }) }
  const paid = state.stores.map(({ id }) => resolveTaxes(state, saved, id).map((tax) => tax.id))
  // Each list becomes text, so an empty one, where no tax is due, turns into ''.
  expect(paid.map(String)).toEqual(expected)
})
