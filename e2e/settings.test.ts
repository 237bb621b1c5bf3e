/*
 * Changes settings the way an owner does, on a large screen and on a phone, and checks them where
 * they take effect. The first test creates an employee, a role, a service charge and receipt
 * texts, then rings up a sale on a newly enrolled till that must show them. The second leaves a
 * half-filled form to create a customer and returns to it. Both use one shop, and the steps of the
 * first depend on each other.
 */
import { beforeAll, expect, test } from 'vitest'
import { useBrowser } from './browser.ts'
import { PIN, useShop } from './shop.ts'
import { confirm, connect, enrol, goTo, openShift, receiptText, tapItem, unlock } from './till.ts'

const shop = useShop()
const open = useBrowser(shop)

beforeAll(() => shop.upsert('items', { id: 'kopi', name: 'Kopi', price: 20_000, trackStock: false }))

test('a new role, service charge and receipt text in the settings apply to the next sale', async () => {
  const { page } = await open()
  const tap = (name: string | RegExp) => page.getByRole('button', { name }).click()
  await connect(page, shop)
  // Nobody could open a shift yet.
  await tap('Create a staff member')
  await page.getByLabel('Name').fill('Ayu')
  await page.getByLabel('PIN (4 to 8 digits)').fill(PIN)
  await confirm(page, 'Save')
  // The question for the opening cash shows that the new employee was accepted and can start a
  // shift.
  await page.getByLabel('Opening cash').waitFor()

  await page.goto(`${shop.url}console`)
  await goTo(page, 'Settings')
  await tap('Employees')
  await tap('New role')
  // The new role starts from the rights of a cashier and gets its own name, under which it is
  // assigned to Ayu below.
  await page.getByRole('dialog').getByRole('button', { name: 'Cashier' }).click()
  await page.getByLabel('Name').fill('Evening cashier')
  await confirm(page, 'Save')
  await tap(/^Ayu/)
  await page.getByLabel('Role', { exact: true }).selectOption('Evening cashier')
  await confirm(page, 'Save')
  await page.getByRole('button', { name: 'Ayu Evening cashier' }).waitFor()

  await tap('Taxes and fiscal receipt')
  // 10 percent on a Kopi of Rp 20.000 adds Rp 2.000, so the charge button of the till must later
  // read 22.000.
  await page.getByLabel('Service charge (%)').fill('10')
  await page.keyboard.press('Enter')
  await page.getByText('Saved', { exact: true }).waitFor()

  // The phone runs in Indonesian, so its labels differ from those on the large screen, while the
  // settings are the same ones.
  const phone = await open({ viewport: { width: 390, height: 844 }, hasTouch: true, locale: 'id-ID' })
  await connect(phone.page, shop, 'console')
  await phone.page.getByRole('button', { name: 'Lainnya' }).tap()
  await phone.page.locator('[data-family="settings"]').tap()
  const choose = (name: RegExp) => phone.page.locator('.settings-nav').getByRole('button', { name }).tap()
  await choose(/^Umum/)
  // Typed but not yet saved, so that the redraw caused by the switch has something to lose.
  await phone.page.getByLabel('Nama usaha').fill('Warung Ayu')
  // A switch applies at once and draws the page again, around what is being typed.
  await phone.page.getByText('Izinkan stok minus').tap()
  await phone.page.getByText('Tersimpan', { exact: true }).waitFor()
  expect(await phone.page.getByLabel('Nama usaha').inputValue()).toBe('Warung Ayu')
  // The way back from that switch doesn't lie over the next button.
  await phone.page.getByRole('button', { name: 'Simpan' }).tap({ timeout: 3_000 })
  await phone.page.getByText('Pengaturan disimpan.').waitFor()
  await phone.page.locator('.app-bar-leading').tap()
  await choose(/^Struk/)
  await phone.page.getByLabel('Teks bawah struk').fill('Sampai besok!')
  // Nothing typed is lost by a tap on the way back.
  await phone.page.locator('.app-bar-leading').tap()
  // The way back first asks, and choosing to go on editing must leave the text in place to be
  // saved.
  await phone.page.getByRole('button', { name: 'Lanjut mengedit' }).tap()
  await phone.page.getByRole('button', { name: 'Simpan' }).tap()
  // The notice of the earlier save may still be on screen, so the last one is awaited.
  await phone.page.getByText('Pengaturan disimpan.').last().waitFor()
  // The till below is enrolled afterwards, so the shop must have the text by now.
  await expect.poll(async () => (await shop.state()).settings.receiptFooter).toBe('Sampai besok!')

  const till = await open()
  await enrol(till.page, shop)
  await unlock(till.page, 'Ayu')
  await openShift(till.page, 0)
  await tapItem(till.page, 'Kopi')
  await till.page.getByRole('button', { name: /^Charge.*22\.000/ }).click()
  await confirm(till.page, 'Confirm payment')
  // Both texts come from the phone. The pattern allows other lines between them, but the name has
  // to come first.
  expect(await receiptText(till.page)).toMatch(/Warung Ayu[\s\S]*Sampai besok!/)
})

test('the form of a delivery platform can create the customer that it needs', async () => {
  const { page } = await open()
  const tap = (name: string | RegExp) => page.getByRole('button', { name }).click()
  await connect(page, shop, 'console')
  await goTo(page, 'Settings')
  await tap(/^Order types/)
  await tap('Add GoFood')
  await page.getByRole('button', { name: 'GoFood', exact: true }).click()
  await page.getByLabel('Commission (%)').fill('20')
  // Like the commission, this is set before the customer is created, so both must survive the
  // detour.
  await page.getByLabel('Active', { exact: true }).check()
  // Whoever thinks again is back at the form, with all that stands in it.
  for (const choice of ['Cancel', 'Save']) {
    // Cancel goes first and Save second, and both must lead back to the form. Nothing is typed in
    // the dialog, so it has to be ready to save as it opens.
    await tap('Create a customer')
    await page.getByRole('dialog', { name: 'Add · Customer' }).getByRole('button', { name: choice }).click()
  }
  expect(await page.getByLabel('Commission (%)').inputValue()).toBe('20')
  await confirm(page, 'Save')
  // The switch is on, so the platform was saved as active and with a customer.
  await page.getByRole('switch', { name: 'Active GoFood', checked: true }).waitFor()
})
