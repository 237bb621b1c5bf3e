/*
 * Drives the check for missing goods with a faked client and reads the approval that it asks for.
 * The fake submits the dialog at once, so one synchronous call gets as far as that request.
 */
import { expect, test } from 'vitest'
import type { Engagement } from '../../shared/orders/rows.ts'
import type { State } from '../../shared/state/model.ts'
import { command, item, NOON, run, shop } from '../../shared/testing/shop.ts'
import type { Client } from '../client/client.ts'
import { fakeForm } from '../ui/fake-form.ts'
import { createMissingGoodsCheck } from './unrecorded-goods.ts'

test('a manager who records missing goods of an order is told which and how many', () => {
  const settings = { ...shop().settings, orders: { enabled: true } } as State['settings']
  const customers = [{ id: 'sari', name: 'Sari' }] as State['customers']
  const goods = { itemId: 'Batik', quantity: 2 }
  const order = { id: 'o', kind: 'order', customerId: 'sari', dueAt: '2026-03-07T09:30:00.000Z', lines: [goods] }
  const items = [item('Batik', 200_000, { trackStock: true })]
  const state = run(shop({ settings, customers, items }), command('engagement.save', order))
  const client = {
    state,
    now: () => NOON,
    // Without this right, recordStock has to ask a manager before it changes stock.
    can: () => false,
    showModal: (...[, , submit]: Parameters<Client['showModal']>) => submit?.(fakeForm({})),
  } as unknown as Client
  const asked: object[] = []
  const askApproval = (needs: readonly object[]) => {
    asked.push(...needs)
    // Never settles, so recordStock waits here and doesn't reach client.command, which this fake
    // lacks.
    return new Promise<never>(() => undefined)
  }
  const askRecordMissingGoods = createMissingGoodsCheck(client, { catalog: () => state, askApproval })
  const lines = [{ ...goods, id: 'a', modifierIds: [], engagementLineId: 1 }]
  askRecordMissingGoods(state.engagements?.[0] as Engagement, lines, () => undefined)
  // Nothing is awaited, since all steps up to askApproval run synchronously. The 2 is the needed
  // quantity minus the stock.
  expect(asked).toEqual([{ action: 'stock', name: '2 × Batik' }])
})
