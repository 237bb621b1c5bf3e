import type { Page } from 'playwright-core'
import { beforeAll, expect, inject, test } from 'vitest'
import { installed, kill, openBeside, useBrowser } from './browser.ts'
import { hire, PIN, receiptNumbers, upsert } from './shop.ts'
import { confirm, enrol, goTo, openShift, payCash, tapItem, unlock } from './till.ts'

const open = useBrowser()

beforeAll(async () => {
  await upsert('items', { id: 'coffee', name: 'Coffee', price: 25_000, trackStock: false })
  await hire('Ana')
  await hire('Budi')
  await hire('Citra')
})

/** A device of its own that becomes a till. */
async function openTill() {
  const device = await open()
  await enrol(device.page)
  return device
}

test('a sale made without the network arrives once, also when the page was killed', async () => {
  const { page, context } = await openTill()
  await unlock(page, 'Ana')
  await openShift(page, 0)
  await installed(page)
  const search = page.getByRole('searchbox')
  await search.pressSequentially('cof')
  await context.setOffline(true)
  await page.locator('.is-offline').waitFor()
  // The page was drawn anew: what is typed, or scanned, goes on where it was.
  await page.keyboard.type('fee')
  expect(await search.inputValue()).toBe('coffee')
  await tapItem(page, 'Coffee')
  const number = await payCash(page)
  await kill(page)

  const again = await context.newPage()
  await again.goto(inject('client'))
  await unlock(again, 'Ana')
  expect(await receiptNumbers()).not.toContain(number)
  await context.setOffline(false)
  await again.getByRole('button', { name: 'Synced' }).waitFor()
  expect((await receiptNumbers()).filter((held) => held === number)).toHaveLength(1)

  const office = await open()
  await office.page.getByLabel('Workspace access key').fill(inject('ownerKey'))
  await office.page.getByRole('button', { name: 'Connect this device' }).click()
  await goTo(office.page, 'Receipts & refunds')
  await office.page.getByRole('row', { name: `#${number}` }).waitFor()
})

test('two windows of one till sell at the same time: nothing is lost, and no number comes twice', async () => {
  const { page } = await openTill()
  await unlock(page, 'Budi')
  await openShift(page, 0)
  const other = await openBeside(page)
  await unlock(other, 'Budi')

  async function sell(window: Page): Promise<string[]> {
    const numbers: string[] = []
    for (let sale = 0; sale < 5; sale++) {
      await tapItem(window, 'Coffee')
      numbers.push(await payCash(window))
    }
    return numbers
  }
  const sold = (await Promise.all([sell(page), sell(other)])).flat()
  expect(new Set(sold).size).toBe(10)
  const prefix = sold[0]?.split('-')[0] ?? ''
  await expect
    .poll(async () => (await receiptNumbers()).filter((held) => held.startsWith(`${prefix}-`)).sort())
    .toEqual(sold.sort())
})

test('a refused sale waits with its reason, until its cashier signs it again', async () => {
  const { page, context } = await openTill()
  await unlock(page, 'Citra')
  await openShift(page, 0)
  await tapItem(page, 'Coffee')
  await page.getByRole('button', { name: 'Synced' }).waitFor()
  await context.setOffline(true)
  const number = await payCash(page)
  await hire('Citra', { active: false })
  await context.setOffline(false)
  await page.getByText('Your rights changed').waitFor()
  expect(await receiptNumbers()).not.toContain(number)
  await hire('Citra')
  await page.reload()
  await unlock(page, 'Citra')
  await page.getByRole('button', { name: 'Check sync' }).click()
  const refused = page.getByRole('article').filter({ hasText: number })
  await refused.getByText('Your rights changed').waitFor()
  await refused.getByRole('button', { name: 'Re-enter PIN' }).click()
  await page.getByRole('textbox', { name: 'PIN' }).fill(PIN)
  await confirm(page, 'Re-enter PIN')
  await page.getByRole('button', { name: 'Synced' }).waitFor()
  expect(await receiptNumbers()).toContain(number)
})
