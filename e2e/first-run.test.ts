import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, inject, test } from 'vitest'
import { type ServedShop, serveShop } from '../dev/served-client.ts'
import { useBrowser } from './browser.ts'
import { confirm, goTo, tapItem } from './till.ts'

const open = useBrowser()
const shops: ServedShop[] = []

beforeAll(async () => {
  // One after the other: each reads where its journal is when it starts.
  for (const build of [inject('build'), inject('build')]) shops.push(await serveShop(build))
})
afterAll(() => Promise.all(shops.map((shop) => shop.close())))

async function signIn(page: Page, shop: ServedShop | undefined, path = ''): Promise<void> {
  await page.goto(`${shop?.url}${path}`)
  await page.locator('#field-token').fill(shop?.ownerKey ?? '')
  await page.locator('#login-form [type="submit"]').click()
}

test('a new owner sets up a café on a phone in Indonesian and sells, then opens a second shop with its setup', async () => {
  const [first, second] = shops
  const { page } = await open({ viewport: { width: 390, height: 844 }, hasTouch: true, locale: 'id-ID' })
  const tap = (name: string | RegExp) => page.getByRole('button', { name, exact: true }).tap()
  await signIn(page, first)
  await page.getByLabel('Nama usaha').fill('Warung Senja')
  await page.locator('.chip', { hasText: 'Kafe' }).tap()
  expect(await page.getByRole('radio', { name: 'Kafe Minuman' }).isChecked()).toBe(true)
  await tap('Lanjut')
  await page.getByLabel('Nama depan').fill('Wayan')
  await page.getByLabel('PIN', { exact: true }).fill('2468')
  await page.getByLabel('Konfirmasi PIN').fill('2469')
  await tap('Lanjut')
  await page.getByText('tidak sama').waitFor()
  await page.getByLabel('Konfirmasi PIN').fill('2468')
  await tap('Lanjut')
  await page.getByText('layanan 10%').tap()
  await tap('Selesai')

  await tap('Buka kasir')
  await tapItem(page, 'Espresso')
  await page.getByRole('button', { name: /^Bayar/ }).tap()
  // 25.000 and 10% service, then 10% PB1 on both.
  await page.getByRole('dialog').getByText('30.250').first().waitFor()
  await confirm(page, 'Konfirmasi pembayaran')
  await page.getByRole('article').getByText('Warung Senja').first().waitFor()

  const office = await open()
  await signIn(office.page, first, 'console')
  await goTo(office.page, 'Settings')
  await office.page.getByRole('button', { name: 'Customization' }).click()
  const saved = office.page.waitForEvent('download')
  await office.page.getByRole('button', { name: 'Export configuration' }).click()
  const file = await (await saved).path()

  const other = await open()
  await signIn(other.page, second, 'console')
  const next = () => other.page.getByRole('button', { name: 'Continue' }).click()
  await other.page.getByLabel('Business name').fill('Senja Dua')
  await next()
  await other.page.getByLabel('First name').fill('Made')
  await other.page.getByLabel('PIN', { exact: true }).fill('1357')
  await other.page.getByLabel('Confirm the PIN').fill('1357')
  await next()
  await other.page.getByText('Sample catalogue').click()
  await other.page.getByRole('button', { name: 'Finish' }).click()
  await goTo(other.page, 'Settings')
  await other.page.getByRole('button', { name: 'Customization' }).click()
  const chosen = other.page.waitForEvent('filechooser')
  await other.page.getByRole('button', { name: 'Import configuration' }).click()
  await (await chosen).setFiles(file)
  await other.page.getByText('Nasi goreng').waitFor()
  await confirm(other.page, 'Apply')
  await other.page.getByText(/changes applied/).waitFor()
  await other.page.goto(`${second?.url}`)
  await other.page.getByRole('button', { name: 'Open the till' }).click()
  await tapItem(other.page, 'Nasi goreng')
  // 45.000 with the same charges.
  await other.page.getByRole('button', { name: /^Charge.*54\.450/ }).waitFor()
})
