import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Browser } from 'playwright-core'
import { launchChromium } from '../chromium.ts'
import { buildClient, type ServedShop, serveShop } from '../served-client.ts'
import { openDay } from './day-at-till.ts'
import { type Figures, figure, medians } from './figures.ts'
import { lockTimes, MORNINGS, tillAtNight } from './morning.ts'
import { OWN_LIMITS, OWN_SHOPS } from './own-shops.ts'
import { pastShop } from './past-shop.ts'
import { SLOWER } from './tablet.ts'

/** How long the cashier waits on a slow tablet, in a shop that sold 200 receipts a day for a week, and for a year. */

const DAYS_A_WEEK = 7
const DAYS_A_YEAR = 365
const TURNS = 7

async function several(step: () => Promise<Figures>, turns = TURNS): Promise<Figures> {
  const times: Figures[] = []
  while (times.length < turns) times.push(await step())
  return medians(times)
}

/** In a process of its own: what was measured before leaves another's memory to clear. */
function startTime(days: number): number {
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
    Object.assign(found, await several(step, name === 'tap' ? 1 : TURNS))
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

/** Whatever has a shop of its own, measured so many times. */
async function benchOwnShops(browser: Browser, client: string): Promise<void> {
  const found: Figures = {}
  for (const open of Object.values(OWN_SHOPS)) {
    const shop = await open(browser, client)
    Object.assign(found, await several(shop.step))
    await shop.close()
  }
  for (const [key, name, unit, limit] of OWN_LIMITS) {
    figure(name, `${found[key]?.toFixed(0)} ${unit}`, limit ? `at most ${limit} ${unit}` : '')
  }
}

export async function benchTill(): Promise<void> {
  const client = await buildClient()
  const browser = await launchChromium()
  try {
    await benchOwnShops(browser, client)
    const [week, year] = [await measured(browser, client, DAYS_A_WEEK), await measured(browser, client, DAYS_A_YEAR)]
    for (const [key, name, unit, limit] of LIMITS) {
      const shown = [week, year].map((figures) => (figures[key] ?? Number.NaN).toFixed(0))
      figure(`${name}, after a week and a year`, `${shown.join(' and ')} ${unit}`, `at most ${limit} ${unit}`)
    }
  } finally {
    await browser.close()
    rmSync(client, { recursive: true })
  }
}
