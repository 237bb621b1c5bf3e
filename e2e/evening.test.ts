/*
 * Plays a restaurant's evening on a waiter's phone and several tills that lose their connection,
 * then checks the stations' work and the cash in each drawer. `beforeAll` prepares the shop;
 * `device` gives each person a browser that is enrolled and unlocked. After each step of the first
 * test, `tables` condenses the server's tickets into one line per table, which is polled because
 * offline work arrives late. Both tests end in `closeShift`, whose Z report must agree with the
 * sums worked out in the test.
 */
import type { Page } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import { stationDishes } from '../shared/tickets/station-picture.ts'
import { useBrowser } from './browser.ts'
import { IS_PLAIN, useShop } from './shop.ts'
import { confirm, enrol, goTo, openShift, payCash, receiptText, tapItem, unlock, waitForNotice } from './till.ts'

const shop = useShop()
const open = useBrowser(shop)

beforeAll(async () => {
  const { sendCommand, upsert, hire } = shop
  // A service charge of 5 % and cash rounded to 100 shape the amounts of the first test: 277.000
  // of dishes becomes 290.850, and a single beer 44.100.
  await upsert('stores', { id: 'main', name: 'Sanur', serviceChargeRate: 5, cashRounding: 100, tipsEnabled: true })
  for (const id of ['kitchen', 'bar', 'grill']) await upsert('stations', { id, name: id })
  const dishes = { rawon: [45_000, 'kitchen'], gurame: [95_000, 'grill'], bir: [42_000, 'bar'] } as const
  for (const [id, [price, station]] of Object.entries(dishes)) {
    // Ties each dish to exactly one station, so a dish seen at another station has been moved
    // there.
    const ext = { production: { stationIds: [station] } }
    await upsert('items', { id, name: id, price, trackStock: false, ext })
  }
  for (const id of ['production', 'restaurant']) await sendCommand('plugins.enable', { id })
  await sendCommand('restaurant.zone.save', { id: 'inside', name: 'Inside' })
  for (const at of [1, 2])
    await sendCommand('restaurant.table.save', { id: `t${at}`, zoneId: 'inside', name: `Table ${at}` })
  await hire('Wayan', { role: 'waiter' })
  await hire('Ana')
  await hire('Budi')
})

async function device(name: string, width: number, height: number) {
  // Narrow screens get touch, which makes 390 a phone and 1280 a till with a mouse.
  const opened = await open({ viewport: { width, height }, hasTouch: width < 1000 })
  await enrol(opened.page, shop)
  await unlock(opened.page, name)
  return opened
}

/** What guests ordered at each table, and what the stations make for them. */
async function tables() {
  const state = await shop.state()
  // Repeats a dish by its quantity and sorts, so neither the order of the lines nor how they are
  // grouped matters: two beers are `bir bir`, on one line or two.
  const names = (rows: ReadonlyArray<{ itemId: string; quantity: number }>) =>
    rows
      .flatMap(({ itemId, quantity }) => Array<string>(quantity).fill(itemId))
      .sort()
      .join(' ')
  return state.tickets.map(({ id, name, lines }) => {
    // The stations come in a fixed order: kitchen, bar, grill. One without work leaves an empty
    // place, hence the double and trailing spaces in the expected texts.
    const made = ['kitchen', 'bar', 'grill'].map((station) => names(stationDishes(state, id, station).lines))
    return `${name}: ${names(lines)} | ${made.join(' | ')}`
  })
}

const resume = async (page: Page, name: string) => {
  await goTo(page, 'Tickets & tables')
  // `name` may be any text on the ticket's card. The callers pass the total, so this also waits
  // until the card shows the right amount.
  await page.getByRole('article').filter({ hasText: name }).getByRole('button', { name: 'Resume' }).click()
}

/** Counts what the drawer should hold, and gives the Z report. */
async function closeShift(page: Page, cash: number): Promise<string> {
  await goTo(page, 'Shifts')
  await page.getByRole('button', { name: 'Close the shift' }).click()
  // The amount is typed in by the caller's reckoning; whether it fits is for the caller to read in
  // the returned report.
  await page.getByLabel('Cash actually counted').fill(String(cash))
  await confirm(page, 'Continue')
  await confirm(page, 'Confirm shift close')
  return receiptText(page)
}

