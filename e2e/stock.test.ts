/*
 * Takes goods through the console's stock screens, from the order to the supplier up to the count
 * on the shelf, and checks the amounts that the screens work out. Suppliers and items are sent
 * straight to the server before the browser connects. The second story is one chain in which each
 * step needs the quantities left by the step before, so a changed number early on changes the
 * expected ones after it.
 */
import { expect, test } from 'vitest'
import { useBrowser } from './browser.ts'
import { useShop } from './shop.ts'
import { confirm, connect, goTo } from './till.ts'

const shop = useShop()
const open = useBrowser(shop)

test('a purchase order is found by its status, and its message to the supplier has the units', async () => {
  await shop.upsert('suppliers', { id: 'subak', name: 'Subak Tani', phone: '0812 3456 7890' })
  // Sold by weight, so that the order can have a fraction and the message a unit.
  const rice = { id: 'rice', name: 'Beras merah', soldByWeight: true, unit: 'kg' }
  await shop.upsert('items', { ...rice, price: 30_000, cost: 20_000 })
  const { page } = await open()
  await connect(page, shop, 'console')
  await goTo(page, 'Stock')
  await page.getByRole('button', { name: 'Purchases & documents' }).click()
  await page.getByRole('button', { name: 'New PO' }).click()
  const sheet = page.getByRole('dialog')
  await sheet.getByLabel('Supplier').selectOption('Subak Tani')
  await sheet.getByRole('combobox', { name: 'Scan or search' }).fill('beras')
  await sheet.getByRole('option', { name: 'Beras merah' }).click()
  await sheet.getByLabel('Quantity').fill('12.5')
  await confirm(page, 'Create PO')
  // 12.5 kg at the cost of 20.000 make 250.000; the selling price of 30.000 would give 375.000.
  await page.getByRole('row', { name: 'PO-1 Subak Tani Purchase order' }).getByText('Rp 250.000').waitFor()
  await page.getByRole('searchbox').fill('ordered')
  await page.getByRole('row', { name: 'PO-1' }).getByRole('button', { name: 'Open' }).click()
  // The link is read and not followed. Its text is encoded for an address, hence the decoding
  // before the comparison.
  const message = await page.getByRole('link', { name: 'WhatsApp' }).getAttribute('href')
  expect(decodeURIComponent(message ?? '')).toMatch(/\*Purchase order\* PO-1[\s\S]+- Beras merah: 12.5 kg/)
})

test('an item that runs low can be ordered and partly received, and its cost includes the freight', async () => {
  await shop.upsert('suppliers', { id: 'tirta', name: 'CV Tirta' })
  // Two in stock with a threshold of 6 make the item low from the start.
  const stock = { stockByStore: { main: 2 }, lowStockThreshold: 6, supplierId: 'tirta' }
  await shop.upsert('items', { id: 'arak', name: 'Arak Karangasem', price: 90_000, cost: 50_000, ...stock })
  const { page } = await open()
  const tap = (name: string) => page.getByRole('button', { name }).click()
  // A locator looks for its row anew at each use, so this one serves on several screens.
  const line = page.getByRole('row', { name: 'Arak Karangasem' }).first()
  await connect(page, shop, 'console')

  await goTo(page, 'Stock')
  await page.getByText('Low stock', { exact: true }).first().click()
  await line.getByText('Low stock').waitFor()

  await tap('Restock')
  await tap('Min / max')
  await page.getByRole('searchbox').fill('arak')
  await page.getByLabel('Arak Karangasem: Min').fill('6')
  // An order fills up to the maximum: 22 less the 2 in stock are 20, and 20 at 50.000 make the
  // 1.000.000 below.
  await page.getByLabel('Arak Karangasem: Max').fill('22')
  await tap('Save rules')
  await tap('To order')
  await page.getByRole('button', { name: 'CV Tirta · 1' }).click()
  await tap('Create PO')
  await page.getByText('1 line · Rp 1.000.000').waitFor()
  await confirm(page, 'Create PO')

  await tap('Receive goods')
  // Half of the 20 ordered, so the order has to stay open as "partial".
  await page.getByLabel('Arak Karangasem: Received now').fill('10')
  await page.getByLabel('Charge description').fill('Ongkir')
  await page.getByLabel('Charge amount').fill('30000')
  await confirm(page, 'Save receipt')
  await page.getByText('10 of 20 received').waitFor()

  await tap('Stock levels')
  // The new cost is an average over the pieces: 2 × 50.000 and 10 × 53.000 are 630.000, divided by
  // 12.
  await page.getByText('All items', { exact: true }).click()
  // Two were there at 50.000; ten came at 50.000, and 3.000 each on the road.
  await line.getByText('Rp 52.500').waitFor()
  // Split into words, so that 12 has to stand alone and is not found inside a price.
  expect((await line.innerText()).split(/\s+/)).toContain('12')
  // The next check asks the server, which must have the receipt by then.
  await page.getByRole('button', { name: 'Synced' }).waitFor()
  expect(await shop.purchaseOrders('tirta')).toMatchObject([
    { status: 'partial', progress: { 'arak:': { received: 10 } } },
  ])

  await tap('Movements')
  // Ten pieces at 50.000 and the freight of 30.000: the movement carries the full cost.
  await page.getByRole('row', { name: 'Arak Karangasem' }).getByText('Rp 530.000').waitFor()

  await tap('Purchases & documents')
  await page.getByRole('row', { name: 'CV Tirta Purchase' }).getByRole('button', { name: 'Open' }).click()
  await page.getByText('Delivery of').waitFor()
  await tap('Purchases & documents')
  await page.getByRole('row', { name: 'Goods receipt' }).first().getByRole('button', { name: 'Open' }).click()
  await page.getByRole('dialog').getByText('Rp 530.000').waitFor()
  // One of them broke: what lies on the shelf counts at once.
  const find = async () => {
    await page.getByRole('combobox', { name: 'Scan or search' }).fill('arak')
    await page.getByRole('option', { name: 'Arak Karangasem' }).click()
  }
  // The two forms name their save button differently, so the caller passes the name.
  const write = async (quantity: string, done: string) => {
    await page.getByLabel('Quantity').fill(quantity)
    await confirm(page, done)
  }
  // Closes the dialog of the receipt, which would be in the way of the buttons behind it.
  await page.keyboard.press('Escape')
  await tap('Stock levels')
  await page.getByRole('main').getByRole('button', { name: 'Stock levels' }).click()
  await tap('Do a stock count')
  await find()
  // Nobody has said how many there are.
  await confirm(page, 'Save')
  await page.getByText('Quantity: required.').waitFor()
  // One less than the 12 in stock, for the broken one.
  await write('11', 'Save')
  await line.getByText('11', { exact: true }).waitFor()
  await tap('Purchases & documents')
  // Names match by a part and in either case, so without `exact` this would also find "Purchases &
  // documents".
  await page.getByRole('button', { name: 'Document', exact: true }).click()
  await find()
  await write('5', 'Save document')
  await page.getByText('Document saved.').waitFor()
})
