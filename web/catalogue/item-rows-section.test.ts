import { expect, test } from 'vitest'
import { item, shop } from '../../shared/testing/shop.ts'
import { createItemRows } from './item-rows-section.ts'

test('stock that was counted before an item had variants is shown, not typed for each of them', () => {
  const stores = ['main', 'annex'].map((id) => ({ id, name: id }))
  const rows = createItemRows({ state: shop({ stores }), uid: () => 'new' }, { boundStore: () => null })
  const shirt = item('shirt', 1, { trackStock: true, stockByStore: { main: 5 } })
  const sized = { ...shirt, variants: [{ id: 's', name: 'S', price: 1 }] }
  for (const opened of [shirt, sized]) {
    const { text } = rows.variantsFacet(opened)
    expect(text).toContain('Stock · main, all variants')
    expect(text.match(/data-store="[^"]*"/g)).toEqual(['data-store="annex"'])
    expect(text).not.toContain('data-held')
  }
})
