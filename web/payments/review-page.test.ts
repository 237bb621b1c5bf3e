/*
 * Checks the payments page and its helpers: the cells of the export, the merging of rows by id,
 * and which payments the page shows after a change of shop, search or page. The page is built on a
 * fake client whose state comes from `shop`, with no older receipts to load. Its filter belongs to
 * the module rather than to one created page, so choices made in one test are still set in the
 * next.
 */
import { expect, test, vi } from 'vitest'
import { csv } from '../../shared/core/csv.ts'
import { shop } from '../../shared/testing/shop.ts'
import type { Client } from '../client/client.ts'
import { searchFor } from '../client/on-screen.ts'
import { createPageMemory } from '../client/page-memory.ts'
import { pageWith } from '../ui/fake-page.ts'
import type { LiveMarkup } from '../ui/live.ts'
import { createPageDrawer } from '../ui/page-drawer.ts'
import { mergedById } from './review-history.ts'
import { createPaymentReview, reviewCsvRows } from './review-page.ts'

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
  // The apostrophe makes a spreadsheet read the label as text instead of computing it. The payer
  // is in the row but has no column.
  expect(line).toBe(`"now","A1-1","Bank","5","ok","0","'=1+1","a|b"`)
})

test('mergedById keeps the last of several rows with the same id', () => {
  const [read, other, held] = [
    { id: 'a', total: 1 },
    { id: 'b', total: 1 },
    { id: 'a', total: 2 },
  ]
  // `a` keeps its first place but has the total of its later row, 2.
  expect(mergedById([read, other, held])).toEqual([held, other])
})

test('the payments page ignores a chosen tag that only another shop has', async () => {
  const payments = [{ methodId: 'cash', name: 'Cash', type: 'cash', amount: 5 }]
  const sales = [{ id: 'a', type: 'SALE', number: 'B-1', storeId: 'beach', payments }]
  // The beach shop has no tags of its own, and neither does its payment, so `bank` is not on offer
  // there.
  const stores = [{ id: 'main', proofTags: ['bank'] }, { id: 'beach' }]
  const page = { ...createPageMemory(), activeStore: 'main' }
  const state = shop({ sales, stores } as never)
  const client = { state, page, money: String, render() {} } as unknown as Client
  const older = { partial: () => false, windowFrom: () => '' } as never
  const { pages, change } = createPaymentReview(client, { document: {} as Document, older })
  change[0]?.run({ dataset: { payrev: 'tag' }, value: 'bank' } as never)
  // The field sets its filter after its event.
  await new Promise((resolve) => setTimeout(resolve))
  page.activeStore = 'beach'
  // If the chosen tag still counted, this payment without tags would be filtered out.
  expect(pages['payment-review']().text).toContain('B-1')
})

test('a search shows its newest payments, whatever page was open before', () => {
  const payments = [{ methodId: 'cash', name: 'Cash', type: 'cash', amount: 5 }]
  // At 25 to a page, 60 payments fill three pages: 25, 25 and 10.
  const sales = Array.from({ length: 60 }, (_, at) => ({ id: `${at}`, type: 'SALE', number: `A-${at}`, payments }))
  const page = createPageMemory()
  const client = { state: shop({ sales } as never), page, money: String, render() {} } as unknown as Client
  const older = { partial: () => false, windowFrom: () => '' } as never
  const { pages, actions } = createPaymentReview(client, { document: {} as Document, older })
  actions['payrev-page']?.({ dataset: { id: '1' } } as never)
  // The newest payment stands on the first page, so moving one page on hides it.
  expect(pages['payment-review']().text).not.toContain('A-59')
  searchFor(page, 'a-')
  expect(pages['payment-review']().text).toContain('A-59')
})

test('a typed search stays in its field while the last payments of the list are drawn', () => {
  // Holds the frames back, so that the test decides when the delayed drawing happens.
  const frames: Array<() => void> = []
  vi.stubGlobal('requestAnimationFrame', (frame: () => void) => frames.push(frame))
  vi.stubGlobal('requestIdleCallback', (work: () => void) => work())
  const payments = [{ methodId: 'cash', name: 'Cash', type: 'cash', amount: 5 }]
  // Exactly one page of payments, so the list is as long as it can get without page buttons.
  const sales = Array.from({ length: 25 }, (_, at) => ({ id: `${at}`, type: 'SALE', number: `A-${at}`, payments }))
  const client = { state: shop({ sales } as never), page: createPageMemory(), money: String } as unknown as Client
  const older = { partial: () => false, windowFrom: () => '' } as never
  const { body } = pageWith()
  const { pages } = createPaymentReview(client, { document: {} as Document, older })
  createPageDrawer(() => body)('payment-review', pages['payment-review']() as LiveMarkup)
  const field = body.querySelector('input') as HTMLInputElement
  field.value = 'A-1'
  // Runs after the text was typed. The loop also reaches frames that are requested while it runs,
  // so the drawing gets to its end.
  for (const frame of frames) frame()
  expect(body.querySelector('input')?.value).toBe('A-1')
  vi.unstubAllGlobals()
})
