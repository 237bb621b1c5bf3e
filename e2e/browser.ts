import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Browser, BrowserContext, BrowserContextOptions, Page } from 'playwright-core'
import { afterAll, expect, onTestFailed, onTestFinished } from 'vitest'
import { launchChromium } from '../dev/chromium.ts'

/** A real browser on the built client. */

/** A step that takes longer has failed, and names itself. What a person would notice is measured elsewhere, on a quiet machine. */
const PATIENCE = 90_000

export interface Device {
  context: BrowserContext
  page: Page
}

/** A device that keeps the program for days without a network. Keeping it is half the work of a short story. */
export const KEEPS_PROGRAM = { serviceWorkers: 'allow' } as const

/** Scripts are compiled when they are called: no page stays open long enough for more. One story has a certificate of its own. */
const ARGS = ['--js-flags=--max-lazy', '--ignore-certificate-errors']

/** One for all stories that this program tells; it ends with it. */
let browser: Promise<Browser> | undefined

/** Gives a function that opens a device of its own, with the shop's client on it: nothing is shared between two. */
export function useBrowser(shop?: { url: string }): (options?: BrowserContextOptions) => Promise<Device> {
  const contexts: BrowserContext[] = []
  afterAll(() => Promise.all(contexts.splice(0).map((context) => context.close())))

  let devices = 0
  return async (options) => {
    const device = ++devices
    browser ??= launchChromium(ARGS)
    const context = await (await browser).newContext({
      viewport: { width: 1280, height: 800 },
      locale: 'en-GB',
      // What moves has a story of its own; nobody else waits for it.
      reducedMotion: 'reduce',
      serviceWorkers: 'block',
      ...options,
    })
    contexts.push(context)
    context.setDefaultTimeout(PATIENCE)
    /** What its pages reported as an error, a button that nobody answers among them. */
    const errors: string[] = []
    context.on('weberror', (error) => errors.push(error.error().message))
    onTestFinished(() => expect(errors).toEqual([]))
    const page = await context.newPage()
    onTestFailed(async ({ task }) => {
      for (const [index, shown] of context.pages().entries()) {
        const path = join(tmpdir(), `${task.id}-${device}-${index}.png`)
        await shown.screenshot({ path })
        console.log(`The screen of "${task.name}": ${path}`)
      }
    })
    if (shop) await page.goto(shop.url)
    return { context, page }
  }
}

/** A second window of the same device. It isn't a tab: the browser hardly draws the one behind. */
export async function openBeside(page: Page): Promise<Page> {
  const opened = page.context().waitForEvent('page')
  await page.evaluate(() => void open(location.href, '', 'popup,width=1280,height=800'))
  return opened
}

/** As when a tablet runs out of memory: a page that is closed has a last moment, with the network back, to send things. */
export async function kill(page: Page): Promise<void> {
  const killed = page.waitForEvent('crash')
  void page.goto('chrome://crash').catch(() => undefined)
  await killed
  await page.close()
}

/** Resolves once the device, which `KEEPS_PROGRAM`, opens without a network too. */
export async function installed(page: Page): Promise<void> {
  await page.evaluate(() => navigator.serviceWorker.ready.then(() => undefined))
}

/** Resolves once the device stores something new, from now on; nothing on the screen tells when a basket is safe. */
export async function nextWrite(page: Page): Promise<void> {
  await page.evaluate(
    () => new Promise((resolve) => new BroadcastChannel('tobrena-pos-envelope').addEventListener('message', resolve)),
  )
}
