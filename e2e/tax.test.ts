/*
 * Checks a tax month from its setup to its closing, and a menu import from photos, both in the
 * console. In the first test the regional scale and the proposed taxes come first, since the
 * amounts rest on them: a dish of 50,000 then sells for 55,000. Sales are made at a till and, for
 * past days, by `sell`; `taxDue` reads the result from the page. The second test uploads generated
 * pictures, corrects the lines that were read from them, and compares the shop's state with the
 * corrections.
 */
import { readFile } from 'node:fs/promises'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { useBrowser } from './browser.ts'
import { useShop } from './shop.ts'
import { confirm, connect, enrol, goTo, openShift, payCash, tapItem, unlock, waitForNotice } from './till.ts'

const shop = useShop()
const open = useBrowser(shop)

/** The 20th of a month, so many before this one, at noon in Bali. */
function dayOf(monthsAgo: number): string {
  // Eight hours are added so that the UTC fields read as the date in Bali.
  const day = new Date(Date.now() + 8 * 3_600_000)
  // The day is set before the month. On the 31st, going back to a month of 30 days would otherwise
  // overflow into the month after it. A negative month is fine: January less one gives December of
  // the year before.
  day.setUTCDate(20)
  day.setUTCMonth(day.getUTCMonth() - monthsAgo)
  // 04:00 UTC is 12:00 in Bali, so the date is the same in both zones.
  return `${day.toISOString().slice(0, 10)}T04:00:00.000Z`
}
const monthName = (at: string) =>
  new Intl.DateTimeFormat('en', { month: 'long', year: 'numeric', timeZone: 'UTC' }).format(Date.parse(at))

const sell = (quantity: number, at: string) => {
  // The payment has to match the price with tax: 50,000 + 10% = 55,000 for each portion.
  const payments = [{ methodId: 'cash', amount: quantity * 55_000 }]
  return shop.sendCommand('sale.complete', { lines: [{ itemId: 'betutu', quantity }], payments }, { at })
}
const taxDue = (page: Page) => page.locator('.tax-due .amount').innerText()
/** As people read it, whatever kind of blank stands in it. */
const plain = (text: string) => text.replace(/\s/g, ' ')

