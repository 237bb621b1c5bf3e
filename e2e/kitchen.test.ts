import type { Page } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import type { AndroidPage } from '../dev/android/page.ts'
import { androidApp } from './android.ts'
import { type Device, useBrowser } from './browser.ts'
import { IS_PLAIN, useShop } from './shop.ts'
import { confirm, goTo, tapItem, waitForNotice } from './till.ts'

const shop = useShop()
const open = useBrowser(shop)
let app: string

beforeAll(async () => {
  app = await androidApp()
  const { sendCommand, upsert } = shop
  await sendCommand('settings.update', { requireShift: false })
  await sendCommand('plugins.enable', { id: 'production' })
  const printer = { type: 'tcp', host: '10.0.0.5', port: 9100 }
  await upsert('stations', { id: 'kitchen', name: 'Kitchen', printer, target: 'printer' })
  await upsert('items', { id: 'pisang', name: 'Pisang goreng', price: 20_000, trackStock: false })
  await upsert('items', { id: 'rawon', name: 'Rawon', price: 45_000, trackStock: false })
  const ext = { production: { stationIds: ['bar'] } }
  await upsert('items', { id: 'teler', name: 'Es teler', price: 25_000, trackStock: false, ext })
})

async function openApp(screen = {}): Promise<Device> {
  const device = await open(screen)
  const { page, context } = device
  await context.addInitScript({ content: app })
  await page.goto(shop.url)
  await page.getByText('Advanced').click()
  await page.locator('#field-token').fill(shop.ownerKey)
  await page.locator('#login-form [type="submit"]').click()
  return device
}

const papers = (page: Page) =>
  page.evaluate(() => {
    const { stations, papers } = (globalThis as unknown as { android: AndroidPage }).android
    return [...stations.papers, ...papers].map(({ text }) => text.replace(/\s+/g, ' '))
  })
const switchOff = (page: Page, off: boolean) =>
  page.evaluate((off) => {
    ;(globalThis as unknown as { android: AndroidPage }).android.stations.off = off
  }, off)
const tickets = (page: Page) => page.getByRole('article').filter({ hasText: 'Meja 4' })

test('kitchen slips print on save, held dishes wait, and a failed slip prints once after a retry', async () => {
  const { page } = await openApp({ viewport: { width: 1024, height: 768 }, hasTouch: true })
  const sheet = page.getByRole('dialog')
  const saveAndSend = async () => {
    await page.getByRole('button', { name: 'Save', exact: true }).tap()
    await page.getByLabel('Ticket name').fill('Meja 4')
    await confirm(page, 'Save & send')
  }
  const openSheet = async () => {
    await goTo(page, 'Tickets & tables')
    await tickets(page).getByRole('button', { name: 'Send to kitchen' }).tap()
  }

  await tapItem(page, 'Rawon')
  await tapItem(page, 'Es teler')
  await saveAndSend()
  await waitForNotice(page, 'Sent to Kitchen, Bar')
  await expect.poll(() => papers(page)).toHaveLength(2)
  expect((await papers(page)).join()).toMatch(/KITCHEN · Meja 4 .* 1 x Rawon.*BAR · Meja 4 .* 1 x Es teler/)

  // The kitchen's printer is off, while the drinks go on.
  await switchOff(page, true)
  await goTo(page, 'Tickets & tables')
  await tickets(page).getByRole('button', { name: 'Resume' }).tap()
  await tapItem(page, 'Rawon')
  await tapItem(page, 'Es teler')
  await saveAndSend()
  await waitForNotice(page, 'Not printed: Kitchen.')
  await expect.poll(() => papers(page)).toHaveLength(3)
  await switchOff(page, false)
  await openSheet()
  await sheet.getByText('Kitchen: No route to host').waitFor()
  await sheet.getByRole('button', { name: 'Retry' }).dblclick()
  await waitForNotice(page, /^Printed: Kitchen/)
  await openSheet()
  await sheet.getByText('Nothing new to send.').waitFor()
  expect(await sheet.getByText('Slips not printed').count()).toBe(0)
  expect(await papers(page)).toHaveLength(4)
  await sheet.getByRole('button', { name: 'Close' }).tap()

  // The dessert waits until the main course is eaten.
  await tickets(page).getByRole('button', { name: 'Resume' }).tap()
  await tapItem(page, 'Pisang goreng')
  await tapItem(page, 'Es teler')
  await page.getByRole('button', { name: 'Save', exact: true }).tap()
  await sheet.getByRole('button', { name: 'Save', exact: true }).tap()
  await openSheet()
  await sheet.getByText('Hold 1 × Pisang goreng').tap()
  await sheet.getByText('Peanuts').tap()
  await confirm(page, 'Send')
  // Whoever cooks for these guests hears what they can't eat. Third-party servers tell only stations with new dishes.
  await waitForNotice(page, IS_PLAIN ? 'Sent to Bar' : 'Sent to Kitchen, Bar')
  const printed = IS_PLAIN ? 5 : 6
  await expect.poll(() => papers(page)).toHaveLength(printed)
  expect((await papers(page)).join()).not.toContain('Pisang')
  await switchOff(page, true)
  await openSheet()
  await sheet.getByText('Held: 1 × Pisang goreng').waitFor()
  await confirm(page, 'Send held lines')
  await waitForNotice(page, 'Held lines sent to Kitchen')

  // The paper may have come out half: the next one says that it is a copy.
  await tickets(page).getByRole('img', { name: 'Not printed' }).waitFor()
  await page.getByRole('button', { name: '1 print to check' }).tap()
  await page.getByRole('main').getByText('Kitchen: No route to host').waitFor()
  await goTo(page, 'Tickets & tables')
  await switchOff(page, false)
  await openSheet()
  await confirm(page, 'Reprint')
  await expect.poll(() => papers(page)).toHaveLength(printed + 1)
  expect((await papers(page)).join()).toMatch(/COPY 2 .*ALLERGY · Peanuts .* 1 x Pisang goreng/)
})