test('kitchen slips and drawers are correct after a till and a waiter’s phone were offline at times', async ({
  skip,
}) => {
  skip(IS_PLAIN)
  const { page: phone, context: floor } = await device('Wayan', 390, 844)
  const { page: ana, context: counter } = await device('Ana', 1280, 800)
  const { page: budi } = await device('Budi', 1280, 800)
  await openShift(ana, 200_000)
  await ana.locator('#search:focus').waitFor()
  await openShift(budi, 150_000)
  // `does` picks the button that the table offers: the number of guests at a free table, or
  // opening the ticket at one that is taken. The space after the name keeps Table 1 apart from a
  // Table 10.
  const atTable = async (name: string, does: RegExp) => {
    await phone.getByRole('button', { name: 'Floor', exact: true }).click()
    await phone
      .getByRole('main')
      .getByRole('button', { name: new RegExp(`^${name} `) })
      .click()
    await confirm(phone, does)
  }
  const order = async (...dishes: string[]) => {
    for (const dish of dishes) await tapItem(phone, dish)
    await phone.getByRole('button', { name: /^Save Rp/ }).click()
    await confirm(phone, 'Save & send')
    // The sheet must be gone before the next step, as it would cover the floor. This works offline
    // as well, since saving doesn't wait for the shop.
    await phone.getByRole('dialog').waitFor({ state: 'hidden' })
  }

  // The grill closes after the first round: what it hasn't begun moves to the kitchen, with a round taken offline.
  await atTable('Table 1', /^2$/)
  await order('rawon', 'gurame', 'bir')
  await expect.poll(tables).toEqual(['Table 1: bir gurame rawon | rawon | bir | gurame'])
  await floor.setOffline(true)
  // The phone opens the ticket from what it knows itself, and the second fish stays on it until
  // the network returns.
  await atTable('Table 1', /^Open the ticket/)
  await order('gurame')
  await waitForNotice(phone, 'No connection: grill')
  await shop.upsert('stations', { id: 'grill', name: 'grill', active: false })
  await floor.setOffline(false)
  // Both fish are now the kitchen's, the one that the grill already had and the one that came
  // late. The grill's place is empty.
  await expect.poll(tables).toEqual(['Table 1: bir gurame gurame rawon | gurame gurame rawon | bir | '])

  // Two guests pay apart, one with a note whose change is the tip, while the till is offline and a beer is ordered.
  await resume(ana, 'Rp 290.850')
  // Cut off only after the ticket is open, so Ana is paid for the four dishes she sees: 42.000,
  // twice 95.000 and 45.000, plus 5 %.
  await counter.setOffline(true)
  await ana.getByRole('button', { name: /^Charge Rp 290.850/ }).click()
  await confirm(ana, 'Split bill')
  await confirm(ana, 'Create 2 payments')
  await confirm(ana, 'Rp 150.000')
  await confirm(ana, /^Keep change as tip/)
  await confirm(ana, /^Confirm payment/)
  // The bill was paid in two parts, but the receipt carries the total of the whole sale.
  expect(await receiptText(ana)).toContain('TOTAL Rp 290.850')
  await confirm(ana, 'New sale')
  await atTable('Table 1', /^Open the ticket/)
  await order('bir')
  // The server hasn't heard of the payment yet, so the paid dishes still stand beside the new
  // beer.
  await expect.poll(tables).toEqual(['Table 1: bir bir gurame gurame rawon | gurame gurame rawon | bir bir | '])
  await counter.setOffline(false)
  // When the sale arrives, it takes away just the dishes that it paid for. The beer ordered in
  // between stays open, instead of vanishing with the ticket.
  await expect.poll(tables).toEqual(['Table 1: bir |  | bir | '])

  // The other till takes what is left.
  await resume(budi, 'Rp 44.100')
  await budi.getByRole('button', { name: /^Charge Rp 44.100/ }).click()
  await confirm(budi, 'Rp 50.000')
  await confirm(budi, /^Confirm payment/)
  await confirm(budi, 'New sale')
  await expect.poll(tables).toEqual([])

  // In the drawers lies what the guests laid down: a note of 150.000 and 145.500, and a note of 50.000 less its change.
  const ended = await closeShift(ana, 200_000 + 150_000 + 145_500)
  expect(ended).toContain('Difference Rp 0')
  // Half of 290.850 is 145.425, which in cash is 145.400. The guest's 150.000 thus leaves 4.600 as
  // the tip, and the second guest's 145.500 brings the cash for the bill to 290.900.
  expect(ended).toContain('Tips total Rp 4.600')
  expect(await closeShift(budi, 150_000 + 50_000 - 5_900)).toContain('Difference Rp 0')
  const { sales } = await shop.state()
  // Without a comparator, `sort` compares numbers as text, so 290850 comes before 44100. A numeric
  // sort would need the expected list turned round.
  expect(sales.map(({ total }) => total).sort()).toEqual([290_850, 44_100])
})

