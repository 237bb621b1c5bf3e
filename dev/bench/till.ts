import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Browser, Page } from 'playwright-core'
import { launchChromium } from '../chromium.ts'
import { buildClient, type ServedShop, serveShop } from '../served-client.ts'
import { openDay, pageTime } from './day-at-till.ts'
import { type Figures, figure, median, medians } from './figures.ts'
import { lockTimes, MORNINGS, tillAtNight } from './morning.ts'
import { createOffice } from './office.ts'
import { ITEMS } from './past.ts'
import { pastShop } from './past-shop.ts'
import { clickToSight, connect, PHONE, pause, SLOWER, SYNCED, slowDown, TABLET } from './tablet.ts'

/** How long the cashier waits on a slow tablet, in a shop that sold 200 receipts a day for a week, and for a year. */

export const WEEK = 7
export const YEAR = 365
const MANY_ITEMS = 5_000
const MANY_CUSTOMERS = 20_000
const TURNS = 7

declare const waits: number[]

async function several(measure: () => Promise<number>): Promise<number> {
  const times: number[] = []
  while (times.length < TURNS) times.push(await measure())
  return median(times)
}

/** In a process of its own: what was measured before leaves another's memory to clear. */
export function startTime(days: number): number {
  const folder = mkdtempSync(join(tmpdir(), 'start-'))
  const path = pastShop(days, folder)
  const time = execFileSync(process.execPath, ['scripts/bench.mjs', 'start', path], { encoding: 'utf8' })
  rmSync(folder, { recursive: true })
  return SLOWER * Number(time)
}

/** Each piece of the day so many times; a tap is the median of many already. */
async function dayTimes(browser: Browser, shop: ServedShop): Promise<Figures> {
  const day = await openDay(browser, shop)
  const found: Figures = {}
  for (const [name, step] of Object.entries(day.steps)) {
    const times: Figures[] = []
    while (times.length < (name === 'tap' ? 1 : TURNS)) times.push(await step())
    Object.assign(found, medians(times))
  }
  await day.close()
  return found
}

async function measured(browser: Browser, client: string, days: number): Promise<Figures> {
  const start = startTime(days)
  const shop = await serveShop(client, (folder) => pastShop(days, folder))
  let [day, disk]: [Figures, string] = [{}, '']
  try {
    day = await dayTimes(browser, shop)
    disk = await tillAtNight(shop)
  } finally {
    await shop.close()
  }
  // Its server has stopped: whatever it does for itself would take time from a till that can't reach it.
  const lock = await lockTimes(disk, shop.url)
  rmSync(disk, { recursive: true })
  return { start, ...day, ...lock }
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

/** How long a letter takes in the search for a customer: on their page, and at the till. */
export async function customerTimes(browser: Browser, client: string): Promise<[page: number, till: number]> {
  const shop = await serveShop(client, (folder) => pastShop(1, folder, ITEMS, MANY_CUSTOMERS))
  try {
    await createOffice(shop).order('settings.update', { onboarding: 'skipped' })
    const context = await browser.newContext(TABLET)
    const page = await connect(context, shop)
    await slowDown(page)
    await pageTime(page, 'customers')
    await page.locator('[data-action="choose-customer"]').first().click()
    const till = await several(() => letterTime(page, '#customer-search'))
    await page.locator('[data-action="close-modal"]').first().click()
    await page.locator('[data-action="navigate"][data-id="customers"]').first().click()
    const onPage = await several(() => letterTime(page, '.customers-page input'))
    await context.close()
    return [onPage, till]
  } finally {
    await shop.close()
  }
}

/** An item saved in the office, until its sheet is gone. */
async function savingTime(browser: Browser, client: string): Promise<number> {
  const shop = await serveShop(client, (folder) => pastShop(1, folder, MANY_ITEMS))
  try {
    await createOffice(shop).order('settings.update', { onboarding: 'skipped' })
    const context = await browser.newContext(TABLET)
    const page = await connect(context, shop)
    await page.goto(`${shop.url}?mode=console`)
    await page.locator('[data-view="dashboard"] main').waitFor()
    await slowDown(page)
    await page.evaluate(() => {
      const button = document.body.appendChild(document.createElement('button'))
      Object.assign(button, { id: 'bench-go' })
      Object.assign(button.dataset, { action: 'navigate', id: 'catalog' })
      button.click()
    })
    let price = 20_000
    const saving = await several(async () => {
      await page.locator('[data-action="edit-entity"]').first().click()
      await page.locator('#modal-form [name="price"]').fill(String(price++))
      await pause(300)
      const time = await clickToSight(page, '#modal-form [type="submit"]', 'body:not(:has(#modal-form))')
      await page.locator(SYNCED).waitFor()
      return time
    })
    // A slowed page goes on taking a core while it waits.
    await context.close()
    return saving
  } finally {
    await shop.close()
  }
}

/** From the address to the page where a new device signs in, and all that came for it. */
async function firstLoad(browser: Browser, client: string): Promise<[time: number, bytes: number]> {
  const shop = await serveShop(client)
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
    return [Number(await ready.jsonValue()), bytes / 1_000]
  } finally {
    await context.close()
    await shop.close()
  }
}

