/*
 * Runs three tills as pages of one browser and cuts them off from the shop's API, so that they can
 * share a ticket only through the till that acts as hub. The story takes the hub away, brings it
 * back, then takes away the others, and a table is paid while nothing reaches the shop. Once the
 * API answers again, the shop must end up with one sale and no open ticket. Tills have to be
 * enrolled and joined before the API is blocked.
 */
import type { BrowserContext, Page } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import { androidApp } from './android.ts'
import { useBrowser } from './browser.ts'
import { useShop } from './shop.ts'
import { confirm, enrol, goTo, payCash, tapItem, unlock } from './till.ts'

const shop = useShop()
const open = useBrowser(shop)
let app: string

beforeAll(async () => {
  app = await androidApp()
  const { sendCommand, upsert, hire } = shop
  await sendCommand('settings.update', { requireShift: false })
  await upsert('stations', { id: 'kitchen', name: 'Kitchen' })
  await upsert('items', { id: 'soto', name: 'Soto ayam', price: 45_000, trackStock: false })
  await upsert('items', { id: 'teler', name: 'Es teler', price: 25_000, trackStock: false })
  for (const id of ['production', 'restaurant']) await sendCommand('plugins.enable', { id })
  await sendCommand('restaurant.zone.save', { id: 'inside', name: 'Inside' })
  await sendCommand('restaurant.table.save', { id: 't7', zoneId: 'inside', name: 'Table 7', capacity: 6 })
  await hire('Made', { role: 'manager' })
  await hire('Wayan', { role: 'waiter' })
  await hire('Ketut', { role: 'waiter' })
})

/** Each page is a till of its own; the room's network is that of the browser. */
async function till(context: BrowserContext, name: string, width: number, height: number): Promise<Page> {
  // The size is set on the page, since the context is shared by tills of different sizes.
  const page = await context.newPage()
  await page.setViewportSize({ width, height })
  await page.goto(shop.url)
  await enrol(page, shop)
  await signIn(page, name)
  return page
}

/**
 * Also needed after a reload, which leaves the till locked though still enrolled. The banner shows
 * that the till has opened.
 */
async function signIn(page: Page, name: string): Promise<void> {
  await unlock(page, name)
  await page.getByRole('banner').waitFor()
}

/**
 * Waits for the marker to exist in the page, whether or not it can be seen.
 */
const joined = (page: Page) => page.locator('[data-relay-mode="relay"]').waitFor({ state: 'attached' })

test('a phone, a till and the kitchen share a ticket without internet, also after the hub restarted', async () => {
  const { context } = await open()
  // Added before the first till opens, so it runs in each of them and again after each reload.
  await context.addInitScript({ content: app })
  const bar = await till(context, 'Made', 1280, 800)
  await goTo(bar, 'This device')
  await bar.getByRole('button', { name: 'Designate this till as local relay' }).click()
  // The hub must be running before the others open, because they are expected to join it by
  // themselves.
  await joined(bar)
  const phone = await till(context, 'Wayan', 390, 844)
  const kitchen = await till(context, 'Ketut', 1024, 768)
  await joined(phone)
  await goTo(kitchen, 'Kitchen')
  await joined(kitchen)

  // Only calls to the API fail. The pages themselves can still be loaded, which the restarts below
  // depend on.
  await context.route('**/api/**', (route) => route.abort())
  const sheet = phone.getByRole('dialog')
  // The browser hardly draws a page that lies behind another.
  const atTable = async (does: RegExp) => {
    await phone.bringToFront()
    await phone.getByRole('button', { name: 'Floor', exact: true }).click()
    await phone
      .getByRole('main')
      .getByRole('button', { name: /^Table 7 / })
      .click()
    await confirm(phone, does)
  }
  const order = async (dish: string) => {
    await tapItem(phone, dish)
    await phone.getByRole('button', { name: /^Save Rp/ }).click()
    await sheet.getByRole('button', { name: 'Save & send', exact: true }).click()
    await sheet.waitFor({ state: 'hidden' })
  }
  await atTable(/^2$/)
  await order('Soto ayam')
  await kitchen.getByRole('article').filter({ hasText: 'Table 7' }).getByText('Soto ayam').waitFor()

  // The hub is switched off and on again; the phone goes on with its own table meanwhile.
  await bar.goto('about:blank')
  // Without this wait the next dish might be ordered before the phone had noticed that the hub is
  // gone.
  await phone.locator('[data-relay-mode="alone"]').waitFor({ state: 'attached' })
  await atTable(/^Open the ticket/)
  await order('Es teler')
  await bar.bringToFront()
  await bar.goto(shop.url)
  // The till isn't designated again: it must remember that it is the hub, and the phone must find
  // it without help.
  await signIn(bar, 'Made')
  await joined(phone)
  // This dish was ordered while the hub was off, so it shows that the phone passed on what it had
  // kept.
  await kitchen.getByRole('article').filter({ hasText: 'Table 7' }).getByText('Es teler').first().waitFor()

  // The others lose their power too: the hub, which hears nobody, still takes the money of the table.
  for (const page of [kitchen, phone]) await page.goto('about:blank')
  await bar.bringToFront()
  await goTo(bar, 'Tickets & tables')
  await bar.getByRole('article').filter({ hasText: 'Table 7' }).getByRole('button', { name: 'Resume' }).click()
  // The hub has both dishes, also the one ordered in its absence: 45.000 and 25.000 make the
  // 70.000 checked at the end.
  const number = await payCash(bar)
  await phone.bringToFront()
  await phone.goto(shop.url)
  await signIn(phone, 'Wayan')
  await phone.getByRole('button', { name: 'Floor', exact: true }).click()
  // The API is still blocked, so the phone can have learned of the payment only from the hub.
  await phone
    .getByRole('main')
    .getByRole('button', { name: /^Table 7 .*free/i })
    .waitFor()

  await context.unroute('**/api/**')
  // Removing the route gives the pages no sign that the API is back, so the event a browser sends
  // on reconnecting is sent by hand.
  for (const page of [phone, bar]) await page.evaluate(() => dispatchEvent(new Event('online')))
  // Several tills held this ticket, but the shop must have one receipt, under the number that the
  // hub gave out.
  await expect.poll(() => shop.receiptNumbers()).toEqual([number])
  const { tickets, sales } = await shop.state()
  expect([tickets, sales.map(({ total }) => total)]).toEqual([[], [70_000]])
})
