/*
 * Takes new shops through their first setup and shows what a browser gets that can't run the till.
 * The long test sets up one shop on an Indonesian phone, exports its configuration from the
 * console and imports it into a second shop, whose prices must then come out alike. The last two
 * tests spoil the browser with an init script, which has to be added before the page is opened.
 */
import { expect, test } from 'vitest'
import { useBrowser } from './browser.ts'
import { useShop } from './shop.ts'
import { confirm, connect, goTo, tapItem } from './till.ts'

/**
 * Both shops keep their onboarding, since the setup itself is under test. They are separate so
 * that the import meets a shop with settings of its own.
 */
const first = useShop({ skipOnboarding: false })
const second = useShop({ skipOnboarding: false })
const open = useBrowser()

test('a shop that was set up on a phone can sell, and its configuration can be imported into another', async () => {
  const { page } = await open({ viewport: { width: 390, height: 844 }, hasTouch: true, locale: 'id-ID' })
  // `tap` needs the touch support switched on above. `exact` applies to plain names and is ignored
  // for patterns.
  const tap = (name: string | RegExp) => page.getByRole('button', { name, exact: true }).tap()
  await connect(page, first)
  await page.getByLabel('Nama usaha').fill('Warung Senja')
  await page.getByText('Kafe', { exact: true }).tap()
  await tap('Lanjut')
  await page.getByLabel('Nama depan').fill('Wayan')
  await page.getByLabel('PIN', { exact: true }).fill('2468')
  // One digit off on purpose: the form must stay on this step. Afterwards only the repeated PIN is
  // typed again.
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
  await page.getByRole('article').getByText('Tunai').first().waitFor()

  const office = await open()
  await connect(office.page, first, 'console')
  await goTo(office.page, 'Settings')
  await office.page.getByRole('button', { name: 'Customization' }).click()
  // The wait is set up first and awaited after the click, so the download can't be missed.
  const saved = office.page.waitForEvent('download')
  await office.page.getByRole('button', { name: 'Export configuration' }).click()
  const file = await (await saved).path()

  const other = await open()
  await connect(other.page, second, 'console')
  const next = () => other.page.getByRole('button', { name: 'Continue' }).click()
  await other.page.getByLabel('Business name').fill('Senja Dua')
  await next()
  // The browser's own back button must lead to the previous step with its answers still there, not
  // out of the setup.
  await other.page.goBack()
  expect(await other.page.getByLabel('Business name').inputValue()).toBe('Senja Dua')
  await next()
  // Escape asks before it throws the answers away.
  await other.page.keyboard.press('Escape')
  await other.page.getByRole('button', { name: 'Keep editing' }).click()
  await other.page.getByLabel('First name').fill('Made')
  await other.page.getByLabel('PIN', { exact: true }).fill('1357')
  await other.page.getByLabel('Confirm the PIN').fill('1357')
  await next()
  await other.page.getByText('Sample catalogue').click()
  await other.page.getByRole('button', { name: 'Finish' }).click()
  await goTo(other.page, 'Settings')
  await other.page.getByRole('button', { name: 'Customization' }).click()
  // The page opens the system's file dialog, which is caught here and given the file saved from
  // the first shop.
  const chosen = other.page.waitForEvent('filechooser')
  await other.page.getByRole('button', { name: 'Import configuration' }).click()
  await (await chosen).setFiles(file)
  // The dish is listed before anything is applied.
  await other.page.getByText('Nasi goreng').waitFor()
  await confirm(other.page, 'Apply')
  await other.page.getByText(/changes applied/).waitFor()
  await other.page.goto(second.url)
  await other.page.getByRole('button', { name: 'Open the till' }).click()
  await tapItem(other.page, 'Nasi goreng')
  // 45.000 with the same charges.
  await other.page.getByRole('button', { name: /^Charge.*54\.450/ }).waitFor()

  await goTo(other.page, 'Tickets & tables')
  await other.page.getByText('Floor', { exact: true }).first().click()
  await other.page.getByRole('button', { name: 'Switch it on in the settings' }).click()
  // The link must lead to the very switch that was meant, with the focus already on it.
  await other.page.locator('[data-plugin-switch="restaurant"]:focus').waitFor()
})

test('a browser that is too old shows which version the till needs', async () => {
  const { page } = await open({ locale: 'id-ID' })
  // An init script runs before the page's own scripts on each navigation, so it holds for both
  // addresses in the loop.
  await page.addInitScript('delete Array.prototype.toSorted')
  for (const mode of ['', '?mode=display']) {
    await page.goto(first.url + mode)
    // Anchored at both ends, and the dot matches no line break: the message has to be all that the
    // page shows.
    expect(await page.locator('body').innerText()).toMatch(/^Browser ini masih versi lama\. .*16\.4.*baru\.$/)
  }
})

test('a browser that blocks storage shows how to allow it', async () => {
  const { page } = await open({ locale: 'id-ID' })
  await page.addInitScript(() => {
    const refuse = () => {
      throw new DOMException('The operation is insecure.', 'SecurityError')
    }
    // Patched on the prototype, which covers the browser's `indexedDB` object too.
    IDBFactory.prototype.open = refuse
    Object.assign(globalThis, { BroadcastChannel: refuse })
    // `localStorage` has a getter and no setter, so it must be redefined instead of assigned.
    // Merely reading it then throws.
    Object.defineProperty(globalThis, 'localStorage', { get: refuse })
  })
  await page.goto(first.url)
  await page.waitForLoadState('networkidle')
  await page.getByText('Izinkan cookie').waitFor()
})
