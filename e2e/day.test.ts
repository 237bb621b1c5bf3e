/*
 * Plays a working day in the shop's demo: a full shift on three screen sizes, a restart without a
 * network, and hasty fingers on a phone. Each story opens its own device and starts the demo
 * there, so none depends on the sales of another. The amounts are a chain in which a later figure
 * follows from earlier steps, so a changed demo price would alter several expectations at once.
 */
import { setTimeout } from 'node:timers/promises'
import type { Locator } from 'playwright-core'
import { expect, test } from 'vitest'
import { KEEPS_PROGRAM, useBrowser, waitForProgram, waitForWrite } from './browser.ts'
import { useShop } from './shop.ts'
import { confirm, goTo, payCash, receiptText, tapItem } from './till.ts'

const open = useBrowser(useShop())

/**
 * The name appears in the test's title and also decides how the basket is reached; the other
 * fields are passed on as options of the browser context.
 */
const SCREENS = [
  { name: 'a counter', viewport: { width: 1280, height: 800 } },
  { name: 'a tablet', viewport: { width: 820, height: 1180 }, hasTouch: true },
  { name: 'a phone', viewport: { width: 390, height: 844 }, hasTouch: true },
]

/** Key by key, and slower than a scanner: what is drawn between two keys must not take the field away. */
const type = (field: Locator, text: string) => field.pressSequentially(text, { delay: 60 })

test.each(SCREENS)(
  'a shift with a sale and a refund closes without a difference on $name',
  async ({ name, ...device }) => {
    const { page } = await open(device)
    const sheet = page.getByRole('dialog')
    const basket = page.getByRole('region', { name: 'Current ticket' })
    await page.getByRole('button', { name: 'Explore the demo' }).click()

    // By a tap with an option, by a search, and by a code.
    await tapItem(page, 'Caffe latte')
    await sheet.getByText('Oat milk').click()
    await confirm(page, /^Add to ticket Rp 40.000/)
    const search = page.getByRole('searchbox')
    await type(search, 'tote')
    // Waits until the search has narrowed the tiles to one, so that the tap doesn't hit a list
    // that is still changing.
    await expect.poll(() => page.locator('.item-card').count()).toBe(1)
    await tapItem(page, 'Canvas tote bag')
    await search.clear()
    // The typed code with Enter has to add the mineral water: 40.000 for the latte, 85.000 for the
    // bag and 15.000 for the water make 140.000.
    await type(search, '5901234123457')
    await search.press('Enter')
    await page.getByRole('button', { name: /^Charge Rp 140.000/ }).waitFor()

    // On the phone the basket has to be opened first; the two larger screens show it beside the
    // items.
    if (name === 'a phone') await page.getByRole('button', { name: 'Basket · 3 items' }).click()
    await basket.locator('.line-content', { hasText: 'Mineral water' }).click()
    await sheet.getByRole('button', { name: 'Increase' }).click()
    await confirm(page, /^Update Rp 30.000/)
    await basket.getByRole('button', { name: 'Discount' }).click()
    // A second bottle raises the total to 155.000, and 10% off leaves 139.500.
    await type(sheet.getByLabel('Value'), '10')
    await sheet.getByText('Regular customer').click()
    await confirm(page, 'Save')

    // Most of it by card, and the rest with a note that is too large.
    await page.getByRole('button', { name: /^Charge Rp 139.500/ }).click()
    await sheet.getByRole('button', { name: 'EDC BCA' }).click()
    await type(sheet.getByLabel('Amount received'), '100000')
    const slip = sheet.getByLabel('EDC reference')
    await type(slip, '987654')
    // Read back at once, because a field that was redrawn while typing could have lost some of its
    // keys.
    expect(await slip.inputValue()).toBe('987654')
    // The card covers 100.000, which leaves 39.500. A note of 50.000 therefore gives 10.500 in
    // change.
    await sheet.getByRole('button', { name: 'Rp 50.000' }).click()
    await confirm(page, 'Confirm payment')
    // The payment named the change as well, before it was booked.
    await sheet.getByText('Sales receipt').waitFor()
    await sheet.getByRole('status').getByText('Rp 10.500').waitFor()
    // The change is read before the receipt, however small the screen.
    expect(await page.locator('.modal-body').evaluate((body) => body.scrollTop)).toBe(0)
    expect(await receiptText(page)).toContain('EDC BCA Rp 100.000 Ref. 987654 Cash Rp 39.500')
    await confirm(page, 'New sale')

    await goTo(page, 'Receipts & refunds')
    await page.getByRole('row', { name: 'Rp 139.500' }).click()
    await sheet.getByRole('button', { name: 'Refund' }).click()
    await type(sheet.getByLabel('Refunded quantity Canvas tote bag'), '1')
    await sheet.getByLabel('Refunded via').selectOption('Cash')
    await type(sheet.getByLabel('Other reason'), 'Handle torn')
    // The bag is refunded at what was paid for it: 85.000 less its 10% discount is 76.500.
    await sheet.getByRole('status').getByText('Rp 76.500').waitFor()
    await confirm(page, 'Refund')
    await sheet.getByText('Refunded', { exact: true }).waitFor()
    await confirm(page, 'Close')

    await goTo(page, 'Shifts')
    await page.getByRole('button', { name: 'Close the shift' }).click()
    // The card payment never enters the drawer, and the cash counts without the change: 500.000 +
    // 39.500 - 76.500 = 463.000.
    await type(sheet.getByLabel('Cash actually counted'), String(500_000 + 39_500 - 76_500))
    await confirm(page, 'Continue')
    await confirm(page, 'Confirm shift close')
    expect(await receiptText(page)).toContain('Expected cash Rp 463.000 Counted cash Rp 463.000 Difference Rp 0')
  },
)

