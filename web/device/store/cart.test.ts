/*
 * Checks which changes to a basket call for storing it again, and that a blank basket over nothing
 * stored does not.
 */
import { expect, test } from 'vitest'
import { cartChanged } from './cart.ts'

test('cartChanged is true only if the basket, its customer, its note or its catalogue differs', () => {
  const catalogue = { items: [] }
  const blank = { basket: [], customerId: '', basketDiscount: 0 as const, basketCatalog: null }
  const cart = { ...blank, customerId: 'budi', basketCatalog: catalogue }
  expect(cartChanged(null, blank)).toBe(false)
  expect(cartChanged(cart, blank)).toBe(true)
  expect(cartChanged(cart, { ...cart })).toBe(false)
  expect(cartChanged(cart, { ...cart, basketNote: 'No ice' })).toBe(true)
  // Equal rows in a new catalogue object still count as a change.
  expect(cartChanged(cart, { ...cart, basketCatalog: { ...catalogue } })).toBe(true)
})
