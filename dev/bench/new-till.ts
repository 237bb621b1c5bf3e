import { rmSync } from 'node:fs'
import type { Browser } from 'playwright-core'
import { hashPin } from '../../web/device/pin-crypto.ts'
import { launchChromium } from '../chromium.ts'
import { buildClient, type ServedShop, serveShop } from '../served-client.ts'
import { figure, median } from './figures.ts'
import { createOffice } from './office.ts'
import { pastShop } from './past-shop.ts'
import { clickToSight, PHONE, pause, slowDown, TABLET } from './tablet.ts'

/** How long whoever sets up a new till waits until it sells, on a slow tablet and a phone's network. */

const YEAR = 365
const TURNS = 5
const MOST_MS = 2_500
const PIN = '4711'

/** Somebody who may unlock it, and a shop that is set up. */
async function hireSari(shop: ServedShop): Promise<void> {
  const { order } = createOffice(shop)
  await order('settings.update', { onboarding: 'skipped' })
  const member = { id: 'sari', name: 'Sari', role: 'owner', active: true, ...(await hashPin(PIN)) }
  await order('entity.upsert', member, { entity: 'staff' })
}

/** From the setup code to the lock, and from the PIN to the page that sells. */
async function newTillTime(browser: Browser, shop: ServedShop): Promise<number> {
  const { code } = await createOffice(shop).ask('api/devices/enroll-code', { storeId: 'main' })
  const context = await browser.newContext(TABLET)
  try {
    const page = await context.newPage()
    await page.goto(shop.url)
    await page.getByRole('button', { name: 'Enter the setup code' }).click()
    await page.getByLabel('Setup code').fill(code)
    await page.evaluate(() => navigator.serviceWorker.ready.then(() => undefined))
    await pause(1_000)
    const session = await slowDown(page)
    await session.send('Network.enable')
    await session.send('Network.emulateNetworkConditions', PHONE)
    const locked = await clickToSight(page, '#modal-form [type="submit"]', '[data-screen="lock"]')
    await page.getByRole('radio').filter({ hasText: 'Sari' }).click()
    for (const digit of PIN) await page.getByRole('button', { name: digit, exact: true }).click()
    return locked + (await clickToSight(page, '#staff-login-form [type="submit"]', '.item-card'))
  } finally {
    await context.close()
  }
}

export async function benchNewTill(): Promise<void> {
  const client = await buildClient()
  const browser = await launchChromium()
  try {
    const times: number[] = []
    for (const days of [0, YEAR]) {
      const shop = await serveShop(client, (folder) => pastShop(days, folder))
      await hireSari(shop)
      const found: number[] = []
      while (found.length < TURNS) found.push(await newTillTime(browser, shop))
      times.push(median(found))
      await shop.close()
    }
    const shown = times.map((time) => time.toFixed(0)).join(' and ')
    figure('a new till sells, in a new shop and after a year', `${shown} ms`, `at most ${MOST_MS} ms`)
  } finally {
    await browser.close()
    rmSync(client, { recursive: true })
  }
}
