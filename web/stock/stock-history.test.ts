import { expect, test, vi } from 'vitest'
import { command, run } from '../../shared/testing/shop.ts'
import { stockRoom } from '../../shared/testing/stock-room.ts'
import { initialNetwork, markNetworkRestored } from '../client/network.ts'
import { t } from '../i18n.ts'
import { html } from '../ui/html.ts'
import { createStockHistory } from './stock-history.ts'

function openHistory(state = stockRoom()) {
  const page = { activeStore: 'main' }
  const client = {
    state,
    envelope: { demo: true },
    page,
    money: String,
    can: () => true,
    actor: () => 'owner',
    render: () => undefined,
  }
  const history = createStockHistory(client as never, {} as never)
  return { page, history, content: () => html`${history.renderHistory('movements') as never}`.text }
}

test('the stock movements of another shop begin with their first page', () => {
  const adjust = (storeId: string) => command('stock.adjust', { itemId: 'beer', storeId, quantity: 1, reason: storeId })
  const adjustments = [...Array.from({ length: 21 }, () => adjust('main')), adjust('ubud')]
  const { page, history, content } = openHistory(run(stockRoom(), ...adjustments))
  content()
  history.turnPages(1)
  expect(content()).toContain('>main</td>')
  page.activeStore = 'ubud'
  expect(content()).toContain('>ubud</td>')
})

test('the stock movements of all items are listed once the chosen item was deleted', () => {
  const { history, content } = openHistory()
  const allItems = content()
  history.changeFilter({ dataset: { stockFilter: 'itemId' }, value: 'deleted' } as never)
  expect(content()).toBe(allItems)
})

test('the stock history is loaded once the connection is back, though no stock has moved', async () => {
  let isDown = true
  const page = { activeStore: 'main', view: 'inventory', ...initialNetwork() }
  const client = {
    state: stockRoom(),
    envelope: { principal: { kind: 'owner' } },
    page,
    actor: () => 'owner',
    can: () => true,
    networkDown: () => isDown,
    request: async () => ({ opening: 0, closing: 0, total: 0, rows: [] }),
    render: () => undefined,
  }
  const history = createStockHistory(client as never, {} as never)
  const content = () => html`${history.renderHistory('movements') as never}`.text
  expect(content()).toContain(t('stockcard.online'))
  isDown = false
  markNetworkRestored(page as never)
  await vi.waitFor(() => expect(content()).toContain(t('stockcard.opening')))
})
