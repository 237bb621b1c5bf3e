/*
 * Checks that reports made in steps show the data as it was when they were asked for, and that
 * tills get answers in the meantime. A fake clock advances a second per reading, so the work is
 * split up as finely as possible. The first test compares a report read in peace with one during
 * which many changes arrive. The others record whether a sale or an earlier requested report is
 * answered first.
 */
import { setImmediate } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { DEFAULT_POLICY } from '../../shared/orders/settings.ts'
import type { State } from '../../shared/state/model.ts'
import { command, item, NOON } from '../../shared/testing/shop.ts'
import { balancePayment, GIFT, giftCardLine, STUDIO, sell } from '../../shared/testing/studio.ts'
import { coffeeSale, openTill } from '../testing.ts'

const CASH = { methodId: 'cash', amount: 14_000 }
/**
 * Dates the purchases and is also the moment of the valuation report, so purchases sent during the
 * reading concern that report too.
 */
const YESTERDAY = '2026-03-01T04:00:00.000Z'
const RESTOCKING = 'storeId=main&sourceId=annex&at=2026-03-03T04:00:00.000Z'

/** What the server reads in steps. A new one adds its line. */
const READ_IN_STEPS = [
  ...['summary', 'breakdown', 'sales-rows'].map((kind) => `reports?kind=${kind}`),
  `reports?kind=valuation&asOf=${YESTERDAY}`,
  ...['movements', 'movements&format=csv', 'prepaid', 'prepaid-file', 'prepaid-file&rows=moves'].map(
    (kind) => `reports?kind=${kind}`,
  ),
  ...['dormant', 'demand', 'to-order', 'replenish'].map((kind) => `reports?kind=${kind}&${RESTOCKING}`),
  'digest?storeId=main&day=2026-03-02',
  'export?entity=engagements',
  ...['monthly', 'daily', 'transactions'].map((figure) => `p/l10n_id/${figure}?storeId=main&month=2026-03`),
]

/**
 * The policy id `free` is the one that the orders below refer to.
 */
const SETTINGS = {
  ...STUDIO.settings,
  requireShift: false,
  orders: { enabled: true, policies: [{ ...DEFAULT_POLICY, id: 'free' }] },
  plugins: { l10n_id: { enabled: true, config: {} }, trade: { enabled: true } },
} as unknown as State['settings']

// As if each row took longer than a step, so that the server answers others between any two.
beforeEach(() => {
  // Starts again at zero for each test, and grows by 1,000 ms per call.
  let now = 0
  vi.spyOn(performance, 'now').mockImplementation(() => {
    now += 1_000
    return now
  })
})
afterEach(() => void vi.restoreAllMocks())

