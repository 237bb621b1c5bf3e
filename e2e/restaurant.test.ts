import type { Page } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import { stationDishes } from '../shared/tickets/station-picture.ts'
import { androidApp, callAndroid } from './android.ts'
import { useBrowser } from './browser.ts'
import { PIN, useShop } from './shop.ts'
import { confirm, enrol, goTo, tapItem, unlock, waitForNotice } from './till.ts'

const shop = useShop()
const open = useBrowser(shop)
let app: string

beforeAll(async () => {
  app = await androidApp()
  const { sendCommand, upsert, hire } = shop
  await sendCommand('settings.update', { requireShift: false })
  const printer = { type: 'tcp', host: '10.0.0.5', port: 9100 }
  await upsert('stations', { id: 'kitchen', name: 'Kitchen', printer, target: 'printer' })
  // The tea names its station, while the dishes name none and are expected at the kitchen. This
  // gives one ticket work for two stations.
  const bar = { production: { stationIds: ['bar'] } }
  await upsert('items', { id: 'soup', name: 'Soto ayam', price: 45_000, trackStock: false })
  await upsert('items', { id: 'rice', name: 'Nasi goreng', price: 55_000, trackStock: false })
  await upsert('items', { id: 'tea', name: 'Iced tea', price: 15_000, trackStock: false, ext: bar })
  for (const id of ['production', 'restaurant']) await sendCommand('plugins.enable', { id })
  await sendCommand('plugins.configure', { id: 'production', config: { sentCounters: true } })
  await sendCommand('restaurant.zone.save', { id: 'inside', name: 'Inside' })
  for (const at of [1, 2, 3, 4]) {
    await sendCommand('restaurant.table.save', { id: `t${at}`, zoneId: 'inside', name: `Table ${at}`, capacity: 4 })
  }
  await hire('Wayan', { role: 'waiter' })
  await hire('Ketut', { role: 'waiter' })
  await hire('Made', { role: 'manager' })
})

async function device(name: string, width: number, height: number, script = '') {
  const opened = await open({ viewport: { width, height }, hasTouch: true })
  // An init script runs before the page's own scripts, so it has to be added before the page is
  // loaded. Without one, the device is a plain browser.
  await opened.context.addInitScript({ content: script })
  await opened.page.goto(shop.url)
  await enrol(opened.page, shop)
  await unlock(opened.page, name)
  return opened
}

/**
 * The space after the name keeps `Table 1` from matching a table with a longer number.
 */
const table = (page: Page, name: string) =>
  page.getByRole('main').getByRole('button', { name: new RegExp(`^${name} `) })

/** What the stations make for each open ticket, beside what its guests ordered. */
async function dishes() {
  const state = await shop.state()
  // Repeats each id by its quantity and sorts, so that it doesn't matter how the dishes are spread
  // over lines: one soup and two teas give `soup,tea,tea`.
  const names = (rows: ReadonlyArray<{ itemId: string; quantity: number }>) =>
    rows
      .flatMap(({ itemId, quantity }) => Array(quantity).fill(itemId))
      .sort()
      .join()
  return state.tickets.map((ticket) => ({
    table: ticket.name,
    ordered: names(ticket.lines),
    made: names(['kitchen', 'bar'].flatMap((id) => stationDishes(state, ticket.id, id).lines)),
  }))
}

