/*
 * Draws the purchases tab twice, with an order's delivery in the state and without it, and checks
 * the progress and the notice about older deliveries.
 */
import { expect, test } from 'vitest'
import { command, item, run, shop } from '../../shared/testing/shop.ts'
import { setLanguage } from '../i18n.ts'
import { html } from '../ui/html.ts'
import { createPurchasesTab } from './replenish-purchases.ts'

// The expected texts below are English.
setLanguage('en')

test('a purchase order says that this device no longer has its first deliveries', () => {
  const lines = [
    { itemId: 'beans', quantity: 5 },
    { itemId: 'milk', quantity: 4 },
  ]
  // Ordered are 5 + 4 = 9. The delivery counts as 2 + 4 = 6, because milk is capped at its 4
  // ordered; uncapped it would be 8.
  const order = { id: 'po', type: 'purchase_order', status: 'ordered', supplierId: 'agung', lines }
  const delivery = {
    type: 'purchase_receipt',
    status: 'received',
    purchaseId: 'po',
    lines: [
      { itemId: 'beans', quantity: 2 },
      { itemId: 'milk', quantity: 6 },
    ],
  }
  const state = run(
    shop({
      items: ['beans', 'milk'].map((id) => item(id, 9_000, { trackStock: true })),
      suppliers: [{ id: 'agung', name: 'Agung' }],
    }),
    command('document.save', order),
    command('document.save', delivery),
  )
  const renderTab = (tabState: typeof state) => {
    const view = { storeId: 'main', orderFilter: 'open', orderId: 'po' }
    const tab = createPurchasesTab({ state: tabState } as never, view as never, {} as never)
    return html`${tab.content() as never}`.text
  }
  expect(renderTab(state)).toContain('Delivery of')
  // Two extra cartons of milk don't make up for missing beans.
  expect(renderTab(state)).toContain('6 of 9 received')
  // Drops the delivery but keeps the order, which still lists its id. That difference is what
  // brings up the notice.
  const documents = state.documents.filter(({ type }) => type === 'purchase_order')
  expect(renderTab({ ...state, documents, history: { days: 30, cut: ['documents'] } })).toContain(
    'keeps the last 400 days',
  )
})