test('an offline till opens again with its basket, and continues its receipt numbers', async () => {
  const { page, context } = await open(KEEPS_PROGRAM)
  await page.getByRole('button', { name: 'Explore the demo' }).click()
  // Has to come before the network goes, or the new page below would have nothing to load from.
  await waitForProgram(page)
  await context.setOffline(true)
  await tapItem(page, 'Fresh juice')
  const first = await payCash(page)
  // Begins after the payment and before the tap, as it is the basket with the cake that must be
  // stored when the page closes.
  const written = waitForWrite(page)
  await tapItem(page, 'Homemade cake')
  await written
  await page.close()

  // The same context keeps its storage and is still offline. A closed page still knows its last
  // address, which is used on the next line.
  const again = await context.newPage()
  await again.goto(page.url())
  await again.getByRole('button', { name: /^Charge Rp 35.000/ }).waitFor()
  const second = await payCash(again)
  // Compares the part after the first dash as a number, so leading zeros don't matter: after a
  // 0007 there must come an 8.
  expect(Number(second.split('-')[1])).toBe(Number(first.split('-')[1]) + 1)
})

test('double taps on the payment buttons keep the typed amount, and leave the receipt open', async () => {
  const { page } = await open({ viewport: { width: 390, height: 844 }, hasTouch: true })
  const sheet = page.getByRole('dialog')
  // The button is measured once and both taps go to that spot, so the second one lands on whatever
  // has appeared there in the meantime. `after` is the pause between them in milliseconds.
  const tapTwice = async (name: string | RegExp, after: number) => {
    const box = await page.getByRole('button', { name }).boundingBox()
    if (!box) throw new Error(`${name} isn't on the screen`)
    const place = [box.x + box.width / 2, box.y + box.height / 2] as const
    // A hand doesn't wait until the page has answered.
    const first = page.touchscreen.tap(...place)
    await setTimeout(after)
    await Promise.all([first, page.touchscreen.tap(...place)])
  }
  await page.getByRole('button', { name: 'Explore the demo' }).click()
  await tapItem(page, 'Canvas tote bag')
  await tapTwice(/^Charge/, 450)
  await sheet.getByLabel('Amount received').pressSequentially('100.000')
  await tapTwice('Confirm payment', 150)
  await sheet.getByText('Sales receipt').waitFor()
  // The change proves that the typed amount survived: 100.000 - 85.000 = 15.000.
  await sheet.getByRole('status').getByText('Rp 15.000').waitFor()
})

test('two quick swipes in the basket remove only the two swiped lines', async () => {
  const { page, context } = await open({ viewport: { width: 390, height: 844 }, hasTouch: true })
  // Playwright's touchscreen can tap but not drag, so the swipes are sent through the browser's
  // debugging protocol.
  const fingers = await context.newCDPSession(page)
  await page.getByRole('button', { name: 'Explore the demo' }).click()
  for (const dish of ['Mineral water', 'Fresh juice', 'Homemade cake']) await tapItem(page, dish)
  await page.getByRole('button', { name: /^Basket/ }).click()
  const lines = page.locator('.basket-line')
  // Both heights are taken before anything moves, 20 pixels below the top of a line, and aren't
  // measured again.
  const [first, second] = await lines.evaluateAll((all) => all.map((line) => line.getBoundingClientRect().top + 20))
  // A hand is on the second line before the first has left.
  for (const y of [first, second]) {
    const touch = (type: 'touchStart' | 'touchMove', x: number) =>
      fingers.send('Input.dispatchTouchEvent', { type, touchPoints: [{ x, y: y ?? 0 }] })
    await touch('touchStart', 340)
    for (const x of [300, 200, 60]) await touch('touchMove', x)
    // The second finger stays down until the first line is gone and two of three remain. The lines
    // move up under the finger meanwhile, yet letting go must remove the line that was touched,
    // not the one now beneath it.
    if (y === second) await lines.nth(2).waitFor({ state: 'detached' })
    await fingers.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] })
  }
  await lines.nth(1).waitFor({ state: 'detached' })
  // Reading the text also fails if more than one line is left.
  expect(await lines.innerText()).toContain('Homemade cake')
})
