/*
 * Checks that a list's running sum is shared by interleaved readers, extended as rows are appended
 * and restarted after a replacement.
 */
import { expect, test } from 'vitest'
import { addedUp, finished } from './added-up.ts'

test('each row is added once, whoever asks meanwhile, and all anew where others took their place', () => {
  const read: string[] = []
  const totals = addedUp<{ id: string; amount: number }, { total: number }>(
    () => ({ total: 0 }),
    (sum, { id, amount }) => {
      read.push(id)
      sum.total += amount
    },
  )
  const rows = ['a', 'b', 'c'].map((id) => ({ id, amount: 1 }))
  const steps = totals(rows)
  steps.next()
  // The paused reader added only `a`; the second adds `b` and `c`, so the first resumes with
  // nothing left.
  expect([finished(totals(rows)).total, finished(steps).total, read.length]).toEqual([3, 3, 3])

  rows.push({ id: 'd', amount: 5 })
  expect([finished(totals(rows)).total, read.length]).toEqual([8, 4])
  // The disk was full, and the last one was taken back.
  rows.splice(3, 1, { id: 'e', amount: 2 }, { id: 'f', amount: 2 })
  // Place 3 held `d` and now holds `e`, so the sum restarts: 3 + 2 + 2 = 7.
  expect(finished(totals(rows)).total).toBe(7)
})
