import { readFile } from 'node:fs/promises'
import { afterAll, beforeAll, expect, inject, test } from 'vitest'
import { type ServedShop, serveShop } from '../dev/served-client.ts'
import { useBrowser } from './browser.ts'
import { createOffice } from './shop.ts'
import { confirm, enrol, goTo, openShift, payCash, tapItem, unlock } from './till.ts'

const open = useBrowser()
const DAY = 86_400_000
/** Of its own: its figures are those of the day, and a manager works in whatever shift is open. */
let shop: ServedShop

beforeAll(async () => {
  shop = await serveShop(inject('build'))
})
afterAll(() => shop.close())

test('an owner on a phone sees yesterday and who gave discounts, tells a partner, and sends the month on', async () => {
  const { order, upsert, hire, setupCode } = createOffice(shop)
  await order('settings.update', { onboarding: 'skipped' })
  await upsert('items', { id: 'rendang', name: 'Rendang', price: 60_000, trackStock: false })
  await hire('Dewi', { role: 'manager' })
  const till = (await open()).page
  await till.clock.setFixedTime(Date.now() - DAY)
  await till.goto(shop.url)
  await enrol(till, setupCode)
  await unlock(till, 'Dewi')
  await openShift(till, 0)
  await tapItem(till, 'Rendang')
  await till.getByRole('button', { name: 'Discount' }).click()
  await till.getByLabel('Value').fill('10')
  await till.getByText('Regular customer').click()
  await confirm(till, 'Save')
  const number = await payCash(till)
  await till.getByRole('button', { name: 'Synced' }).waitFor()

  const { page, context, errors } = await open({ viewport: { width: 390, height: 844 }, hasTouch: true })
  const tap = (name: string | RegExp) => page.getByRole('button', { name }).click()
  await page.goto(`${shop.url}?mode=console`)
  await page.getByLabel('Workspace access key').fill(shop.ownerKey)
  await tap('Connect this device')
  await tap('Yesterday')
  await page.locator('.stat', { hasText: 'Net sales incl. tax' }).getByText('Rp 54.000').waitFor()

  await goTo(page, 'Reports')
  await tap('Yesterday')
  await tap('Discounts granted')
  const row = page.getByRole('row', { name: 'Dewi' })
  expect((await row.innerText()).split(/\s+/).join(' ')).toContain('Regular customer')
  await row.getByText('Rp 6.000').waitFor()
  await tap('Report types')

  await context.route('https://wa.me/**', (route) => route.fulfill({ body: 'sent' }))
  await tap('Daily summary')
  const shared = context.waitForEvent('page')
  await page.getByRole('link', { name: 'Share on WhatsApp' }).click()
  expect(new URL((await shared).url()).searchParams.get('text')).toContain('Rp 54.000')
  expect(context.pages()).toHaveLength(2)

  await page.bringToFront()
  await tap('Overview')
  await tap('30 days')
  const file = page.waitForEvent('download')
  await tap('Export CSV')
  const lines = (await readFile(await (await file).path(), 'utf8')).split('\r\n')
  expect(lines.filter((line) => line.includes(number))).toEqual([expect.stringContaining('"54000"')])
  expect(errors).toEqual([])
})
