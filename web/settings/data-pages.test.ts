/*
 * Renders the log page to text before and after the list limit grows, and checks that an old
 * change comes into view only the second time. The page object is shared with the client, so
 * raising its limit is all the second render needs.
 */
import { expect, test } from 'vitest'
import { initialScreen, raiseListLimit } from '../client/on-screen.ts'
import { setLanguage } from '../i18n.ts'
import { html } from '../ui/html.ts'
import { PAGE_SIZE } from '../ui/states.ts'
import { createDataPages } from './data-pages.ts'

setLanguage('en')

test('the activity log shows older changes after more rows were requested', () => {
  const at = '2026-05-01T04:00:00.000Z'
  const changes = [{ field: 'price', from: 100_000, to: 10_000 }]
  // Stands first in the log, so it is the oldest of 151 rows, and the newest 100 leave it out.
  const priceChange = { id: 'c0', type: 'entity.upsert', actor: 'mila', at, data: { name: 'Ikan bakar', changes } }
  const sales = Array.from({ length: 150 }, (_, index) => ({
    id: `s${index}`,
    type: 'sale.complete',
    actor: 'ana',
    at,
  }))
  const page = initialScreen()
  const client = { state: { audit: [priceChange, ...sales], staff: [] }, page, money: String, now: () => at }
  const { audit } = createDataPages(client as never, { panels: [], deviceName: () => undefined })
  const text = () => html`${audit.body()}`.text
  expect(text()).not.toContain('Ikan bakar')
  expect(text()).toContain('100 of 151')
  raiseListLimit(page, page.listLimit + PAGE_SIZE)
  expect(text()).toContain('Ikan bakar: 100000 → 10000')
})
