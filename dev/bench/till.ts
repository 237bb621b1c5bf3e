import type { BrowserContext, CDPSession, Page, Request } from 'playwright-core'
import type { ClientCommand } from '../../shared/state/command.ts'
import { launchChromium } from '../chromium.ts'
import { type ServedShop, serveClient } from '../served-client.ts'
import { figure, median } from './figures.ts'

/** How long the cashier waits on a slow tablet that holds the receipts of a week. */

const ITEMS = 2_000
const LINES = 20
const TAPS = 40
const OPENINGS = 5
const SALES = 2_000
const TICKETS = 40
const WEEK = 7 * 86_400_000
const SLOWER = 4
const COMMANDS_AT_ONCE = 100
const OFFICE = { actor: 'owner', deviceId: 'office' }

declare const waits: number[]

/** Runs in the page: from a tap to the frame that shows what it did. */
function watchTaps() {
  const waits: number[] = []
  Object.assign(globalThis, { waits })
  const watch = ({ timeStamp }: Event) =>
    requestAnimationFrame(() => {
      const painted = new MessageChannel()
      painted.port1.onmessage = () => waits.push(performance.now() - timeStamp)
      painted.port2.postMessage(null)
    })
  addEventListener('click', watch, true)
}

const pause = (time: number) => new Promise((resolve) => setTimeout(resolve, time))

/** A sale of three items, some time in the last week. */
function pastSale(index: number): ClientCommand {
  const at = new Date(Date.now() - WEEK + ((index + 1) / (SALES + 1)) * WEEK).toISOString()
  const lines = [0, 1, 2].map((line) => ({
    id: `s${index}l${line}`,
    itemId: `i${(index * 7 + line) % ITEMS}`,
    quantity: 1,
  }))
  const payments = [{ methodId: 'cash', amount: 1_000_000 }]
  const data = { id: `s${index}`, number: `W-${index + 1}`, lines, payments }
  return { id: `sale${index}`, type: 'sale.complete', ...OFFICE, at, data }
}

/** A table that ordered five dishes and hasn't paid. */
function openTicket(index: number): ClientCommand {
  const lines = Array.from({ length: 5 }, (_, line) => ({ id: `${line}`, itemId: `i${index + line}`, quantity: 1 }))
  const data = { id: `t${index}`, name: `Table ${index + 1}`, lines }
  return { id: `ticket${index}`, type: 'ticket.save', ...OFFICE, at: new Date().toISOString(), data }
}

async function fillShop({ url, ownerKey }: ServedShop): Promise<void> {
  const sent = { ...OFFICE, at: new Date(Date.now() - WEEK).toISOString() }
  const commands: ClientCommand[] = [
    { ...sent, id: 'settings', type: 'settings.update', data: { requireShift: false } },
    ...Array.from({ length: ITEMS }, (_, index) => {
      const data = { id: `i${index}`, name: `Item ${index}`, price: 10_000 + index * 100, trackStock: false }
      return { ...sent, id: `command${index}`, type: 'entity.upsert', entity: 'items', data }
    }),
    ...Array.from({ length: SALES }, (_, index) => pastSale(index)),
    ...Array.from({ length: TICKETS }, (_, index) => openTicket(index)),
  ]
  while (commands.length) {
    const response = await fetch(`${url}api/commands`, {
      method: 'POST',
      headers: { authorization: `Bearer ${ownerKey}` },
      body: JSON.stringify({ deviceId: OFFICE.deviceId, commands: commands.splice(0, COMMANDS_AT_ONCE) }),
    })
    const answer = await response.json()
    if (!response.ok || answer.rejected.length) throw new Error(JSON.stringify(answer))
  }
}

/** A finger rests on the glass for a moment; the wait starts when it lifts. */
async function tap(page: Page, session: CDPSession, item: string): Promise<void> {
  const box = await page.locator(`.item-card[data-id="${item}"]`).boundingBox()
  if (!box) throw new Error(`${item} is not on the screen`)
  const touchPoints = [{ x: box.x + box.width / 2, y: box.y + box.height / 2 }]
  await session.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints })
  await pause(80)
  await session.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] })
  await pause(400)
}

async function slowDown(page: Page): Promise<CDPSession> {
  const session = await page.context().newCDPSession(page)
  await session.send('Emulation.setCPUThrottlingRate', { rate: SLOWER })
  return session
}

