/*
 * Drives the menu import over its HTTP routes, with a clock that the tests move by hand. The first
 * test takes one import through upload, submission, reading, a restart, applying and deletion; the
 * second checks that its draft is compared anew with the catalogue. Each step relies on the pages
 * and times of the steps before, so their order matters.
 */
import { expect, test } from 'vitest'
import type { MenuDraft } from '../../shared/setup/menu-document.ts'
import { command } from '../../shared/testing/shop.ts'
import { openTill } from '../testing.ts'

const ROOT = '/api/import/menu'
/**
 * Makes a JPEG data URL: the three signature bytes are what the server checks, the rest is filler.
 * Another value of last gives other bytes and thus another hash.
 */
const photo = (bytes: number, last = 0) => {
  const data = Buffer.alloc(bytes, last)
  data.set([0xff, 0xd8, 0xff])
  return `data:image/jpeg;base64,${data.toString('base64')}`
}
const pdf = (pages: number) =>
  `data:application/pdf;base64,${Buffer.from(`%PDF-1.4 /Type /Pages ${'/Type /Page '.repeat(pages)}`).toString('base64')}`

test('a menu import turns photos and PDF pages into a draft, and is kept for a month', async () => {
  const { owner, till, clock, restart } = await openTill()
  expect(await till(`GET ${ROOT}`)).toMatchObject([403, {}])
  const [, { id }] = await owner(`POST ${ROOT}`, { pages: [photo(30_000)], submit: false })
  const more = (page: string) => owner(`POST ${ROOT}/${id}/pages`, { pages: [page] })
  expect(await more(`data:image/png;base64,${Buffer.from('<svg>').toString('base64')}`)).toMatchObject([415, {}])
  // One page is there already, so 1 + 12 = 13 exceeds the limit of 12. The refused pages must not
  // count in the next step.
  expect(await more(pdf(12))).toMatchObject([409, { code: 'IMPORT_TOO_MANY_PAGES' }])
  expect(await more(pdf(2))).toMatchObject([200, { pageCount: 3, sources: [{}, { startPage: 1, pageCount: 2 }] }])
  expect(await owner(`POST ${ROOT}/${id}/submit`, {})).toMatchObject([200, { status: 'queued' }])
  expect(await more(photo(30_000, 1))).toMatchObject([409, { code: 'IMPORT_JOB_SENT' }])
  // Five seconds exceed the 3,000 ms after which a submitted job counts as done.
  clock.now += 5_000
  const [, job] = await owner(`GET ${ROOT}/${id}`)
  expect(job).toMatchObject({ status: 'done', draft: { scaled: true, charges: { mode: 'added' } } })

  restart()
  const [first] = job.pages as string[]
  expect((await owner(`GET ${ROOT}/${id}`))[1].draft).toEqual(job.draft)
  // The 3 pages sent this month leave 60 - 3 = 57.
  expect(await owner(`GET ${ROOT}`)).toMatchObject([200, { remaining: 57, jobs: [{ id }] }])
  await owner(`POST ${ROOT}/${id}/applied`, { commands: [command('entity.upsert')] })
  expect((await owner(`GET ${ROOT}/${id}`))[1].status).toBe('applied')
  // Imports are kept for 30 days, so the next overview deletes this one.
  clock.now += 31 * 86_400_000
  expect(await owner(`GET ${ROOT}`)).toMatchObject([200, { remaining: 60, jobs: [] }])
  expect(await owner(`GET ${ROOT}/${id}`)).toMatchObject([404, { code: 'IMPORT_JOB_UNKNOWN' }])
  expect(first).toHaveLength(64)
})

test('a menu of which a part was created is opened again without dishes that were added by hand since', async () => {
  const { owner, clock } = await openTill()
  const [, { id }] = await owner(`POST ${ROOT}`, { pages: [photo(30_000)], submit: true })
  clock.now += 5_000
  const readItems = async () => ((await owner(`GET ${ROOT}/${id}`))[1].draft as MenuDraft).items
  const [first] = await readItems()
  await owner(`POST ${ROOT}/${id}/applied`, {})
  const typed = { id: 'typed', name: first?.name, price: first?.price }
  await owner('POST /api/commands', { commands: [command('entity.upsert', typed, { entity: 'items' })] })
  // The stored menu is the same; the dish typed in meanwhile changes the action.
  expect([first, (await readItems())[0]].map((line) => line?.action)).toEqual(['create', 'unchanged'])
})
