/*
 * Plays the store room on phones: someone reports what they counted or received, the owner decides
 * where approval is needed, and the server's stock shows the result. Staff devices are enrolled
 * and unlocked with a PIN, while the owner's are connected directly. The stories share one shop
 * and sixty goods, and the first changes the stock of them all, so the later ones read the
 * quantity before they start and expect a difference from it.
 */
import type { Page } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import { findById } from '../shared/core/validate.ts'
import type { Item } from '../shared/schemas/items.ts'
import { stockOf } from '../shared/stock/ledger.ts'
import { crashPage, KEEPS_PROGRAM, useBrowser, waitForProgram, waitForWrite } from './browser.ts'
import { useShop } from './shop.ts'
import { confirm, connect, createScanner, enrol, goTo, unlock, waitForNotice } from './till.ts'

/** Counting, receiving and moving goods with a phone in one hand. */

const SHELF = Array.from({ length: 60 }, (_, at) => ({
  id: `goods-${at}`,
  code: String(8_990_000_000_000 + at),
  has: 3 + (at % 5),
}))
/**
 * Given to each device as browser options. The width is used again below, to check that an amount
 * fits on the screen.
 */
const PHONE = { viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true }
const PHOTO = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
)

const shop = useShop()
const open = useBrowser(shop)

beforeAll(async () => {
  // Lets sales be sent without a shift being opened first.
  await shop.sendCommand('settings.update', { requireShift: false })
  await shop.upsert('stores', { id: 'main', name: 'Sanur' })
  await shop.upsert('stores', { id: 'ubud', name: 'Ubud' })
  await shop.hire('Budi', { role: 'stock' })
  await shop.hire('Mia', { role: 'manager' })
  for (const { id, code } of SHELF) {
    await shop.upsert('items', { id, name: id, price: 10_000, cost: 4_000, barcode: code, trackStock: true })
  }
  const lines = SHELF.map(({ id }) => ({ itemId: id, quantity: 10 }))
  // An applied reception puts 10 pieces of each item into the main store, the number that the
  // count is compared with.
  await shop.sendCommand('document.save', { type: 'reception', status: 'applied', storeId: 'main', lines })
})

const tap = (page: Page, name: string | RegExp) => page.getByRole('button', { name }).first().click()
/**
 * Asks the server anew at each call, so it can be polled; the result is undefined for an unknown
 * item.
 */
const stock = async (id: string, storeId = 'main') => {
  const item = findById((await shop.state()).items, id)
  return item && stockOf(item, storeId)
}

/** A device tries again every half minute. */
const synced = (page: Page) => page.getByRole('button', { name: 'Synced' }).waitFor()

/** The owner's phone, with what waits for them. */
async function toApprove(): Promise<Page> {
  const { page } = await open(PHONE)
  await connect(page, shop)
  // The menu button belongs to the phone's layout, and has to be there before `goTo` can use the
  // menu.
  await page.locator('.mobile-toggle').waitFor()
  await goTo(page, 'Team')
  await tap(page, /To approve/)
  await page.getByRole('heading', { name: 'To approve' }).waitFor()
  return page
}

/** The last place that asks for a photo gets one. */
async function photograph(page: Page): Promise<void> {
  // Needs both the name and a place among the proofs. The last one is the newest, such as that of
  // an issue added below the delivery's own photo.
  const button = page.getByRole('button', { name: 'Take / choose a photo' }).and(page.locator('.proofs button')).last()
  await button.click()
  const files = page.getByRole('button', { name: 'Choose photo / screenshot' })
  // The page asks for the file during the click, so the waiting has to begin before it.
  const [chooser] = await Promise.all([page.waitForEvent('filechooser'), files.click()])
  await chooser.setFiles({ name: 'proof.png', mimeType: 'image/png', buffer: PHOTO })
  await page.getByRole('img', { name: 'Proof 1' }).last().waitFor()
}

