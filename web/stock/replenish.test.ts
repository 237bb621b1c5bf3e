import { expect, test } from 'vitest'
import { command, run } from '../../shared/testing/shop.ts'
import { stockRoom } from '../../shared/testing/stock-room.ts'
import { pageWith } from '../ui/fake-page.ts'
import { html } from '../ui/html.ts'
import { createReplenish } from './replenish.ts'

test('a purchase order of a closed shop can be opened from the list of documents', () => {
  const order = (storeId: string) => {
    const lines = [{ itemId: 'beer', quantity: 1 }]
    const data = { id: `po-${storeId}`, type: 'purchase_order', status: 'ordered', supplierId: 'agung', storeId, lines }
    return command('document.save', data)
  }
  const closing = command('entity.upsert', { id: 'ubud', active: false }, { entity: 'stores' })
  const client = {
    state: run(stockRoom(), order('ubud'), order('main'), closing),
    page: { activeStore: 'main', search: '' },
    money: String,
    can: () => true,
    navigate: () => undefined,
  }
  const page = createReplenish(client as never, { document: pageWith(), print: () => undefined } as never)
  page.actions['rp-open']?.({ dataset: { id: 'po-ubud' } } as never)
  const content = html`${page.pages.replenish() as never}`.text
  expect(content).toContain('po-ubud')
  expect(content).not.toContain('po-main')
})
