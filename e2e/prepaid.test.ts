/*
 * Sells and spends prepaid value, namely gift cards, punch cards and refund vouchers, on till
 * pages, and compares the payments and remaining lots that the shop stores. The hook fills one
 * shop for all tests, while each call of till opens and enrols another device, so a card sold on
 * one can be used on the next. Sales and lots pile up from test to test: the first test expects
 * exactly one sale and has to run first, and later checks look at the last sale or search among
 * the lots.
 */
import type { Page } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import { prepaidLots } from '../shared/value/lots.ts'
import { useBrowser } from './browser.ts'
import { useShop } from './shop.ts'
import { confirm, connect, enrol, goTo, receiptText, tapItem, unlock } from './till.ts'

const shop = useShop()
const open = useBrowser(shop)

beforeAll(async () => {
  const { sendCommand, upsert, hire } = shop
  await sendCommand('settings.update', {
    prepaid: { enabled: true, autoRedeem: true },
    giftcards: { enabled: true, offlineLimit: 50_000 },
  })
  // The argument ends up inside the nested value object, next to amountMode, and can replace it:
  // the gift card passes 'free' over the default 'fixed'.
  const value = (more: object) => ({ kind: 'value', trackStock: false, value: { amountMode: 'fixed', ...more } })
  const targets = { itemIds: ['class'], categoryIds: [], tags: [] }
  await upsert('items', { id: 'class', name: 'Yoga class', price: 150_000, trackStock: false })
  await upsert('items', { id: 'tea', name: 'Ginger tea', price: 25_000, trackStock: false })
  await upsert('items', {
    id: 'pass',
    name: 'Ten classes',
    price: 1_200_000,
    ...value({ type: 'units', units: 10, targets }),
  })
  const free = { amountMode: 'free', min: 50_000, max: 1_000_000 }
  await upsert('items', {
    id: 'gift',
    name: 'Gift',
    price: 0,
    ...value({ type: 'giftcard', ...free }),
    variablePrice: true,
  })
  await upsert('customers', { id: 'sari', name: 'Sari Dewi', phone: '0812 3456 7890' })
  await hire('Dewi', { role: 'manager' })
  await hire('Ana')
  // The shift names its staff member by id, so Ana has to be hired before it opens.
  await sendCommand('shift.open', { id: 'day', storeId: 'main', staffId: 'ana', startingCash: 100_000 })
})

async function till(name: string) {
  const opened = await open()
  await enrol(opened.page, shop)
  // The route is set on the context, not the page, because the chat opens in a new page. It also
  // keeps the test from reaching the real service.
  await opened.context.route('https://wa.me/**', (route) => route.fulfill({ body: 'WhatsApp' }))
  await unlock(opened.page, name)
  // The item list has to be on screen before a test starts tapping.
  await opened.page.getByText('Ginger tea').waitFor()
  return opened
}

const sheet = (page: Page) => page.getByRole('dialog')
const charge = (page: Page) => page.getByRole('button', { name: /^Charge/ }).click()
const pay = (page: Page) => confirm(page, /^Confirm payment/)
const next = (page: Page) => confirm(page, 'New sale')
const sales = async () => (await shop.state()).sales

async function forSari(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'Add a customer' }).click()
  await sheet(page).getByText('Sari Dewi').click()
  await confirm(page, 'Add to ticket')
}

/** A card with its code on the receipt, as its buyer gets it. */
async function sellGift(page: Page, amount: number): Promise<string> {
  await tapItem(page, 'Gift')
  await page.getByLabel('Amount', { exact: true }).fill(String(amount))
  await confirm(page, 'Add to basket')
  await charge(page)
  await pay(page)
  // The receipt stays open, so the caller can still send or check the card before it starts the
  // next sale.
  return (await page.locator('.card-face b').first().innerText()).trim()
}

