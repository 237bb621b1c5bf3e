/*
 * Opens a till on a state with an October sale, its February refund and a closed shift, and moves
 * the clock to March. The bootstrap must then leave out the old sale but still tell its number,
 * and the history route must return the working hours of the old shift.
 */
import { expect, test } from 'vitest'
import { receiptNumberById } from '../../shared/documents/source.ts'
import { heldDays } from '../../shared/state/lists.ts'
import type { State } from '../../shared/state/model.ts'
import { openTill } from '../testing.ts'

test('a till knows the number of an old refunded receipt, and can read who worked in an old shift', async () => {
  const at = (hour: number) => `2025-10-01T0${hour}:00:00.000Z`
  const [receiptRow, staffRow] = [
    { storeId: 'main', lines: [], payments: [], total: 0 },
    { storeId: 'main', staffId: 'ana' },
  ]
  const { till, clock } = await openTill({
    sales: [
      { ...receiptRow, id: 'coffee', type: 'SALE', number: 'A1-7', at: at(2), shiftId: 'old' },
      { ...receiptRow, id: 'back', type: 'REFUND', originalSaleId: 'coffee', at: '2026-02-28T02:00:00.000Z' },
    ],
    shifts: [{ ...staffRow, id: 'old', status: 'closed', openedAt: at(1), closedAt: at(5) }],
    timeEntries: [
      { ...staffRow, id: 'there', clockIn: at(0), clockOut: at(4), breaks: [] },
      { ...staffRow, id: 'gone', clockIn: at(0), clockOut: at(1), breaks: [] },
    ],
  } as unknown as Partial<State>)
  clock.now = Date.parse('2026-03-02T04:00:00.000Z')
  const [, { state }] = (await till('GET /api/bootstrap')) as unknown as [number, { state: State }]
  expect(state.sales.map(({ id }) => id)).toEqual(['back'])
  expect([receiptNumberById(state, 'coffee'), state.timeEntries]).toEqual(['A1-7', []])
  // Only lists with missing rows have a limit in days.
  expect([heldDays(state, 'timeEntries'), heldDays(state, 'shifts')]).toEqual([45, null])
  // The shift runs from 01:00 to 05:00: `there` (00:00 to 04:00) overlaps it, while `gone` ends at
  // the very moment when it opens and must not count. `toMatchObject` compares the length of
  // arrays, so an extra entry would fail.
  const [, { rows }] = await till('GET /api/sales?shiftId=old')
  expect(rows).toMatchObject({ timeEntries: [{ id: 'there' }] })
})
