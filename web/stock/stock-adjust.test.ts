/*
 * Opens the stock adjustment sheet on sample stock and checks its HTML. `showModal` is a function
 * that keeps the body as text, from which the tests read the choices and the current stock;
 * nothing is submitted.
 */
import { expect, test } from 'vitest'
import { stockRoom } from '../../shared/testing/stock-room.ts'
import { setLanguage } from '../i18n.ts'
import { createStockAdjust } from './stock-adjust.ts'

setLanguage('en')

test.each([
  ['rice', 'rice', 'Current stock: 5'],
  ['', 'Choose an item', ''],
])('a stock adjustment that is opened for %j preselects %s', (itemId, chosen, stock) => {
  let sheet = ''
  const showModal = (_: string, body: unknown) => {
    sheet = String(body)
  }
  createStockAdjust({ state: stockRoom(), page: { activeStore: 'main' }, showModal } as never).stockAdjust(itemId)
  // Captures the text of the option marked as selected. The `s` flag lets the search run across
  // line breaks.
  expect(/<select name="itemId".*? selected[^>]*>([^<]*)/s.exec(sheet)?.[1]).toBe(chosen)
  expect(/role="status">([^<]*)/.exec(sheet)?.[1]).toBe(stock)
})

test.each([
  ['main', ['beer · Hidden', 'rice · Hidden', 'shirt · Hidden']],
  ['ubud', []],
])('a stock adjustment in the store %s offers the hidden items that have stock there: %j', (activeStore, offered) => {
  // With each item hidden, only its stock in the active store decides whether it is offered.
  const items = stockRoom().items.map((item) => ({ ...item, active: false }))
  let sheet = ''
  const showModal = (_: string, body: unknown) => {
    sheet = String(body)
  }
  createStockAdjust({ state: stockRoom({ items }), page: { activeStore }, showModal } as never).stockAdjust()
  const [choices = ''] = /<select name="itemId".*?<\/select>/s.exec(sheet) ?? []
  // The choice for no item has an empty value, so `\w` skips it.
  expect([...choices.matchAll(/value="\w[^>]*>([^<]*)/g)].map(([, name]) => name)).toEqual(offered)
})

test('a stock adjustment shows the prices of items with the same name', () => {
  // Only the prices differ: 15000 for the first item, 16000 for the second.
  const items = stockRoom().items.map((item, index) => ({ ...item, name: 'Rice', price: 15_000 + index * 1_000 }))
  let sheet = ''
  const showModal = (_: string, body: unknown) => {
    sheet = String(body)
  }
  createStockAdjust({ state: stockRoom({ items }), page: { activeStore: 'main' }, showModal } as never).stockAdjust()
  expect(sheet).toContain('>Rice · 15.000<')
})
