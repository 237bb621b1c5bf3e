/*
 * Sets up tills in a new shop and in one with a year of sales, and prints the median time of each.
 * Both shops share one client build and one browser, but each round opens a context of its own, so
 * it starts without the data of the till before. Only two waits count: from the setup code to the
 * lock, and from the PIN to the items.
 */
import { rmSync } from 'node:fs'
import type { Browser } from 'playwright-core'
import { hashPin } from '../../web/device/pin-crypto.ts'
import { launchChromium } from '../chromium.ts'
import { buildClient, type ServedShop, serveShop } from '../served-client.ts'
import { median, printFigure } from './figures.ts'
import { createOffice } from './office.ts'
import { copyPastShop } from './past-shop.ts'
import { measureClick, PHONE_NETWORK, pause, slowDown, TABLET } from './tablet.ts'

/** Measures how long a new till takes until it sells, on a slow tablet and a phone's network. */

const YEAR_DAYS = 365
const ROUNDS = 5
const LIMIT_MS = 2_500
const PIN = '4711'

/** Skips the onboarding, and adds an owner who can unlock the till. */
async function prepareShop(shop: ServedShop): Promise<void> {
  const { sendCommand } = createOffice(shop)
  await sendCommand('settings.update', { onboarding: 'skipped' })
  // The name is what the lock screen is searched for later, and the hash fields belong to the same
  // `PIN` that is typed there.
  const member = { id: 'sari', name: 'Sari', role: 'owner', active: true, ...(await hashPin(PIN)) }
  await sendCommand('entity.upsert', member, { entity: 'staff' })
}

/** Time from the setup code to the lock, plus from the PIN to the page that sells. */
async function measureNewTill(browser: Browser, shop: ServedShop): Promise<number> {
  const { code } = await createOffice(shop).post('api/devices/enroll-code', { storeId: 'main' })
  const context = await browser.newContext(TABLET)
  try {
    const page = await context.newPage()
    await page.goto(shop.url)
    await page.getByRole('button', { name: 'Enter the setup code' }).click()
    await page.getByLabel('Setup code').fill(code)
    // The service worker gets ready at full speed; the processor and the network are slowed only
    // afterwards, so its installation stays out of the figure.
    await page.evaluate(() => navigator.serviceWorker.ready.then(() => undefined))
    await pause(1_000)
    const session = await slowDown(page)
    await session.send('Network.enable')
    await session.send('Network.emulateNetworkConditions', PHONE_NETWORK)
    const lockTime = await measureClick(page, '#modal-form [type="submit"]', '[data-screen="lock"]')
    await page.getByRole('radio').filter({ hasText: 'Sari' }).click()
    for (const digit of PIN) await page.getByRole('button', { name: digit, exact: true }).click()
    // Choosing the person and typing the digits are not counted. Waits of 900 and 700 ms make
    // 1,600.
    return lockTime + (await measureClick(page, '#staff-login-form [type="submit"]', '.item-card'))
  } finally {
    await context.close()
  }
}

export async function benchNewTill(): Promise<void> {
  const client = await buildClient()
  const browser = await launchChromium()
  try {
    const times: number[] = []
    for (const days of [0, YEAR_DAYS]) {
      const shop = await serveShop(client, (folder) => copyPastShop(days, folder))
      await prepareShop(shop)
      const rounds: number[] = []
      while (rounds.length < ROUNDS) rounds.push(await measureNewTill(browser, shop))
      // Of five rounds, the third fastest counts, so a single slow one does no harm.
      times.push(median(rounds))
      await shop.close()
    }
    const formattedTimes = times.map((time) => time.toFixed(0)).join(' and ')
    printFigure('a new till sells, in a new shop and after a year', `${formattedTimes} ms`, `at most ${LIMIT_MS} ms`)
  } finally {
    await browser.close()
    rmSync(client, { recursive: true })
  }
}
