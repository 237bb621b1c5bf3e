/*
 * Takes payments on a till page while the test plays the customer at a simulated provider, then
 * checks both the page and the sales stored by the shop. A payment usually goes from the page to a
 * provider request, which actAsCustomer settles through the shop's API, and the page has to react
 * without a tap. Each test prepares the items and settings it needs, through openTill or by its
 * own commands. Since actAsCustomer acts on the latest request, a test must wait until the right
 * one exists.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { MEDIA_CACHE } from '../web/device/updates/offline-worker.ts'
import { KEEPS_PROGRAM, useBrowser, waitForProgram } from './browser.ts'
import { createProviderClient } from './provider.ts'
import { useShop } from './shop.ts'
import { confirm, connect, goTo, receiptText, tapItem, waitForNotice } from './till.ts'

/** Money that a provider confirms: the customer's phone, and what is left when something went wrong. */

const shop = useShop()
const open = useBrowser()

const { connect: connectProvider, actAsCustomer } = createProviderClient(shop)

/**
 * Counts sales, not payment rows: a bill split into two payments by the same method counts once.
 */
const salesBy = async (methodId: string) =>
  (await shop.state()).sales.filter(({ payments }) => payments.some((row) => row.methodId === methodId)).length

const PICTURE =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAQAAAC1HAwCAAAAC0lEQVR42mNk+A8AAQUBAScY42YAAAAASUVORK5CYII='

/**
 * The provider, settings and item are in place before the page connects, so the till finds them
 * when it starts. Repeated calls reuse the id 'tea' and so do not add a second Es teh.
 */
async function openTill(device?: Parameters<typeof open>[0]): Promise<Page> {
  await connectProvider()
  await shop.sendCommand('settings.update', { requireShift: false })
  await shop.upsert('items', { id: 'tea', name: 'Es teh', price: 10_000, active: true, trackStock: false })
  const { page } = await open(device)
  await connect(page, shop)
  return page
}

async function charge(page: Page, method: string): Promise<void> {
  await tapItem(page, 'Es teh')
  await page.getByRole('button', { name: /^Charge/ }).click()
  await page.locator(`.method[data-id="${method}"]`).click()
  await confirm(page, 'Confirm payment')
}

test('a sale completes by itself after the customer paid its QRIS code', async () => {
  const page = await openTill()
  // As on an iPad, which says nothing before a tap had it speak.
  await page.evaluate(() => {
    // Turns true at the first speak call made during a click and stays true. Text from earlier
    // calls is dropped, so the later announcement, which no tap triggers, is recorded only if the
    // page had already spoken inside a tap.
    let speaks = false
    speechSynthesis.speak = ({ text }) => {
      // The global event is the one being handled right now, and is undefined when speak is called
      // from a timer or a network answer.
      speaks ||= event?.type === 'click'
      if (speaks) document.body.dataset.said = text
    }
  })
  await charge(page, 'qris-live')
  await page.getByRole('img', { name: 'Dynamic QRIS to pay' }).waitFor()
  // Nobody leaves while the code can be paid.
  await page.locator('[data-psp="close"]').click()
  await waitForNotice(page, 'still waiting for the provider')
  await actAsCustomer('pay')
  await page.getByText('Payment complete').waitFor()
  const said = await page.evaluate(() => document.body.dataset.said)
  // The \s also accepts a no-break space between the currency and the amount.
  expect(said).toMatch(/^QRIS payment received, Rp\s10.000$/)
  expect(await receiptText(page)).toContain('QRIS Rp 10.000 Ref. INV-')
  await expect.poll(() => salesBy('qris-live')).toBe(1)
})

test('leaving a partly paid bill shows a warning, and keeps the confirmed payment', async () => {
  const page = await openTill()
  // A locator is looked up again at each use, so this means whichever dialog is last in the page
  // at that moment, not the one open now.
  const sheet = page.getByRole('dialog').last()
  for (const _guest of [1, 2]) await tapItem(page, 'Es teh')
  await page.getByRole('button', { name: /^Charge/ }).click()
  await page.getByRole('button', { name: 'Split bill' }).click()
  await confirm(page, 'Create 2 payments')
  // Two teas make 20.000, so each half is 10.000. Both halves get the provider's method before the
  // single confirmation that starts the first code.
  for (const id of ['1', '2']) {
    await page.locator(`[data-action="pay-row"][data-id="${id}"]`).click()
    await page.locator('.method[data-id="qris-live"]').click()
  }
  await confirm(page, 'Confirm payment')
  const code = page.getByRole('img', { name: 'Dynamic QRIS to pay' })
  await code.waitFor()
  await actAsCustomer('pay')
  // Attached is enough here, as the confirmed row may be in the page without being visible.
  await page.getByText('✓ Confirmed by the provider').waitFor({ state: 'attached' })
  await code.waitFor()
  // The second code has to be requested by now. Otherwise the latest request would still be the
  // first one, which is already paid.
  await actAsCustomer('refuse')
  await page.getByText('Payment failed').waitFor()
  await page.getByRole('button', { name: 'Back' }).click()
  await sheet.getByRole('button', { name: 'Close' }).click()
  await page.getByText(/^Rp\s10.000 of this order is confirmed/).waitFor()
  await page.getByRole('button', { name: 'Leave payment' }).click()

  // A guest orders more meanwhile.
  await tapItem(page, 'Es teh')
  await page.getByRole('button', { name: /^Charge/ }).click()
  await waitForNotice(page, 'was already paid for this order')
  // The remainder must not open a new provider code by itself; the cashier chooses how to pay it.
  expect(await code.count()).toBe(0)
  await page.locator('.method[data-id="cash"]').click()
  await confirm(page, 'Confirm payment')
  await page.getByText('Payment complete').waitFor()
  const paid = async () => (await shop.state()).sales.at(-1)?.payments.map(({ methodId, amount }) => [methodId, amount])
  // Three teas cost 30.000. The confirmed 10.000 stays on the sale, which leaves 20.000 for cash.
  await expect.poll(paid).toEqual([
    ['qris-live', 10_000],
    ['cash', 20_000],
  ])
})

