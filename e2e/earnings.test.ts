/*
 * Follows the money of one sale into a service charge pool and a commission statement, then sells
 * again to see that neither changes. The shop's data is prepared by commands, while the pool and
 * the statement are made in the console page. The order matters: the warning about missing hours
 * is checked before any hours exist, and the second sale comes after both results are validated.
 */
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { witaDay } from '../shared/plugins/team/wita.ts'
import { useBrowser } from './browser.ts'
import { useShop } from './shop.ts'
import { confirm, connect, goTo, waitForNotice } from './till.ts'

const shop = useShop()
const open = useBrowser(shop)

const hoursAgo = (hours: number) => new Date(Date.now() - hours * 3_600_000).toISOString()

test('service charge is shared by hours worked, and later sales change no validated pool or commission', async () => {
  // Spreads the stored row back in, so that only the rate differs.
  const [store] = (await shop.state()).stores
  await shop.upsert('stores', { ...store, serviceChargeRate: 10 })
  await shop.sendCommand('settings.update', { requireShift: false })
  const feast = { id: 'feast', name: 'Feast', price: 1_000_000, categoryId: null, active: true, trackStock: false }
  await shop.upsert('items', feast)
  const hours = { Gita: 4, Hadi: 3 }
  for (const name of Object.keys(hours)) await shop.hire(name)
  // `hours` is how long ago the person came, not how long they worked. All leave one hour ago, so
  // Gita's 4 means three hours and Hadi's 3 means two.
  const clock = async (name: string, hours: number) => {
    const worked = { staffId: name.toLowerCase(), clockIn: hoursAgo(hours), clockOut: hoursAgo(1) }
    await shop.sendCommand('staff.clock.correct', { ...worked, storeId: 'main', reason: 'From the book' })
  }
  const sell = () => {
    // The price of 1.000.000 with 10 % service charge, paid exactly.
    const payments = [{ methodId: 'cash', amount: 1_100_000 }]
    return shop.sendCommand('sale.complete', { lines: [{ itemId: 'feast', quantity: 1 }], payments })
  }
  await sell()

  const { page } = await open()
  await connect(page, shop, 'console')
  await goTo(page, 'Service charge pool')
  // Starts on the day Gita came, which is yesterday if the test runs shortly after midnight.
  await page.getByLabel('From', { exact: true }).fill(witaDay(hoursAgo(4)))
  await page.getByLabel('To', { exact: true }).fill(witaDay(Date.now()))
  await page.getByText('Who worked has to clock in first: Gita, Hadi.').waitFor()
  for (const [name, worked] of Object.entries(hours)) await clock(name, worked)
  await page.getByText('Retention 0 %').click()
  await page.getByLabel('Retention (%)').fill('10')
  // Leaving the field makes the browser report the change; `fill` alone only types.
  await page.getByLabel('Retention (%)').press('Tab')
  // Of the 100.000 collected, 10 % is retained. The other 90.000 is split three to two: 54.000 and
  // 36.000.
  await page.getByRole('button', { name: /^Gita .*Rp 54.000$/ }).waitFor()
  await page.getByRole('button', { name: /^Hadi .*Rp 36.000$/ }).waitFor()
  await page.getByRole('button', { name: 'Validate the pool' }).click()
  // Today's hours are not all there yet.
  await page.getByRole('dialog').getByText('The last day isn’t over.').waitFor()
  await confirm(page, 'Validate the pool')
  await waitForNotice(page, 'Pool validated')
  // Starts listening before the click, or a quick download could be missed.
  const file = page.waitForEvent('download')
  await confirm(page, 'Download payroll.csv')
  expect(readFileSync(await (await file).path(), 'utf8')).toContain('"gita","Gita",0,54000,54000')
  await confirm(page, 'Close')

  await page.getByRole('button', { name: 'Commissions' }).click()
  await confirm(page, 'New rule')
  await page.getByLabel('Name', { exact: true }).fill('Everything')
  await page.getByLabel('Rate or amount').fill('2')
  await confirm(page, 'Save')
  await confirm(page, 'Preview')
  // 2 % of 1.000.000, so the service charge earns no commission; with it, this would be 22.000.
  await page.getByText('Rp 20.000').first().waitFor()
  await confirm(page, 'Validate the statement')
  await confirm(page, 'Mark as paid')
  await page.getByLabel('Payment reference').fill('BCA 0412')
  await confirm(page, 'Mark as paid')
  await page.getByText('BCA 0412').waitFor()

  await sell()
  await expect
    .poll(async () => (await shop.state()).commissionStatements)
    .toMatchObject([{ total: 20_000, status: 'paid' }])
  // `toMatchObject` also compares the length of the list, so a second pool would fail here too.
  expect((await shop.state()).servicePools).toMatchObject([{ distributable: 90_000, shared: 90_000, carriedOut: 0 }])
})
