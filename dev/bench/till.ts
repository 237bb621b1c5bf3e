/*
 * Runs the till's measurements one after another, so that they do not compete for the processor,
 * and prints the medians beside their limits. One built client and one browser serve all of them.
 * The shops with steps of their own come first, then a week's shop and a year's shop go through
 * the same sequence: server start, steps of the day, and mornings without the server. Figures
 * travel as objects keyed by short names, which the tables of limits turn into printed lines.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Browser } from 'playwright-core'
import { launchChromium } from '../chromium.ts'
import { buildClient, type ServedShop, serveShop } from '../served-client.ts'
import { openDaySteps } from './day-at-till.ts'
import { type Figures, medians, printFigure } from './figures.ts'
import { MORNINGS, measureMornings, prepareTillDisk } from './morning.ts'
import { OWN_LIMITS, OWN_SHOPS } from './own-shops.ts'
import { copyPastShop } from './past-shop.ts'
import { SLOWDOWN } from './tablet.ts'

/**
 * Measures how long a cashier waits on a slow tablet, in a shop that sold 200 receipts a day for a week, and for a
 * year.
 */

const DAYS_A_WEEK = 7
const DAYS_A_YEAR = 365
const ROUNDS = 7

/**
 * Rounds run in sequence on whatever the step left behind, so a step must be repeatable. The
 * median keeps one slow round from deciding the figure.
 */
async function repeatStep(step: () => Promise<Figures>, rounds = ROUNDS): Promise<Figures> {
  const times: Figures[] = []
  while (times.length < rounds) times.push(await step())
  return medians(times)
}

/** Runs in a new process, which has no memory of earlier measurements to clear. */
function measureServerStart(days: number): number {
  const folder = mkdtempSync(join(tmpdir(), 'start-'))
  const path = copyPastShop(days, folder)
  // The child's whole output is read as one number, so it may print nothing else. That number is
  // processor time at full speed, hence the factor below: 500 ms here counts as 2,000 ms on the
  // tablet.
  const time = execFileSync(process.execPath, ['scripts/bench.mjs', 'start', path], { encoding: 'utf8' })
  rmSync(folder, { recursive: true })
  return SLOWDOWN * Number(time)
}

/** Repeats each step of the day, except for taps, which are a median already. */
async function measureDay(browser: Browser, shop: ServedShop): Promise<Figures> {
  const day = await openDaySteps(browser, shop)
  const figures: Figures = {}
  // Steps run in the order in which `day.steps` lists them, on the same open day. One step may
  // return several figures, so results are merged rather than stored under the step's name.
  for (const [name, step] of Object.entries(day.steps)) {
    Object.assign(figures, await repeatStep(step, name === 'tap' ? 1 : ROUNDS))
  }
  await day.close()
  return figures
}

async function measureShop(browser: Browser, client: string, days: number): Promise<Figures> {
  const start = measureServerStart(days)
  const shop = await serveShop(client, (folder) => copyPastShop(days, folder))
  let [day, disk]: [Figures, string] = [{}, '']
  try {
    day = await measureDay(browser, shop)
    // The disk has to be prepared while the server still runs; the mornings below then use it with
    // the server closed.
    disk = await prepareTillDisk(shop)
  } finally {
    await shop.close()
  }
  // Measured after the server has stopped, which would take time from the offline till.
  const lock = await measureMornings(disk, shop.url)
  rmSync(disk, { recursive: true })
  // The keys must match those in `LIMITS`; on a clash, the later spread wins.
  return { start, ...day, ...lock }
}

/**
 * A key that no measurement returned is printed as NaN instead of stopping the run.
 */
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

async function benchOwnShops(browser: Browser, client: string): Promise<void> {
  const figures: Figures = {}
  // Each shop is closed before the next one opens, and all share one `figures` object, so their
  // keys must differ.
  for (const open of Object.values(OWN_SHOPS)) {
    const shop = await open(browser, client)
    Object.assign(figures, await repeatStep(shop.step))
    await shop.close()
  }
  for (const [key, name, unit, limit] of OWN_LIMITS) {
    printFigure(name, `${figures[key]?.toFixed(0)} ${unit}`, limit ? `at most ${limit} ${unit}` : '')
  }
}

export async function benchTill(): Promise<void> {
  const client = await buildClient()
  const browser = await launchChromium()
  try {
    await benchOwnShops(browser, client)
    // The awaits in this list run in order, so the year's shop starts only after the week's has
    // finished.
    const [week, year] = [
      await measureShop(browser, client, DAYS_A_WEEK),
      await measureShop(browser, client, DAYS_A_YEAR),
    ]
    for (const [key, name, unit, limit] of LIMITS) {
      // Rounded to whole units: 41.6 and 55.2 print as "42 and 55".
      const formattedTimes = [week, year].map((figures) => (figures[key] ?? Number.NaN).toFixed(0))
      printFigure(
        `${name}, after a week and a year`,
        `${formattedTimes.join(' and ')} ${unit}`,
        `at most ${limit} ${unit}`,
      )
    }
  } finally {
    await browser.close()
    rmSync(client, { recursive: true })
  }
}
