/*
 * Holds back or breaks chosen downloads, uses the page meanwhile, and checks that what was typed
 * or sold is still there once they come. Playwright routes do the holding: they wait for a promise
 * that the story resolves through `arrives`, or read a flag at each request. A route affects only
 * requests made after it is set, so its place before the first visit or after the enrolment
 * decides which load is slow.
 */
import { expect, test } from 'vitest'
import { useBrowser } from './browser.ts'
import { IS_PLAIN, useShop } from './shop.ts'
import { enrol, goTo, payCash, tapItem, unlock } from './till.ts'

const shop = useShop()
const open = useBrowser()

test('a new device keeps the typed access key while the program loads, and retries a failed download', async () => {
  const { page } = await open()
  // The resolver is kept outside the promise, so that the story can let the download go at a
  // moment of its choice.
  let arrives = () => {}
  const coming = new Promise<void>((resolve) => {
    arrives = resolve
  })
  let asked = 0
  await page.route(/assets\/shop-/, async (route) => {
    asked += 1
    // The first request fails and the next one waits, which separates the retry from its success.
    if (asked === 1) return route.abort()
    await coming
    return route.continue()
  })
  await page.goto(shop.url)
  await page.getByLabel('Workspace access key').fill(shop.ownerKey)
  await page.getByRole('button', { name: /^Connect this device/ }).click()
  // At two requests the retry has begun but is still held, so the key is read while the download
  // is missing.
  await expect.poll(() => asked).toBe(2)
  expect(await page.getByLabel('Workspace access key').inputValue()).toBe(shop.ownerKey)
  arrives()
  await page.getByText('Open the till to start selling').waitFor()
})

test('the lock screen accepts a PIN and a language before the program has loaded', async () => {
  // The given fields come last in `hire`, so this role replaces "cashier".
  await shop.hire('Ana', { role: 'owner' })
  // Without the second it begins, and has no workspace yet.
  for (const late of [/assets\/program-/, /assets\/shop-/]) {
    const { page } = await open()
    await page.goto(shop.url)
    await enrol(page, shop)
    await page.getByRole('heading', { name: 'Till locked' }).waitFor()
    let arrives = () => {}
    const coming = new Promise<void>((resolve) => {
      arrives = resolve
    })
    // Set after the enrolment, which needs the whole program; the reload is what meets the slow
    // file.
    await page.route(late, async (route) => {
      await coming
      return route.continue()
    })
    await page.reload()
    // True in the second round alone, where the program itself is not held: the PIN should meet
    // one that has already begun.
    if (late.test('assets/shop-')) await page.waitForFunction(() => 'TobrenaBack' in globalThis)
    await page.getByLabel('Language').selectOption('fr')
    await unlock(page, 'Ana')
    arrives()
    // The French text shows that both the language and the PIN were taken over.
    await page.getByText('Ouvrez la caisse').first().waitFor()
  }
})

test('a new till can sell before it has the older receipts, and gets them after a network failure', async ({
  skip,
}) => {
  // The simulated server takes no commands of an earlier time, and OLD-7 is sent as ten days old.
  skip(IS_PLAIN)
  await shop.hire('Budi', { role: 'owner' })
  await shop.sendCommand('settings.update', { requireShift: false })
  await shop.upsert('items', { id: 'kopi', name: 'Kopi', price: 15_000, trackStock: false })
  const at = new Date(Date.now() - 10 * 86_400_000).toISOString()
  const payments = [{ methodId: 'cash', amount: 15_000 }]
  const lines = [{ itemId: 'kopi', quantity: 1 }]
  await shop.sendCommand('sale.complete', { number: 'OLD-7', lines, payments }, { at })
  // Tills hold the days before the last sale.
  await shop.sendCommand('sale.complete', { number: 'NEW-8', lines, payments })
  const { page, context } = await open()
  // Requests for the state that carry `if-none-match` fail until this is true. The first one has
  // no such header and passes, so the till can start with a part of the receipts.
  let restComes = false
  await page.route(/api\/bootstrap/, (route) =>
    route.request().headers()['if-none-match'] && !restComes ? route.abort() : route.continue(),
  )
  await page.goto(shop.url)
  await enrol(page, shop)
  await unlock(page, 'Budi')
  await page.locator('.item-card').waitFor()
  await context.setOffline(true)
  await page.getByText("This device has today's receipts so far").waitFor()
  await tapItem(page, 'Kopi')
  await payCash(page)
  await context.setOffline(false)
  // Must be set before the reload, whose requests read it.
  restComes = true
  await page.reload()
  await unlock(page, 'Budi')
  await goTo(page, 'Receipts')
  await page.getByText('OLD-7').waitFor()
  // OLD-7, NEW-8 and the sale made offline.
  await expect.poll(async () => (await shop.receiptNumbers()).length).toBe(3)
})
