/*
 * Follows a building supplies shop through a sale on account, from the till to the owner's phone.
 * The setup leaves a customer with an older debt in a second store, so that balances have to add
 * up across stores. The phone then enters stock and costs, the till sells and takes a partial
 * payment, and the phone is reloaded to show the result. `owed` works out the debt from the
 * server's state between these steps, which build on each other's amounts.
 */
import type { Page } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import { accountBalance } from '../shared/value/ledger.ts'
import { useBrowser } from './browser.ts'
import { useShop } from './shop.ts'
import { confirm, connect, enrol, openShift, tapItem, unlock, waitForNotice } from './till.ts'

const shop = useShop()
const open = useBrowser(shop)

const PICTURE = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
)

beforeAll(async () => {
  const { sendCommand, upsert, hire } = shop
  await upsert('stores', { id: 'ubud', name: 'Ubud' })
  for (const storeId of ['main', 'ubud']) await sendCommand('plugins.enable', { id: 'trade', storeId })
  await upsert('items', { id: 'semen', name: 'Semen 50 kg', price: 65_000, trackStock: true, unit: 'sak' })
  await upsert('items', {
    id: 'paku',
    name: 'Paku 5 cm',
    sku: 'PK-5',
    price: 20_000,
    trackStock: true,
    unit: 'kg',
    soldByWeight: true,
  })
  await upsert('paymentMethods', { id: 'tempo', name: 'Tempo', type: 'account', active: true })
  await upsert('paymentMethods', { id: 'bca', name: 'Transfer BCA', type: 'transfer', active: true })
  await upsert('customers', { id: 'dewi', name: 'Toko Dewi Sri' })
  await hire('Sari')
  const earlier = { lines: [{ itemId: 'ongkir', quantity: 1 }], payments: [{ methodId: 'tempo', amount: 65_000 }] }
  await hire('Wira')
  // The item of the earlier sale must exist before that sale is sent, though `earlier` already
  // names it.
  await upsert('items', { id: 'ongkir', name: 'Ongkir', price: 65_000, trackStock: false })
  // The sale below refers to this shift by its id, so the shift is opened first.
  await sendCommand('shift.open', { id: 'ubud', storeId: 'ubud', staffId: 'wira', startingCash: 0 })
  // Dewi starts with a debt of 65,000 at Ubud.
  await sendCommand('sale.complete', { ...earlier, shiftId: 'ubud', storeId: 'ubud', customerId: 'dewi' })
})

const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name })
const sheet = (page: Page) => page.getByRole('dialog')
/**
 * The debt at all stores together. It is a function so that `expect.poll` can fetch the state anew
 * on each try.
 */
const owed = async () => accountBalance(await shop.state(), 'dewi')

test('a sale on account and its partial payment at the till are shown on the owner’s phone', async () => {
  const owner = await open({ viewport: { width: 390, height: 844 }, hasTouch: true })
  const { page: phone } = owner
  await connect(phone, shop, 'console')
  await button(phone, 'Enter opening stock').click()
  await sheet(phone)
    .getByLabel(/^Semen/)
    .fill('40')
  // On to the next, and not the end of the count.
  await phone.keyboard.press('Enter')
  // The search has to find the item by its SKU, PK-5, in lower case and unfinished, and after that
  // by its name.
  await sheet(phone).getByRole('searchbox').fill('pk-')
  await sheet(phone).getByLabel(/^Paku/).waitFor()
  await sheet(phone).getByRole('searchbox').fill('paku')
  // The comma is a decimal one: twelve and a half kilos, shown the same way once the count is
  // confirmed.
  await sheet(phone).getByLabel(/^Paku/).fill('12,5')
  await confirm(phone, 'Confirm the count')
  await phone.getByText('12,5').waitFor()
  await button(phone, 'Enter purchase costs').click()
  await sheet(phone)
    .getByLabel(/^Semen/)
    .fill('50000')
  await sheet(phone).getByLabel(/^Paku/).fill('15000')
  await confirm(phone, 'Confirm costs')
  await phone.getByText('Sales excl. tax minus purchase cost').waitFor()

  const { page: till } = await open({ viewport: { width: 1024, height: 768 }, hasTouch: true })
  await enrol(till, shop)
  await unlock(till, 'Sari')
  await button(till, /^New nota/).click()
  await openShift(till, 100_000)
  // Two taps put two bags in the basket: 2 × 65,000 = 130,000.
  for (const _ of [1, 2]) await tapItem(till, 'Semen')
  await button(till, 'Ticket options').click()
  await sheet(till).getByLabel('Ticket note').waitFor()
  // `isVisible` answers at once and doesn't wait. Without the wait for the note field above, it
  // would also be false while the sheet is still opening.
  expect(await sheet(till).getByLabel('Order type').isVisible()).toBe(false)
  await till.keyboard.press('Escape')
  await button(till, 'Add a customer').click()
  await sheet(till).getByText('Toko Dewi Sri').click()
  await confirm(till, 'Add to ticket')
  await button(till, /^Charge/).click()
  await sheet(till).getByRole('button', { name: 'Tempo' }).click()
  await confirm(till, /^Confirm payment/)
  await confirm(till, 'New sale')
  // 65,000 from Ubud and 130,000 from this sale.
  await expect.poll(owed).toBe(195_000)

  // Friday: they send a part of it, and show it on their phone.
  await till.goBack()
  // 40 bags were counted and two are sold.
  await till.getByText('38', { exact: true }).waitFor()
  await button(till, /^Collect a payment/).click()
  await sheet(till).getByRole('searchbox').fill('dewi')
  await sheet(till)
    .getByRole('button', { name: /^Toko Dewi Sri/ })
    .click()
  // The amount tells this nota from the older one of 65.000.
  await sheet(till).locator('.nota', { hasText: '130.000' }).click()
  await sheet(till)
    .getByRole('button', { name: /^Record payment.*130\.000/ })
    .waitFor()
  // The sheet proposes the full 130.000, which is replaced by the part that was sent.
  await sheet(till).getByLabel('Amount received').fill('100000')
  await sheet(till).getByText('Transfer BCA').click()
  await button(till, 'Photo / screenshot').click()
  const files = button(till, 'Choose photo / screenshot')
  // The wait and the click start together, since the file chooser opens during the click.
  const [chooser] = await Promise.all([till.waitForEvent('filechooser'), files.click()])
  await chooser.setFiles({ name: 'proof.png', mimeType: 'image/png', buffer: PICTURE })
  await sheet(till).getByRole('img', { name: 'Photo / screenshot' }).waitFor()
  await confirm(till, /^Record payment/)
  await waitForNotice(till, 'Payment recorded')
  // 195,000 less the 100,000 received. The phone must show the same rest below.
  await expect.poll(owed).toBe(95_000)

  await phone.reload()
  await button(phone, /^Main store.*130\.000/).waitFor()
  await phone.getByText(/Transfer Rp\s100\.000/).waitFor()
  // More than one button can carry this text, and a locator that matches several would fail when
  // waited for.
  await button(phone, /^Toko Dewi Sri.*95\.000/)
    .last()
    .waitFor()
  // The transfer was recorded with its picture, so none is left without proof.
  await button(phone, 'Transfers without proof: 0').waitFor()
  await button(phone, /^Ubud/).click()
  await phone.getByRole('button', { name: /^Ubud/, pressed: true }).waitFor()
})
