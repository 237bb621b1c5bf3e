/*
 * Follows one item from a stock rule to the label on its shelf: the rule proposes a purchase
 * order, the order is received with a damaged piece and another cost, and labels are printed for
 * what came in. The numbers carry over from step to step, so a change to one quantity affects the
 * order, the receipt and the count of labels. What the page shows is compared with the documents
 * in the shop.
 */
import { expect, test } from 'vitest'
import { useBrowser } from './browser.ts'
import { useShop } from './shop.ts'
import { confirm, connect, goTo } from './till.ts'

const shop = useShop()
const open = useBrowser(shop)

test('stock rules propose a purchase order, and each received piece gets a printed label', async () => {
  await shop.upsert('suppliers', { id: 'sari', name: 'UD Sari' })
  await shop.upsert('items', { id: 'sambal', name: 'Sambal matah', price: 45_000, cost: 20_000 })
  const { page } = await open()
  // Replaced before the page loads, so that no print dialog opens. The event that follows printing
  // is therefore sent by hand at the end.
  await page.addInitScript(() => {
    window.print = () => undefined
  })
  const tap = (name: string) => page.getByRole('button', { name }).click()
  await connect(page, shop, 'console')

  await goTo(page, 'Catalog')
  await page.getByRole('row', { name: 'Sambal matah' }).getByRole('button', { name: 'Edit' }).click()
  await page.getByLabel('Supplier').selectOption('UD Sari')
  await confirm(page, 'Save')
  await page.getByText('Item saved').waitFor()

  await goTo(page, 'Stock')
  await tap('Restock')
  await tap('Min / max')
  await page.getByRole('searchbox').fill('sambal')
  // With nothing in store, stock is below the minimum of 5, so the item is proposed with the
  // maximum of 24 as its target.
  await page.getByLabel('Sambal matah: Min').fill('5')
  await page.getByLabel('Sambal matah: Max').fill('24')
  await tap('Save rules')
  await page.getByText('1 rule saved').waitFor()
  await tap('To order')
  await page.getByRole('button', { name: 'UD Sari · 1' }).click()
  await page.getByText('In store 0 · coming 0 · target 24').waitFor()
  // The buyer may depart from the proposal: 30 pieces at Rp 20.000 make the Rp 600.000 shown next.
  await page.getByLabel('Sambal matah').fill('30')
  await tap('Create PO')
  await page.getByText('Rp 600.000').waitFor()
  await confirm(page, 'Create PO')
  await page.getByText('Purchase order created').waitFor()
  await tap('Receive goods')
  // 1 damaged and 29 good pieces add up to the 30 ordered, so the order counts as received in
  // full.
  await page.getByLabel('Sambal matah: Damaged').fill('1')
  await page.getByLabel('Sambal matah: Received now').fill('29')
  await page.getByLabel('Sambal matah: Unit cost').fill('21000')
  await confirm(page, 'Save receipt')
  await page.getByText('Receipt saved').waitFor()
  await page.getByRole('button', { name: 'Synced' }).waitFor()
  // The order keeps the agreed cost of 20.000, while the receipt below records the 21.000 really
  // paid.
  expect(await shop.purchaseOrders('sari')).toMatchObject([
    { status: 'received', lines: [{ itemId: 'sambal', quantity: 30, cost: 20_000 }] },
  ])
  const delivery = (await shop.state()).documents.find(({ type }) => type === 'purchase_receipt')
  expect(delivery?.lines).toMatchObject([{ quantity: 29, damaged: 1, cost: 21_000 }])

  await goTo(page, 'Catalog')
  await page.getByRole('row', { name: 'Sambal matah' }).getByRole('checkbox').check()
  await tap('Print labels (1 item)')
  await page.getByLabel('Format').selectOption('Thermal 58 mm (48 × 30 mm)')
  await tap('Generate their codes')
  await confirm(page, 'Assign 1 code')
  await confirm(page, 'Print labels')
  // iPads then draw them once more, for the chosen printer.
  await page.evaluate(() => dispatchEvent(new Event('afterprint')))
  const codes = await page
    .locator('#print-labels[data-preset=thermal58] .lbl-barcode')
    .evaluateAll((bars) => bars.map((bar) => bar.getAttribute('data-barcode')))
  // One label for each of the 29 good pieces, with the same code on each; the damaged piece gets
  // none, and the second drawing mustn't add more.
  expect(codes).toEqual(Array(29).fill('2000000000015'))
})
