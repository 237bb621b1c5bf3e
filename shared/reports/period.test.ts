/*
 * Checks the instants that a period's dates stand for, and the refusal of a date that doesn't
 * exist.
 */
import { expect, it } from 'vitest'
import { refusal, shop } from '../testing/shop.ts'
import { periodWindow } from './period.ts'

it('a report period starts and ends when the store’s business day does', () => {
  const state = shop({ stores: [{ id: 'main', name: 'Bar', dayStartsAt: '04:00' }] })
  const window = periodWindow(state, { storeId: 'main', from: '2026-05-01', to: '2026-05-03' })
  // 04:00 at UTC+8 is 20:00 UTC the day before; the end is one millisecond before the next
  // business day.
  expect(window).toMatchObject({ from: '2026-04-30T20:00:00.000Z', to: '2026-05-03T19:59:59.999Z' })
  expect(periodWindow(state, { storeId: 'gone', from: '', to: null })).toMatchObject({
    dayStartsAt: '00:00',
    from: null,
  })
  expect(refusal(() => periodWindow(state, { to: '2026-02-30' }))).toContain('INVALID_FILTER')
})
