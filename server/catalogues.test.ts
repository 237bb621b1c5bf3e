/*
 * Fills a list far past the 20 catalogues that stay cached, builds a second list from its rows,
 * and compares reads from both.
 */
import { expect, test } from 'vitest'
import { type Catalogue, createCatalogues } from './catalogues.ts'

test('every earlier catalogue can be read, also while the server rebuilds them after a restart', () => {
  const catalogue = (price: number) =>
    ({ snapshot: { items: [{ id: 'coffee', price }] }, caps: [] }) as object as Catalogue
  const before = createCatalogues()
  for (let price = 0; price < 250; price++) before.add(`v${price}`, catalogue(price))
  const again = createCatalogues(before.rows)
  const steps = again.readAhead()
  // Pauses at catalogue 0, the first checkpoint, so the reads below happen in the middle of this
  // rebuild.
  steps.next()
  for (const price of [120, 249, 0, 99, 100, 101, 200]) {
    for (const catalogues of [before, again]) expect(catalogues.get(`v${price}`)).toEqual(catalogue(price))
  }
  expect(Array.from(steps)).not.toHaveLength(0)
})
