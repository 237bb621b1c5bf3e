import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, inject, test } from 'vitest'
import { type ServedShop, serveShop } from '../dev/served-client.ts'
import { useBrowser } from './browser.ts'
import { createOffice } from './shop.ts'
import { confirm, enrol, goTo, tapItem, unlock } from './till.ts'

const open = useBrowser()
let shop: ServedShop
let office: ReturnType<typeof createOffice>

beforeAll(async () => {
  shop = await serveShop(inject('build'))
  office = createOffice(shop)
  const { order, upsert, hire } = office
  await order('settings.update', { onboarding: 'skipped', requireShift: false })
  await upsert('stations', { id: 'kitchen', name: 'Kitchen' })
  const bar = { production: { stationIds: ['bar'] } }
  await upsert('items', { id: 'soup', name: 'Soto ayam', price: 45_000, trackStock: false })
  await upsert('items', { id: 'rice', name: 'Nasi goreng', price: 55_000, trackStock: false })
  await upsert('items', { id: 'tea', name: 'Iced tea', price: 15_000, trackStock: false, ext: bar })
  for (const id of ['production', 'restaurant']) await order('plugins.enable', { id })
  await order('restaurant.zone.save', { id: 'inside', name: 'Inside' })
  for (const at of [1, 2, 3, 4]) {
    await order('restaurant.table.save', { id: `t${at}`, zoneId: 'inside', name: `Table ${at}`, capacity: 4 })
  }
  await hire('Wayan', { role: 'waiter' })
  await hire('Ketut', { role: 'waiter' })
})
afterAll(() => shop.close())

async function device(name: string, width: number, height: number) {
  const opened = await open({ viewport: { width, height }, hasTouch: true })
  await opened.page.goto(shop.url)
  await enrol(opened.page, office.setupCode)
  await unlock(opened.page, name)
  return opened
}

const table = (page: Page, name: string) =>
  page.getByRole('main').getByRole('button', { name: new RegExp(`^${name} `) })

test('a waiter and the kitchen work through an evening together', async () => {
  const [{ page: phone, context, errors }, { page: kitchen }] = await Promise.all([
    device('Wayan', 390, 844),
    device('Ketut', 1024, 768),
  ])
  const sheet = phone.getByRole('dialog')
  const toFloor = () => phone.getByRole('button', { name: 'Floor', exact: true }).click()
  const openTicket = async (name: string) => {
    await table(phone, name).click()
    await confirm(phone, /^Open the ticket/)
  }
  const save = async (how: string) => {
    await phone.getByRole('button', { name: /^Save Rp/ }).click()
    await sheet.getByRole('button', { name: how, exact: true }).click()
    await sheet.waitFor({ state: 'hidden' })
  }
  await goTo(kitchen, 'Kitchen')
  const slips = (name: string) => kitchen.getByRole('article').filter({ hasText: name })

  // Three guests sit down.
  await toFloor()
  await table(phone, 'Table 2').click()
  await confirm(phone, '3')
  await tapItem(phone, 'Soto ayam')
  await tapItem(phone, 'Iced tea')
  await phone.screenshot({ path: '/tmp/shots-floor/e1.png' })
  await save('Save & send')
  await phone.screenshot({ path: '/tmp/shots-floor/e2.png' })
  await toFloor()
  await table(phone, 'Table 2').getByText('3/4 covers').waitFor()
  await phone.screenshot({ path: '/tmp/shots-floor/e3.png' })
  await slips('Table 2').first().waitFor()
  await kitchen.screenshot({ path: '/tmp/shots-floor/k1.png' })

  await openTicket('Table 2')
  await tapItem(phone, 'Nasi goreng')
  await save('Save')
  await phone.screenshot({ path: '/tmp/shots-floor/e4.png' })
  expect([errors, context]).toHaveLength(2)
})