test('a tax month can be printed and closed, and late sales count in the next one', async () => {
  await shop.hire('Putu')
  await shop.upsert('categories', { id: 'food', name: 'Makanan', taxClass: 'food_beverage' })
  await shop.upsert('items', {
    id: 'betutu',
    name: 'Ayam betutu',
    price: 50_000,
    categoryId: 'food',
    trackStock: false,
  })
  await shop.sendCommand('plugins.enable', { id: 'l10n_id' })
  const { page } = await open()
  // An init script only acts on pages loaded after it, so it is added before `connect` opens the
  // console.
  await page.addInitScript(() => {
    window.print = () => undefined
  })
  await connect(page, shop, 'console')
  await goTo(page, 'Tax')
  const press = (name: string | RegExp) => page.getByRole('main').getByRole('button', { name }).click()
  await page.locator('summary', { hasText: 'Regional scale' }).click()
  await press(/^No scale picked/)
  await page.getByLabel('Regional scale (kabupaten / kota)').selectOption('Kota Denpasar')
  await confirm(page, 'Save')
  await page.getByRole('note').getByRole('button', { name: 'Apply the proposal' }).click()
  await confirm(page, 'Apply the proposal')
  await waitForNotice(page, 'Proposal applied: 3 taxes')

  const till = await open()
  await enrol(till.page, shop)
  await unlock(till.page, 'Putu')
  await openShift(till.page, 0)
  await tapItem(till.page, 'Ayam betutu')
  await till.page.getByRole('button', { name: /^Charge.*55\.000/ }).waitFor()
  await payCash(till.page)

  // The month before had its sales too.
  const [now, last] = [dayOf(0), dayOf(1)]
  // 1 + 2 + 4 = 7 portions with 5,000 tax each make the 35,000 expected below. The sale at the
  // till belongs to the current month and must not show up in it.
  for (const quantity of [1, 2, 4]) await sell(quantity, last)
  await press(/^Tax month/)
  await confirm(page, 'Show')
  await expect.poll(() => taxDue(page).then(plain)).toBe('Rp 35.000')

  await press(/^Printable recap/)
  await confirm(page, 'Print / Save PDF')
  // Latin-1 turns each byte into one character, so the PDF can be searched as text.
  const paper = (await page.pdf({ preferCSSPageSize: true })).toString('latin1')
  // `\b` keeps `/Pages`, the node that lists the pages, from being counted as a page.
  expect(paper.match(/\/Type\s*\/Page\b/g)).toHaveLength(1)
  // A4 in points, with the fractions cut off.
  expect(/\/MediaBox \[0 0 (\d+)[.\d]* (\d+)/.exec(paper)?.slice(1)).toEqual(['594', '841'])
  await page.getByRole('dialog').getByRole('button', { name: 'Cancel' }).click()

  await press('Close month')
  await confirm(page, 'Close month')
  await page.getByText(/^Month frozen on/).waitFor()
  // This sale is dated in the month that was just closed. Its 5,000 tax and the 5,000 of the sale
  // at the till give the 10,000 expected in the current month.
  await sell(1, last)
  await press(/^Tax month/)
  await page.getByRole('dialog').getByLabel('Tax month').selectOption(monthName(now))
  await confirm(page, 'Show')
  // What was sold today, and what came late.
  await expect.poll(() => taxDue(page).then(plain)).toBe('Rp 10.000')
  await page.getByText(`1 documents of months already closed (${monthName(last)})`).waitFor()

  // Listening starts before the click, or a quick download could be missed. `path()` then waits
  // until the file is complete.
  const saved = page.waitForEvent('download')
  await press(/^Transactions \(CSV\)/)
  expect(await readFile(await (await saved).path(), 'utf8')).toContain('Nomor nota / Receipt number')
})

/** A photo with as many bytes as a real one. */
const photo = (page: Page) =>
  page.evaluate(() => {
    const canvas = document.createElement('canvas')
    const paper = canvas.getContext('2d')
    const noise = paper?.createImageData(canvas.width, canvas.height)
    // Random colours hardly compress, which keeps the PNG large. Every fourth byte is the alpha
    // value, and 255 makes the pixel opaque.
    noise?.data.forEach((_, at, data) => {
      data[at] = at % 4 === 3 ? 255 : Math.random() * 255
    })
    if (noise) paper?.putImageData(noise, 0, 0)
    return canvas.toDataURL('image/png').split(',')[1] ?? ''
  })

test('a menu import from photos creates the items as they were corrected', async () => {
  const { page } = await open()
  await connect(page, shop, 'console')
  await goTo(page, 'Catalog')
  const sheet = page.getByRole('dialog')
  await page.getByRole('button', { name: /^Import menu/ }).click()
  const chosen = page.waitForEvent('filechooser')
  await sheet.getByRole('button', { name: 'Add pages' }).click()
  const pages = await Promise.all(
    [1, 2, 3].map(async (number) => ({
      name: `menu-${number}.png`,
      mimeType: 'image/png',
      buffer: Buffer.from(await photo(page), 'base64'),
    })),
  )
  await (await chosen).setFiles(pages)
  await sheet.getByText('3 pages × Rp 500').waitFor()
  await sheet.getByText(/^I accept the estimated cost/).click()
  await confirm(page, 'Send to be read')

  // The name stands in an input and is not text of the line, so the line is found by the input's
  // `value` attribute.
  const line = (name: string) => sheet.locator('.menu-line').filter({ has: page.locator(`input[value="${name}"]`) })
  await line('Young coconut').getByLabel('Price').fill('')
  // An empty price on one line blocks the whole import. With the price filled in and Affogato
  // switched off, 31 items become 30.
  expect(await sheet.getByRole('button', { name: 'Create 31 items' }).isDisabled()).toBe(true)
  await line('Young coconut').getByLabel('Price').fill('33000')
  await line('Affogato').getByRole('switch').click()
  await line('Croissant').getByRole('button', { name: 'Page 3' }).click()
  await sheet.getByAltText('Menu page 3').waitFor()
  await confirm(page, 'Create 30 items')
  await waitForNotice(page, '30 items created')
  const created = async () => (await shop.state()).items.find(({ name }) => name === 'Young coconut')
  await expect.poll(created).toBeTruthy()
  const { items, categories } = await shop.state()
  const coconut = await created()
  expect([coconut?.price, items.some(({ name }) => name === 'Affogato')]).toEqual([33_000, false])
  // It is taxed as the shop's other dishes are.
  expect(categories.find(({ id }) => id === coconut?.categoryId)?.taxClass).toBe('food_beverage')
})
