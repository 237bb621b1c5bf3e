/*
 * Checks the wording of a stock movement's reason and the name that its row gives the goods. Each
 * test builds a state and rows with just the fields it needs, cast to the full types.
 */
import { expect, test } from 'vitest'
import type { State } from '../../shared/state/model.ts'
import type { StockMovement } from '../../shared/stock/rows.ts'
import { setLanguage } from '../i18n.ts'
import { movementTable, reasonText } from './movement-table.ts'

const refId = '0c1f7a52-93be-4d0e-8a11-5f2e9b7c1234'
const state = { sales: [{ id: refId, number: 'A-0012' }], documents: [] } as unknown as State

test.each([
  ['sale', `sale ${refId}`, 'Penjualan A-0012'],
  ['sale_component', `sale ${refId}`, 'Bahan terjual A-0012'],
  ['refund', `refund ${refId} of sale 7d3e`, 'Refund A-0012'],
  ['adjustment', 'Tumpah', 'Tumpah'],
  ['adjustment', 'Opening physical inventory', 'Stok awal'],
  ['adjustment', '', ''],
])('reasonText shows the reason of a stock movement in the page’s language: %s, %j', (type, reason, read) => {
  // The expected texts are Indonesian, so the language has to be set before `reasonText` looks up
  // its words.
  setLanguage('id')
  expect(reasonText(state, { type, reason, refId } as StockMovement)).toBe(read)
})

test('reasonText names the purchase order of a delivery that staff counted', () => {
  setLanguage('id')
  // The movement and the receipt have the id with `rc-`, but the reason holds it without.
  // `reasonText` has to drop the prefix to find the id in the reason, yet keep it to find PO-1.
  const id = `rc-${refId}`
  const delivery = { type: 'purchase_receipt', reason: `staff reception ${refId}`, refId: id } as StockMovement
  const documents = [{ id, reference: 'PO-1' }] as State['documents']
  expect(reasonText({ ...state, documents }, delivery)).toBe('Penerimaan pembelian PO-1')
})

test('stock movements name the variant of their item', () => {
  const variants = [
    { id: 'strip', name: 'Strip' },
    { id: 'box', name: 'Box' },
  ]
  const sold = { ...state, items: [{ id: 'pills', name: 'Pills', variants }], staff: [] } as unknown as State
  // Both rows share item and document, so just `variantId` tells them apart. It also brings in the
  // item column, as the call below doesn't set `items`.
  const rows = variants.map(({ id }) => ({
    id,
    itemId: 'pills',
    variantId: id,
    type: 'sale',
    refId,
    reason: '',
    quantity: -3,
    after: 2,
  }))
  const table = String(movementTable({ state: sold, money: String }, rows as never, { costs: false }))
  expect(table.match(/Pills · \w+/g)).toEqual(['Pills · Strip', 'Pills · Box'])
})