test('an offline stock count survives a crash, and sets the stock after its approval', async () => {
  const session = { id: 'ses', storeId: 'main', title: 'Dry goods' }
  // The last argument replaces the usual actor "owner" of `sendCommand`.
  await shop.sendCommand('staff.count.session', session, { actor: 'deployment-owner' })
  const { page, context } = await open({ ...PHONE, ...KEEPS_PROGRAM })
  await enrol(page, shop)
  await unlock(page, 'Budi')
  await page.getByText('Your space · Sanur').waitFor()
  // After the crash, a new page has to open offline from what the device keeps.
  await waitForProgram(page)
  await context.setOffline(true)

  // Takes the page as an argument, because the second half is counted in another page, after the
  // crash.
  const count = async (phone: Page, goods: typeof SHELF) => {
    await tap(phone, /Stock counts/)
    await tap(phone, /Dry goods/)
    const scan = await createScanner(phone)
    // By thumb and by scanner, in turn.
    for (const { id, code, has } of goods) {
      const quantity = phone.getByLabel(`Actual quantity · ${id}`, { exact: true })
      // Quantities run from 3 to 7: 5 and more are typed, while 3 and 4 are scanned piece by
      // piece. For goods-0 that means three scans of one code.
      if (has > 4) await quantity.fill(String(has))
      else for (let found = 0; found < has; found++) await scan(code)
      expect(await quantity.inputValue()).toBe(String(has))
    }
  }
  await count(page, SHELF.slice(0, 30))
  await page.getByText('30 / 60 counted').waitFor()
  // A search shows its first result, however far down the shelf somebody is.
  await page.getByRole('dialog').getByRole('searchbox').fill('goods')
  // Measured from the top of the visible area: a list that stayed scrolled down would have its
  // first row above it, with a negative number.
  const first = await page.getByLabel('Actual quantity · goods-0', { exact: true }).boundingBox()
  expect(first?.y).toBeGreaterThan(0)
  // On a slow machine it may be stored by now: whatever is typed is stored once more.
  const written = waitForWrite(page)
  // goods-29 has 3 + 29 % 5 = 7, so typing it again causes a write without changing the count.
  await page.getByLabel('Actual quantity · goods-29', { exact: true }).fill('7')
  await written
  await crashPage(page)

  // Guests buy what was counted already.
  const sold = { lines: [{ itemId: 'goods-0', quantity: 2 }], payments: [{ methodId: 'cash', amount: 20_000 }] }
  // Goes straight to the server while the phone is offline, and brings goods-0 from 10 to 8 after
  // 3 of them were counted.
  await shop.sendCommand('sale.complete', { storeId: 'main', ...sold })

  const phone = await context.newPage()
  await phone.goto(shop.url)
  await unlock(phone, 'Budi')
  await count(phone, SHELF.slice(30))
  // The new page counted just 30 itself; the other 30 come from before the crash.
  await phone.getByText('60 / 60 counted').waitFor()
  await confirm(phone, 'Send report')
  await waitForNotice(phone, 'Report saved')
  // Still 10 less the 2 sold: the report is only on the phone so far.
  expect(await stock('goods-0')).toBe(8)

  await context.setOffline(false)
  await synced(phone)
  const office = await toApprove()
  await tap(office, 'Review')
  // Each item had 10, or 8 for goods-0, and at most 7 were found, so none agrees.
  await office.getByText('60 of 60 items differ').waitFor()
  // A loss of millions that is cut off reads as one of thousands.
  const { x = 0, width = 0 } = (await office.getByText('Total difference').boundingBox()) ?? {}
  expect(x + width).toBeLessThan(PHONE.viewport.width)
  await tap(office, 'Approve and apply')
  // Looked for inside the dialog, as "Approve" also matches the button "Approve and apply" behind
  // it.
  await office.getByRole('dialog', { name: 'Approve this report?' }).getByRole('button', { name: 'Approve' }).click()
  await waitForNotice(office, 'Decision saved')
  // The count of 3 was made before the sale of 2, so 1 is left. Setting the stock to the counted 3
  // would bring back the sold pieces.
  await expect.poll(() => stock('goods-0')).toBe(1)
  const { items } = await shop.state()
  // goods-0 is left out because of its sale. The id is passed as a message, to tell which item
  // failed.
  for (const { id, has } of SHELF.slice(1)) expect(stockOf(findById(items, id) as Item), id).toBe(has)
})

