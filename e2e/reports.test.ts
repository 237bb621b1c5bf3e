/*
 * Makes one discounted sale dated yesterday on a till, then follows that sale through what an
 * owner sees on a phone: the dashboard, the discount report, the shared daily summary and the CSV
 * export. It ends by setting up the daily summary in the store's settings. The till has to be
 * synced before the owner's page opens, and the same amounts are expected in each place.
 */
import { readFile } from 'node:fs/promises'
import { expect, test } from 'vitest'
import { useBrowser } from './browser.ts'
import { useShop } from './shop.ts'
import { confirm, connect, enrol, goTo, openShift, payCash, tapItem, unlock } from './till.ts'

const shop = useShop()
const open = useBrowser(shop)
/**
 * A day in milliseconds: 24 × 60 × 60 × 1000.
 */
const DAY = 86_400_000

test('an owner can read, share and export reports on a phone, and turn on the daily summary', async () => {
  await shop.upsert('items', { id: 'rendang', name: 'Rendang', price: 60_000, trackStock: false })
  await shop.hire('Dewi', { role: 'manager' })
  const till = (await open()).page
  // Set before the page loads, so that the shift and the sale fall on yesterday. The owner's page
  // keeps the real time and finds them under that name.
  await till.clock.setFixedTime(Date.now() - DAY)
  await till.goto(shop.url)
  await enrol(till, shop)
  await unlock(till, 'Dewi')
  await openShift(till, 0)
  await tapItem(till, 'Rendang')
  await till.getByRole('button', { name: 'Discount' }).click()
  // 10 percent of Rp 60.000 is Rp 6.000, which leaves the Rp 54.000 that the reports below must
  // show.
  await till.getByLabel('Value').fill('10')
  await till.getByText('Regular customer').click()
  await confirm(till, 'Save')
  const number = await payCash(till)
  await till.getByRole('button', { name: 'Synced' }).waitFor()

  const { page, context } = await open({ viewport: { width: 390, height: 844 }, hasTouch: true })
  const tap = (name: string | RegExp) => page.getByRole('button', { name }).click()
  await connect(page, shop, 'console')
  await tap('Yesterday')
  await page.locator('.stat', { hasText: 'Net sales incl. tax' }).getByText('Rp 54.000').waitFor()
  // What a busy shop sells in a month has ten digits, and none may be cut off.
  const isWhole = (figure: Element) => {
    // The non-breaking space keeps the figure on one line, so text that is too long makes
    // `scrollWidth` exceed `clientWidth` instead of wrapping.
    figure.textContent = 'Rp\u00a01.234.567.890'
    return figure.scrollWidth <= figure.clientWidth
  }
  // The phone's width comes last, because the rest of the test goes on with it.
  for (const width of [1112, 390]) {
    await page.setViewportSize({ width, height: 844 })
    expect(await page.locator('.stat b').first().evaluate(isWhole)).toBe(true)
  }

  await goTo(page, 'Reports')
  await tap('Yesterday')
  await tap('Discounts granted')
  const row = page.getByRole('row', { name: 'Dewi' })
  // Cells and lines are separated by tabs and breaks in the row's text; these become single spaces
  // before the comparison.
  await expect.poll(async () => (await row.innerText()).split(/\s+/).join(' ')).toContain('Regular customer')
  await row.getByText('Rp 6.000').waitFor()
  await tap('Report types')

  await context.route('https://wa.me/**', (route) => route.fulfill({ body: 'sent' }))
  await tap('Daily summary')
  // Awaited from before the tap, since the new tab may open at once. The route is set on the
  // context so that it covers that tab too, and nothing is really sent.
  const shared = context.waitForEvent('page')
  await page.getByRole('link', { name: 'Share on WhatsApp' }).click()
  expect(new URL((await shared).url()).searchParams.get('text')).toContain('Rp 54.000')
  // The owner's page and one shared tab: a second tab would mean that the link had opened twice.
  expect(context.pages()).toHaveLength(2)

  await page.bringToFront()
  await tap('Overview')
  await tap('30 days')
  const file = page.waitForEvent('download')
  await tap('Export CSV')
  const lines = (await readFile(await (await file).path(), 'utf8')).split('\r\n')
  // The receipt number must stand in exactly one line of the export, with the amount as a plain
  // number without separators.
  expect(lines.filter((line) => line.includes(number))).toEqual([expect.stringContaining('"54000"')])

  // The bar closes after midnight, and the partner reads how the night went.
  await goTo(page, 'Settings')
  await tap(/^Stores/)
  await page.locator('[data-action="edit-entity"]').first().click()
  await page.getByLabel('Business day starts at').fill('04:00')
  await page.getByLabel('E-mail the daily summary').check()
  await page.getByLabel('Summary recipients').fill('dewi@warung.id, budi@warung.id')
  await confirm(page, 'Save')
  const summary = { dayStartsAt: '04:00', digestEnabled: true, digestRecipients: ['dewi@warung.id', 'budi@warung.id'] }
  await expect.poll(async () => (await shop.state()).stores[0]).toMatchObject(summary)
})
