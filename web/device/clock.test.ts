import { expect, test } from 'vitest'
import { lastSaleAhead } from './clock.ts'

const on = (...days: string[]) => days.map((day) => ({ at: `${day}T04:00:00.000Z` }))
const month = on(...Array.from({ length: 28 }, (_, day) => `2026-02-${String(day + 1).padStart(2, '0')}`))

test.each([
  ['a power cut set it back by years', '2020-01-01', month, '2026-02-28'],
  ['it did, and the till sold on', '2020-01-02', [...month, ...on('2020-01-01', '2020-01-02')], '2026-02-28'],
  ['it did on the second day of a shop', '2020-01-01', on('2026-02-01', '2020-01-01', '2020-01-01'), '2026-02-01'],
  ['it fell back by days', '2026-02-10', month, '2026-02-28'],
  ['it is right', '2026-02-28', month, undefined],
  ['another till was a year ahead for a day', '2026-02-28', [...month, ...on('2027-02-28', '2026-02-28')], undefined],
  ['nobody ever sold', '2020-01-01', [], undefined],
])('what a clock is told by the last sale, where %s', (_why, today, sales, last) => {
  const told = lastSaleAhead(sales, Date.parse(`${today}T10:00:00.000Z`))
  expect(told === null ? undefined : new Date(told).toISOString().slice(0, 10)).toBe(last)
})
