/*
 * Tests that an index being rebuilt in steps misses no row that changes meanwhile, with an
 * in-memory array as the old rows and a real database file for the index. Raising the version of
 * the same function is what makes each new finder index again.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openLockedDatabase } from './locked-database.ts'
import { createRowFinder } from './row-finder.ts'

test('rows that are changed or added during indexing are found, also if the server stops in between', () => {
  const folder = mkdtempSync(join(tmpdir(), 'finder-'))
  const { db, inTransaction, close } = openLockedDatabase(join(folder, 'shop.db'))
  const createRow = (guest: string) => ({ at: '2026-03-02', guest })
  const rows = Array.from({ length: 1_000 }, () => createRow('Budi'))
  const guestOf = ({ guest }: ReturnType<typeof createRow>) => guest
  const createFinder = (version: number) =>
    createRowFinder(db, {
      name: 'sales',
      lookup: { at: 'at', members: [], functions: { guestOf: [guestOf, version] } },
      initialCount: rows.length,
      read: (place) => rows[place] as ReturnType<typeof createRow>,
      inTransaction,
      startReading: () => undefined,
    })
  const findPlaces = (finder: ReturnType<typeof createFinder>, guest: string) =>
    finder.withValue(guestOf, guest, rows.length)

  // Completes the index for version 1, so that both rounds have former values to remove.
  expect(findPlaces(createFinder(1), 'Budi')).toHaveLength(1_000)
  for (const isStopped of [false, true]) {
    const [guest, version] = isStopped ? ['Rina', 3] : ['Sari', 2]
    const finder = createFinder(version)
    const steps = finder.readAhead()
    // Removes the former values, and indexes the first rows.
    for (let step = 0; step < 3; step++) expect(steps.next().done).toBe(false)
    // After one removing step and two of 200 rows, place 0 is already indexed and place 999 is
    // not.
    for (const place of [0, 999]) {
      // Needs the former row to remove its values, so the array changes only afterwards.
      finder.replace(place, rows[place] as ReturnType<typeof createRow>, createRow(guest))
      rows[place] = createRow(guest)
    }
    finder.add([createRow(guest)])
    rows.push(createRow(guest))
    // A new finder doesn't know how far the other came: it finds the version unfinished and starts
    // again from place 0.
    const finished = isStopped ? createFinder(version) : finder
    expect(findPlaces(finished, guest)).toEqual([0, 999, rows.length - 1])
    expect(findPlaces(finished, 'Budi')).toHaveLength(998)
  }
  close()
  rmSync(folder, { recursive: true })
})
