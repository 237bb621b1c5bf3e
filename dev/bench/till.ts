import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Browser, BrowserContext, CDPSession, Page } from 'playwright-core'
import type { ClientCommand } from '../../shared/state/command.ts'
import { hashPin } from '../../web/device/pin-crypto.ts'
import { launchChromium, launchDevice } from '../chromium.ts'
import { buildClient, type ServedShop, serveShop } from '../served-client.ts'
import { figure, median } from './figures.ts'
import { ITEMS } from './past.ts'
import { pastShop } from './past-shop.ts'

/** How long the cashier waits on a slow tablet, in a shop that sold 200 receipts a day for a week, and for a year. */

const SLOWER = 4
const WEEK = 7
const YEAR = 365
const MANY_ITEMS = 5_000
const MANY_CUSTOMERS = 20_000
const LINES = 20
const TAPS = 30
const TURNS = 7
const MORNINGS = 10
/** A café that opens its first till on a phone's network. */
export const PHONE = { offline: false, latency: 300, downloadThroughput: 1_500_000 / 8, uploadThroughput: 750_000 / 8 }
export const TABLET = { viewport: { width: 1280, height: 800 }, hasTouch: true, isMobile: true, locale: 'en-GB' }

declare const waits: number[]

type Figures = Record<string, number>

export const pause = (time: number) => new Promise((resolve) => setTimeout(resolve, time))

/** Runs in the page: from a key or a tap to the frame that shows what it did. */
export function watchWaits() {
  const waits: number[] = []
  Object.assign(globalThis, { waits })
  const watch = ({ timeStamp }: Event) =>
    requestAnimationFrame(() => {
      const painted = new MessageChannel()
      painted.port1.onmessage = () => waits.push(performance.now() - timeStamp)
      painted.port2.postMessage(null)
    })
  addEventListener('click', watch, true)
  addEventListener('keydown', watch, true)
}

/** Runs in the page, and needs no tools in it: a wait from outside brings 300 kB of them while the till opens. */
function tellLock() {
  const observer = new MutationObserver(() => {
    if (!document.querySelector('[data-screen="lock"]')) return
    observer.disconnect()
    requestAnimationFrame(() => {
      const painted = new MessageChannel()
      painted.port1.onmessage = () => console.log('locked', performance.now())
      painted.port2.postMessage(null)
    })
  })
  observer.observe(document, { childList: true, subtree: true })
}

export async function slowDown(page: Page): Promise<CDPSession> {
  const session = await page.context().newCDPSession(page)
  await session.send('Emulation.setCPUThrottlingRate', { rate: SLOWER })
  return session
}

/** From a click to the frame that shows what it leads to. A button that isn't on the page is put there. */
export function clickToSight(page: Page, button: string, sight: string): Promise<number> {
  return page.evaluate(
    ([button = '', sight = '']) =>
      new Promise<number>((resolve) => {
        const start = performance.now()
        const look = () => {
          if (!document.querySelector(sight)) return requestAnimationFrame(look)
          const painted = new MessageChannel()
          painted.port1.onmessage = () => resolve(performance.now() - start)
          return painted.port2.postMessage(null)
        }
        document.querySelector<HTMLElement>(button)?.click()
        requestAnimationFrame(look)
      }),
    [button, sight],
  )
}

async function several(measure: () => Promise<number>): Promise<number> {
  const times: number[] = []
  while (times.length < TURNS) times.push(await measure())
  return median(times)
}

// ---------- the shop ----------

export function createOffice({ url, ownerKey }: ServedShop) {
  async function ask(path: string, body: object) {
    const headers = { authorization: `Bearer ${ownerKey}` }
    const response = await fetch(`${url}${path}`, { method: 'POST', headers, body: JSON.stringify(body) })
    const answer = await response.json()
    if (!response.ok) throw new Error(`${path}: ${JSON.stringify(answer)}`)
    return answer
  }
  const order = (type: string, data: object, more: Partial<ClientCommand> = {}) => {
    const [id, at] = [crypto.randomUUID(), new Date().toISOString()]
    const command = { id, type, data, actor: 'owner', deviceId: 'office', at, ...more }
    return ask('api/commands', { deviceId: 'office', commands: [command] })
  }
  return { ask, order }
}

/** What the other till sells while somebody types. */
export const sale = () => ({
  lines: [0, 1, 2].map((line) => ({ id: `${line}`, itemId: `i${line * 4}`, quantity: 1 })),
  payments: [{ methodId: 'cash', amount: 1_000_000 }],
})

