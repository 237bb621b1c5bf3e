/*
 * Checks the tip list and the shift figures derived from it on one shared state. Its shifts are
 * chosen to differ: "a" sells with tips, "b" refunds one and takes a later tip, "c" has only cash
 * movements, and "d" has nothing.
 */
import { expect, test } from 'vitest'
import type { CashMovement } from '../cash/rows.ts'
import type { ReceiptRow, TipRow } from '../receipts/rows.ts'
import { shop } from '../testing/shop.ts'
import type { PaymentRow } from './rows.ts'
import { shiftTips, tipCash, tipMethodAmount, tipRows } from './tip-movements.ts'

const paid = (type: string, tip?: number) => ({ methodId: type, name: '', type, amount: 1, tip }) as PaymentRow
const receipt = (row: Partial<ReceiptRow>) =>
  ({ storeId: 'main', at: '2026-03-02T04:00:00.000Z', ...row }) as ReceiptRow

/**
 * The later tip belongs to a sale of shift "a" but was taken in shift "b", so it must count in
 * "b".
 */
const state = shop({
  sales: [
    receipt({
      id: 's1',
      type: 'SALE',
      shiftId: 'a',
      payments: [paid('cash', 10_000), paid('qris'), paid('card', 5_000)],
      tip: 15_000,
      tipStaff: [{ staffId: 'ana', amount: 15_000 }],
    }),
    receipt({ id: 's2', type: 'SALE', shiftId: 'a', payments: [paid('cash')] }),
    receipt({
      id: 'r1',
      type: 'REFUND',
      originalSaleId: 's1',
      shiftId: 'b',
      payments: [paid('cash', 10_000)],
      tip: 10_000,
      tipStaff: [{ staffId: 'ana', amount: 10_000 }],
    }),
  ],
  tips: [
    {
      id: 't1',
      saleId: 's2',
      storeId: 'main',
      shiftId: 'b',
      methodId: 'card',
      name: 'Card',
      type: 'card',
      amount: 2_000,
      staff: [{ staffId: 'budi', amount: 2_000 }],
      actor: 'ana',
      deviceId: 'till-1',
      at: '2026-03-03T04:00:00.000Z',
    } satisfies TipRow,
  ],
  cashMovements: [
    { id: 'm1', shiftId: 'c', type: 'out', amount: 7_000, reasonId: 'cash_out-tip-payout' },
    { id: 'm2', shiftId: 'c', type: 'out', amount: 9_000, reasonId: 'cash_out-ice' },
  ] as CashMovement[],
})

test('the list of tips has each tip and each refunded tip once, by payment method', () => {
  // The single staff share of 15,000 is spread over the tipped payments by their tips, 10,000 and
  // 5,000. The QRIS payment has no tip and gives no row.
  expect(tipRows(state).map((row) => [row.kind, row.saleId, row.name, row.amount, row.staff[0]?.amount])).toEqual([
    ['sale', 's1', 'cash', 10_000, 10_000],
    ['sale', 's1', 'card', 5_000, 5_000],
    ['refund', 's1', 'cash', -10_000, -10_000],
    ['later', 's2', 'Card', 2_000, 2_000],
  ])
  // The start is inclusive and the end exclusive: the three receipt movements lie exactly on the
  // start, while the later tip lies on the end and drops out.
  expect(tipRows(state, { from: '2026-03-02T04:00:00.000Z', to: '2026-03-03T04:00:00.000Z' })).toHaveLength(3)
})

test('the tips of a shift add up by method, by staff member and in the drawer', () => {
  expect([tipCash(state, 'a'), tipCash(state, 'b'), tipMethodAmount(state, 'b', 'card')]).toEqual([
    10_000, -10_000, 2_000,
  ])
  // The count covers positive movements only, so the refund lowers the total to -8,000 without
  // being counted.
  expect(shiftTips(state, 'b')).toEqual({
    total: -8_000,
    count: 1,
    byMethod: [
      { methodId: 'cash', name: 'cash', type: 'cash', amount: -10_000 },
      { methodId: 'card', name: 'Card', type: 'card', amount: 2_000 },
    ],
    byStaff: [
      { staffId: 'ana', amount: -10_000 },
      { staffId: 'budi', amount: 2_000 },
    ],
    cash: -10_000,
    paidOut: 0,
    cashLeft: -10_000,
  })
  // A payout alone is enough for a report. The 9,000 for another reason is not part of paidOut.
  expect(shiftTips(state, 'c')).toMatchObject({ total: 0, cash: 0, paidOut: 7_000, cashLeft: -7_000 })
  expect(shiftTips(state, 'd')).toBeNull()
})
