import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { hashPin } from '../../web/device/pin-crypto.ts'
import { launchDevice } from '../chromium.ts'
import type { ServedShop } from '../served-client.ts'
import { median } from './figures.ts'
import { createOffice } from './office.ts'
import { pause, slowDown, TABLET } from './tablet.ts'

/** How long a till that was off all night takes to its lock. */

export const MORNINGS = 10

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

/** An enrolled till that kept the program, and was switched off. Gives the folder of what is on its disk. */
export async function tillAtNight(shop: ServedShop): Promise<string> {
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

export async function lockTimes(disk: string, url: string): Promise<Record<'lock' | 'slowestLock', number>> {
  const times: number[] = []
  while (times.length < MORNINGS) times.push(await morningTime(disk, url))
  return { lock: median(times), slowestLock: Math.max(...times) }
}