test('a gift card can be sent by WhatsApp, and used at another till with the rest in cash', async () => {
  const { page: desk, context } = await till('Ana')
  const code = await sellGift(desk, 100_000)
  await sheet(desk).getByRole('img', { name: 'Card QR code' }).waitFor()
  // The card shows its code in groups with dashes and the receipt has it without them, so the
  // dashes are removed before comparing.
  expect(await receiptText(desk)).toContain(code.replaceAll('-', ''))
  const chat = context.waitForEvent('page')
  await confirm(desk, 'E-card (WhatsApp)')
  await desk.getByLabel(/WhatsApp number/).fill('0812 3456 7890')
  await confirm(desk, /WhatsApp/)
  // The typed 0812 3456 7890 becomes 6281234567890: the spaces go and the leading 0 turns into the
  // country code 62. The s flag lets the match run across line breaks in the message.
  expect(decodeURIComponent((await chat).url())).toMatch(new RegExp(`6281234567890.*${code}`, 's'))
  await expect.poll(async () => (await sales()).length).toBe(1)
  // The code itself is on the card alone.
  expect(JSON.stringify(await shop.state())).not.toContain(code.replaceAll('-', ''))
  const stored = await desk.evaluate(() => JSON.stringify({ ...localStorage }))
  expect(stored).not.toContain(code.replaceAll('-', ''))

  const { page: bar } = await till('Dewi')
  await tapItem(bar, 'Yoga class')
  await charge(bar)
  await confirm(bar, 'Card')
  // Typed in lower case on purpose: the code must be found whatever its case.
  await bar.getByLabel('Card code').fill(code.toLowerCase())
  await sheet(bar).getByText('Active').waitFor()
  await confirm(bar, /^Use this card .*100\.000/)
  await pay(bar)
  await next(bar)
  // The class costs 150.000 and the card holds 100.000, so the remaining 50.000 is paid in cash.
  await expect
    .poll(async () => (await sales()).at(-1)?.payments)
    .toMatchObject([
      { type: 'prepaid', amount: 100_000 },
      { type: 'cash', amount: 50_000 },
    ])
  await bar.getByRole('button', { name: 'More tools' }).click()
  await bar.getByRole('button', { name: 'Check a card' }).click()
  await bar.getByLabel('Card code').fill(code)
  await sheet(bar).getByText('Used up').waitFor()
})

test('a punch card pays only for its classes, and store credit without a customer is a voucher', async () => {
  const { page } = await till('Dewi')
  await forSari(page)
  await tapItem(page, 'Ten classes')
  await confirm(page, 'Add to basket')
  await charge(page)
  await pay(page)
  await next(page)

  await forSari(page)
  await tapItem(page, 'Yoga class')
  await tapItem(page, 'Ginger tea')
  // One of the ten classes is redeemed without a tap, as autoRedeem is on. The tea is not among
  // the pass's targets, so its 25.000 is all that is left to charge.
  await page.getByRole('button', { name: 'Punch card: 9 left after' }).waitFor()
  await page.getByRole('button', { name: /^Charge .*25\.000/ }).click()
  await pay(page)
  expect(await receiptText(page)).toContain('9 left')
  await next(page)

  // This sale has no customer, so the refund has no account to go to and becomes a voucher for
  // whoever holds it.
  await tapItem(page, 'Ginger tea')
  await charge(page)
  await pay(page)
  await next(page)
  await goTo(page, 'Receipts & refunds')
  await page.getByRole('button', { name: 'Receipt', exact: true }).first().click()
  await confirm(page, 'Refund')
  await page
    .getByLabel(/Quantity.*Ginger tea|Ginger tea/)
    .first()
    .fill('1')
  await page.getByLabel('Refunded via').selectOption({ label: 'Store credit' })
  await sheet(page).getByText('Item returned').click()
  await confirm(page, /^Refund/)
  await sheet(page).getByText('Bearer voucher').waitFor()
  await page.locator('.card-face').waitFor()
  const lots = async () => prepaidLots(await shop.state()).map(({ source, remaining }) => [source, remaining])
  // Other lots, such as the punch card's, are in the list too, so the check looks for this one
  // among them.
  await expect.poll(lots).toContainEqual(['refund', 25_000])
})

test('a gift card pays up to the offline limit, and the office shows what is left of it', async () => {
  const { page, context } = await till('Ana')
  const code = await sellGift(page, 200_000)
  await next(page)
  // The shop must have the card's 200.000 before the till goes offline, or the sale of the card
  // would itself still be waiting to be sent.
  await expect
    .poll(async () => prepaidLots(await shop.state()).some(({ remaining }) => remaining === 200_000))
    .toBe(true)
  await context.setOffline(true)
  await tapItem(page, 'Yoga class')
  await charge(page)
  await confirm(page, 'Card')
  await page.getByLabel('Card code').fill(code)
  await confirm(page, /^Use this card/)
  await pay(page)
  await next(page)
  await context.setOffline(false)
  // Offline, the card pays no more than the offlineLimit of 50.000, although it holds 200.000. The
  // other 100.000 of the class is cash.
  await expect
    .poll(async () => (await sales()).at(-1)?.payments)
    .toMatchObject([
      { type: 'prepaid', amount: 50_000 },
      { type: 'cash', amount: 100_000 },
    ])

  const { page: office } = await open()
  await connect(office, shop, 'console')
  await goTo(office, 'Accounts & balances')
  await office.getByRole('button', { name: 'Prepaid value' }).click()
  const kind = office.getByRole('row', { name: /^Gift card/ })
  // 200.000 less the 50.000 spent offline. The card from the first test is used up and adds
  // nothing to this row.
  await kind.getByText('Rp 150.000').last().waitFor()
  // The shop's state does not hold the full code, so the office finds a card by its last
  // characters.
  await office.getByLabel('Last 4 characters').fill(code.slice(-4))
  await office.getByText('Rp 50.000').last().waitFor()
})
