/*
 * Runs three equal sales, one voided and one refunded, through `shiftSales` and the shift report,
 * which have to agree.
 */
import { expect, test } from 'vitest'
import { shiftReport } from '../../shared/reports/shift.ts'
import { command, openShift, run, shop } from '../../shared/testing/shop.ts'
import { shiftSales } from './shift-facts.ts'

test('shiftSales counts receipts and their total as the Z report does', () => {
  const sell = (id: string) =>
    command('sale.complete', {
      id,
      lines: [{ itemId: 'coffee', quantity: 1 }],
      payments: [{ methodId: 'cash', amount: 25_000 }],
      shiftId: 'day',
    })
  const back = { lines: [{ lineId: 1, quantity: 1 }], reason: 'Mistake', shiftId: 'day' }
  const state = run(
    shop({ shifts: [openShift('day')] }),
    ...['kept', 'voided', 'refunded'].map(sell),
    command('sale.refund', { ...back, saleId: 'voided', void: true }),
    command('sale.refund', { ...back, saleId: 'refunded' }),
  )
  // The voided sale isn't counted, but the refunded one is, which leaves 2 receipts. The total is
  // 3 × 25000 less two returns of 25000.
  expect(shiftSales(state, 'day')).toEqual({ receipts: 2, total: 25_000 })
  expect(shiftReport(state, 'day')).toMatchObject({ receipts: 2, netSales: 25_000 })
})
