import type { BrowserContext, CDPSession, Page } from 'playwright-core'
import type { ServedShop } from '../served-client.ts'

/** The slow tablet that tills are measured on. */

export const SLOWDOWN = 4
/** Cafés may open their first till on the network of a phone. */
export const PHONE_NETWORK = {
  offline: false,
  latency: 300,
  downloadThroughput: 1_500_000 / 8,
  uploadThroughput: 750_000 / 8,
}
export const TABLET = { viewport: { width: 1280, height: 800 }, hasTouch: true, isMobile: true, locale: 'en-GB' }

export const pause = (time: number) => new Promise((resolve) => setTimeout(resolve, time))

/** Runs in the page: records the time from each key or tap to the frame that shows its effect. */
function recordWaits() {
  const waits: number[] = []
  Object.assign(globalThis, { waits })
  const record = ({ timeStamp }: Event) =>
    requestAnimationFrame(() => {
      const channel = new MessageChannel()
      channel.port1.onmessage = () => waits.push(performance.now() - timeStamp)
      channel.port2.postMessage(null)
    })
  addEventListener('click', record, true)
  addEventListener('keydown', record, true)
}

export async function slowDown(page: Page): Promise<CDPSession> {
  const session = await page.context().newCDPSession(page)
  await session.send('Emulation.setCPUThrottlingRate', { rate: SLOWDOWN })
  return session
}

/** Time from a click on `button` to the frame that shows `sight`; both are selectors. */
export function measureClick(page: Page, button: string, sight: string): Promise<number> {
  return page.evaluate(
    ([button = '', sight = '']) =>
      new Promise<number>((resolve) => {
        const element = document.querySelector<HTMLElement>(button)
        // A finger that comes down ends what still moves.
        element?.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
        const start = performance.now()
        const checkForSight = () => {
          if (!document.querySelector(sight)) return requestAnimationFrame(checkForSight)
          const channel = new MessageChannel()
          channel.port1.onmessage = () => resolve(performance.now() - start)
          return channel.port2.postMessage(null)
        }
        element?.click()
        requestAnimationFrame(checkForSight)
      }),
    [button, sight],
  )
}

export const SYNCED = '.sync-status.is-ok:not(.is-syncing)'

/** Opens the till on a new page, signed in with the owner's key. */
export async function connect(context: BrowserContext, { url, ownerKey }: ServedShop): Promise<Page> {
  await context.addInitScript(recordWaits)
  const page = await context.newPage()
  await page.goto(url)
  await page.locator('#field-token').fill(ownerKey)
  await page.locator('#login-form [type="submit"]').click()
  await page.locator('.item-card').first().waitFor()
  await page.locator(SYNCED).waitFor()
  return page
}