async function tapWaits(page: Page): Promise<number[]> {
  const names = await page.locator('.item-card').evaluateAll((cards) => cards.map((card) => card.dataset.id ?? ''))
  for (const name of names.slice(0, LINES)) await page.locator(`.item-card[data-id="${name}"]`).tap()
  const session = await slowDown(page)
  await pause(1_000)
  await page.evaluate(() => waits.splice(0))
  // The last ones are still on the screen.
  const shown = names.slice(LINES - 8, LINES)
  for (let count = 0; count < TAPS; count++) await tap(page, session, shown[count % shown.length] ?? '')
  return page.evaluate(() => waits)
}

/** From a click to the frame that shows what it leads to. */
function clickToSight(page: Page, button: string, sight: string): Promise<number> {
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

const several = async (count: number, measure: () => Promise<number>): Promise<string> => {
  const times: number[] = []
  while (times.length < count) times.push(await measure())
  return `${median(times).toFixed(0)} ms`
}

const RECEIPT = '[data-action="new-sale"]'
const SYNCED = '.sync-status.is-ok:not(.is-syncing)'
const SYNCED_RECEIPT = `body:has(${RECEIPT}) ${SYNCED}`

/** From Confirm to the receipt, when the sale is stored, or to what comes later. */
async function saleTime(page: Page, sight = RECEIPT): Promise<number> {
  await page.locator('.item-card').first().click()
  await page.locator('[data-action="checkout"]:visible').first().click()
  const time = await clickToSight(page, '#modal-form [type="submit"]', sight)
  await page.locator(RECEIPT).click()
  await page.locator(SYNCED).waitFor()
  return time
}

/** What passes the network, both ways, until the server has a sale and the till knows what changed there. */
async function saleTraffic(page: Page): Promise<number> {
  const requests: Request[] = []
  const note = (request: Request) => requests.push(request)
  page.on('requestfinished', note)
  await saleTime(page, SYNCED_RECEIPT)
  page.off('requestfinished', note)
  const sizes = await Promise.all(requests.map((request) => request.sizes()))
  return sizes.reduce((sum, size) => sum + size.requestBodySize + size.responseBodySize, 0)
}

async function pageTime(page: Page, view: string): Promise<number> {
  const to = (key: string) => `[data-action="navigate"][data-id="${key}"]`
  const time = await clickToSight(page, to(view), `${to(view)}.active`)
  await page.locator(to('pos')).first().click()
  await page.locator('.item-card').first().waitFor()
  return time
}

/** The installed client without a network, until an item can be tapped. */
async function openingTime(context: BrowserContext, url: string): Promise<number> {
  const page = await context.newPage()
  await slowDown(page)
  await page.goto(url, { waitUntil: 'commit' })
  const ready = await page.waitForFunction(() => document.querySelector('.item-card') && performance.now())
  const time = Number(await ready.jsonValue())
  await page.close()
  return time
}

export async function benchTill(): Promise<void> {
  const client = await serveClient()
  const browser = await launchChromium()
  try {
    await fillShop(client)
    // A tablet: no mouse, and so nothing that hovers.
    const context = await browser.newContext({
      viewport: { width: 1280, height: 800 },
      hasTouch: true,
      isMobile: true,
      locale: 'en-GB',
    })
    await context.addInitScript(watchTaps)
    const page = await context.newPage()
    await page.goto(client.url)
    await page.getByLabel('Workspace access key').fill(client.ownerKey)
    await page.getByRole('button', { name: 'Connect this device' }).click()
    await page.locator('.item-card').first().waitFor()
    const name = `a tap, ${ITEMS} items, ${LINES} lines, ${SLOWER} times slower (median)`
    figure(name, `${median(await tapWaits(page)).toFixed(0)} ms`, 'at most 50 ms')

    await page.locator('[data-action="clear-basket"]').click()
    await page.locator('#modal-form [type="submit"]').click()
    figure('from Confirm to the receipt (median)', await several(9, () => saleTime(page)), 'at most 250 ms')
    const synced = await several(5, () => saleTime(page, SYNCED_RECEIPT))
    figure('from Confirm until the sale is synced (median)', synced, 'at most 500 ms')
    figure('what passes the network for it', `${((await saleTraffic(page)) / 1000).toFixed(0)} kB`, 'at most 10 kB')
    figure('the receipts are shown (median)', await several(5, () => pageTime(page, 'sales')), 'at most 100 ms')
    figure('the open tickets are shown (median)', await several(5, () => pageTime(page, 'tickets')), 'at most 100 ms')

    await page.evaluate(() => navigator.serviceWorker.ready.then(() => undefined))
    await context.setOffline(true)
    await page.close()
    const openings: number[] = []
    while (openings.length < OPENINGS) openings.push(await openingTime(context, client.url))
    figure('the till opens without a network (median)', `${median(openings).toFixed(0)} ms`, 'at most 1500 ms')
  } finally {
    await browser.close()
    await client.close()
  }
}