test('closing a shift takes the tip of a voided sale and refused cash movements into account', async ({ skip }) => {
  skip(IS_PLAIN)
  await shop.hire('Mila', { role: 'manager' })
  const { page: ana, context: counter } = await device('Ana', 1280, 800)
  await openShift(ana, 100_000)
  await tapItem(ana, 'bir')
  const number = await payCash(ana)
  const { page: mila, context: office } = await device('Mila', 1280, 800)
  // Used at both tills with the number that `payCash` gave, so both people have the same sale in
  // front of them.
  const openReceipt = async (page: Page) => {
    await goTo(page, 'Receipts & refunds')
    await page.getByRole('row', { name: number }).click()
  }

  // The guest leaves a coin, and has the sale taken back at a till that is offline.
  await openReceipt(mila)
  // From here on Mila's till can't learn of the tip that Ana is about to add.
  await office.setOffline(true)
  await openReceipt(ana)
  await confirm(ana, 'Add tip')
  await ana.getByLabel('Tip amount').fill('2000')
  // Looks inside the tip sheet, because a button of the same name has just opened it.
  await ana.locator('#tip-sheet').getByRole('button', { name: 'Add tip' }).click()
  await waitForNotice(ana, 'Tip added')
  // Makes sure that the tip is stored before the void is even made. Otherwise the two could arrive
  // in either order.
  await expect.poll(async () => (await shop.state()).tips).toHaveLength(1)
  await confirm(mila, 'Void sale')
  await mila.getByRole('dialog').getByText('Entry error').click()
  await confirm(mila, 'Void sale Rp 44.100')
  await waitForNotice(mila, 'Sale voided')
  await office.setOffline(false)
  await expect.poll(async () => (await shop.state()).sales.at(-1)).toMatchObject({ void: true })

  // Ice is paid out of the drawer, without the photo that the owner has just asked for.
  await confirm(ana, 'Close')
  await goTo(ana, 'Shifts')
  await counter.setOffline(true)
  // Changed while Ana is offline: her till lets 20.000 out without a photo, and the shop, which
  // now asks for one from 10.000, turns the movement down later.
  await shop.upsert('stores', { id: 'main', name: 'Sanur', tipsEnabled: true, cashOutPhotoThreshold: 10_000 })
  await ana.getByRole('button', { name: 'Cash in / out' }).click()
  await ana.getByLabel('Amount').fill('20000')
  await ana.getByRole('dialog').getByText('Other…').click()
  await ana.getByLabel('Other reason').fill('Ice')
  await confirm(ana, 'Save')
  await counter.setOffline(false)
  await waitForNotice(ana, 'Cash movement: refused by the shop')

  // What is really in the drawer: the opening 100.000 and the tip of 2.000, less the 20.000 for
  // ice. The sale of 44.100 came in and went out again with the void.
  const ended = await closeShift(ana, 100_000 + 2_000 - 20_000)
  expect(ended).toContain('Expected cash Rp 102.000')
  // The refused 20.000 is left out of the expected cash of 102.000, but the report gives the sum
  // with it as well, and that matches the count.
  expect(ended).toContain('Expected + refused cash Rp 82.000')
})
