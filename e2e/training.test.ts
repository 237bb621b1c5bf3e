import { expect, test } from 'vitest'
import { useBrowser } from './browser.ts'
import { useShop } from './shop.ts'
import { confirm, enrol, goTo, openShift, payCash, tapItem, unlock } from './till.ts'

const shop = useShop()
const open = useBrowser(shop)

test('training sales don’t count, and leave the till’s basket as it was', async () => {
  await shop.upsert('items', { id: 'kopi', name: 'Kopi', price: 20_000, trackStock: false })
  await shop.hire('Maya', { role: 'manager' })
  await shop.hire('Nia')

  const { page } = await open()
  const tap = (name: string) => page.getByRole('button', { name }).click()
  await enrol(page, shop)
  await unlock(page, 'Maya')
  await openShift(page, 0)
  await tapItem(page, 'Kopi')
  const real = await payCash(page)
  await tapItem(page, 'Kopi')

  await goTo(page, 'This device')
  await tap('Training mode')
  await page.getByText('Allow training in this store').click()
  await confirm(page, 'Save')
  await tap('Training mode')
  await confirm(page, 'Start training on this till')
  await page.getByText('Training · not a real sale').waitFor()

  // The one who learns has a PIN of their own; a page that was closed asks for one again.
  await page.reload()
  await unlock(page, 'Nia')
  await openShift(page, 0)
  await tapItem(page, 'Kopi')
  await payCash(page)
  await tap('End training')

  // Whoever practised is not at work on the real till, which stands as it was left.
  await unlock(page, 'Maya')
  await page.getByRole('button', { name: /^Charge Rp\s20\.000/ }).waitFor()
  const sessions = async () => (await shop.state()).trainingSessions
  await expect.poll(sessions).toMatchObject([{ startedBy: 'maya', counts: { sales: 1, total: 20_000 } }])
  const { sales, shifts } = await shop.state()
  expect(sales.map((sale) => 'number' in sale && sale.number)).toEqual([real])
  expect(shifts).toHaveLength(1)
})
