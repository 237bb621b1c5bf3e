/*
 * Offers measurements by name that can be repeated, each giving figures under readable names. The
 * client build, the browser and the shops are made on first use and then shared, so asking for one
 * measurement starts only what it needs. Whatever is made adds its own cleanup to a common list,
 * which `close` works through backwards.
 */
import { rmSync } from 'node:fs'
import { launchChromium } from '../chromium.ts'
import { buildClient, serveShop } from '../served-client.ts'
import { openDay } from './day-at-till.ts'
import { type Figures, figuresOf } from './figures.ts'
import { lockTimes, tillAtNight } from './morning.ts'
import { OWN_LIMITS, OWN_SHOPS } from './own-shops.ts'
import { pastShop } from './past-shop.ts'
import { SLOWER } from './tablet.ts'
import { DAYS_A_WEEK, DAYS_A_YEAR, LIMITS, startTime } from './till.ts'

/** What can be measured again and again, each by a word: shops and pages stay open in between, and rest. */

const SHOPS: ReadonlyArray<readonly [days: number, name: string]> = [
  [DAYS_A_WEEK, 'after a week'],
  [DAYS_A_YEAR, 'after a year'],
]
/** The pieces of `openDay`. */
const DAY = ['tap', 'sale', 'sales', 'tickets', 'floor', 'kitchen', 'news'] as const

type Measure = () => Promise<Figures>

/** Made when it is asked for first. */
function once<T>(make: () => Promise<T>): () => Promise<T> {
  // Keeps the promise, not its result, so callers that come while it is pending share one attempt.
  // A failed attempt is kept too, and fails again for later callers.
  let made: Promise<T> | undefined
  return () => {
    made ??= make()
    return made
  }
}

export function createMeasures() {
  const ends: Array<() => unknown> = []
  const client = once(async () => {
    const folder = await buildClient()
    ends.push(() => rmSync(folder, { recursive: true }))
    return folder
  })
  const browser = once(async () => {
    const opened = await launchChromium()
    ends.push(() => opened.close())
    return opened
  })
  // Stands in the order of `SHOPS`, since `inBoth` passes an index that picks from both lists.
  const days = SHOPS.map(([count]) =>
    once(async () => {
      const shop = await serveShop(await client(), (folder) => pastShop(count, folder))
      ends.push(shop.close)
      const day = await openDay(await browser(), shop)
      ends.push(day.close)
      return day
    }),
  )

  /** In both shops, by the names that people read. */
  async function inBoth(measure: (at: number) => Promise<Figures>): Promise<Figures> {
    // Measures one shop after the other, so that they don't compete for the processor. Figures
    // whose key is not in `LIMITS` are left out; the others get the shop's age added, as in "…,
    // after a week".
    const found: Figures = {}
    for (const [at, [, when]] of SHOPS.entries()) {
      const figures = await measure(at)
      for (const [key, name] of LIMITS) if (key in figures) found[`${name}, ${when}`] = figures[key] as number
    }
    return found
  }

  const ofDay = (name: (typeof DAY)[number]): Measure => {
    return () =>
      inBoth(async (at) => {
        // Opens the day before the page is slowed, so a first call does its preparation at full
        // speed.
        const { session, steps } = await (days[at] as (typeof days)[number])()
        const setRate = (rate: number) => session.send('Emulation.setCPUThrottlingRate', { rate })
        await setRate(SLOWER)
        try {
          return await steps[name]()
        } finally {
          // A slowed page goes on taking a core while it waits.
          await setRate(1)
        }
      })
  }

  const atNight = SHOPS.map(([count]) =>
    once(async () => {
      // The shop serves only while the till is prepared. After that just the folder and the
      // address are kept, which is all that `lockTimes` is given.
      const shop = await serveShop(await client(), (folder) => pastShop(count, folder))
      const disk = await tillAtNight(shop)
      await shop.close()
      ends.push(() => rmSync(disk, { recursive: true }))
      return { disk, url: shop.url }
    }),
  )
  const lock = () =>
    inBoth(async (at) => {
      const { disk, url } = await (atNight[at] as (typeof atNight)[number])()
      return lockTimes(disk, url)
    })

  /** In a shop of its own, by the names that people read. */
  function inOwnShop(open: (typeof OWN_SHOPS)[keyof typeof OWN_SHOPS]): Measure {
    // The shop is opened once per measurement, and each call then runs one more step in it.
    const opened = once(async () => {
      const shop = await open(await browser(), await client())
      ends.push(shop.close)
      return shop
    })
    return async () => {
      const figures = await (await opened()).step()
      // Turns keys such as `load` into their names from `OWN_LIMITS` and drops keys that have
      // none.
      return Object.fromEntries(
        OWN_LIMITS.flatMap(([key, name]) => (key in figures ? [[name, figures[key]]] : [])),
      ) as Figures
    }
  }

  const measures: Record<string, Measure> = {
    ...Object.fromEntries(DAY.map((name) => [name, ofDay(name)])),
    // Needs no served shop: `startTime` gets only the number of days.
    start: () => inBoth(async (at) => ({ start: startTime((SHOPS[at] as (typeof SHOPS)[number])[0]) })),
    lock,
    ...Object.fromEntries(Object.entries(OWN_SHOPS).map(([name, open]) => [name, inOwnShop(open)])),
    // Loaded when they are asked for: an earlier version may lack what one of them calls.
    'new-till': async () => figuresOf((await import('./new-till.ts')).benchNewTill),
    engine: async () => figuresOf((await import('./engine.ts')).benchEngine),
    reports: async () => figuresOf((await import('./reports.ts')).benchReports),
    accounts: async () => figuresOf((await import('./accounts.ts')).benchAccounts),
    stock: async () => figuresOf((await import('./stock.ts')).benchStock),
  }
  return {
    measures,
    async close() {
      // Goes backwards, so a page closes before the browser and the shop it uses, and the client's
      // folder goes after the shops served from it.
      for (const end of ends.reverse()) await end()
    },
  }
}
