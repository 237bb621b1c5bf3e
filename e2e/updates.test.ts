import { setTimeout } from 'node:timers/promises'
import { beforeAll, expect, test } from 'vitest'
import { androidApp, callAndroid as inApp } from './android.ts'
import { useBrowser } from './browser.ts'
import { useShop } from './shop.ts'
import { enrol, goTo, tapItem, unlock } from './till.ts'

const shop = useShop()
const open = useBrowser(shop)
const PATIENCE = 90_000
let app: string

beforeAll(async () => {
  app = await androidApp()
  // Without this the till would ask for a shift before anything could be sold.
  await shop.sendCommand('settings.update', { requireShift: false })
  await shop.upsert('items', { id: 'kopi', name: 'Kopi', price: 15_000, trackStock: false })
  await shop.hire('Made', { role: 'manager' })
})

test('an app update waits for the cashier, and one that doesn’t start is undone, with the basket kept', async () => {
  // The app brings its files itself: a worker from the first, plain load would answer with the old ones.
  const { page, context } = await open({ serviceWorkers: 'block' })
  await context.addInitScript({ content: app })
  const published = { versionCode: 1441, versionName: '1.1441', notes: { en: ['Faster receipts'] } }
  await context.route('**/api/app/latest', async (route) => {
    // Nobody is told of a version whose notes aren't here yet.
    await setTimeout(1_000)
    await route.fulfill({ json: { bundle: published, releases: [published] } })
  })
  await page.goto(shop.url)
  await enrol(page, shop)
  await unlock(page, 'Made')
  await tapItem(page, 'Kopi')
  await goTo(page, 'This device')
  const checkNow = () => page.getByRole('button', { name: 'Check for updates' }).click()

  // Puts the new version where the app will fetch it, before the check is made.
  await inApp(page, ({ shelf }) => {
    shelf.client = { versionCode: 1441, versionName: '1.1441' }
  })
  await checkNow()
  // From here on the app has the files of the new version.
  await context.route('**/*.js', async (route) => {
    const response = await route.fetch()
    // The scripts carry their version as 1440. Rewriting it makes the reloaded page take itself
    // for 1441.
    await route.fulfill({ response, body: (await response.text()).replaceAll('1440', '1441') })
  })
  await page
    .getByRole('status')
    .filter({ hasText: 'Update 1.1441 ready' })
    .getByRole('button', { name: 'Apply' })
    .click()
  await unlock(page, 'Made')
  await page.getByRole('status').filter({ hasText: 'Updated to 1.1441' }).getByRole('button', { name: 'View' }).click()
  await page.getByRole('dialog').getByText('Faster receipts').waitFor()
  await page.getByRole('dialog').getByRole('button', { name: 'OK' }).click()

  // The route reads this same object at each request, so changing it in place is enough to
  // announce 1442. The notes stay as they were.
  Object.assign(published, { versionCode: 1442, versionName: '1.1442' })
  await inApp(page, ({ shelf, memory }) => {
    shelf.client = { versionCode: 1442, versionName: '1.1442', broken: true }
    // Shortens the time that the app gives a new version to start.
    memory.updates.patience = 1_000
  })
  await goTo(page, 'This device')
  await checkNow()
  await page.getByText('Update 1.1442 ready').first().waitFor()
  // Nobody works here now.
  await page.getByRole('button', { name: 'Lock' }).first().click()
  // The call can fail while the page is being replaced. An empty list then lets the poll try
  // again.
  const refused = () => inApp(page, ({ memory }) => memory.updates.refused).catch(() => [])
  await expect.poll(refused, { timeout: PATIENCE }).toEqual([1442])
  await unlock(page, 'Made')
  // The one Kopi of 15,000 is still in the basket after both updates.
  await page.getByRole('button', { name: /^Charge Rp.*15/ }).waitFor()
  // The texts of other languages may still be on their way.
  await context.unrouteAll({ behavior: 'ignoreErrors' })
})
