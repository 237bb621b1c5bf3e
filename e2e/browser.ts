import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Browser, BrowserContext, BrowserContextOptions, Page } from 'playwright-core'
import { afterAll, expect, onTestFailed, onTestFinished } from 'vitest'
import { launchChromium } from '../dev/chromium.ts'

/** Long, since tests also run on busy machines. Speed is measured by `scripts/bench.mjs`. */
const STEP_TIMEOUT_MS = 90_000

export interface Device {
  context: BrowserContext
  page: Page
}

/** A device that keeps the program for days without a network. Keeping it is half the work of a short story. */
export const KEEPS_PROGRAM = { serviceWorkers: 'allow' } as const

/** Scripts are compiled when they are called: no page stays open long enough for more. One story has a certificate of its own. */
const BROWSER_ARGS = ['--js-flags=--max-lazy', '--ignore-certificate-errors']

/** Shared by all stories of this process, and closed with it. */
let browser: Promise<Browser> | undefined

/** Returns a function that opens the shop's client on a new device. Devices share nothing. */
export function useBrowser(shop?: { url: string }): (options?: BrowserContextOptions) => Promise<Device> {
  const contexts: BrowserContext[] = []
  afterAll(() => Promise.all(contexts.splice(0).map((context) => context.close())))

  let devices = 0
  return async (options) => {
    const device = ++devices
    browser ??= launchChromium(BROWSER_ARGS)
    const context = await (await browser).newContext({
      viewport: { width: 1280, height: 800 },
      locale: 'en-GB',
      // Animations have a story of their own.
      reducedMotion: 'reduce',
      serviceWorkers: 'block',
      ...options,
    })
    contexts.push(context)
    context.setDefaultTimeout(STEP_TIMEOUT_MS)
    /** Uncaught errors of its pages, also of buttons without an action. */
    const errors: string[] = []
    context.on('weberror', (error) => errors.push(error.error().message))
    onTestFinished(() => expect(errors).toEqual([]))
    const page = await context.newPage()
    onTestFailed(async ({ task }) => {
      for (const [index, openPage] of context.pages().entries()) {
        const path = join(tmpdir(), `${task.id}-${device}-${index}.png`)
        await openPage.screenshot({ path })
        console.log(`The screen of "${task.name}": ${path}`)
      }
    })
    if (shop) await page.goto(shop.url)
    return { context, page }
  }
}

/** Opens a second window on the same device. In a tab, the page behind would hardly be drawn. */
export async function openSecondWindow(page: Page): Promise<Page> {
  const opened = page.context().waitForEvent('page')
  await page.evaluate(() => void open(location.href, '', 'popup,width=1280,height=800'))
  return opened
}

/** Crashes a page, as when a tablet runs out of memory. A page that is closed could still send things. */
export async function crashPage(page: Page): Promise<void> {
  const killed = page.waitForEvent('crash')
  void page.goto('chrome://crash').catch(() => undefined)
  await killed
  await page.close()
}

/** Resolves once the device has stored the program, and opens without a network too. Needs `KEEPS_PROGRAM`. */
export async function waitForProgram(page: Page): Promise<void> {
  await page.evaluate(() => navigator.serviceWorker.ready.then(() => undefined))
}

/** Resolves at the next write to the device's storage. The screen doesn't show when a basket is stored. */
export async function waitForWrite(page: Page): Promise<void> {
  await page.evaluate(
    () => new Promise((resolve) => new BroadcastChannel('tobrena-pos-envelope').addEventListener('message', resolve)),
  )
}
