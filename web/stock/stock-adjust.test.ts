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
  expect(/<select name="itemId".*? selected[^>]*>([^<]*)/s.exec(sheet)?.[1]).toBe(chosen)
  expect(/role="status">([^<]*)/.exec(sheet)?.[1]).toBe(stock)
})
