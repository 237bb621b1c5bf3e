/*
 * Builds one history for a fixed evening and checks its receipts: their numbering, payments, order
 * and refunds. Two more histories of the same day show that a later time only adds receipts, and
 * shops that lack something essential must get none.
 */
import { expect, test } from 'vitest'
import { sum } from '../core/money.ts'
import type { ReceiptRow } from '../receipts/rows.ts'
import { createState } from '../setup/new-shop.ts'
import type { State } from '../state/model.ts'
import { deepFreeze } from '../testing/shop.ts'
import { createDraw } from './demo-draws.ts'
import { demoHistory } from './demo-history.ts'

/**
 * Frozen, so that `demoHistory` would throw if it wrote to the state it is given.
 */
const demo = deepFreeze(createState({ demo: true }))
/**
 * This is 23:00 at UTC+8, after the last possible sale or refund, so the last day is complete.
 */
const evening = Date.parse('2024-05-10T15:00:00Z')
const history = demoHistory(demo, { now: evening })
const ids = (rows: readonly ReceiptRow[]) => rows.map((row) => row.id)

test('createDraw returns the same random numbers for the same seed', () => {
  const draw = createDraw('tobrena-demo:2024-05-10')
  expect([draw(), draw()]).toEqual([0.43982064235024154, 0.6141115063801408])
})

test('the demo history has sales on thirty days, numbered without gaps', () => {
  const sales = ids(history.filter((row) => row.type === 'SALE'))
  // Cuts the number from the id: 'demo-2024-05-10-03' becomes 'demo-2024-05-10'.
  const days = [...new Set(sales.map((id) => id.slice(0, -3)))]
  expect(days).toHaveLength(30)
  for (const day of days) {
    const made = sales.filter((id) => id.startsWith(day))
    // The lowest count is a weekday on the oldest day: 11 + 0 + 0.1, rounded to 11.
    expect(made.length).toBeGreaterThanOrEqual(11)
    expect(made).toEqual(made.map((_, index) => `${day}-${String(index + 1).padStart(2, '0')}`))
  }
  // 11 on a Friday, 0.44 × 6 by chance, and 3 for growth over thirty days.
  expect(sales.filter((id) => id.startsWith('demo-2024-05-10'))).toHaveLength(17)
})

test('receipts of the demo history are paid in full, and refunded on the day of their sale', () => {
  const times = history.map((row) => row.at)
  // ISO times in UTC sort as text in the order of time.
  expect(times).toEqual([...times].sort())
  expect(times.every((at) => Date.parse(at) <= evening)).toBe(true)
  for (const row of history) {
    const paid = sum(row.payments, (payment) => payment.amount)
    expect(paid).toBe(row.total)
    if (row.type === 'SALE' && row.payments[0]?.type !== 'cash') expect(row.tendered).toBe(row.total)
  }
  const refunds = history.filter((row) => row.type === 'REFUND')
  expect(refunds.length).toBeGreaterThan(5)
  for (const refund of refunds) {
    // Characters 5 to 14 of a refund's id are the local date of its sale, so the refund's time is
    // moved to UTC+8 before comparing.
    expect(new Date(Date.parse(refund.at) + 8 * 3_600_000).toISOString()).toContain(refund.id.slice(5, 15))
  }
})

test('the demo history contains the same earlier receipts later in the day', () => {
  const morning = demoHistory(demo, { now: Date.parse('2024-05-10T02:00:00Z') })
  const later = demoHistory(demo, { now: Date.parse('2024-05-10T09:00:00Z') })
  expect(later.length).toBeGreaterThan(morning.length)
  expect(morning.every((row) => later.some((other) => JSON.stringify(other) === JSON.stringify(row)))).toBe(true)
})

test.each<[name: string, change: Partial<State>]>([
  ['active items', { items: demo.items.map((item) => ({ ...item, active: false })) }],
  ['staff who sell', { staff: demo.staff.slice(2) }],
  ['a cash payment method', { paymentMethods: demo.paymentMethods.slice(1) }],
])('a shop without %s gets no demo history', (_name, change) => {
  expect(demoHistory({ ...demo, ...change })).toEqual([])
})
