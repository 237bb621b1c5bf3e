import type { Browser, Page } from 'playwright-core'
import { type ServedShop, serveShop } from '../served-client.ts'
import { pageTime } from './day-at-till.ts'
import { type Figures, median } from './figures.ts'
import { createOffice } from './office.ts'
import { ITEMS } from './past.ts'
import { pastShop } from './past-shop.ts'
import { clickToSight, connect, PHONE, pause, SLOWER, SYNCED, slowDown, TABLET } from './tablet.ts'

/** What takes a shop of its own: many items, many customers, or a device that was never there before. */

const MANY_ITEMS = 5_000
const MANY_CUSTOMERS = 20_000

declare const waits: number[]

/** Making such a shop takes longer than measuring in it: it stays open, and each step measures once. */
interface OwnShop {
  step(): Promise<Figures>
  close(): Promise<void>
}

async function signedIn(browser: Browser, shop: ServedShop): Promise<Page> {
  await createOffice(shop).order('settings.update', { onboarding: 'skipped' })
  return connect(await browser.newContext(TABLET), shop)
}

/** The page is slow only while it is measured: it would go on taking a core while it waits. */
async function inPage(page: Page, shop: ServedShop, measure: () => Promise<Figures>): Promise<OwnShop> {
  const session = await page.context().newCDPSession(page)
  const setRate = (rate: number) => session.send('Emulation.setCPUThrottlingRate', { rate })
  return {
    async step() {
      await setRate(SLOWER)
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

/** Each letter of some names and a number, as fast as people type, until the page shows who it leaves. */
async function letterTime(page: Page, field: string): Promise<number> {
  const waited: number[] = []
  for (const words of ['sari w', 'nugroho', '081279']) {
    await page.locator(field).focus()
    await pause(1_000)
    await page.evaluate(() => waits.splice(0))
    for (const letter of words) {
      await page.keyboard.press(letter === ' ' ? 'Space' : letter)
      await pause(180)
    }
    waited.push(...(await page.evaluate(() => waits)))
    await page.locator(field).fill('')
  }
  return median(waited)
}

/** How long a letter takes in the search for a customer: at the till, and on their page. */
async function searchShop(browser: Browser, client: string): Promise<OwnShop> {
  const shop = await serveShop(client, (folder) => pastShop(1, folder, ITEMS, MANY_CUSTOMERS))
  const page = await signedIn(browser, shop)
  return inPage(page, shop, async () => {
    await pageTime(page, 'customers')
    await page.locator('[data-action="choose-customer"]').first().click()
    const atTill = await letterTime(page, '#customer-search')
    await page.locator('[data-action="close-modal"]').first().click()
    await page.locator('[data-action="navigate"][data-id="customers"]').first().click()
    const onPage = await letterTime(page, '.customers-page input')
    return { atTill, onPage }
  })
}

/** An item saved in the office, until its sheet is gone. */
async function savingShop(browser: Browser, client: string): Promise<OwnShop> {
  const shop = await serveShop(client, (folder) => pastShop(1, folder, MANY_ITEMS))
  const page = await signedIn(browser, shop)
  await page.goto(`${shop.url}?mode=console`)
  await page.locator('[data-view="dashboard"] main').waitFor()
  await page.evaluate(() => {
    const button = document.body.appendChild(document.createElement('button'))
    Object.assign(button, { id: 'bench-go' })
    Object.assign(button.dataset, { action: 'navigate', id: 'catalog' })
    button.click()
  })
  let price = 20_000
  return inPage(page, shop, async () => {
    await page.locator('[data-action="edit-entity"]').first().click()
    await page.locator('#modal-form [name="price"]').fill(String(price++))
    await pause(300)
    const saving = await clickToSight(page, '#modal-form [type="submit"]', 'body:not(:has(#modal-form))')
    await page.locator(SYNCED).waitFor()
    return { saving }
  })
}

/** From the address to the page where a new device signs in, and all that came for it. */
async function newDeviceShop(browser: Browser, client: string): Promise<OwnShop> {
  const shop = await serveShop(client)
  async function step(): Promise<Figures> {
    const context = await browser.newContext({ ...TABLET, locale: 'id-ID' })
    try {
      const page = await context.newPage()
      const session = await slowDown(page)
      await session.send('Network.enable')
      await session.send('Network.emulateNetworkConditions', PHONE)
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

export const OWN_SHOPS = { load: newDeviceShop, saving: savingShop, search: searchShop }

export const OWN_LIMITS: ReadonlyArray<readonly [key: string, name: string, unit: string, limit?: number]> = [
  ['load', 'the first load, 1.5 Mbit/s and 300 ms away', 'ms', 3_000],
  ['bytes', 'what it downloads', 'kB'],
  ['saving', `an item is saved, with ${MANY_ITEMS}`, 'ms', 300],
  ['onPage', `a letter among ${MANY_CUSTOMERS} customers, on their page`, 'ms', 50],
  ['atTill', `a letter among ${MANY_CUSTOMERS} customers, at the till`, 'ms', 50],
]