test('each ordered dish reaches the kitchen once, also if its ticket is moved, merged or split', async () => {
  // Only the waiter's phone gets the Android script, so the printed slips are counted there.
  const [{ page: phone, context }, { page: kitchen }] = await Promise.all([
    device('Wayan', 390, 844, app),
    device('Ketut', 1024, 768),
  ])
  const sheet = phone.getByRole('dialog')
  const toFloor = () => phone.getByRole('button', { name: 'Floor', exact: true }).click()
  const atTable = async (name: string, does: RegExp) => {
    await table(phone, name).click()
    await confirm(phone, does)
  }
  // The name must match exactly, because `Save` is also the start of `Save & send`. The sheet has
  // to be gone before the floor can be tapped.
  const save = async (how: string) => {
    await phone.getByRole('button', { name: /^Save Rp/ }).click()
    await sheet.getByRole('button', { name: how, exact: true }).click()
    await sheet.waitFor({ state: 'hidden' })
    await toFloor()
  }
  await goTo(kitchen, 'Kitchen')
  // Narrows the tickets on the kitchen screen text by text, so one and the same ticket must
  // contain them all.
  const slip = (...texts: string[]) =>
    texts
      .reduce((found, hasText) => found.filter({ hasText }), kitchen.getByRole('article'))
      .first()
      .waitFor()

  // Three guests sit down; the main course waits until the soup is eaten.
  await toFloor()
  // The number is the count of guests, which shows as 3 of the table's 4 covers once the ticket is
  // saved.
  await atTable('Table 2', /^3$/)
  await tapItem(phone, 'Soto ayam')
  await tapItem(phone, 'Iced tea')
  // The printer fails from here on, but sending must still bring the order to the kitchen screen.
  await callAndroid(phone, ({ stations }) => {
    stations.off = true
  })
  await save('Save & send')
  await table(phone, 'Table 2').getByText('3/4 covers').waitFor()
  await slip('Table 2', 'Soto ayam')
  // A wet hand taps twice: the soup isn't ready for that.
  await kitchen.getByRole('button', { name: 'Start' }).first().dblclick()
  await slip('Table 2', 'Preparing')

  // The kitchen's printer was off: the cook reads the screen meanwhile, and the slip comes out later.
  await callAndroid(phone, ({ stations }) => {
    stations.off = false
  })
  await atTable('Table 2', /^Send to kitchen/)
  await sheet.getByText('Slips not printed').waitFor()
  await confirm(phone, 'Retry')
  // The failed attempt left no paper, so the retry must bring the count to exactly one.
  await expect.poll(() => callAndroid(phone, ({ stations }) => stations.papers.length)).toBe(1)
  await waitForNotice(phone, /^Printed: Kitchen/)
  await atTable('Table 2', /^Open the ticket/)
  await tapItem(phone, 'Nasi goreng')
  await tapItem(phone, 'Iced tea')
  await save('Save')
  await atTable('Table 2', /^Send to kitchen/)
  // The rice stays on the ticket but isn't sent. That is why `ordered` has four dishes below and
  // `made` has three.
  await sheet.getByText('Hold 1 × Nasi goreng').click()
  await confirm(phone, 'Send')
  await expect.poll(dishes).toEqual([{ table: 'Table 2', ordered: 'rice,soup,tea,tea', made: 'soup,tea,tea' }])

  // They move into the shade, and now they are ready for it.
  await atTable('Table 2', /^Move or merge table/)
  await confirm(phone, /^Table 3/)
  await confirm(phone, 'Move')
  // The held rice was ordered at Table 2 and has to arrive under the name of the new table.
  await atTable('Table 3', /^Send to kitchen/)
  await confirm(phone, 'Send held lines')
  await slip('Table 3', 'Nasi goreng')

  // Friends of theirs come while the network is down.
  await context.setOffline(true)
  await atTable('Table 1', /^2$/)
  await tapItem(phone, 'Soto ayam')
  await save('Save & send')
  await atTable('Table 1', /^Move or merge table/)
  await confirm(phone, /^Table 3/)
  await confirm(phone, /^Merge into Table 3/)
  await sheet.getByText('Merging tables needs the connection').waitFor()
  // Saving and sending work offline, but merging is refused. After reconnecting, the same steps
  // are taken again from the start.
  expect(await sheet.getByRole('button', { name: 'Merge' }).isDisabled()).toBe(true)
  await sheet.getByRole('button', { name: 'Close' }).click()
  await context.setOffline(false)
  // The order taken offline must have reached the kitchen before its ticket is merged, as this is
  // where a dish could be sent twice.
  await slip('Table 1', 'Soto ayam')
  await atTable('Table 1', /^Move or merge table/)
  await confirm(phone, /^Table 3/)
  await confirm(phone, /^Merge into Table 3/)
  await confirm(phone, 'Merge')
  // 3 guests and 2 more make 5: a merged party may exceed the 4 covers of the table.
  await table(phone, 'Table 3').getByText('5/4 covers').waitFor()
  await expect
    .poll(dishes)
    .toEqual([{ table: 'Table 3', ordered: 'rice,soup,soup,tea,tea', made: 'rice,soup,soup,tea,tea' }])

  // One of the friends pays apart, and the other sends the soup back.
  await phone.getByRole('button', { name: 'Open tickets' }).first().click()
  await phone.getByRole('article').getByRole('button', { name: 'More actions' }).click()
  await phone.getByRole('article').getByRole('button', { name: 'Split' }).click()
  // The last button of the row takes one tea over to the new ticket.
  await sheet.locator('.step-row', { hasText: 'Iced tea' }).first().getByRole('button').last().click()
  await confirm(phone, 'Split')
  await toFloor()
  await table(phone, 'Table 3').click()
  // Two tickets now stand at this table. The split one is called `Table 3 · 2`, so a digit right
  // after the name picks the first.
  await confirm(phone, /^Table 3 [45]/)
  await confirm(phone, /^Open the ticket/)
  await phone.getByRole('button', { name: /^Basket/ }).click()
  await phone.locator('.line-content', { hasText: 'Soto ayam' }).first().click()
  await confirm(phone, 'Remove item')
  await phone.getByRole('button', { name: /^Save Rp/ }).click()
  // The soup was already sent, so taking it off needs a reason and then a manager, whose PIN is
  // entered on the waiter's phone.
  await sheet.getByText('Customer changed their mind').click()
  await confirm(phone, 'Confirm')
  await sheet.getByRole('button', { name: 'Save', exact: true }).click()
  const approval = phone.getByRole('dialog', { name: 'Manager approval' })
  for (const digit of PIN) await approval.getByRole('button', { name: digit, exact: true }).click()
  await approval.getByRole('button', { name: 'Approve' }).click()
  await slip('Table 3', 'CANCEL Soto ayam')
  // Of one rice, two soups and two teas, one tea went to the split ticket and one soup was
  // cancelled. Both sides must agree on each ticket.
  await expect.poll(dishes).toEqual([
    { table: 'Table 3', ordered: 'rice,soup,tea', made: 'rice,soup,tea' },
    { table: 'Table 3 · 2', ordered: 'tea', made: 'tea' },
  ])

  // How many of a dish stands in one line, also for a party.
  const lines = [{ id: 'party', itemId: 'rice', quantity: 24, modifierIds: [] }]
  // Ordered straight through the shop, as only the kitchen's display matters here.
  await shop.sendCommand('ticket.save', { id: 'party', name: 'Party', storeId: 'main', lines })
  await shop.sendCommand('production.send', { ticketId: 'party' })
  const dish = kitchen.getByRole('article').filter({ hasText: 'Party' }).getByRole('listitem')
  // A row under 50 pixels has no room for a quantity that wraps or stands above the dish.
  expect((await dish.boundingBox())?.height).toBeLessThan(50)
})
