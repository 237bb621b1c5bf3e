/*
 * Lets a waiter's phone and a cashier's till work on the same table at once, with either of them
 * offline at times, and follows the order until everything is paid. Both devices go through
 * `device`, and `orders` reduces the server's tickets to short lines that are polled after each
 * change. The steps build on one another: each total on a button depends on the dishes added,
 * split off or paid before it. No service charge is set, so totals are plain sums of prices.
 */
import { beforeAll, expect, test } from 'vitest'
import { useBrowser } from './browser.ts'
import { useShop } from './shop.ts'
import { confirm, createScanner, enrol, goTo, openShift, payCash, receiptText, tapItem, unlock } from './till.ts'

const shop = useShop()
const open = useBrowser(shop)

beforeAll(async () => {
  const { sendCommand, upsert, hire } = shop
  await upsert('stations', { id: 'kitchen', name: 'Kitchen' })
  await upsert('items', { id: 'rawon', name: 'Rawon', price: 45_000, trackStock: false })
  await upsert('items', { id: 'teler', name: 'Es teler', price: 25_000, trackStock: false })
  // Two items carry a barcode, as the till's scanner adds them by it; the others are tapped.
  await upsert('items', { id: 'krupuk', name: 'Krupuk', price: 5_000, barcode: '8991234500017', trackStock: false })
  await upsert('items', { id: 'sambal', name: 'Sambal', price: 30_000, barcode: '8991234500024', trackStock: false })
  for (const id of ['production', 'restaurant']) await sendCommand('plugins.enable', { id })
  await sendCommand('restaurant.zone.save', { id: 'inside', name: 'Inside' })
  await sendCommand('restaurant.table.save', { id: 't7', zoneId: 'inside', name: 'Table 7', capacity: 6 })
  await hire('Wayan', { role: 'waiter' })
  await hire('Ana')
})

async function device(name: string, width: number, height: number) {
  const opened = await open({ viewport: { width, height }, hasTouch: width < 1000 })
  // A device is enrolled with the shop first, then unlocked by a person.
  await enrol(opened.page, shop)
  await unlock(opened.page, name)
  return opened
}

/** What the server holds of each open order: its name, its dishes and what was paid of it. */
async function orders() {
  // The state may come without `ticketPayments`, so a missing list counts as no payments.
  const { tickets, ticketPayments = [] } = await shop.state()
  return tickets.map(({ id, name, lines }) => {
    const dishes = lines.flatMap(({ itemId, quantity }) => Array<string>(quantity).fill(itemId))
    const paid = ticketPayments.filter((row) => row.ticketId === id).reduce((sum, row) => sum + row.amount, 0)
    // The paid amount is added only when there is one. An unpaid order reads `Table 7: rawon
    // teler`, a partly paid one ends in `, paid 45000`.
    return `${name}: ${dishes.sort().join(' ')}${paid ? `, paid ${paid}` : ''}`
  })
}

