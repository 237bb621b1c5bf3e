/*
 * Drives a till and a customer's phone as two browser pages against one shop, and checks that the
 * phone follows what happens at the till. The first two tests prepare shop and till through
 * `openTill`, the last signs in a manager instead; then `pair` links a phone, which needs a till
 * that is already in use. Till texts are matched in English and phone texts in Indonesian, the
 * receipt language set here. Changes reach the phone a moment after the till, so the checks there
 * wait for a text or poll.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { KEEPS_PROGRAM, useBrowser, waitForProgram } from './browser.ts'
import { useShop } from './shop.ts'
import { confirm, connect, enrol, goTo, tapItem, unlock, waitForNotice } from './till.ts'

/** A customer's phone beside the till: what it shows, and that it opens nothing else. */

const shop = useShop()
const open = useBrowser()

/**
 * A data URL carries the whole image in its own text, so the payment method has a picture without
 * any file or request.
 */
const PICTURE =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAQAAAC1HAwCAAAAC0lEQVR42mNk+A8AAQUBAScY42YAAAAASUVORK5CYII='

async function openTill(): Promise<Page> {
  // Stored before the page opens, so the till starts with these settings. No shift is required,
  // which lets the tests sell straight away.
  await shop.sendCommand('settings.update', {
    requireShift: false,
    businessName: 'Warung Senja',
    receiptLanguage: 'id',
  })
  await shop.upsert('items', { id: 'tea', name: 'Es teh', price: 10_000, active: true, trackStock: false })
  await shop.upsert('paymentMethods', { id: 'code', name: 'QRIS Senja', type: 'qris', active: true, qrImage: PICTURE })
  const { page } = await open()
  await connect(page, shop)
  return page
}

/** Types the code of the till into a phone. */
async function pair(till: Page): Promise<Page> {
  await goTo(till, 'This device')
  await till.getByRole('button', { name: 'Pair a display' }).click()
  const code = await till.locator('.enroll-typed').innerText()
  const { page } = await open({ viewport: { width: 390, height: 844 }, ...KEEPS_PROGRAM })
  await page.goto(`${shop.url}?mode=display`)
  await page.getByLabel('Pairing code').fill(code)
  await page.getByRole('button', { name: 'Pair' }).click()
  // The greeting is the sign that the pairing went through; callers go on to work at the till as
  // soon as this returns.
  await page.getByText('Selamat datang').waitFor()
  return page
}

test('a paired customer display shows a sale from the first item to the change, until it is disconnected', async () => {
  const till = await openTill()
  const phone = await pair(till)
  await goTo(till, 'Till')
  await tapItem(till, 'Es teh')
  await phone.getByRole('listitem').getByText('Es teh').waitFor()
  await till.getByRole('button', { name: /^Charge/ }).click()
  await till.locator('.method[data-id="code"]').click()
  await phone.getByRole('img', { name: 'QRIS' }).waitFor()
  await phone.getByText('Pembayaran: QRIS Senja').waitFor()
  // The QRIS payment is shown but not confirmed. The same sale goes back to the choice of method
  // and ends in cash.
  await till.getByRole('button', { name: 'Back' }).click()
  await till.getByRole('button', { name: 'Cash' }).click()
  await till.getByRole('button', { name: /^Rp\s50.000/ }).click()
  await confirm(till, 'Confirm payment')
  await phone.getByText('Terima kasih!').waitFor()
  // One tea of 10.000 paid with a note of 50.000 leaves 40.000. Splitting on `\s+` turns line
  // breaks and non-breaking spaces into plain ones, so label and amount can be compared as one
  // string.
  expect((await phone.getByRole('main').innerText()).split(/\s+/).join(' ')).toContain('Kembalian Rp 40.000')

  // Its key opens what the till shows, and nothing of the shop.
  const key = await phone.evaluate(() => localStorage.getItem('tobrena-display-token'))
  // Sends the phone's own token to the API from outside the browser. A 401 means that the token is
  // of no use for reading the shop's state.
  const state = await fetch(new URL('api/bootstrap', shop.url), { headers: { authorization: `Bearer ${key}` } })
  expect(state.status).toBe(401)

  await confirm(till, 'New sale')
  await goTo(till, 'This device')
  await till.getByRole('button', { name: 'Disconnect' }).click()
  await phone.getByText('Layar ini sudah diputus dari kasir.').waitFor()
})

