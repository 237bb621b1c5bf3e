/*
 * Tests the rows of the item form through the markup they produce and the values read back from
 * it. The stock tests look for data-store, which only editable stock cells carry. The price test
 * types into a fake page and calls the update directly.
 */
import { expect, test } from 'vitest'
import { item, shop } from '../../shared/testing/shop.ts'
import { pageWith } from '../ui/fake-page.ts'
import { html } from '../ui/html.ts'
import { createItemRows, updateVariantPrices } from './item-rows-section.ts'

const stores = ['main', 'annex'].map((id) => ({ id, name: id }))
/**
 * One answer serves for every permission. Without a bound store, each row has a stock cell for
 * both stores.
 */
const rowsFor = (can: () => boolean) =>
  createItemRows({ state: shop({ stores }), uid: () => 'new', can }, { boundStore: () => null })

test('the item form shows one quantity, not one per variant, in a store that counts them together', () => {
  const rows = rowsFor(() => true)
  const shirt = item('shirt', 1, { trackStock: true, stockByStore: { main: 5 } })
  const sized = { ...shirt, variants: [{ id: 's', name: 'S', price: 1 }] }
  for (const opened of [shirt, sized]) {
    const { text } = rows.variantsFacet(opened)
    expect(text).toContain('Stock · main, all variants')
    // Main's shared count is read-only and has no data-store, so the single row leaves one match,
    // for annex.
    expect(text.match(/data-store="[^"]*"/g)).toEqual(['data-store="annex"'])
    expect(text).not.toContain('data-stays')
  }
})

test('the item form has no stock fields for users who may not change stock', () => {
  const sized = item('shirt', 1, { trackStock: true, variants: [{ id: 's', name: 'S', price: 1 }] })
  expect(rowsFor(() => false).variantsFacet(sized).text).not.toContain('data-store')
})

test('a new price of an item applies to the variants that had its former price', () => {
  const prices = [20_000, 26_000].map((price, index) => ({ id: `v${index}`, name: `v${index}`, price }))
  const { variantsFacet, readVariants } = rowsFor(() => true)
  const facet = variantsFacet(item('coffee', 20_000, { variants: prices }))
  const page = pageWith(html`<form><input name="price" value="20000">${facet}</form>`)
  const price = page.querySelector('[name="price"]') as HTMLInputElement
  // Blank changes nothing, so 20000 remains the former price. At 26000, v0 follows, while v1
  // differs from 20000 and is marked as having its own price. At 23000 both cost the former 26000,
  // but only v0 follows.
  for (const typed of ['', '26000', '23000']) {
    price.value = typed
    updateVariantPrices(price)
  }
  expect(readVariants(price.form as HTMLFormElement).map((variant) => variant.price)).toEqual(['23000', '26000'])
})
