import type { Browser, Page } from 'playwright-core'
import { type ServedShop, serveShop } from '../served-client.ts'
import { measurePage } from './day-at-till.ts'
import { type Figures, median } from './figures.ts'
import { createOffice } from './office.ts'
import { ITEMS } from './past-commands.ts'
import { copyPastShop } from './past-shop.ts'
import { connect, measureClick, PHONE_NETWORK, pause, SLOWDOWN, SYNCED, slowDown, TABLET } from './tablet.ts'

/** Measurements that need a shop of their own: with many items, many customers, or a new device. */

const MANY_ITEMS = 5_000
const MANY_CUSTOMERS = 20_000

declare const waits: number[]

/** Stays open for all steps, since creating it takes longer than measuring. Each step measures once. */
interface MeasuredShop {
  step(): Promise<Figures>
  close(): Promise<void>
}

async function signIn(browser: Browser, shop: ServedShop): Promise<Page> {
  await createOffice(shop).sendCommand('settings.update', { onboarding: 'skipped' })
  return connect(await browser.newContext(TABLET), shop)
}

/** Slows the page down only while a step measures: a slowed page takes a core even while it waits. */
async function createMeasuredShop(
  page: Page,
  shop: ServedShop,
  measure: () => Promise<Figures>,
): Promise<MeasuredShop> {
  const session = await page.context().newCDPSession(page)
  const setRate = (rate: number) => session.send('Emulation.setCPUThrottlingRate', { rate })
  return {
    async step() {
      await setRate(SLOWDOWN)
      try {
        return await measure()
      } finally {
        await setRate(1)
      }
    },
    async close() {
      await page.context().close()
      await shop.close()
    },
  }
}

/** Median wait after each letter of two names and a number, typed as fast as people do. */
async function measureTyping(page: Page, field: string): Promise<number> {
  const times: number[] = []
  for (const text of ['sari w', 'nugroho', '081279']) {
    await page.locator(field).focus()
    await pause(1_000)
    await page.evaluate(() => waits.splice(0))
    for (const letter of text) {
      await page.keyboard.press(letter === ' ' ? 'Space' : letter)
      await pause(180)
    }
    times.push(...(await page.evaluate(() => waits)))
    await page.locator(field).fill('')
  }
  return median(times)
}

/** Opens a shop to measure a letter in the customer search, at the till and on the customers' page. */
async function openSearchShop(browser: Browser, client: string): Promise<MeasuredShop> {
  const shop = await serveShop(client, (folder) => copyPastShop(1, folder, ITEMS, MANY_CUSTOMERS))
  const page = await signIn(browser, shop)
  return createMeasuredShop(page, shop, async () => {
    await measurePage(page, 'customers')
    await page.locator('[data-action="choose-customer"]').first().click()
    const atTill = await measureTyping(page, '#customer-search')
    await page.locator('[data-action="close-modal"]').first().click()
    await page.locator('[data-action="navigate"][data-id="customers"]').first().click()
    const onPage = await measureTyping(page, '.customers-page input')
    return { atTill, onPage }
  })
}

/** Opens a shop to measure how long an item takes to save in the office, until its sheet is gone. */
async function openSavingShop(browser: Browser, client: string): Promise<MeasuredShop> {
  const shop = await serveShop(client, (folder) => copyPastShop(1, folder, MANY_ITEMS))
  const page = await signIn(browser, shop)
  await page.goto(`${shop.url}?mode=console`)
  await page.locator('[data-view="dashboard"] main').waitFor()
  await page.evaluate(() => {
    const button = document.body.appendChild(document.createElement('button'))
    Object.assign(button, { id: 'bench-go' })
    Object.assign(button.dataset, { action: 'navigate', id: 'catalog' })
    button.click()
  })
  let price = 20_000
  return createMeasuredShop(page, shop, async () => {
    await page.locator('[data-action="edit-entity"]').first().click()
    await page.locator('#modal-form [name="price"]').fill(String(price++))
    await pause(300)
    const saving = await measureClick(page, '#modal-form [type="submit"]', 'body:not(:has(#modal-form))')
    await page.locator(SYNCED).waitFor()
    return { saving }
  })
}

/** Opens a shop to measure how soon a new device shows the sign-in page, and how much it downloads for that. */
async function openNewDeviceShop(browser: Browser, client: string): Promise<MeasuredShop> {
  const shop = await serveShop(client)
  async function step(): Promise<Figures> {
    const context = await browser.newContext({ ...TABLET, locale: 'id-ID' })
    try {
      const page = await context.newPage()
      const session = await slowDown(page)
      await session.send('Network.enable')
      await session.send('Network.emulateNetworkConditions', PHONE_NETWORK)
      let bytes = 0
      session.on('Network.loadingFinished', ({ encodedDataLength }) => {
        bytes += encodedDataLength
      })
      await page.goto(shop.url, { waitUntil: 'commit' })
      const ready = await page.waitForFunction(
        () => document.querySelector('#login-form, [data-action="reconnect"], .launch button') && performance.now(),
        undefined,
        { polling: 'raf' },
      )
      return { load: Number(await ready.jsonValue()), bytes: bytes / 1_000 }
    } finally {
      await context.close()
    }
  }
  return { step, close: shop.close }
}

export const OWN_SHOPS = { load: openNewDeviceShop, saving: openSavingShop, search: openSearchShop }

export const OWN_LIMITS: ReadonlyArray<readonly [key: string, name: string, unit: string, limit?: number]> = [
  ['load', 'the first load, 1.5 Mbit/s and 300 ms away', 'ms', 3_000],
  ['bytes', 'what it downloads', 'kB'],
  ['saving', `an item is saved, with ${MANY_ITEMS}`, 'ms', 300],
  ['onPage', `a letter among ${MANY_CUSTOMERS} customers, on their page`, 'ms', 50],
  ['atTill', `a letter among ${MANY_CUSTOMERS} customers, at the till`, 'ms', 50],
]
