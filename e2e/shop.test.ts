/*
 * Sells at tills that lose their connection, crash or share their storage with a second window,
 * and then asks the server which receipt numbers it holds. The three stories use one shop, whose
 * item and cashiers are added once before the first of them. Receipts therefore pile up from story
 * to story, so each looks for its own numbers or its own prefix and does not count the whole list.
 */
import type { Page } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import { crashPage, KEEPS_PROGRAM, openSecondWindow, useBrowser, waitForProgram } from './browser.ts'
import { PIN, useShop } from './shop.ts'
import { confirm, connect, enrol, goTo, openShift, payCash, tapItem, unlock } from './till.ts'

const shop = useShop()
const open = useBrowser(shop)

// `shop` is an empty object until the hook registered by `useShop()` has filled it, so this hook
// must be registered after that call.
beforeAll(async () => {
  await shop.upsert('items', { id: 'coffee', name: 'Coffee', price: 25_000, trackStock: false })
  await shop.hire('Ana')
  await shop.hire('Budi')
  await shop.hire('Citra')
})

/** A device of its own that becomes a till. */
async function openTill() {
  const device = await open(KEEPS_PROGRAM)
  await enrol(device.page, shop)
  return device
}

test('an offline sale arrives exactly once, also if the page crashed', async () => {
  const { page, context } = await openTill()
  await unlock(page, 'Ana')
  await openShift(page, 0)
  // The page that replaces the crashed one is loaded without a connection, so the device needs the
  // program before it goes offline.
  await waitForProgram(page)
  const search = page.getByRole('searchbox')
  // These letters go to the field itself. The later ones go through `page.keyboard` to whatever
  // has the focus, so a lost focus or a cleared field does not end in "coffee".
  await search.pressSequentially('cof')
  await context.setOffline(true)
  await page.locator('.is-offline').waitFor()
  // The page was drawn anew: what is typed, or scanned, goes on where it was.
  await page.keyboard.type('fee')
  expect(await search.inputValue()).toBe('coffee')
  await tapItem(page, 'Coffee')
  const number = await payCash(page)
  await crashPage(page)

  const again = await context.newPage()
  await again.goto(shop.url)
  await unlock(again, 'Ana')
  // Proves that the sale was still only on the device when the page crashed, so it can arrive only
  // from there.
  expect(await shop.receiptNumbers()).not.toContain(number)
  await context.setOffline(false)
  await again.getByRole('button', { name: 'Synced' }).waitFor()
  // `receiptNumbers()` lists a doubled receipt twice: length 0 means a lost sale, and 2 a repeated
  // one.
  expect((await shop.receiptNumbers()).filter((one) => one === number)).toHaveLength(1)

  const office = await open()
  await connect(office.page, shop)
  await goTo(office.page, 'Receipts & refunds')
  await office.page.getByRole('row', { name: `#${number}` }).waitFor()
})

test('two windows of one till can sell at once without losing sales or repeating receipt numbers', async () => {
  const { page } = await openTill()
  await unlock(page, 'Budi')
  await openShift(page, 0)
  const other = await openSecondWindow(page)
  await unlock(other, 'Budi')

  // One window finishes a payment before its next sale; the overlap comes from running both
  // windows in `Promise.all`.
  async function sell(window: Page): Promise<string[]> {
    const numbers: string[] = []
    for (let sale = 0; sale < 5; sale++) {
      await tapItem(window, 'Coffee')
      numbers.push(await payCash(window))
    }
    return numbers
  }
  const sold = (await Promise.all([sell(page), sell(other)])).flat()
  // Two windows with five sales each: a number used twice would make the set smaller than 10.
  expect(new Set(sold).size).toBe(10)
  // A number like "A-12" gives "A", which leaves out what the other stories sold. Both lists are
  // sorted, because the order of arrival is open.
  const prefix = sold[0]?.split('-')[0] ?? ''
  await expect
    .poll(async () => (await shop.receiptNumbers()).filter((one) => one.startsWith(`${prefix}-`)).sort())
    .toEqual(sold.sort())
})

test('a refused sale is listed with its reason, and accepted after the cashier enters their PIN again', async () => {
  const { page, context } = await openTill()
  await unlock(page, 'Citra')
  await openShift(page, 0)
  await tapItem(page, 'Coffee')
  // The shift must be on the server first, so that the sale alone waits for the connection.
  await page.getByRole('button', { name: 'Synced' }).waitFor()
  await context.setOffline(true)
  const number = await payCash(page)
  // `hire` writes by the lower-cased name, so this changes the same cashier while her sale is
  // still waiting; the second call makes her active again.
  await shop.hire('Citra', { active: false })
  await context.setOffline(false)
  await page.getByText('Your rights changed').waitFor()
  expect(await shop.receiptNumbers()).not.toContain(number)
  await shop.hire('Citra')
  await page.reload()
  await unlock(page, 'Citra')
  await page.getByRole('button', { name: 'Check sync' }).click()
  const refused = page.getByRole('article').filter({ hasText: number })
  await refused.getByText('Your rights changed').waitFor()
  await refused.getByRole('button', { name: 'Re-enter PIN' }).click()
  await page.getByRole('textbox', { name: 'PIN' }).fill(PIN)
  await confirm(page, 'Re-enter PIN')
  await page.getByRole('button', { name: 'Synced' }).waitFor()
  expect(await shop.receiptNumbers()).toContain(number)
})
