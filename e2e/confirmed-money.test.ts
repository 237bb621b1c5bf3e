/*
 * Follows one order of 100.000 whose first half is confirmed just before the page crashes. A new
 * page on the same device has to find that money in what the device stored, and saves the order as
 * a ticket. A second device then resumes the ticket and takes the rest, so the finished sale must
 * hold both payments.
 */
import { expect, test } from 'vitest'
import { crashPage, KEEPS_PROGRAM, useBrowser, waitForProgram, waitForWrite } from './browser.ts'
import { useShop } from './shop.ts'
import { confirm, connect, goTo, tapItem, waitForNotice } from './till.ts'

/** Money that a cashier saw come, and whatever may befall its order before the sale is made. */

const shop = useShop()
/**
 * Made without a shop, so a new page stays blank until a step takes it there.
 */
const open = useBrowser()

test('a confirmed QRIS payment is still on its order after a crash, also at another till', async () => {
  await shop.sendCommand('settings.update', { requireShift: false })
  await shop.upsert('items', { id: 'soto', name: 'Soto', price: 50_000, active: true, trackStock: false })
  const { page, context } = await open(KEEPS_PROGRAM)
  await connect(page, shop)
  await waitForProgram(page)
  // Listening starts before the taps, for a write that came earlier would be missed.
  const written = waitForWrite(page)
  for (const _guest of [1, 2]) await tapItem(page, 'Soto')
  await written
  await page.getByRole('button', { name: /^Charge/ }).click()
  await page.getByLabel('Amount received').fill('50000')
  await page.locator('.method[data-id="qris"]').click()
  await page.getByText('Payment verified').click()
  await page.getByRole('button', { name: /^Payment received/ }).click()
  // No wait for storage comes between the confirmation and the crash, unlike after the taps above.
  await crashPage(page)

  const again = await context.newPage()
  await again.goto(shop.url)
  // Clearing must not throw away an order that has money on it; the page answers with the amount
  // and a way back to the payment.
  await again.getByRole('button', { name: 'Clear' }).click()
  await again.getByText(/^Rp\s50.000 has come for this order/).waitFor()
  await confirm(again, 'Open the payment')
  await again.getByRole('button', { name: /^Confirm payment Rp\s50.000/ }).waitFor()
  await again.getByRole('button', { name: 'Close' }).click()
  await confirm(again, 'Leave payment')
  await again.getByRole('button', { name: 'Save', exact: true }).click()
  await again.getByLabel('Name').fill('Table 1')
  await confirm(again, 'Save')
  await waitForNotice(again, 'Ticket saved')

  const { page: other } = await open()
  await connect(other, shop)
  await goTo(other, 'Tickets & tables')
  await other.getByRole('button', { name: 'Resume' }).click()
  await other.getByText(/^Paid Rp\s50.000 · Rp\s50.000 left/).waitFor()
  await other.getByRole('button', { name: /^Charge/ }).click()
  await confirm(other, /^Confirm payment/)
  // Gives undefined while no sale has arrived, which lets the poll try again. The order of the
  // payments counts as well.
  const paid = async () => (await shop.state()).sales[0]?.payments.map(({ methodId, amount }) => [methodId, amount])
  await expect.poll(paid).toEqual([
    ['qris', 50_000],
    ['cash', 50_000],
  ])
})