async function setTables({ order }: ReturnType<typeof createOffice>): Promise<void> {
  await order('settings.update', { onboarding: 'skipped' })
  for (const id of ['production', 'restaurant']) await order('plugins.enable', { id })
  await order('restaurant.zone.save', { id: 'hall', name: 'Hall' })
  for (let table = 0; table < 24; table++) {
    await order('restaurant.table.save', { id: `table${table}`, zoneId: 'hall', name: `Table ${table}`, capacity: 4 })
    const lines = [0, 1, 2].map((line) => ({ id: `${line}`, itemId: `i${table + line}`, quantity: 1 }))
    const ext = { restaurant: { tableId: `table${table}`, covers: 2 } }
    await order('ticket.save', { id: `open${table}`, name: `Table ${table}`, lines, ext })
    await order('kitchen.send', { ticketId: `open${table}`, stationId: 'kitchen' })
  }
}

// ---------- the till ----------

async function connect(context: BrowserContext, { url, ownerKey }: ServedShop): Promise<Page> {
  await context.addInitScript(watchWaits)
  const page = await context.newPage()
  await page.goto(url)
  await page.locator('#field-token').fill(ownerKey)
  await page.locator('#login-form [type="submit"]').click()
  await page.locator('.item-card').first().waitFor()
  await page.locator(SYNCED).waitFor()
  return page
}

export const SYNCED = '.sync-status.is-ok:not(.is-syncing)'

/** A finger rests on the glass for a moment; the wait starts when it lifts. */
async function tapWait(page: Page, session: CDPSession): Promise<number> {
  // The tool that clicked so far goes on listening to every touch of the page that it clicked on, which no tablet has.
  await page.reload()
  await page.locator('.item-card').first().waitFor()
  await page.locator(SYNCED).waitFor()
  const names = await page.locator('.item-card').evaluateAll((cards) => cards.map((card) => card.dataset.id ?? ''))
  for (const name of names.slice(0, LINES)) {
    await page.locator(`.item-card[data-id="${name}"]`).evaluate((card: HTMLElement) => {
      card.scrollIntoView({ block: 'nearest' })
      card.click()
    })
    await pause(50)
  }
  await pause(1_000)
  await page.evaluate(() => waits.splice(0))
  // The last ones are still on the screen.
  const shown = names.slice(LINES - 8, LINES)
  for (let count = 0; count < TAPS; count++) {
    const box = await page.locator(`.item-card[data-id="${shown[count % shown.length]}"]`).boundingBox()
    const touchPoints = [{ x: (box?.x ?? 0) + 20, y: (box?.y ?? 0) + 20 }]
    await session.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints })
    await pause(80)
    await session.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] })
    await pause(300)
  }
  const wait = median(await page.evaluate(() => waits))
  await page.locator('[data-action="clear-basket"]').click()
  await page.locator('#modal-form [type="submit"]').click()
  return wait
}

/** To the payment, and from Confirm to the receipt. */
async function sell(page: Page): Promise<[payment: number, receipt: number]> {
  await page.locator('.item-card').first().click()
  const payment = await clickToSight(page, '[data-action="checkout"]', '#modal-form [type="submit"]')
  await pause(300)
  const receipt = await clickToSight(page, '#modal-form [type="submit"]', '[data-action="new-sale"]')
  await page.locator('[data-action="new-sale"]').click()
  await page.locator(SYNCED).waitFor()
  return [payment, receipt]
}

async function pageTime(page: Page, view: string): Promise<number> {
  const go = (key: string) =>
    page.evaluate((id) => {
      const button = document.getElementById('bench-go') ?? document.body.appendChild(document.createElement('button'))
      Object.assign(button, { id: 'bench-go' })
      Object.assign(button.dataset, { action: 'navigate', id })
    }, key)
  await go(view)
  const time = await clickToSight(page, '#bench-go', `[data-view="${view}"]`)
  await pause(200)
  await go('pos')
  await clickToSight(page, '#bench-go', '[data-view="pos"]')
  await pause(200)
  return time
}

/** The longest that a key waits while the news of another till's sales arrive, and what they weigh. */
async function newsWait(
  page: Page,
  { order }: ReturnType<typeof createOffice>,
): Promise<[wait: number, bytes: number]> {
  await page.locator('#search').focus()
  for (let count = 0; count < 3; count++) await order('sale.complete', sale())
  const answers: Array<Promise<number>> = []
  page.on('requestfinished', (request) => {
    const isPull = request.url().includes('/api/bootstrap')
    if (isPull) answers.push(request.sizes().then((size) => size.responseBodySize))
  })
  await page.evaluate(() => {
    waits.splice(0)
    dispatchEvent(new Event('online'))
  })
  for (let count = 0; count < 20; count++) {
    await page.keyboard.press(count % 2 ? 'Backspace' : '1')
    await pause(90)
  }
  await page.locator(SYNCED).waitFor()
  const bytes = (await Promise.all(answers)).reduce((sum, size) => sum + size, 0)
  page.removeAllListeners('requestfinished')
  const wait = Math.max(...(await page.evaluate(() => waits)))
  await page.locator('#search').fill('')
  return [wait, bytes]
}

