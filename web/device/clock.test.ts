/*
 * Checks with a table of cases when sales dated after today prove that the device's clock is
 * behind, and when they only come from another till whose clock ran ahead.
 */
import { expect, test } from 'vitest'
import { lastSaleAhead } from './clock.ts'

/**
 * Makes one sale for each date, in the given order, since the code takes the end of the list as
 * the most recent.
 */
const on = (...days: string[]) => days.map((day) => ({ at: `${day}T04:00:00.000Z` }))
const month = on(...Array.from({ length: 28 }, (_, day) => `2026-02-${String(day + 1).padStart(2, '0')}`))

// In the case of the other till, 1 of 29 days is ahead and the last ten sales aren't all later, so
// nothing is proved. On the second day of a shop, 1 of 2 days is enough, as 1 * 2 >= 2.
test.each([
  ['clock years behind after a power cut', '2020-01-01', month, '2026-02-28'],
  [
    'clock years behind, and the till sold on',
    '2020-01-02',
    [...month, ...on('2020-01-01', '2020-01-02')],
    '2026-02-28',
  ],
  [
    'clock years behind on the second day of a shop',
    '2020-01-01',
    on('2026-02-01', '2020-01-01', '2020-01-01'),
    '2026-02-01',
  ],
  ['clock days behind', '2026-02-10', month, '2026-02-28'],
  ['right clock', '2026-02-28', month, undefined],
  [
    'another till’s clock was a year ahead for a day',
    '2026-02-28',
    [...month, ...on('2027-02-28', '2026-02-28')],
    undefined,
  ],
  ['no sales', '2020-01-01', [], undefined],
])('lastSaleAhead returns the last sale if it proves that the clock is behind: %s', (_why, today, sales, last) => {
  const told = lastSaleAhead(sales, Date.parse(`${today}T10:00:00.000Z`))
  expect(told === null ? undefined : new Date(told).toISOString().slice(0, 10)).toBe(last)
})