test('a ticket that a waiter and a cashier change at once keeps all dishes, and can be split and paid', async () => {
  const { page: phone, context: floor } = await device('Wayan', 390, 844)
  const till = await device('Ana', 1280, 800)
  const { page } = till
  const sheet = phone.getByRole('dialog')
  const toFloor = () => phone.getByRole('button', { name: 'Floor', exact: true }).click()
  // A free table asks for the number of guests, one in use offers its ticket. `does` names the
  // button to press.
  const atTable = async (does: RegExp) => {
    await phone
      .getByRole('main')
      .getByRole('button', { name: /^Table 7 / })
      .click()
    await confirm(phone, does)
  }
  const save = async (how: string) => {
    await phone.getByRole('button', { name: /^Save Rp/ }).click()
    // Searched in the sheet and by its exact name, so that `Save` can't also match `Save & send`.
    await sheet.getByRole('button', { name: how, exact: true }).click()
    await sheet.waitFor({ state: 'hidden' })
  }
  // Matches any card that contains the text. After the split, `Table 7` would match both tickets,
  // so later steps use a total or the full name.
  const ticket = (name: string) => page.getByRole('article').filter({ hasText: name })
  // Types barcodes into the till's page the way a scanner would.
  const scan = await createScanner(page)
  await openShift(page, 100_000)

  // Four guests order; the network is down when they ask for more.
  await toFloor()
  await atTable(/^4$/)
  for (const dish of ['Rawon', 'Rawon', 'Rawon', 'Es teler']) await tapItem(phone, dish)
  await save('Save & send')
  await expect.poll(orders).toEqual(['Table 7: rawon rawon rawon teler'])
  await toFloor()
  await floor.setOffline(true)
  await atTable(/^Open the ticket/)
  // Kept on the phone for now. The server's order must not show this drink until the network is
  // back.
  await tapItem(phone, 'Es teler')
  await save('Save & send')

  // Meanwhile the cashier adds what they took from the counter.
  await goTo(page, 'Tickets & tables')
  await ticket('Table 7').getByRole('button', { name: 'Resume' }).click()
  await scan('8991234500017')
  await page.getByRole('button', { name: 'Save', exact: true }).click()
  await confirm(page, /^Save$/)
  // The cashier's krupuk has arrived; the second Es teler is still waiting on the phone.
  await expect.poll(orders).toEqual(['Table 7: krupuk rawon rawon rawon teler'])
  await floor.setOffline(false)
  // The phone started from an older state of the ticket, yet its drink is added to the order and
  // the krupuk stays.
  await expect.poll(orders).toEqual(['Table 7: krupuk rawon rawon rawon teler teler'])

  // Two of them pay apart, which the cashier hears of while the whole order is at the till.
  await goTo(page, 'Tickets & tables')
  // Three Rawon, two Es teler and a Krupuk: 135.000, 50.000 and 5.000. Looking for the total waits
  // until the till has the merged order.
  await ticket('Rp 190.000').getByRole('button', { name: 'Resume' }).click()
  await toFloor()
  await phone.getByRole('button', { name: 'Open tickets' }).first().click()
  await phone.getByRole('article').getByRole('button', { name: 'More actions' }).click()
  await phone.getByRole('article').getByRole('button', { name: 'Split' }).click()
  // The last button of a row moves one piece to the new bill, so one press each takes a Rawon and
  // an Es teler.
  await sheet.locator('.step-row', { hasText: 'Rawon' }).first().getByRole('button').last().click()
  await sheet.locator('.step-row', { hasText: 'Es teler' }).first().getByRole('button').last().click()
  await confirm(phone, 'Split')
  await expect.poll(orders).toEqual(['Table 7: krupuk rawon rawon teler', 'Table 7 · 2: rawon teler'])

  await goTo(page, 'Tickets & tables')
  // A locator is looked up anew at each use, so this one still works after the page has been left
  // and opened again.
  const pair = ticket('Table 7 · 2')
  await pair.waitFor()
  await goTo(page, 'Till')
  // The till still holds the order from before the split. Paying it would charge 70.000 for dishes
  // that now belong to the other ticket.
  await page.getByRole('button', { name: /^Charge Rp 190.000/ }).click()
  await confirm(page, 'Confirm payment')
  // The outdated payment is held back, and the reloaded order comes to 120.000, which can then be
  // paid.
  await confirm(page, 'Reload the current version')
  await page.getByRole('button', { name: /^Charge Rp 120.000/ }).waitFor()
  await payCash(page)
  await expect.poll(orders).toEqual(['Table 7 · 2: rawon teler'])

  // The two get their bill. One pays by card; the other in cash, while the till is offline.
  await goTo(page, 'Tickets & tables')
  await pair.getByRole('button', { name: 'Bill', exact: true }).click()
  await pair.getByText('Bill given · v1').waitFor()
  await pair.getByRole('button', { name: 'Resume' }).click()
  await page.getByRole('button', { name: /^Charge Rp 70.000/ }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'EDC BCA' }).click()
  await page.getByLabel('Amount received').fill('45000')
  // Pays 45.000 of 70.000 and keeps the ticket, so 25.000 is left for the other guest.
  await confirm(page, 'Pay a share, keep the ticket open')
  await expect.poll(orders).toEqual(['Table 7 · 2: rawon teler, paid 45000'])
  // The card payment is already known to this till, which is how it can ask for the right rest
  // without a connection.
  await till.context.setOffline(true)
  await goTo(page, 'Tickets & tables')
  await pair.getByRole('button', { name: 'Resume' }).click()
  await page.getByRole('button', { name: /^Charge Rp 25.000/ }).click()
  await confirm(page, /^Confirm payment Rp 25.000/)
  // The receipt made offline covers the whole bill and lists both payments, not just the last one.
  expect(await receiptText(page)).toContain('TOTAL Rp 70.000 EDC BCA Rp 45.000 Cash Rp 25.000')
  await confirm(page, 'New sale')
  await till.context.setOffline(false)
  await expect.poll(orders).toEqual([])

  // Somebody buys sambal to take home.
  for (const code of ['8991234500024', '8991234500017', '8991234500024']) await scan(code)
  // Two Sambal and a Krupuk. Scanning a code again adds another piece, even with a different item
  // in between.
  await page.getByRole('button', { name: /^Charge Rp 65.000/ }).waitFor()
})
