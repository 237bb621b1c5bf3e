import type { Page } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import { DEFAULT_POLICY } from '../shared/orders/settings.ts'
import { useBrowser } from './browser.ts'
import { IS_PLAIN, PIN, useShop } from './shop.ts'
import { confirm, enrol, goTo, receiptText, tapItem, unlock, waitForNotice } from './till.ts'

const shop = useShop()
const open = useBrowser(shop)

const HALF = { ...DEFAULT_POLICY, id: 'half', name: 'Half', afterWindow: { outcome: 'keep', percent: 50 } }
const HOUR = 3_600_000

beforeAll(async () => {
  const { sendCommand, upsert, hire } = shop
  await upsert('items', { id: 'cake', name: 'Cake', price: 400_000, trackStock: false })
  await upsert('items', { id: 'candle', name: 'Candle', price: 5_000, trackStock: false })
  const policies = [{ ...HALF, noShow: HALF.afterWindow, deposit: { type: 'percent', value: 30, min: 0 } }]
  await sendCommand('settings.update', { orders: { enabled: true, policies, defaultPolicyId: 'half' } })
  await upsert('discounts', { id: 'loyal', name: 'Loyal', type: 'percent', value: 10, active: true })
  await upsert('customers', { id: 'wayan', name: 'Wayan Darma', phone: '0812 3456 7890' })
  await hire('Dewi', { role: 'manager' })
  await hire('Ana')
  await sendCommand('shift.open', { id: 'day', storeId: 'main', staffId: 'ana', startingCash: 100_000 })
})

async function till(name: string, width = 390, height = 844) {
  const opened = await open({ viewport: { width, height }, hasTouch: width < 1000 })
  await enrol(opened.page, shop)
  await opened.context.route('https://wa.me/**', (route) => route.fulfill({ body: 'WhatsApp' }))
  await unlock(opened.page, name)
  await opened.page.getByText('Candle').waitFor()
  return opened
}

const sheet = (page: Page) => page.getByRole('dialog')
const close = (page: Page) => sheet(page).getByRole('button', { name: 'Close' }).click()
const ordered = async () => (await shop.state()).engagements ?? []

test('an order with a deposit is found by phone number, and keeps its price if the item gets dearer', async () => {
  const { page, context } = await till('Ana')
  await tapItem(page, 'Cake')
  await page
    .getByRole('button', { name: /^View basket|basket/i })
    .first()
    .click()
  await page.getByRole('button', { name: 'Order', exact: true }).click()
  // Nobody is named yet: the till asks who it is for, and adds them.
  await page.locator('#customer-search').fill('Rina')
  await confirm(page, /Rina/)
  await page.getByLabel('Phone', { exact: true }).fill('0812 4407 1925')
  await confirm(page, 'Save')
  await sheet(page).getByText('Tomorrow').click()
  await page.getByLabel('Pickup time').fill('17:00')
  // The order is on its way still when the cake becomes dearer.
  await context.setOffline(true)
  await confirm(page, /^Save the order/)
  expect(await receiptText(page)).toMatch(/DEPOSIT .* Rp 400\.000 .* Rp 120\.000/)
  await close(page)
  await shop.upsert('items', { id: 'cake', name: 'Cake', price: 500_000, trackStock: false })
  await context.setOffline(false)
  await expect.poll(async () => (await ordered()).length).toBe(1)

  await page.reload()
  await unlock(page, 'Ana')
  // Where the first answer was lost with the network, the till asks again after half a minute.
  await page.getByText('Rp 500.000').waitFor()
  await goTo(page, 'Orders')
  await page.getByRole('searchbox').fill('1925')
  await page.getByRole('button', { name: /Rina/ }).click()
  await confirm(page, 'Pick up')
  await tapItem(page, 'Candle')
  await page.getByRole('button', { name: /^Charge/ }).click()
  await confirm(page, /^Confirm payment/)
  // Another's server prices an order as the shop sells once it hears of it.
  const [total, left] = IS_PLAIN ? ['Rp 505.000', 385_000] : ['Rp 405.000', 285_000]
  expect(await receiptText(page)).toContain(total)
  await expect.poll(async () => (await shop.state()).engagementArchive?.[0]?.status).toBe('picked_up')
  const [sale] = (await shop.state()).sales
  expect(sale?.payments).toMatchObject([
    { type: 'deposit', amount: 120_000 },
    { type: 'cash', amount: left },
  ])
})

