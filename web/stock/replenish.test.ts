/*
 * Checks which purchase order the restocking page shows after a store was closed or another one
 * was made active. The tests press actions by name on a client made of plain values, then read the
 * drawn page as text.
 */
import { expect, test } from 'vitest'
import { command, run } from '../../shared/testing/shop.ts'
import { stockRoom } from '../../shared/testing/stock-room.ts'
import { pageWith } from '../ui/fake-page.ts'
import { html } from '../ui/html.ts'
import { createReplenish } from './replenish.ts'

/** The page of a chain whose shops have an order each. */
function restockPage() {
  // The store is part of the order's id, so the text of the page tells whose order is shown.
  const order = (storeId: string) => {
    const lines = [{ itemId: 'beer', quantity: 1 }]
    const data = { id: `po-${storeId}`, type: 'purchase_order', status: 'ordered', supplierId: 'agung', storeId, lines }
    return command('document.save', data)
  }
  const client = {
    state: run(stockRoom(), order('ubud'), order('main')),
    page: { activeStore: 'main', search: '' },
    money: String,
    can: () => true,
    // Nothing is drawn by an action here; the page is drawn when `content` is called.
    navigate: () => undefined,
    render: () => undefined,
  }
  const { actions, pages } = createReplenish(client as never, { document: pageWith(), print: () => undefined } as never)
  const press = (action: string, id: string) => actions[action]?.({ dataset: { id } } as never)
  return { client, press, content: () => html`${pages.replenish() as never}`.text }
}

test('a purchase order of a closed shop can be opened from the list of documents', () => {
  const { client, press, content } = restockPage()
  client.state = run(client.state, command('entity.upsert', { id: 'ubud', active: false }, { entity: 'stores' }))
  press('rp-open', 'po-ubud')
  expect(content()).toContain('po-ubud')
  expect(content()).not.toContain('po-main')
})

test('the restock page shows the shop that was made active since the last visit', () => {
  const { client, press, content } = restockPage()
  press('rp-tab', 'orders')
  expect(content()).toContain('po-main')
  // No action is pressed after this, so drawing alone has to pick up the new store.
  client.page.activeStore = 'ubud'
  expect(content()).toContain('po-ubud')
})
