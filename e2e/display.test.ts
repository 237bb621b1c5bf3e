import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { useBrowser } from './browser.ts'
import { useShop } from './shop.ts'
import { confirm, connect, goTo, tapItem } from './till.ts'

/** A customer's phone beside the till: what it shows, and that it opens nothing else. */

const shop = useShop()
const open = useBrowser()

const PICTURE =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAQAAAC1HAwCAAAAC0lEQVR42mNk+A8AAQUBAScY42YAAAAASUVORK5CYII='

async function openTill(): Promise<Page> {
  await shop.order('settings.update', { requireShift: false, businessName: 'Warung Senja', receiptLanguage: 'id' })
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
  const { page } = await open({ viewport: { width: 390, height: 844 } })
  await page.goto(`${shop.url}?mode=display`)
  await page.getByLabel('Pairing code').fill(code)
  await page.getByRole('button', { name: 'Pair' }).click()
  await page.getByText('Selamat datang').waitFor()
  return page
}

test('a phone is paired by a code, follows a sale from the first tap to the change, and is sent away', async () => {
  const till = await openTill()
  const phone = await pair(till)
  await goTo(till, 'Till')
  await tapItem(till, 'Es teh')
  await phone.getByRole('listitem').getByText('Es teh').waitFor()
  await till.getByRole('button', { name: /^Charge/ }).click()
  await till.locator('.method[data-id="code"]').click()
  await phone.getByRole('img', { name: 'QRIS' }).waitFor()
  await phone.getByText('Pembayaran: QRIS Senja').waitFor()
  await till.getByRole('button', { name: 'Back' }).click()
  await till.getByRole('button', { name: 'Cash' }).click()
  await till.getByRole('button', { name: /^Rp\s50.000/ }).click()
  await confirm(till, 'Confirm payment')
  await phone.getByText('Terima kasih!').waitFor()
  expect((await phone.getByRole('main').innerText()).split(/\s+/).join(' ')).toContain('Kembalian Rp 40.000')

  // Its key opens what the till shows, and nothing of the shop.
  const key = await phone.evaluate(() => localStorage.getItem('tobrena-display-token'))
  const state = await fetch(new URL('api/bootstrap', shop.url), { headers: { authorization: `Bearer ${key}` } })
  expect(state.status).toBe(401)

  await confirm(till, 'New sale')
  await goTo(till, 'This device')
  await till.getByRole('button', { name: 'Disconnect' }).click()
  await phone.getByText('Layar ini sudah diputus dari kasir.').waitFor()
})
