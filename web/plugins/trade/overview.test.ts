/*
 * Sells a coffee for cash, corrects the payment to another method, and expects the rendered page
 * to name the new one.
 */
import { expect, test } from 'vitest'
import { command, NOON, run, shop } from '../../../shared/testing/shop.ts'
import { createTradeOverview } from './overview.ts'

test('the latest notas name the corrected payment method', () => {
  const pay = (methodId: string) => [{ methodId, amount: 25_000 }]
  const state = run(
    shop(),
    command('sale.complete', { id: 's1', lines: [{ itemId: 'coffee', quantity: 1 }], payments: pay('cash') }),
    command('sale.repay', { saleId: 's1', payments: pay('edc-bca'), reason: 'wrong button' }),
  )
  const client = {
    state,
    page: { activeStore: 'main', filters: { from: '2026-03-02', to: '2026-03-02' } },
    now: () => NOON,
    money: String,
    can: () => false,
    canView: () => false,
  }
  // An answer without `trade` makes the page compute its figures from the state above, so the test
  // needs no server.
  const reports = { report: () => ({ value: {} }) }
  const { renderOverview } = createTradeOverview(
    client as never,
    { reports, identity: { storeAllowed: () => true } } as never,
  )
  expect(renderOverview().text).toContain('EDC BCA')
})