test('a cancelled payment that succeeds later is listed until it is resolved', async () => {
  const page = await openTill()
  await charge(page, 'qris-live')
  await page.getByRole('button', { name: 'Request cancellation' }).click()
  await page.getByText('QR cancelled').waitFor()
  await page.getByRole('button', { name: 'Back' }).click()
  await page.getByRole('button', { name: 'Cash' }).click()
  await confirm(page, 'Confirm payment')
  await page.getByText('Payment complete').waitFor()
  // The cash sale asked nothing of the provider, so the latest request is still the cancelled
  // code. Paying it now means the customer has paid twice.
  await actAsCustomer('pay')
  await page.reload()
  await page.getByRole('button', { name: '1 payment to reconcile' }).click()
  await page.getByRole('button', { name: /^Resolve · Live QRIS · Rp 10.000/ }).click()
  await page.getByRole('button', { name: 'Returned to the customer' }).click()
  await page.getByLabel('Note').fill('Paid in cash already')
  await page.getByRole('button', { name: 'Save resolution' }).click()
  await page.getByText('No payment to reconcile').waitFor()
})

test('a transfer without proof is listed on the payments page until a photo is added', async () => {
  await shop.sendCommand('settings.update', { requireShift: false })
  await shop.upsert('items', { id: 'tea', name: 'Es teh', price: 10_000, active: true, trackStock: false })
  const lines = [{ itemId: 'tea', quantity: 1 }]
  // These sales go straight to the shop without a photo: three times 10.000 gives the 30.000
  // listed below, and 20.000 once T-2 has its proof.
  for (const number of ['T-1', 'T-2', 'T-3']) {
    await shop.sendCommand('sale.complete', { number, lines, payments: [{ methodId: 'transfer', amount: 10_000 }] })
  }
  const { page } = await open()
  await connect(page, shop, 'console')
  await goTo(page, 'Payments')
  await page.getByRole('button', { name: 'Transfers without proof: 3 · Rp 30.000' }).click()
  await page.getByRole('button', { name: /^T-2/ }).click()
  // The wait starts before the click, because a file chooser that opens earlier would be missed.
  const chosen = page.waitForEvent('filechooser')
  await page.getByRole('dialog').getByRole('button', { name: 'Add photo' }).click()
  await (await chosen).setFiles('docs/till.png')
  await waitForNotice(page, 'Proof saved')
  await confirm(page, 'Close')
  await page.getByRole('button', { name: 'Transfers without proof: 2 · Rp 20.000' }).waitFor()
})

test('an offline till shows the shop’s QRIS image, and initials for an item without its photo', async () => {
  const missing = `media:${'0'.repeat(64)}`
  await shop.upsert('items', { id: 'juice', name: 'Jus jeruk', price: 15_000, trackStock: false, imageUrl: missing })
  await shop.upsert('paymentMethods', { id: 'code', name: 'QRIS Senja', type: 'qris', active: true, qrImage: PICTURE })
  const page = await openTill(KEEPS_PROGRAM)
  await waitForProgram(page)
  // The device stores the code's picture after its first sync.
  const photos = () => page.evaluate(async (name) => (await (await caches.open(name)).keys()).length, MEDIA_CACHE)
  // Going offline sooner could cut off the download. The count of exactly one also shows that the
  // item's missing photo left no entry in the cache.
  await expect.poll(photos).toBe(1)
  await page.context().setOffline(true)
  await page.locator('.item-card', { hasText: 'Jus jeruk' }).locator('.item-initials').waitFor()
  await tapItem(page, 'Es teh')
  await page.getByRole('button', { name: /^Charge/ }).click()
  await page.locator('.method[data-id="code"]').click()
  // decode() rejects when the picture cannot be loaded or read, so this fails on a broken image
  // that a check for the element alone would let pass.
  await page.locator('.qris-code').evaluate((image: HTMLImageElement) => image.decode())
})
