import type { BrowserContext, CDPSession, Page } from 'playwright-core'
import type { ServedShop } from '../served-client.ts'

/** The slow tablet that everything is measured on, and how long somebody at it waits. */

export const SLOWER = 4
/** A café that opens its first till on a phone's network. */
export const PHONE = { offline: false, latency: 300, downloadThroughput: 1_500_000 / 8, uploadThroughput: 750_000 / 8 }
export const TABLET = { viewport: { width: 1280, height: 800 }, hasTouch: true, isMobile: true, locale: 'en-GB' }

export const pause = (time: number) => new Promise((resolve) => setTimeout(resolve, time))

/** Runs in the page: from a key or a tap to the frame that shows what it did. */
function watchWaits() {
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
        const pressed = document.querySelector<HTMLElement>(button)
        // A finger that comes down ends what still moves.
        pressed?.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
        const start = performance.now()
        const look = () => {
          if (!document.querySelector(sight)) return requestAnimationFrame(look)
          const painted = new MessageChannel()
          painted.port1.onmessage = () => resolve(performance.now() - start)
          return painted.port2.postMessage(null)
        }
        pressed?.click()
        requestAnimationFrame(look)
      }),
    [button, sight],
  )
}

export const SYNCED = '.sync-status.is-ok:not(.is-syncing)'

export async function connect(context: BrowserContext, { url, ownerKey }: ServedShop): Promise<Page> {
  await context.addInitScript(watchWaits)
  const page = await context.newPage()
  await page.goto(url)
  await page.locator('#field-token').fill(ownerKey)
  await page.locator('#login-form [type="submit"]').click()
  await page.locator('.item-card').first().waitFor()
  await page.locator(SYNCED).waitFor()
  return page
}
