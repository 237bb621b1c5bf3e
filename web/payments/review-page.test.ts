import { expect, test } from 'vitest'
import { csv } from '../../shared/core/csv.ts'
import { mergedById } from './review-history.ts'
import { reviewCsvRows } from './review-page.ts'

test('the export of payments writes a typed formula as text', () => {
  const row = {
    at: 'now',
    number: 'A1-1',
    payer: 'Sari',
    name: 'Bank',
    amount: 5,
    status: 'ok',
    photos: 0,
    label: '=1+1',
    tags: ['a', 'b'],
  }
  const [, line] = csv(reviewCsvRows([row as never])).split('\r\n')
  expect(line).toBe(`"now","A1-1","Bank","5","ok","0","'=1+1","a|b"`)
})

test('mergedById keeps the last of several rows with the same id', () => {
  const [read, other, held] = [
    { id: 'a', total: 1 },
    { id: 'b', total: 1 },
    { id: 'a', total: 2 },
  ]
  expect(mergedById([read, other, held])).toEqual([held, other])
})
