/*
 * Records `page.busy` from inside `sync` and again after `syncBriefly` has resolved, to show that
 * the flag covers just the wait.
 */
import { expect, test } from 'vitest'
import { createPageMemory } from './page-memory.ts'
import { syncBriefly } from './sync-briefly.ts'

test('the page is busy while syncBriefly waits for the server', async () => {
  const page = createPageMemory()
  const seen: boolean[] = []
  const sync = async () => void seen.push(page.busy)
  await syncBriefly({ envelope: null, page, sync, networkDown: () => false })
  expect([...seen, page.busy]).toEqual([true, false])
})
