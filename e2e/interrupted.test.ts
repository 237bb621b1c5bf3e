import { expect, test } from 'vitest'
import { useBrowser } from './browser.ts'
import { useShop } from './shop.ts'
import { connect, goTo } from './till.ts'

const shop = useShop()
const open = useBrowser(shop)

test('whoever is called away from a form loses no word of it', async () => {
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
  // Enter leads on, and saves nothing half done.
  await name.press('Enter')
  expect(await name.isVisible()).toBe(true)

  await page.keyboard.press('Escape')
  await press('Discard')
  await page.locator('.modal').waitFor({ state: 'detached' })
  await page.goBack()
  await page.getByRole('heading', { name: 'Catalog' }).waitFor({ state: 'detached' })
  expect(page.url()).toContain(shop.url)
})
