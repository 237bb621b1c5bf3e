import { ServerResponse } from 'node:http'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { KEEPS_PROGRAM, useBrowser, waitForProgram } from './browser.ts'
import { IS_PLAIN, useShop } from './shop.ts'
import { enrol, openShift, payCash, tapItem, unlock } from './till.ts'

const DAY = 86_400_000
const OFFLINE = [9, 10]

// The shop's clock is this program's, and each answer names its time.
beforeAll(() => {
  vi.setSystemTime(Date.now())
  const { writeHead } = ServerResponse.prototype
  vi.spyOn(ServerResponse.prototype, 'writeHead').mockImplementation(function (this: ServerResponse, ...given) {
    this.setHeader('date', new Date().toUTCString())
    return Reflect.apply(writeHead, this, given)
  })
})
afterAll(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const shop = useShop()
const open = useBrowser(shop)

test('a till stays signed in for fourteen days, and accepts PINs on days without internet', async ({ skip }) => {
  skip(IS_PLAIN)
  await shop.upsert('items', { id: 'kopi', name: 'Kopi', price: 15_000, trackStock: false })
  for (const name of ['Ana', 'Budi']) await shop.hire(name)
  const { page, context } = await open(KEEPS_PROGRAM)
  await enrol(page, shop)
  await unlock(page, 'Budi')
  await page.getByLabel('Opening cash').waitFor()
  await page.reload()
  await unlock(page, 'Ana')
  await openShift(page, 0)
  await waitForProgram(page)

  const first = Date.now()
  const numbers: string[] = []
  for (let day = 1; day <= 14; day++) {
    const now = first + (day - 1) * DAY
    vi.setSystemTime(now)
    await context.setOffline(OFFLINE.includes(day))
    const renewed = day > 1 && !OFFLINE.includes(day) && page.waitForResponse(/grant.renew$/)
    await page.clock.setFixedTime(now)
    await page.evaluate(() => dispatchEvent(new Event('online')))
    await renewed
    if (day === OFFLINE[1]) {
      await page.reload()
      // Who typed a PIN on the first day only.
      await unlock(page, 'Budi')
      await page.getByText('Ana’s session is open on this till').waitFor()
      await page.reload()
      await unlock(page, 'Ana')
    }
    await tapItem(page, 'Kopi')
    numbers.push(await payCash(page))
  }
  await expect.poll(shop.receiptNumbers).toEqual(numbers)
})
