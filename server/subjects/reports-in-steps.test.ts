import { setImmediate } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { DEFAULT_POLICY } from '../../shared/orders/settings.ts'
import type { State } from '../../shared/state/model.ts'
import { command, item } from '../../shared/testing/shop.ts'
import { coffeeSale, openTill } from '../testing.ts'

/** What the server reads in steps. A new one adds its line. */
const READ_IN_STEPS = [
  ...['summary', 'breakdown', 'sales-rows'].map((kind) => `reports?kind=${kind}`),
  'digest?storeId=main&day=2026-03-02',
  'export?entity=engagements',
  ...['monthly', 'daily', 'transactions'].map((figure) => `p/l10n_id/${figure}?storeId=main&month=2026-03`),
]

const SETTINGS = {
  requireShift: false,
  orders: { enabled: true, policies: [{ ...DEFAULT_POLICY, id: 'free' }] },
  plugins: { l10n_id: { enabled: true, config: {} } },
} as unknown as State['settings']

// As if each row took longer than a step, so that the server answers others between any two.
beforeEach(() => {
  let now = 0
  vi.spyOn(performance, 'now').mockImplementation(() => {
    now += 1_000
    return now
  })
})
afterEach(() => void vi.restoreAllMocks())

test.each(READ_IN_STEPS)('a change that arrives while %s is read is in none of its figures', async (path) => {
  const { owner, push, grant } = await openTill({
    items: [{ ...item('coffee', 25_000), cost: 4_000, trackStock: true }],
    customers: [{ id: 'rina', name: 'Rina' }],
    settings: SETTINGS,
  })
  const send = (type: string, data: object) =>
    owner('POST /api/commands', { commands: [command(type, { ...data })] }).then(([, { code }]) =>
      expect(code).toBeUndefined(),
    )
  const readReport = () => owner(`GET /api/${path}`)
  await send('stock.adjust', { itemId: 'coffee', storeId: 'main', quantity: 100, reason: 'Bought' })
  const sales = Array.from({ length: 10 }, () => coffeeSale({ grant }))
  await push(...sales)
  const lines = [{ itemId: 'coffee', quantity: 2 }]
  for (const { id } of sales) {
    const order = { kind: 'order', customerId: 'rina', policyId: 'free', dueAt: '2026-03-07T09:30:00.000Z', lines }
    await send('engagement.save', { ...order, id: `for-${id}` })
  }
  const payments = [{ methodId: 'cash', amount: 1_000 }]
  const takeDeposit = (engagementId: string) =>
    send('deposit.take', { engagementId, customerId: 'rina', amount: 1_000, payments })
  const repay = (saleId: string, methodId: string) =>
    send('sale.repay', { saleId, payments: [{ methodId, amount: 25_000 }], reason: 'Typed wrong' })
  await repay(String(sales[0]?.id), 'edc-bca')
  const before = await readReport()
  const asked = readReport()
  await setImmediate()
  for (const { id } of sales.slice(1)) {
    await repay(id, 'qris')
    await takeDeposit(`for-${id}`)
    expect(await push(coffeeSale({ grant }))).toEqual([200])
  }
  expect(await asked).toEqual(before)
  expect(await readReport()).not.toEqual(before)
})
