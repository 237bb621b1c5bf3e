import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { hashPin } from '../../web/device/pin-crypto.ts'
import { launchDevice } from '../chromium.ts'
import type { ServedShop } from '../served-client.ts'
import { median } from './figures.ts'
import { createOffice } from './office.ts'
import { pause, slowDown, TABLET } from './tablet.ts'

/** Measures how soon a till that was off all night shows its lock. */

export const MORNINGS = 10

/** Runs in the page: a wait by Playwright would load 300 kB of tools while the till opens. */
function logLockTime() {
  const observer = new MutationObserver(() => {
    if (!document.querySelector('[data-screen="lock"]')) return
    observer.disconnect()
    requestAnimationFrame(() => {
      const channel = new MessageChannel()
      channel.port1.onmessage = () => console.log('locked', performance.now())
      channel.port2.postMessage(null)
    })
  })
  observer.observe(document, { childList: true, subtree: true })
}

/** Enrols a till, lets it store the program, and switches it off. Returns the folder with the data on its disk. */
export async function prepareTillDisk(shop: ServedShop): Promise<string> {
  const { post, sendCommand } = createOffice(shop)
  const pin = await hashPin('4711')
  await sendCommand(
    'entity.upsert',
    { id: 'sari', name: 'Sari', role: 'cashier', active: true, ...pin },
    { entity: 'staff' },
  )
  const { code } = await post('api/devices/enroll-code', { storeId: 'main' })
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

/**
 * Time until the lock, without a network. Each run starts a new browser, in which nothing of the day before still runs.
 */
async function measureMorning(disk: string, url: string): Promise<number> {
  const device = await launchDevice(disk, TABLET)
  await device.setOffline(true)
  await device.addInitScript(logLockTime)
  const page = await device.newPage()
  // The address bar of a desktop browser loads pages of its own, which no tablet has: they are done first.
  await pause(1_500)
  await slowDown(page)
  const lockMessage = page.waitForEvent('console', (message) => message.text().startsWith('locked'))
  await page.goto(url, { waitUntil: 'commit' })
  const time = Number((await lockMessage).text().split(' ')[1])
  await device.close()
  return time
}

export async function measureMornings(disk: string, url: string): Promise<Record<'lock' | 'slowestLock', number>> {
  const times: number[] = []
  while (times.length < MORNINGS) times.push(await measureMorning(disk, url))
  return { lock: median(times), slowestLock: Math.max(...times) }
}