test('the order form shows if the price will differ, and keeps a typed deposit if the policy changes', async () => {
  const { page } = await till('Ana', 1280, 800)
  await tapItem(page, 'Cake')
  await page.getByRole('button', { name: 'Discount' }).click()
  await confirm(page, /^Loyal/)
  await page.getByRole('button', { name: 'Add a customer' }).click()
  await page.locator('#customer-search').fill('7890')
  await page.locator('#customer-search').press('Enter')
  await page.getByRole('button', { name: 'Order', exact: true }).click()
  await sheet(page)
    .getByText(/The till shows .*450\.000, the order will be .*500\.000/)
    .waitFor()
  const amount = page.getByLabel('Deposit (Rp)')
  expect(await amount.inputValue()).toBe('150000')
  await page.getByLabel('Cancellation policy').selectOption('Refund (default)')
  expect(await amount.inputValue()).toBe('')
  await amount.fill('80000')
  await page.getByLabel('Cancellation policy').selectOption('Half')
  expect(await amount.inputValue()).toBe('80000')
  await confirm(page, /^Save the order/)
  await sheet(page).getByText('Choose the pickup date and time.').waitFor()
})

/** An order that stands in the shop since before the story. */
const saveOrder = (id: string, fields: object = {}, at = new Date()) =>
  shop.sendCommand(
    'engagement.save',
    {
      id,
      kind: 'order',
      customerId: 'wayan',
      lines: [{ itemId: 'cake', quantity: 1 }],
      dueAt: new Date(+at + HOUR).toISOString(),
      ...fields,
    },
    { at: at.toISOString() },
  )

const openOrder = async (page: Page, id: string) => {
  await goTo(page, 'Orders')
  await page.getByRole('searchbox').fill('7890')
  await page.locator(`[data-order-row="${id}"]`).click()
}

/** The large button of the till, which a tablet and a phone have in sight. */
const orderIt = (page: Page) =>
  page
    .getByRole('main')
    .getByRole('button', { name: /^Order Rp/ })
    .click()

test('the payment sheet shows whose account is charged and when it is due, and offers other accounts', async () => {
  await shop.upsert('paymentMethods', { id: 'later', name: 'On account', type: 'account', active: true })
  await shop.sendCommand('account.open', { id: 'office', kind: 'company', label: 'PT Sinar Bali', termsDays: 14 })
  // An order is a customer's: whoever took it by phone added them once more.
  await shop.upsert('customers', { id: 'sinar', name: 'PT Sinar Bali' })
  await saveOrder('lunch', { customerId: 'sinar' })
  const { page } = await till('Ana')
  await goTo(page, 'Orders')
  await page.locator('[data-order-row="lunch"]').click()
  await confirm(page, 'Pick up')
  await page.getByRole('button', { name: /^Charge/ }).click()
  // One tap pays here, but not before somebody has read whose account it is.
  await sheet(page).getByText('Charge as soon as the amount is picked').click()
  await sheet(page).getByRole('button', { name: 'On account' }).click()
  await sheet(page).getByText('Customer · due today').waitFor()
  await confirm(page, 'Change account')
  await page.getByRole('button', { name: 'PT Sinar Bali Company · 14 days to pay' }).click()
  await sheet(page)
    .getByText(/^Company · due \d/)
    .waitFor()
  await confirm(page, 'Charge to PT Sinar Bali')
  await sheet(page).getByText('Payment complete').waitFor()
  const charged = async () => (await shop.state()).sales.at(-1)
  await expect.poll(async () => (await charged())?.payments).toMatchObject([{ accountId: 'office' }])
  const { at = '', payments = [] } = (await charged()) ?? {}
  expect(Math.round((Date.parse(payments[0]?.dueAt ?? '') - Date.parse(at)) / (24 * HOUR))).toBe(14)
})

