import { expect, test } from 'vitest'
import { command, run } from '../../shared/testing/shop.ts'
import { stockRoom } from '../../shared/testing/stock-room.ts'
import { html } from '../ui/html.ts'
import { createStockHistory } from './stock-history.ts'

test('the stock movements of another shop begin with their first page', () => {
  const adjust = (storeId: string) => command('stock.adjust', { itemId: 'beer', storeId, quantity: 1, reason: storeId })
  const page = { activeStore: 'main' }
  const client = {
    state: run(stockRoom(), ...Array.from({ length: 21 }, () => adjust('main')), adjust('ubud')),
    envelope: { demo: true },
    page,
    money: String,
    can: () => true,
    actor: () => 'owner',
    render: () => undefined,
  }
  const history = createStockHistory(client as never, {} as never)
  const content = () => html`${history.renderHistory('movements') as never}`.text
  content()
  history.turnPages(1)
  expect(content()).toContain('>main</td>')
  page.activeStore = 'ubud'
  expect(content()).toContain('>ubud</td>')
})
