/*
 * Runs generators over one growing list in turns and counts the rows they read.
 */
import { expect, test } from 'vitest'
import { createIncrementalSum, runToEnd } from './incremental-sum.ts'

test('an incremental sum reads each row once, and starts again if earlier rows were replaced', () => {
  const read: string[] = []
  const totals = createIncrementalSum<{ id: string; amount: number }, { total: number }>(
    () => ({ total: 0 }),
    (sum, { id, amount }) => {
      read.push(id)
      sum.total += amount
    },
  )
  const rows = ['a', 'b', 'c'].map((id) => ({ id, amount: 1 }))
  const steps = totals(rows)
  steps.next()
  // The second generator goes on after the row that steps read, and steps then finds none left.
  expect([runToEnd(totals(rows)).total, runToEnd(steps).total, read.length]).toEqual([3, 3, 3])

  rows.push({ id: 'd', amount: 5 })
  expect([runToEnd(totals(rows)).total, read.length]).toEqual([8, 4])
  // The last row was taken back, since the disk was full.
  rows.splice(3, 1, { id: 'e', amount: 2 }, { id: 'f', amount: 2 })
  // Place 3 holds e where the sum remembers d, so all five rows are read anew: 3 + 2 + 2 = 7.
  expect(runToEnd(totals(rows)).total).toBe(7)
})
