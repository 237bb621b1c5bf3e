/*
 * Checks when an index kept on disk is used again and when its rows are read anew. Each reopening
 * is a new rowFile over the same temporary folder, so only the files and the batches handed to it
 * carry over. The readings note each call in one shared list, which shows whether an answer came
 * from disk.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { LISTS, readingVersions } from './looked-for.ts'
import { type RowFile, rowFile } from './row-file.ts'

type Row = { id: string; at: string; shop: string }

const rows = (from: number, to: number, shop = 'a') =>
  Array.from({ length: to - from }, (_, at) => ({ id: `r${from + at}`, at: '2026-03-02T04:00:00.000Z', shop }))

test('what functions found in old rows counts until one of them reads otherwise, or other rows stand there', () => {
  const folder = mkdtempSync(join(tmpdir(), 'readings-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const read: string[] = []
  const readings = {
    // push gives the new length, never 0, so the reading still gives the shop.
    shopOf: ({ shop }: Row) => read.push('shop') && shop,
    dayOf: ({ at }: Row) => read.push('day') && at.slice(0, 10),
  }
  const open = (known: RowFile['batches'] = [], dayVersion = 'one') => {
    const versions = new Map([
      ['shopOf', 'one'],
      ['dayOf', dayVersion],
    ])
    return rowFile(join(folder, 'rows'), { at: 'at', members: ['id'], readings }, { versions, known })
  }
  /** The rows of a shop, and how often it took reading each function. */
  const ask = (file: RowFile) => {
    read.length = 0
    const found = [file.find(readings.shopOf, 'a'), file.find(readings.dayOf, '2026-03-02')].map(
      (places) => places.length,
    )
    return [...found, ...['shop', 'day'].map((name) => read.filter((one) => one === name).length)]
  }

  const first = open()
  first.add(rows(0, 3))
  const [batch] = first.batches
  first.add(rows(3, 5))
  // The indexes are written only after the rows are read, so the generator must run to its end.
  for (const _step of first.catchUp());
  expect(ask(open(first.batches))).toEqual([5, 5, 0, 0])
  // Only dayOf has another version: it reads its five rows again, while the index of shopOf stays.
  expect(ask(open(first.batches, 'two'))).toEqual([5, 5, 0, 5])

  // A crash came before the second batch was known, and others were put away since.
  const second = open(batch && [batch])
  second.add(rows(3, 5, 'b'))
  // Both indexes were kept for five rows under the mark of the lost batch. The new batch has
  // another id, so both functions read all five again, and shop a is left with three.
  expect(ask(second)).toEqual([3, 5, 5, 5])
})

test('each function that old rows are looked for with has a version', () => {
  const versions = readingVersions()
  const names = Object.values(LISTS).flatMap(({ readings }) => Object.keys(readings))
  // Without a version headOf gives nothing for a function, and its index would never be kept.
  expect(names.filter((name) => !versions.has(name))).toEqual([])
})