test.each(READ_IN_STEPS)('changes that arrive while the server reads %s aren’t in the answer', async (path) => {
  const { owner, push, grant } = await openTill({
    items: [
      ...(STUDIO.items ?? []),
      { ...item('coffee', 25_000), cost: 4_000, trackStock: true },
      { ...item('syrup', 60_000), cost: 9_000, trackStock: true },
    ],
    stores: ['main', 'annex'].map((id) => ({ id, name: id, active: true, tipsEnabled: true })) as State['stores'],
    customers: [{ id: 'rina', name: 'Rina' }],
    settings: SETTINGS,
  })
  // Fails the test as soon as a command is rejected. Otherwise a change that never happened could
  // go unnoticed.
  const send = (type: string, data: object, at = NOON) =>
    owner('POST /api/commands', { commands: [command(type, { ...data }, { at })] }).then(([, { rejected }]) =>
      expect(rejected).toEqual([]),
    )
  const readReport = () => owner(`GET /api/${path}`)
  const buy = (itemId: string, quantity: number) =>
    send('stock.adjust', { itemId, storeId: 'main', quantity, reason: 'Bought' }, YESTERDAY)
  // Stock comes first, since the sales and refunds below move it.
  await buy('coffee', 100)
  await buy('syrup', 100)
  const sales = Array.from({ length: 10 }, () => coffeeSale({ grant }))
  await push(...sales)
  const lines = [{ itemId: 'coffee', quantity: 2 }]
  // The order ids are derived from the sale ids, so that the loop below can find the order for a
  // deposit.
  for (const { id } of sales) {
    const order = { kind: 'order', customerId: 'rina', policyId: 'free', dueAt: '2026-03-07T09:30:00.000Z', lines }
    await send('engagement.save', { ...order, id: `for-${id}` })
  }
  const payments = [{ methodId: 'cash', amount: 1_000 }]
  const takeDeposit = (engagementId: string) =>
    send('deposit.take', { engagementId, customerId: 'rina', amount: 1_000, payments })
  const sendSale = (...[lines, payments]: Parameters<typeof sell>) =>
    send('sale.complete', sell(lines, payments, { customerId: null }).data)
  await sendSale([giftCardLine(50_000)], 50_000)
  // The card pays 1,000 and cash 14,000, so 15,000 in all. One use before the reading and nine
  // during it take 10,000 from a card sold for 50,000.
  const useCard = () => sendSale(['tea'], [balancePayment(1_000, { code: GIFT }), CASH])
  const syrup = { lines: [{ itemId: 'syrup', quantity: 1 }], payments: [{ methodId: 'cash', amount: 60_000 }] }
  const repay = (saleId: string, methodId: string) =>
    send('sale.repay', { saleId, payments: [{ methodId, amount: 25_000 }], reason: 'Typed wrong' })
  // The first sale is changed before the reading. The loop below leaves it out and changes the
  // other nine.
  await repay(String(sales[0]?.id), 'edc-bca')
  await useCard()
  const before = await readReport()
  // Not awaited, so that the report is still being made while the changes arrive.
  const asked = readReport()
  // Gives the request a turn of the event loop to start. Without it, the changes could come before
  // the report has taken its copy of the state.
  await setImmediate()
  for (const { id } of sales.slice(1).reverse()) {
    await takeDeposit(`for-${id}`)
    // Moves the payment to `qris` first, because the tip that follows names that method.
    await repay(id, 'qris')
    await send('sale.tip', { saleId: id, methodId: 'qris', amount: 5_000 })
    const back = { lines: [{ lineId: 1, quantity: 1 }], payments: [{ methodId: 'cash', amount: 25_000 }] }
    await send('sale.refund', { ...back, saleId: id, void: true, reason: 'Nobody ordered it' })
    expect(await push(coffeeSale({ grant }), coffeeSale({ grant }, syrup))).toEqual([200])
    await buy('coffee', 1)
    await useCard()
  }
  expect(await asked).toEqual(before)
  // Proves that the changes do matter for this report. Without this check, a report that ignores
  // them all would pass the line above.
  expect(await readReport()).not.toEqual(before)
})

/** Returns what is answered first: a report, or a sale that is sent after it was asked for. */
async function answersDuring(query: string, settings?: State['settings']) {
  const stores = ['main', 'annex'].map((id) => ({ id, name: id, active: true }))
  const { owner, push, grant } = await openTill({ stores, ...(settings && { settings }) })
  // Transfers without a photo, which the test of the quiet day makes the server search for.
  const byTransfer = { payments: [{ methodId: 'transfer', amount: 25_000 }] }
  await push(coffeeSale({ grant }, byTransfer), coffeeSale({ grant }, byTransfer))
  const answers: string[] = []
  const asked = owner(`GET /api/reports?${query}`).then(() => answers.push('report'))
  await setImmediate()
  await push(coffeeSale({ grant }))
  answers.push('sale')
  // Waits for the report, so that the list has both entries whatever their order.
  await asked
  return answers
}

test.each(['summary', 'breakdown', 'sales-rows'])(
  'tills are answered while the server searches all receipts for the %s report of a new store',
  async (kind) => expect(await answersDuring(`kind=${kind}&storeId=annex`)).toEqual(['sale', 'report']),
)

test('tills are answered while the server searches old receipts for transfers without a photo', async () => {
  // The day lies a month before the other dates here, so the time is spent on searching receipts
  // rather than on adding up that day's sales.
  const quietDay = 'kind=summary&storeId=main&from=2026-02-01&to=2026-02-01'
  expect(await answersDuring(quietDay, SETTINGS)).toEqual(['sale', 'report'])
})
