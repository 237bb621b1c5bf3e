/*
 * Runs a till in a browser behind an HTTPS proxy, and checks which sales reach the shop when the
 * network, the server or the device's profile changes. The tests share one shop and one proxy, and
 * state carries over: the last test unlocks Dewi and sells Es teh, which the first one created.
 * Receipt numbers read from the page are compared, in order, with those the shop holds.
 */
import { readFile } from 'node:fs/promises'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { KEEPS_PROGRAM, useBrowser, waitForProgram } from './browser.ts'
import { openProxy } from './https-proxy.ts'
import { IS_PLAIN, useShop } from './shop.ts'
import { confirm, enrol, goTo, payCash, tapItem, unlock, waitForNotice } from './till.ts'

/** The shop under its own address, as phones and tablets open it. */

const proxy = await openProxy()
/**
 * The proxy has to be open before this call, because its address goes in as the shop's own. The
 * hook below then points the proxy at the shop's real URL.
 */
const shop = useShop({ address: proxy.url })
const open = useBrowser()
beforeAll(() => proxy.setTarget(shop.url))
afterAll(proxy.close)

const PHONE = { viewport: { width: 390, height: 844 }, ...KEEPS_PROGRAM }

test('a phone that was trying the demo joins with a setup link, sells offline, and pairs a customer display', async () => {
  await shop.sendCommand('settings.update', {
    requireShift: false,
    businessName: 'Warung Senja',
    receiptLanguage: 'id',
  })
  await shop.upsert('items', { id: 'tea', name: 'Es teh', price: 10_000, active: true, trackStock: false })
  await shop.hire('Dewi', { role: 'manager' })
  const { page: phone, context } = await open(PHONE)
  await phone.goto(proxy.url)
  await phone.getByRole('button', { name: 'Explore the demo' }).click()
  await phone.locator('.workspace').waitFor()
  await phone.goto(`${proxy.url}enroll#${await shop.setupCode()}`)
  await confirm(phone, 'Set up the till')
  await unlock(phone, 'Dewi')
  const sell = async () => {
    await tapItem(phone, 'Es teh')
    return payCash(phone)
  }
  const sold = [await sell()]
  await expect.poll(shop.receiptNumbers).toEqual(sold)

  // The reload below happens without a network, so the program must already be stored on the
  // phone.
  await waitForProgram(phone)
  await context.setOffline(true)
  await phone.reload()
  await unlock(phone, 'Dewi')
  sold.push(await sell())
  await context.setOffline(false)
  // The offline sale has to arrive once and after the first one. A lost, doubled or renumbered
  // receipt fails the comparison.
  await expect.poll(shop.receiptNumbers).toEqual(sold)

  await goTo(phone, 'This device')
  await phone.getByRole('button', { name: 'Pair a display' }).click()
  const code = await phone.locator('.enroll-typed').innerText()
  const shown = await phone.getByText(`${proxy.url}?mode=display`).innerText()
  const { page: display } = await open(PHONE)
  await display.goto(/https:\S+/.exec(shown)?.[0] ?? '')
  await display.getByLabel('Pairing code').fill(code)
  await display.getByRole('button', { name: 'Pair' }).click()
  await display.getByText('Selamat datang').waitFor()
  await goTo(phone, 'Till')
  await tapItem(phone, 'Es teh')
  await display.getByRole('listitem').getByText('Es teh').waitFor()
})

test('a till opens, sells and shows photos while a proxy answers for the stopped server', async () => {
  const photo = await readFile('docs/till.png', 'base64')
  await shop.upsert('items', {
    id: 'kopi',
    name: 'Kopi',
    price: 15_000,
    trackStock: false,
    imageUrl: `data:image/png;base64,${photo}`,
  })
  await shop.hire('Ana')
  const { page } = await open(KEEPS_PROGRAM)
  await page.goto(proxy.url)
  await enrol(page, shop)
  await unlock(page, 'Ana')
  await waitForProgram(page)
  await page.reload()
  await unlock(page, 'Ana')
  // An image that is broken or still loading has a natural width of 0, so a positive width proves
  // that the picture itself arrived.
  const width = () => page.locator('.item-card img').evaluate((photo) => (photo as HTMLImageElement).naturalWidth)
  await expect.poll(width).toBeGreaterThan(0)
  const numbers = await shop.receiptNumbers()
  // Registered before the first answerWith, so that the next test gets a working proxy even when
  // an assertion in the loop fails.
  onTestFinished(() => proxy.setTarget(shop.url))
  // With 502 the status itself reports a failure. With 200 it looks like success, so the till has
  // to notice from something else that the shop did not answer.
  for (const status of [502, 200]) {
    proxy.answerWith(status)
    await page.reload()
    await unlock(page, 'Ana')
    await expect.poll(width).toBeGreaterThan(0)
    await page.locator('[data-offline-bar]').waitFor()
    await tapItem(page, 'Kopi')
    numbers.push(await payCash(page))
  }
  proxy.setTarget(shop.url)
  // The list began with the receipts of earlier sales and gained one per status, so both offline
  // sales must arrive, in order.
  await expect.poll(shop.receiptNumbers, { timeout: 60_000 }).toEqual(numbers)
})

test('a till that becomes a waiter’s phone during a payment can finish it, but not start another', async ({ skip }) => {
  skip(IS_PLAIN)
  await shop.upsert('customers', { id: 'rina', name: 'Rina Dewi' })
  const { code } = await shop.request('POST', 'api/devices/enroll-code', { storeId: 'main', profile: 'waiter' })
  const { page: phone } = await open(PHONE)
  await phone.goto(`${proxy.url}enroll#${code}`)
  await confirm(phone, 'Set up the till')
  await unlock(phone, 'Dewi')
  await goTo(phone, 'Till')
  await tapItem(phone, 'Es teh')
  expect(await phone.getByRole('button', { name: /^Charge/ }).count()).toBe(0)
  await phone.getByRole('button', { name: 'Basket · 1 item' }).click()
  await phone.getByRole('button', { name: 'Add a customer' }).click()
  await phone.getByRole('dialog').getByRole('searchbox').fill('rina')
  await phone.getByText('Rina Dewi').click()
  await confirm(phone, 'Add to ticket')

  const { devices } = await shop.request('GET', 'api/fleet')
  // This phone enrolled last, so it is taken from the end of the list.
  const { id: deviceId } = (devices as Array<{ id: string }>).at(-1) ?? {}
  const becomes = (profile: string) => shop.request('POST', 'api/devices/profile', { deviceId, profile })
  const known = await shop.receiptNumbers()
  await becomes('till')
  await waitForNotice(phone, 'This device is now: Till')
  await phone.getByRole('button', { name: /^Charge/ }).click()
  await becomes('waiter')
  // It hears the shop meanwhile.
  await phone.waitForResponse(/api\/bootstrap/)
  // The phone has heard from the shop since the profile went back to waiter, so this confirms a
  // payment that was opened under the till profile and is finished under the other.
  await confirm(phone, 'Confirm payment')
  await confirm(phone, 'New sale')
  await waitForNotice(phone, 'This device is now: Waiter’s phone')
  await tapItem(phone, 'Es teh')
  expect(await phone.getByRole('button', { name: /^Charge/ }).count()).toBe(0)
  expect(await shop.receiptNumbers()).toHaveLength(known.length + 1)
})