test('a customer display shows the QRIS code of a payment, and takes the signature for a room', async () => {
  await shop.request('POST', 'api/provider/connect', {})
  await shop.sendCommand('account.open', { id: 'villa', kind: 'folio', label: 'Villa 3' })
  // These 450.000 are the balance that the phone has to show when the guest signs at check-out.
  await shop.sendCommand('account.post', { accountId: 'villa', amount: 450_000, reference: 'night' })
  const till = await openTill()
  const phone = await pair(till)
  await goTo(till, 'Till')
  await tapItem(till, 'Es teh')
  await till.getByRole('button', { name: /^Charge/ }).click()
  await till.locator('.method[data-id="qris-live"]').click()
  await confirm(till, 'Confirm payment')
  const code = till.getByRole('img', { name: 'Dynamic QRIS to pay' }).locator('path')
  const drawn = await code.getAttribute('d')
  // Compares the drawn path itself, not just that some code is there: both screens must show the
  // very same QR. Polling gives the phone time to catch up with the till.
  await expect.poll(() => phone.locator('.display-qr path').getAttribute('d')).toBe(drawn)
  await till.getByRole('button', { name: 'Request cancellation' }).click()
  await till.getByText('QR cancelled').waitFor()
  // Nobody pays a code that was given up.
  await phone.locator('.display-qr').waitFor({ state: 'detached' })
  await till.getByRole('button', { name: 'Back' }).click()
  await till.getByRole('dialog').getByRole('button', { name: 'Close' }).click()
  await phone.getByText('Pesanan Anda').waitFor()

  await goTo(till, 'Folios')
  await till.getByRole('button', { name: /^Villa 3/ }).click()
  await confirm(till, 'Check-out')
  await confirm(till, 'Customer signature')
  await till.getByText('The customer is signing on their screen.').waitFor()
  await phone.getByText('Rp 450.000').first().waitFor()
  // Confirms with an empty box first, which must be refused with a hint. The click on the canvas
  // afterwards leaves the mark that makes the second try count.
  await phone.getByRole('button', { name: 'Konfirmasi' }).click()
  await phone.getByText('Tanda tangani dulu di dalam kotak.').waitFor()
  await phone.locator('canvas').click({ position: { x: 60, y: 40 } })
  await phone.getByRole('button', { name: 'Konfirmasi' }).click()
  await waitForNotice(till, 'Signature kept on this till')
  // Once the signature is taken, the phone returns to the current order without anyone touching
  // it.
  await phone.getByText('Pesanan Anda').waitFor()
})

test('a customer display that reloads offline waits for the till, and continues once it is online again', async () => {
  await shop.sendCommand('settings.update', {
    requireShift: false,
    businessName: 'Warung Senja',
    receiptLanguage: 'id',
  })
  await shop.hire('Dewi', { role: 'manager' })
  const { page: till } = await open()
  await till.goto(shop.url)
  await enrol(till, shop)
  await unlock(till, 'Dewi')
  const phone = await pair(till)
  // Has to come before the phone goes offline: the reload below can only work with a program that
  // the phone already holds.
  await waitForProgram(phone)
  // A customer's phone has no room for a till.
  const kept = await phone.evaluate(async () => {
    // Opens every cache of this origin and counts the stored requests of all of them together, so
    // a program split over several caches can't slip under the limit.
    const opened = await Promise.all((await caches.keys()).map((name) => caches.open(name)))
    return (await Promise.all(opened.map((cache) => cache.keys()))).flat().length
  })
  expect(kept).toBeLessThan(6)
  await phone.context().setOffline(true)
  // With the network off, the page and the name of the business both have to come from what the
  // phone kept.
  await phone.reload()
  await phone.getByText('Menunggu kasir…').waitFor()
  await phone.getByText('Warung Senja').waitFor()
  await phone.context().setOffline(false)
  // No second reload and no new code: the page must find the till again by itself.
  await phone.getByText('Selamat datang').waitFor()
})