test('a special order reserves its item once it arrives, and the customer can be told by WhatsApp', async () => {
  await shop.upsert('suppliers', { id: 'atelier', name: 'Atelier' })
  await shop.upsert('items', { id: 'sofa', name: 'Sofa', price: 900_000, trackStock: true })
  const paper = { storeId: 'main', supplierId: 'atelier', lines: [{ itemId: 'sofa', quantity: 1, cost: 1 }] }
  await shop.sendCommand('document.save', { ...paper, id: 'po', type: 'purchase_order', status: 'ordered' })
  const { page, context } = await till('Dewi', 1280, 800)
  await goTo(page, 'Orders')
  await page.getByRole('button', { name: 'Take an order' }).click()
  await tapItem(page, 'Sofa')
  await page.getByRole('button', { name: 'Add a customer' }).click()
  await page.locator('#customer-search').fill('7890')
  await page.locator('#customer-search').press('Enter')
  await orderIt(page)
  await sheet(page).getByText('Special order').click()
  await sheet(page).getByText('Tomorrow').click()
  await page.getByLabel('Pickup time').fill('17:00')
  await page.getByLabel('Deposit (Rp)').fill('')
  await confirm(page, /^Save the order/)
  await close(page)
  await expect.poll(async () => (await ordered()).length).toBe(1)
  await shop.sendCommand('document.save', {
    ...paper,
    id: 'came',
    type: 'purchase_receipt',
    status: 'received',
    purchaseId: 'po',
  })

  await page.reload()
  await unlock(page, 'Dewi')
  await goTo(page, 'Orders')
  await page.getByRole('button', { name: /^Ready 1/ }).click()
  await page.getByRole('button', { name: /Wayan Darma/ }).click()
  await sheet(page).getByText('Arrived').waitFor()
  const chat = context.waitForEvent('page')
  await confirm(page, 'Tell the customer (WhatsApp)')
  expect(decodeURIComponent((await chat).url())).toMatch(/6281234567890.*Wayan Darma, your order/s)
  expect((await ordered())[0]?.reservations).toMatchObject([{ quantity: 1 }])
})

test('an order without recorded stock can be handed over with a manager’s approval', async () => {
  await shop.upsert('items', { id: 'roll', name: 'Roll', price: 11_000, trackStock: true })
  await saveOrder('rolls-wayan', { lines: [{ itemId: 'roll', quantity: 50 }] })
  const { page } = await till('Ana')
  await openOrder(page, 'rolls-wayan')
  await confirm(page, 'Pick up')
  await sheet(page).getByText('0 in stock, 50 needed').waitFor()
  await confirm(page, 'Record and hand over')
  for (const digit of PIN) await page.getByRole('button', { name: digit, exact: true }).click()
  await confirm(page, 'Approve')
  await page.getByRole('button', { name: /^Charge/ }).click()
  await confirm(page, /^Confirm payment/)
  await sheet(page).getByText('Payment complete').waitFor()
  const moves = async () => (await shop.state()).stockMovements.filter(({ itemId }) => itemId === 'roll')
  await expect
    .poll(async () => (await moves()).map(({ actor, quantity }) => [actor, quantity]))
    .toEqual([
      ['dewi', 50],
      ['ana', -50],
    ])
})

test('changes of two tills to the same order are merged, also if one till was offline', async ({ skip }) => {
  skip(IS_PLAIN)
  await saveOrder('cake-wayan')
  const { page: desk } = await till('Dewi', 1280, 800)
  const { page: oven, context } = await till('Ana')
  const add = async (page: Page, name: string) => {
    await openOrder(page, 'cake-wayan')
    await confirm(page, 'Change the items')
    await tapItem(page, name)
    await orderIt(page)
    await confirm(page, 'Save the order')
  }
  const cake = async () => (await ordered()).find(({ id }) => id === 'cake-wayan')
  await openOrder(oven, 'cake-wayan')
  await close(oven)
  await context.setOffline(true)
  await add(oven, 'Candle')
  await confirm(oven, 'Mark ready')

  await add(desk, 'Cake')
  await confirm(desk, 'Take a deposit')
  await desk.getByLabel('Amount').fill('200000')
  await confirm(desk, /^Take/)
  await waitForNotice(desk, /Deposit of .*200\.000/)
  await expect.poll(async () => (await cake())?.lines.length).toBe(2)
  await context.setOffline(false)
  await expect.poll(async () => (await cake())?.status).toBe('ready')
  expect((await cake())?.lines.map(({ itemId }) => itemId)).toEqual(['cake', 'cake', 'candle'])
})

test('cancelling a no-show order keeps the part of the deposit that the policy sets', async () => {
  const deposit = { amount: 200_000, payments: [{ methodId: 'cash', amount: 200_000 }], shiftId: 'day' }
  // It was to be fetched an hour ago.
  await saveOrder('late-cake', { deposit }, new Date(Date.now() - 2 * HOUR))
  const { page } = await till('Dewi')
  await openOrder(page, 'late-cake')
  await confirm(page, 'Mark no-show')
  await confirm(page, 'Cancel the order')
  await sheet(page).getByText('The policy keeps 50 % of the deposit.').waitFor()
  await page.getByLabel('Reason').fill('Nobody came')
  await confirm(page, /^Cancel the order/)
  await waitForNotice(page, 'Order cancelled')
  await expect
    .poll(async () => (await shop.state()).engagementArchive?.at(-1)?.cancellation)
    .toMatchObject({ phase: 'noShow', kept: 100_000, returned: 100_000 })
  expect((await shop.state()).sales.at(-1)).toMatchObject({ system: 'deposit_kept', total: 100_000 })
})
