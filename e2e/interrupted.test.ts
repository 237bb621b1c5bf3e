import { expect, test } from 'vitest'
import { useBrowser } from './browser.ts'
import { useShop } from './shop.ts'
import { connect, createScanner, goTo } from './till.ts'

const shop = useShop()
const open = useBrowser(shop)

test('closing a changed form asks first, and keeps the input if editing continues', async () => {
  const { page } = await open()
  await connect(page, shop, 'console')
  await goTo(page, 'Catalog')
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
  const name = page.getByLabel('Item name', { exact: true })
  const asked = page.getByRole('dialog', { name: 'Discard changes?' })

  await press('Item')
  await page.keyboard.press('Escape')
  await page.locator('.modal').waitFor({ state: 'detached' })

  await press('Item')
  await name.fill('Es teler')
  const ways = {
    Escape: () => page.keyboard.press('Escape'),
    'the cross': () => page.locator('.modal-head').getByRole('button', { name: 'Close' }).click(),
    'the Back of the browser': () => page.goBack(),
  }
  for (const [way, leave] of Object.entries(ways)) {
    await leave()
    await asked.waitFor()
    // Back to it by the same key, or by the button that says so.
    await (way === 'Escape' ? leave() : press('Keep editing'))
    await asked.waitFor({ state: 'detached' })
    expect(await name.inputValue(), way).toBe('Es teler')
  }
  // A scanner comes upon the price: the code finds its own field.
  const price = page.locator('#field-price')
  await price.fill('18.000')
  const scan = await createScanner(page)
  await scan('8991234500017')
  const code = page.locator('#field-barcode')
  expect([await price.inputValue(), await code.inputValue()]).toEqual(['18000', '8991234500017'])

  // Enter leads on, and saves nothing half done.
  await name.press('Enter')
  expect(await name.isVisible()).toBe(true)

  await page.keyboard.press('Escape')
  await press('Discard')
  await page.locator('.modal').waitFor({ state: 'detached' })
  await page.goBack()
  await page.getByRole('heading', { name: 'Overview' }).waitFor()
  expect(page.url()).toContain(shop.url)
})

test('quick changes in the settings are all saved, and a report date can be typed', async () => {
  const { page } = await open()
  await connect(page, shop, 'console')
  const cashSettings = async () => {
    await goTo(page, 'Settings')
    await page.getByRole('navigation', { name: 'Settings' }).getByRole('button', { name: /^Cash/ }).click()
  }
  await cashSettings()
  const switches = page.locator('[data-store-bill][role="switch"]')
  const before = await switches.evaluateAll((all) => all.map((one) => (one as HTMLInputElement).checked))
  expect(before.length).toBeGreaterThan(2)
  await switches.evaluateAll((all) => {
    for (const one of all.slice(0, 3)) (one as HTMLInputElement).click()
  })
  const now = () => switches.evaluateAll((all) => all.map((one) => (one as HTMLInputElement).checked))
  const turned = before.map((on, at) => (at < 3 ? !on : on))
  await expect.poll(now).toEqual(turned)
  await goTo(page, 'Catalog')
  await cashSettings()
  await expect.poll(now).toEqual(turned)

  await goTo(page, 'Reports')
  const from = page.getByLabel('From', { exact: true })
  await from.focus()
  await page.keyboard.type('02032025')
  await page.keyboard.press('Tab')
  expect(await from.inputValue()).toMatch(/^2025-0[23]-0[23]$/)
})

test('reloading a settings page with unsaved text asks first', async () => {
  const { page } = await open()
  await connect(page, shop, 'console')
  await goTo(page, 'Settings')
  await page.getByLabel('Business name').fill('Warung Senja')
  const question = page.waitForEvent('dialog')
  const reload = page.reload()
  await (await question).accept()
  await reload
})

test('the browser’s Back returns from a settings page to the list of settings on a phone', async () => {
  const { page } = await open({ viewport: { width: 390, height: 844 }, hasTouch: true })
  await connect(page, shop, 'console')
  await goTo(page, 'Settings')
  const cash = page.getByRole('button', { name: /^Cash/ })
  await cash.tap()
  await cash.waitFor({ state: 'hidden' })
  await page.goBack()
  await cash.waitFor()
})
