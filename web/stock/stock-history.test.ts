/*
 * Checks that the stock history keeps up with what changes around it: the active store, a deleted
 * item or variant, and a connection that returns. The tests use a stub client and compare the
 * rendered text.
 */
import { expect, test, vi } from 'vitest'
import { command, run } from '../../shared/testing/shop.ts'
import { stockRoom } from '../../shared/testing/stock-room.ts'
import { initialNetwork, markNetworkRestored } from '../client/network.ts'
import { t } from '../i18n.ts'
import { html } from '../ui/html.ts'
import { createStockHistory } from './stock-history.ts'

/**
 * The demo envelope makes the reports come from the given state, without a request. As render does
 * nothing here, a test calls content() to draw again. The returned page is the client's own
 * object, so assigning activeStore switches the store.
 */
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
  // With 20 movements to a page, 21 in 'main' fill a second one. An offset of 20 kept after the
  // switch would skip the single adjustment in 'ubud'.
  const adjustments = [...Array.from({ length: 21 }, () => adjust('main')), adjust('ubud')]
  const { page, history, content } = openHistory(run(stockRoom(), ...adjustments))
  content()
  history.turnPages(1)
  expect(content()).toContain('>main</td>')
  page.activeStore = 'ubud'
  expect(content()).toContain('>ubud</td>')
})

test('stock movements are listed again once the chosen item or variant was deleted', () => {
  const adjustment = command('stock.adjust', { itemId: 'beer', quantity: 1, reason: 'gift' })
  const { history, content } = openHistory(run(stockRoom(), adjustment))
  const choose = (stockFilter: string, value: string) => {
    history.changeFilter({ dataset: { stockFilter }, value } as never)
    return content()
  }
  // The array is evaluated from left to right, so all movements are drawn before the item is
  // chosen.
  const [allMovements, itsMovements] = [content(), choose('itemId', 'beer')]
  expect(choose('variantId', 'deleted')).toBe(itsMovements)
  expect(choose('itemId', 'deleted')).toBe(allMovements)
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
  // The state object stays the same, so only the page's count of reconnects can cause another
  // load.
  markNetworkRestored(page as never)
  // The first attempt merely starts the request. Repeated attempts are needed until its answer has
  // been stored in the report.
  await vi.waitFor(() => expect(content()).toContain(t('stockcard.opening')))
})