test('a delivery report hides the ordered quantity, needs photos, and updates the purchase order', async () => {
  await shop.upsert('suppliers', { id: 'sari', name: 'UD Sari' })
  const lines = [{ itemId: 'goods-1', quantity: 24, cost: 5_000 }]
  const order = { id: 'po', type: 'purchase_order', status: 'ordered', supplierId: 'sari', storeId: 'main', lines }
  await shop.sendCommand('document.save', order)
  // Depends on whether the count ran before: 4 after it, or 10 if this story runs alone.
  const before = await stock('goods-1')
  const manager = (await open(PHONE)).page
  await connect(manager, shop)
  await manager.locator('.mobile-toggle').waitFor()
  await goTo(manager, 'Stock')
  await manager.getByRole('navigation', { name: 'Stock' }).getByRole('button', { name: 'Receiving' }).click()
  await tap(manager, 'More actions')
  await tap(manager, 'Announce a delivery')
  await manager.getByLabel('Purchase order').selectOption({ label: 'UD Sari' })
  await confirm(manager, 'Save')
  await waitForNotice(manager, 'Delivery announced')
  // The other phone learns of the delivery from the server, so it must have arrived there first.
  await synced(manager)

  const { page } = await open(PHONE)
  await enrol(page, shop)
  await unlock(page, 'Budi')
  await tap(page, /Receiving/)
  await tap(page, /UD Sari/)
  // Whoever counts should not be led by the 24 that were ordered.
  expect(await page.getByRole('dialog').innerText()).not.toContain('24')
  await page.getByLabel('Actual quantity · goods-1').fill('22')
  // The first try has no photo, and the second lacks one for the issue: each is refused with its
  // own message, and the entered quantity stays for the next.
  await confirm(page, 'Send report')
  await page.getByText('Add a receiving photo before sending.').waitFor()
  await photograph(page)
  await tap(page, 'Report an issue')
  await page.getByLabel('Issue type').selectOption('damaged')
  await page.getByLabel('Quantity affected').fill('2')
  await confirm(page, 'Send report')
  await page.getByText('Add a photo for each reported issue.').waitFor()
  await photograph(page)
  await confirm(page, 'Send report')
  await waitForNotice(page, 'Report saved')
  await synced(page)

  const office = await toApprove()
  await tap(office, 'Review')
  await tap(office, 'Approve and apply')
  await office.getByRole('dialog', { name: 'Approve this report?' }).getByRole('button', { name: 'Approve' }).click()
  await waitForNotice(office, 'Decision saved')
  // The 2 damaged pieces are among the 22 and are added to the stock with them.
  await expect.poll(() => stock('goods-1')).toBe((before ?? 0) + 22)
  const { documents, staffExpectedDeliveries } = await shop.state()
  // Two documents and no more: the order, open at 22 of 24, and a receipt that owes 22 × 5.000 =
  // 110.000 for what came.
  expect(documents.filter(({ supplierId }) => supplierId === 'sari')).toMatchObject([
    { status: 'partial', progress: { 'goods-1:': { received: 22 } } },
    { type: 'purchase_receipt', payable: 110_000 },
  ])
  // With two pieces still to come, another delivery stays expected beside the received one.
  expect(staffExpectedDeliveries.map(({ status }) => status)).toEqual(['received', 'expected'])
})

test('a transfer that arrives incomplete shows the difference, and adds only the received quantity', async () => {
  // Read before the 20 are added, so the main store has `before + 20` when the transfer begins.
  const before = (await stock('goods-2')) ?? 0
  await shop.sendCommand('stock.adjust', { itemId: 'goods-2', storeId: 'main', quantity: 20, reason: 'Found' })
  await shop.sendCommand('stock.rules.set', { storeId: 'ubud', rules: [{ itemId: 'goods-2', min: 5, max: 12 }] })
  const { page } = await open(PHONE)
  await connect(page, shop)
  /** The owner drives from one shop to the other. */
  const inShop = async (name: string) => {
    // The event is sent directly, without Playwright's checks that the element can be seen and
    // clicked.
    await page.locator('.store-pill').dispatchEvent('click')
    await page.getByRole('dialog').getByLabel('Store', { exact: true }).selectOption({ label: name })
    await confirm(page, 'Save')
    await goTo(page, 'Stock')
    await page.getByRole('navigation', { name: 'Stock' }).getByRole('button', { name: 'Transfers' }).click()
  }
  // Leaves the start of the label open, so that it serves for shipping as well as for receiving,
  // and is looked up anew each time.
  const quantity = page.getByLabel(/quantity · goods-2/)
  await page.locator('.mobile-toggle').waitFor()
  await inShop('Ubud')
  // The shop runs low, and Restock knows by how much. An owner needs nobody's approval.
  await page.getByRole('navigation', { name: 'Stock' }).getByRole('button', { name: 'Restock' }).click()
  await page.getByLabel('Take from').selectOption({ label: 'Sanur' })
  // Ubud has none, so filling up to the maximum asks for 12.
  await page.getByLabel('Method').selectOption('max')
  await page.getByText('goods-2').waitFor()
  await tap(page, 'Request transfer')
  await waitForNotice(page, 'Transfer requested')
  await inShop('Sanur')
  await tap(page, 'Prepare and ship')
  await quantity.fill('12')
  await confirm(page, 'Confirm shipment')
  await page.getByText('In transit').waitFor()
  await inShop('Ubud')
  await tap(page, 'Count the delivery')
  // The shipped quantity is hidden from the one who counts, as the ordered one is for a delivery.
  expect(await page.getByRole('dialog').innerText()).not.toContain('12')
  await quantity.fill('11')
  await photograph(page)
  await confirm(page, 'Send report')
  await page.getByText('Difference reported at receiving').waitFor()
  // The receiving store gains what was counted, not the 12 that were sent.
  await expect.poll(() => stock('goods-2', 'ubud')).toBe(11)
  // The sender loses the whole shipment: 20 were added and 12 left, which makes 8 more than
  // before, although one piece never arrived.
  expect(await stock('goods-2')).toBe(before + 8)
})
