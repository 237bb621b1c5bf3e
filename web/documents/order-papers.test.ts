/*
 * Checks the papers made for one cake order under different deposits and refund policies, and the
 * helpers that shorten ids and dates. Nothing reaches a printer, since the dispatch passed in
 * collects the jobs. The clock stands 46 hours before the pickup, and the refund cases depend on
 * that distance.
 */
import { expect, test } from 'vitest'
import { orderNumber, shortDay } from '../../shared/documents/order-block.ts'
import type { Order } from '../../shared/documents/order-document.ts'
import type { State } from '../../shared/state/model.ts'
import { shop } from '../../shared/testing/shop.ts'
import { createOrderPapers } from './order-papers.ts'
import type { PrintJob } from './printing.ts'

/**
 * The angle brackets in the name test escaping. The window of 0 hours tests that zero counts as a
 * policy, not as a missing one.
 */
const cake = {
  id: 'order-x7k2pq',
  kind: 'order',
  customerName: 'Budi',
  pickupBy: { name: 'Wayan <b>' },
  dueAt: '2026-03-04T02:00:00.000Z',
  lines: [{ id: 1, itemId: 'cake', name: 'Cake', quantity: 2, total: 500_000 }],
  total: 500_000,
  policy: { refundWindowHours: 0 },
  createdAt: '2026-03-02T04:00:00.000Z',
} as unknown as Order
/**
 * The time doubles as the id, so a test whose refund must point at a deposit sets its own id over
 * it.
 */
const deposit = (amount: number, at: string) => ({ id: at, type: 'DEPOSIT', engagementId: cake.id, amount, at })

function papers(deposits: object[]) {
  const state = { ...shop({ settings: { receiptLanguage: 'en' } as State['settings'] }), valueReceipts: deposits }
  const jobs: PrintJob[] = []
  const client = { state: state as State, now: () => '2026-03-02T04:00:00.000Z' }
  const ui = createOrderPapers(client, async (job) => void jobs.push(job))
  return { ...ui, jobs }
}

// 17:00 UTC on 2 March is already 3 March in the shop, so both deposits carry that date.
test('the voucher of an order lists its deposits, the balance due and the order number as a QR code', async () => {
  const { printOrder, jobs } = papers([
    deposit(200_000, '2026-03-02T17:00:00.000Z'),
    deposit(100_000, '2026-03-03T04:00:00.000Z'),
  ])
  await printOrder(cake)
  const [job] = jobs
  expect(job?.payload.qr).toBe('X7K2PQ')
  // No-break spaces in the amounts would not match the plain ones typed here.
  expect(job?.payload.text.replaceAll('\u00a0', ' ')).toContain(`TOTAL: Rp 500.000
Deposit of 03 Mar 2026 Rp 200.000
Deposit of 03 Mar 2026 Rp 100.000
Deposit received: Rp 300.000
DEPOSIT — balance due Rp 200.000
Refundable up to 0 h before pickup.
`)
  expect(job?.payload.html).toContain('Budi · picked up by Wayan &lt;b&gt;')
})

// 300,000 less 270,000 leaves 30,000 received, so 470,000 of 500,000 is due.
test('the voucher of an order asks again for the part of a deposit that was given back', () => {
  const refund = { id: 'r', type: 'DEPOSIT_REFUND', depositId: 'd', amount: 270_000, at: cake.dueAt }
  const { model } = papers([{ ...deposit(300_000, cake.dueAt), id: 'd' }, refund]).orderPaper(cake, 'voucher')
  expect(model.order).toMatchObject({ received: 30_000, remaining: 470_000 })
})

test('the paper of an order shows no negative balance, and no refund period that doesn’t apply', () => {
  const { policy: _, ...plain } = cake
  const { model, text } = papers([deposit(600_000, cake.dueAt)]).orderPaper(plain, 'deposit')
  expect(model.order.remaining).toBe(0)
  expect(text).not.toMatch(/Refundable|Deposit received/)
  const paid = papers([deposit(200_000, cake.dueAt)])
  // With 46 hours left, a window of 48 hours has closed, so the paper promises no refund.
  const late = { ...cake, policy: { refundWindowHours: 48 } } as Order
  expect(paid.orderPaper(late, 'deposit').text).not.toContain('Refundable')
  expect(papers([]).orderPaper(cake, 'voucher').text).not.toContain('Refundable')
  const lenient = { ...late, policy: { ...late.policy, afterWindow: { outcome: 'refund', percent: 100 } } } as Order
  expect(paid.orderPaper(lenient, 'voucher').text).toContain('The deposit is refundable up to the pickup time.')
})

test('orderNumber is the end of the order’s id, and shortDay is a day in the shop’s time zone', () => {
  expect([orderNumber('ab1'), orderNumber(null)]).toEqual(['AB1', ''])
  expect([shortDay('2025-10-11T17:00:00Z'), shortDay('soon')]).toEqual(['12/10', ''])
})
