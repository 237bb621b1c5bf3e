/*
 * Follows the bill of one table across two tills of the same shop: given, outdated by another
 * dish, printed anew, paid, and sent as a receipt. The shop and its items are set up once, and
 * paper is read from the print area of the page. Each step needs the ones before it, since
 * version, total and copy number carry on from them.
 */
import type { Page } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import { useBrowser } from './browser.ts'
import { useShop } from './shop.ts'
import { confirm, connect, goTo, tapItem, waitForNotice } from './till.ts'

const shop = useShop()
const open = useBrowser(shop)

beforeAll(async () => {
  const { sendCommand, upsert } = shop
  await sendCommand('settings.update', { requireShift: false, businessName: 'Warung Ana' })
  // The totals expected below come from these prices: 45,000 for Rawon alone, and 45,000 + 25,000
  // = 70,000 with Es teler.
  await upsert('items', { id: 'rawon', name: 'Rawon', price: 45_000, trackStock: false })
  await upsert('items', { id: 'teler', name: 'Es teler', price: 25_000, trackStock: false })
})

async function openTill() {
  const device = await open()
  await connect(device.page, shop)
  return device
}

/** What came out of the printer last, in one line. */
const paper = (page: Page) =>
  page.evaluate(() => {
    const printed = document.querySelector('#print-receipt article')
    // Empty until something is printed, so that a poll tries again instead of failing.
    if (!printed) return ''
    const texts = document.createTreeWalker(printed, NodeFilter.SHOW_TEXT)
    const words: string[] = []
    while (texts.nextNode()) words.push(texts.currentNode.textContent ?? '')
    // The joining space keeps texts of neighbouring elements apart, and `\s` also turns no-break
    // spaces into plain ones, which the patterns below rely on.
    return words.join(' ').replace(/\s+/g, ' ').trim()
  })
const table = (page: Page) => page.getByRole('article').filter({ hasText: 'Table 7' })

test('a bill that is out of date can be printed anew and paid, and its receipt sent by WhatsApp', async () => {
  const { page, context } = await openTill()
  const sheet = page.getByRole('dialog')
  await tapItem(page, 'Rawon')
  await page.getByRole('button', { name: 'Save', exact: true }).click()
  await page.getByLabel('Ticket name').fill('Table 7')
  await confirm(page, 'Save')
  await goTo(page, 'Tickets & tables')
  await table(page).getByRole('button', { name: 'Bill', exact: true }).click()
  await table(page).getByText('Bill given · v1').waitFor()
  await expect
    .poll(() => paper(page))
    .toMatch(/^BILL · v1 This is not a payment receipt Warung Ana .* Table 7 .* TOTAL Rp 45.000/)
  // The other till learns of the bill through the server, so it must have arrived there first.
  await page.getByRole('button', { name: 'Synced' }).waitFor()

  // Their paper binds on the other till too, until somebody takes it back.
  const waiter = await openTill()
  await goTo(waiter.page, 'Tickets & tables')
  await table(waiter.page).getByText('Bill given · v1').waitFor()
  await table(waiter.page).getByRole('button', { name: 'Resume' }).click()
  await tapItem(waiter.page, 'Es teler')
  await waiter.page.getByRole('button', { name: 'Save', exact: true }).click()
  await confirm(waiter.page, 'Save')
  await goTo(waiter.page, 'Tickets & tables')
  await table(waiter.page).getByText('Bill v1 out of date').waitFor()
  // Even an outdated bill holds back a split; cancelling leaves the ticket as it is for the first
  // till.
  await table(waiter.page).getByRole('button', { name: 'Split' }).click()
  await waiter.page.getByText('A bill was given for Table 7').waitFor()
  await confirm(waiter.page, 'Cancel')
  await waiter.page.getByRole('button', { name: 'Synced' }).waitFor()

  await page.reload()
  await goTo(page, 'Tickets & tables')
  await table(page).getByText('Bill v1 out of date').waitFor()
  // Without a connection the till has to number the new version by itself.
  await context.setOffline(true)
  await table(page).getByRole('button', { name: 'Bill', exact: true }).click()
  await table(page).getByText('Bill given · v2').waitFor()
  await expect.poll(() => paper(page)).toMatch(/^BILL · v2 .* 1 × Es teler .* TOTAL Rp 70.000/)
  // A reprint keeps the version and counts copies; the first printing isn't one, so this is copy 1
  // of v2.
  await table(page).getByRole('button', { name: 'Reprint bill' }).click()
  await waitForNotice(page, 'Copy 1 of bill v2')
  await context.setOffline(false)

  await table(page).getByRole('button', { name: 'Resume' }).click()
  await page.getByRole('button', { name: /^Charge Rp 70.000/ }).click()
  await confirm(page, 'Confirm payment')
  await confirm(page, 'Print')
  await sheet.getByRole('button', { name: 'Reprint' }).waitFor()
  // The anchor tells the receipt from the bill, which begins with BILL and may still be on the
  // page.
  await expect.poll(() => paper(page)).toMatch(/^Warung Ana/)
  await confirm(page, 'Reprint')
  await sheet.getByText('Copy 1 ·').waitFor()
  await expect.poll(() => paper(page)).toMatch(/^COPY 1 Reprinted by .* Warung Ana .* TOTAL Rp 70.000/)

  // Answered within the browser, so the test needs no network and sends nothing.
  await context.route('https://wa.me/**', (route) => route.fulfill({ body: 'WhatsApp' }))
  await confirm(page, 'WhatsApp')
  await page.getByLabel('Customer WhatsApp number').fill('0361 123456')
  await confirm(page, 'Open WhatsApp')
  await sheet.getByText('Invalid number.').waitFor()
  await page.getByLabel('Customer WhatsApp number').fill('0812 3456 7890')
  // Listens before the click, or the new page could open unnoticed.
  const opened = context.waitForEvent('page')
  await confirm(page, 'Open WhatsApp')
  const chat = new URL((await opened).url())
  // The leading 0 gives way to 62: 0812 3456 7890 becomes 6281234567890.
  expect(chat.pathname).toBe('/6281234567890')
  expect(chat.searchParams.get('text')?.replaceAll('\u00a0', ' ')).toMatch(
    /^\*Warung Ana\*\n[\s\S]*\*TOTAL: Rp 70.000\*/,
  )
  await sheet.getByText('+6281234567890').waitFor()
})
