/*
 * Checks how quantities are written in the text of an order to a supplier.
 */
import { expect, test } from 'vitest'
import type { PurchaseOrder } from '../../shared/stock/document-rows.ts'
import { item, shop } from '../../shared/testing/shop.ts'
import { purchaseOrderText } from './purchase-order-paper.ts'

test('an order names only units that the shop has entered, since goods without one may come by the carton', () => {
  const state = shop({ items: [item('noodles', 90_000), item('rice', 12_000, { unit: 'kg' })] })
  const lines = ['noodles', 'rice'].map((itemId) => ({ itemId, quantity: 50 }))
  const text = purchaseOrderText(state, { id: 'po', storeId: 'main', lines } as PurchaseOrder)
  // The line break right after the first 50 proves that no unit was added to the noodles, and `$`
  // that the goods end the text.
  expect(text).toMatch(/- noodles: 50\n- rice: 50 kg$/)
})