export const LIMITS: ReadonlyArray<readonly [key: string, name: string, unit: string, limit: number]> = [
  ['key', 'a key waits while another till’s sales arrive', 'ms', 100],
  ['news', 'what the till downloads for them, zipped', 'kB', 500],
  ['start', 'the shop server starts and takes a sale', 'ms', 3_000],
  ['tap', 'a tap on an item', 'ms', 40],
  ['receipt', 'from Confirm to the receipt', 'ms', 100],
  ['payment', 'the payment opens', 'ms', 70],
  ['sales', 'the receipts open', 'ms', 70],
  ['tickets', 'the open tickets', 'ms', 70],
  ['floor', 'the floor', 'ms', 70],
  ['kitchen', 'the kitchen', 'ms', 70],
  ['lock', 'the till opens without a network, to the lock', 'ms', 500],
  ['slowestLock', `the slowest of ${MORNINGS} mornings`, 'ms', 500],
]

async function benchLoad(browser: Browser, client: string): Promise<void> {
  const loads: Array<[number, number]> = []
  while (loads.length < 3) loads.push(await firstLoad(browser, client))
  const time = median(loads.map(([time]) => time)).toFixed(0)
  figure('the first load, 1.5 Mbit/s and 300 ms away', `${time} ms`, 'at most 3000 ms')
  figure('what it downloads', `${median(loads.map(([, bytes]) => bytes)).toFixed(0)} kB`, '')
}

async function benchSaving(browser: Browser, client: string): Promise<void> {
  const time = (await savingTime(browser, client)).toFixed(0)
  figure(`an item is saved, with ${MANY_ITEMS}`, `${time} ms`, 'at most 300 ms')
}

async function benchSearch(browser: Browser, client: string): Promise<void> {
  for (const [at, time] of (await customerTimes(browser, client)).entries()) {
    const place = at ? 'at the till' : 'on their page'
    figure(`a letter among ${MANY_CUSTOMERS} customers, ${place}`, `${time.toFixed(0)} ms`, 'at most 50 ms')
  }
}

export const TILL_BENCHES = { load: benchLoad, saving: benchSaving, search: benchSearch }

export async function benchTill(): Promise<void> {
  const client = await buildClient()
  const browser = await launchChromium()
  try {
    for (const bench of Object.values(TILL_BENCHES)) await bench(browser, client)
    const [week, year] = [await measured(browser, client, WEEK), await measured(browser, client, YEAR)]
    for (const [key, name, unit, limit] of LIMITS) {
      const shown = [week, year].map((figures) => (figures[key] ?? Number.NaN).toFixed(0))
      figure(`${name}, after a week and a year`, `${shown.join(' and ')} ${unit}`, `at most ${limit} ${unit}`)
    }
  } finally {
    await browser.close()
    rmSync(client, { recursive: true })
  }
}
