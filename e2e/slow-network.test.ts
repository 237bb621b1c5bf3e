import { expect, test } from 'vitest'
import { useBrowser } from './browser.ts'
import { useShop } from './shop.ts'
import { enrol, unlock } from './till.ts'

const shop = useShop()
const open = useBrowser()

test('a new device answers while the rest of the program is still on its way, and after the network broke off', async () => {
  const { page } = await open()
  let arrives = () => {}
  const coming = new Promise<void>((resolve) => {
    arrives = resolve
  })
  let asked = 0
  await page.route(/assets\/shop-/, async (route) => {
    asked += 1
    if (asked === 1) return route.abort()
    await coming
    return route.continue()
  })
  await page.goto(shop.url)
  await page.getByLabel('Workspace access key').fill(shop.ownerKey)
  await page.getByRole('button', { name: /^Connect this device/ }).click()
  await expect.poll(() => asked).toBe(2)
  expect(await page.getByLabel('Workspace access key').inputValue()).toBe(shop.ownerKey)
  arrives()
  await page.getByText('Open the till to start selling').waitFor()
})

test('a till shows its lock before the program is there, and takes a PIN and a language meanwhile', async () => {
  await shop.hire('Ana', { role: 'owner' })
  const { page } = await open({ serviceWorkers: 'block' })
  await page.goto(shop.url)
  await enrol(page, shop)
  await page.getByRole('heading', { name: 'Till locked' }).waitFor()
  let arrives = () => {}
  const coming = new Promise<void>((resolve) => {
    arrives = resolve
  })
  await page.route(/assets\/program-/, async (route) => {
    await coming
    return route.continue()
  })
  await page.reload()
  await page.getByLabel('Language').selectOption('fr')
  await unlock(page, 'Ana')
  arrives()
  await page.getByText('Ouvrez la caisse').first().waitFor()
})
