/*
 * Checks prepaid value through the server's routes, with a test clock that can be moved. The tests
 * send commands as the owner, then compare what a till and the owner get back. They cover card
 * lookup, the daily expiry, and balances that rest on receipts older than the view.
 */
import { expect, test } from 'vitest'
import { cardLookup } from '../../shared/prepaid/lookup.ts'
import type { State } from '../../shared/state/model.ts'
import { command, NOON } from '../../shared/testing/shop.ts'
import { balancePayment, GIFT, giftCardLine, refundLines, STUDIO, sell } from '../../shared/testing/studio.ts'
import { prepaidBalance } from '../../shared/value/lots.ts'
import { openTill } from '../testing.ts'
import { recordExpired } from './prepaid.ts'

test('a till can look up a gift card by its code, and expired value is recorded once a day', async () => {
  const { till, owner, browser, clock, shop } = await openTill({ ...STUDIO, customers: [] } as Partial<State>)
  const gift = sell([giftCardLine(50_000)], 50_000, { id: 's', customerId: null })
  await owner('POST /api/commands', { commands: [gift] })
  expect(await till(`GET /api/value/lookup?code=${GIFT}`)).toMatchObject([200, { code: '****CDEF', balance: 50_000 }])
  expect(await till('GET /api/value/lookup?code=NOCARD99')).toMatchObject([404, { code: 'UNKNOWN_CARD' }])
  expect(await browser()(`GET /api/value/lookup?code=${GIFT}`)).toMatchObject([401, {}])
  expect(await owner('GET /api/reports?kind=prepaid')).toMatchObject([200, { totals: { liability: 50_000 } }])

  // Moves the expiry of the lot that sale `s` created to `NOON`, so that there is value to expire.
  const end = command('prepaid.adjust', { code: GIFT, lotId: 's:1', expiresAt: NOON, reason: 'Moved away' })
  // A receipt takes the id that the day's expiry command would have. Expiry must still be
  // recorded.
  const other = sell(['tea'], 15_000, { id: 'server:value-expire:2026-03-02', customerId: null })
  await owner('POST /api/commands', { commands: [end, other] })
  // The steps add up: the runs happen 1 hour and then 3 hours after the start, and together may
  // leave only one receipt.
  for (const hours of [1, 2]) {
    clock.now += hours * 3_600_000
    recordExpired(shop())
  }
  expect(shop().state.valueReceipts?.filter(({ type }) => type === 'PREPAID_EXPIRE')).toHaveLength(1)
})

test('a till gets only the balance of an old gift card, and the owner also the receipt that sold it', async () => {
  const { till, owner, clock } = await openTill({ ...STUDIO, customers: [] } as Partial<State>)
  await owner('POST /api/commands', {
    commands: [
      sell([giftCardLine(50_000)], 50_000, { id: 's', customerId: null }),
      sell(['tea'], [balancePayment(15_000, { code: GIFT })], { customerId: null }),
    ],
  })
  // Forty days put both receipts above outside the window of the bootstrap answer, so their effect
  // must be carried over.
  clock.now += 40 * 86_400_000
  const today = sell(['tea'], 15_000, { customerId: null, at: new Date(clock.now).toISOString() })
  await owner('POST /api/commands', { commands: [today] })
  const cardFigures = async (ask: typeof till) => {
    const state = (await ask('GET /api/bootstrap'))[1].state as State
    return [
      cardLookup(state, GIFT, new Date(clock.now).toISOString())?.balance,
      state.valueReceipts?.length,
      state.sales.length,
    ]
  }
  // The card was sold for 50,000 and paid 15,000, so 35,000 is left for both. The till holds no
  // value receipt, the owner one. Only today's sale is in either view.
  expect([await cardFigures(till), await cardFigures(owner)]).toEqual([
    [35_000, 0, 1],
    [35_000, 1, 1],
  ])
})

test('a till gets the store credit of a refund that arrived weeks late', async () => {
  const { till, owner, clock } = await openTill(STUDIO)
  const old = { at: new Date(clock.now - 40 * 86_400_000).toISOString() }
  // `old` is spread last so that its date replaces the one from `refundLines`.
  const refund = { ...refundLines('old', [[1, 1]], { payments: [balancePayment(15_000)] }), ...old }
  const balances: number[] = []
  // The old sale arrives in the first batch and its refund alone in the second, though both are
  // dated 40 days back. The till's view is read after each batch.
  for (const records of [[sell(['tea'], 15_000), sell(['tea'], 15_000, { id: 'old', ...old })], [refund]]) {
    await owner('POST /api/commands', { commands: records })
    const { state } = (await till('GET /api/bootstrap'))[1] as { state: State }
    balances.push(prepaidBalance(state, 'cust:sari', NOON))
  }
  // No credit before the refund, then the full 15,000, although the refund itself is too old for
  // the window.
  expect(balances).toEqual([0, 15_000])
})
