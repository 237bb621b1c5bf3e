/*
 * Covers how devices join a shop, lose their sign-in and change hands. The owner and the item are
 * stored once before the stories, and sales made in one remain in the shop for the next. The
 * Android side is a script that is put into the page, and `callAndroid` reads and changes its
 * printer, so paper and drawer can be checked without hardware.
 */
import { beforeAll, expect, test } from 'vitest'
import { androidApp, callAndroid } from './android.ts'
import { KEEPS_PROGRAM, useBrowser, waitForProgram } from './browser.ts'
import { IS_PLAIN, useShop } from './shop.ts'
import { confirm, connect, enrol, goTo, openShift, payCash, tapItem, unlock } from './till.ts'

const shop = useShop()
const open = useBrowser(shop)
/**
 * Script text, filled in before the first story and given to the tablet's context as an init
 * script.
 */
let app: string

beforeAll(async () => {
  app = await androidApp()
  await shop.hire('Wayan', { role: 'owner' })
  await shop.upsert('items', { id: 'kopi', name: 'Kopi', price: 15_000, trackStock: false })
})

test('a tablet joins with a setup code, and prints a failed receipt after its paper was replaced', async () => {
  const office = (await open()).page
  await connect(office, shop, 'console')
  await goTo(office, 'Settings')
  await office.getByRole('button', { name: 'Add a till' }).first().click()
  // The code is read from the office's screen as a person would do it, for instance in the form
  // AB12C-DE34F.
  const code = await office.getByText(/^\w{5}-\w{5}$/).innerText()
  await office.getByText(new URL(shop.url).origin).waitFor()

  const { page, context } = await open({ viewport: { width: 1024, height: 768 }, hasTouch: true })
  // An init script runs at the start of later page loads, and `open` has already loaded the
  // client. The shop is therefore opened once more, and the script runs again on the reload
  // further down.
  await context.addInitScript({ content: app })
  await page.goto(shop.url)
  await page.getByRole('button', { name: 'Enter the setup code' }).click()
  // Typed in lower case on purpose: the capitals of the code mustn't matter.
  await page.getByLabel('Setup code').fill(code.toLowerCase())
  await confirm(page, 'Set up the till')
  await unlock(page, 'Wayan')
  await openShift(page, 100_000)

  await goTo(page, 'This device')
  await page.getByRole('button', { name: 'Search' }).click()
  await page.getByRole('button', { name: 'Bar printer' }).click()
  await page.getByRole('button', { name: 'Save' }).click()
  await page.getByRole('button', { name: 'Test receipt' }).click()
  await page.getByRole('button', { name: 'Open the drawer' }).click()
  await expect
    .poll(() => callAndroid(page, ({ papers }) => papers.map(({ text }) => text)).then(String))
    .toContain('PRINT TEST')
  // Exactly one opening, so the test receipt may not open the drawer as well.
  await expect.poll(() => callAndroid(page, ({ openings }) => openings.length)).toBe(1)

  await callAndroid(page, ({ printer }) => {
    printer.paper = false
  })
  await goTo(page, 'Till')
  await tapItem(page, 'Kopi')
  await page.getByRole('button', { name: /^Charge/ }).click()
  // The sale has to finish although its receipt can't be printed; the failed print is kept aside
  // to be checked later.
  await confirm(page, 'Confirm payment')
  await confirm(page, 'Print')
  await confirm(page, 'New sale')
  await page.getByRole('button', { name: '1 print to check' }).waitFor()

  // The app is closed and opened again, with a new roll; the owner sees it from afar.
  await page.reload()
  await unlock(page, 'Wayan')
  await office.keyboard.press('Escape')
  await office.getByRole('button', { name: 'Data & sync' }).click()
  await office.getByRole('button', { name: 'Sync', exact: true }).last().click()
  await office.getByText('Print · Out of paper').waitFor()
  await callAndroid(page, ({ printer }) => {
    printer.paper = true
  })
  await page.getByRole('button', { name: '1 print to check' }).click()
  await page.getByText('Out of paper').waitFor()
  await page.getByRole('button', { name: 'Retry' }).click()
  await page.getByText('Nothing to check').waitFor()
  // Counts the printed papers that name the item. One means that the retry printed the receipt and
  // didn't repeat it.
  const receipts = () => callAndroid(page, ({ papers }) => papers.filter(({ text }) => text.includes('Kopi')).length)
  await expect.poll(receipts).toBe(1)
})

test('a till that lost its sign-in reconnects with a link or the owner’s key, and sends its offline sale', async () => {
  const { page, context } = await open()
  await page.goto(shop.url)
  await enrol(page, shop)
  await unlock(page, 'Wayan')
  await tapItem(page, 'Kopi')
  const arrived = async () => (await shop.state()).sales.length
  // Other stories may have sold in this shop already, so the sale is recognised by the count
  // growing by one.
  const before = await arrived()
  await context.setOffline(true)
  await payCash(page)
  // Takes the sign-in away and leaves the browser's other storage, where the unsent sale waits. It
  // happens while offline, so that the sale can't slip out with the old sign-in.
  await context.clearCookies()
  await context.setOffline(false)

  // The code stands behind the #, a part of the address that browsers don't send to the server.
  await page.goto(`${shop.url}enroll#${await shop.setupCode()}`)
  await confirm(page, 'Reconnect this till')
  await expect.poll(arrived).toBe(before + 1)

  // The sign-in is lost a second time, now to come back by the owner's key instead of a link.
  await context.clearCookies()
  await page.reload()
  await page.getByRole('button', { name: 'Enter the setup code' }).click()
  await page.getByRole('button', { name: 'Use the owner’s access key' }).click()
  await page.getByLabel('Access key').fill(shop.ownerKey)
  await confirm(page, 'Connect this device')
  await unlock(page, 'Wayan')
  await tapItem(page, 'Kopi')
  // There the owner's key signs the till in.
  expect(await page.evaluate(async () => (await fetch('/api/fleet')).status)).toBe(IS_PLAIN ? 200 : 403)
})

test('a cashier can’t sign out the owner’s phone, and the owner can open it with a PIN while it is offline', async () => {
  await shop.hire('Sari')
  const { page, context } = await open({ viewport: { width: 390, height: 844 }, ...KEEPS_PROGRAM })
  // The exact name keeps this button apart from "Menu of Sari".
  const menu = page.getByRole('button', { name: 'Menu', exact: true })
  await connect(page, shop, 'console')
  await menu.click()
  await page.getByRole('button', { name: /· change$/ }).click()
  await unlock(page, 'Sari')
  await menu.click()
  await page.getByRole('link', { name: 'Till' }).click()
  await unlock(page, 'Sari')
  await page.getByRole('button', { name: 'Menu of Sari' }).click()
  // Compares the complete menu, so a "Sign out" entry for the cashier would fail here. The owner
  // finds that entry on the same phone at the end.
  expect(await page.getByRole('menuitem').allInnerTexts()).toEqual(['Switch staff member', 'Lock'])

  await waitForProgram(page)
  await context.setOffline(true)
  // With the network off, the page can load only from the stored program, and the PIN has to be
  // checked on the device itself.
  await page.reload()
  await unlock(page, 'Wayan')
  await page.getByRole('button', { name: /^Menu of/ }).click()
  await page.getByRole('menuitem', { name: 'Sign out' }).waitFor()
})