/** An enrolled till that kept the program, and was switched off. Gives the folder of what is on its disk. */
async function tillAtNight(shop: ServedShop): Promise<string> {
  const { ask, order } = createOffice(shop)
  const pin = await hashPin('4711')
  await order('entity.upsert', { id: 'sari', name: 'Sari', role: 'cashier', active: true, ...pin }, { entity: 'staff' })
  const { code } = await ask('api/devices/enroll-code', { storeId: 'main' })
  const disk = mkdtempSync(join(tmpdir(), 'tablet-'))
  const device = await launchDevice(disk, TABLET)
  const page = await device.newPage()
  await page.goto(shop.url)
  await page.getByRole('button', { name: 'Enter the setup code' }).click()
  await page.getByLabel('Setup code').fill(code)
  await page.getByRole('dialog').getByRole('button', { name: 'Set up the till' }).click()
  await page.locator('[data-screen="lock"]').waitFor()
  await page.evaluate(() => navigator.serviceWorker.ready.then(() => undefined))
  await pause(1_000)
  await device.close()
  return disk
}

/** It is switched on without a network, until the lock shows who may begin: nothing of the day before is still running. */
async function morningTime(disk: string, url: string): Promise<number> {
  const device = await launchDevice(disk, TABLET)
  await device.setOffline(true)
  await device.addInitScript(tellLock)
  const page = await device.newPage()
  // The address bar of a desktop browser is pages of its own, which load for as long as a till opens. No tablet has them.
  await pause(1_500)
  await slowDown(page)
  const told = page.waitForEvent('console', (message) => message.text().startsWith('locked'))
  await page.goto(url, { waitUntil: 'commit' })
  const time = Number((await told).text().split(' ')[1])
  await device.close()
  return time
}

async function lockTimes(disk: string, url: string): Promise<Figures> {
  const times: number[] = []
  while (times.length < MORNINGS) times.push(await morningTime(disk, url))
  rmSync(disk, { recursive: true })
  return { lock: median(times), slowestLock: Math.max(...times) }
}

// ---------- the table ----------

/** In a process of its own: what was measured before leaves another's memory to clear. */
function startTime(days: number): number {
  const folder = mkdtempSync(join(tmpdir(), 'start-'))
  const path = pastShop(days, folder)
  const time = execFileSync(process.execPath, ['scripts/bench.mjs', 'start', path], { encoding: 'utf8' })
  rmSync(folder, { recursive: true })
  return SLOWER * Number(time)
}

async function dayTimes(browser: Browser, shop: ServedShop): Promise<Figures> {
  const office = createOffice(shop)
  await setTables(office)
  const context = await browser.newContext(TABLET)
  const page = await connect(context, shop)
  const session = await slowDown(page)
  const tap = await tapWait(page, session)
  const sales: Array<[number, number]> = []
  while (sales.length < TURNS) sales.push(await sell(page))
  const pages: Figures = {}
  for (const view of ['sales', 'tickets', 'floor', 'kitchen']) pages[view] = await several(() => pageTime(page, view))
  const news: Array<[number, number]> = []
  while (news.length < TURNS) news.push(await newsWait(page, office))
  await context.close()
  return {
    tap,
    ...pages,
    payment: median(sales.map(([time]) => time)),
    receipt: median(sales.map(([, time]) => time)),
    key: median(news.map(([wait]) => wait)),
    news: median(news.map(([, bytes]) => bytes)) / 1_000,
  }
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
  return { start, ...day, ...(await lockTimes(disk, shop.url)) }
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
    const onPage = await several(() => letterTime(page, '[data-page="customers"] input'))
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

const LIMITS: ReadonlyArray<readonly [key: string, name: string, unit: string, limit: number]> = [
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

export async function benchTill(): Promise<void> {
  const client = await buildClient()
  const browser = await launchChromium()
  try {
    const loads: Array<[number, number]> = []
    while (loads.length < 3) loads.push(await firstLoad(browser, client))
    figure(
      'the first load, 1.5 Mbit/s and 300 ms away',
      `${median(loads.map(([time]) => time)).toFixed(0)} ms`,
      'at most 3000 ms',
    )
    figure('what it downloads', `${median(loads.map(([, bytes]) => bytes)).toFixed(0)} kB`, '')
    figure(
      `an item is saved, with ${MANY_ITEMS}`,
      `${(await savingTime(browser, client)).toFixed(0)} ms`,
      'at most 300 ms',
    )
    for (const [at, time] of (await customerTimes(browser, client)).entries()) {
      const place = at ? 'at the till' : 'on their page'
      figure(`a letter among ${MANY_CUSTOMERS} customers, ${place}`, `${time.toFixed(0)} ms`, 'at most 50 ms')
    }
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
