/*
 * Drives the catalogue in a browser and compares what the screens show with what the shop has
 * stored. Both `shop` and `open` are made once and used by the three stories, which prepare their
 * data through `shop` and act through pages from `open`. Files go in through `choose` and come
 * back through `exportCsv`, so an export can be imported again. Work done on one page has to be
 * synced before another device or `shop.state()` can be expected to know it, hence the waits for
 * "Synced".
 */
import { readFile } from 'node:fs/promises'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { useBrowser } from './browser.ts'
import { useShop } from './shop.ts'
import { confirm, connect, goTo, payCash, receiptText, tapItem } from './till.ts'

const shop = useShop()
const open = useBrowser(shop)

/** Gives a file to the button that asks for one. */
async function choose(page: Page, name: string, file: { name: string; mimeType: string; text: string | Buffer }) {
  // The wait is set up before the click, since a chooser that opened earlier than the wait would
  // go unnoticed.
  const chosen = page.waitForEvent('filechooser')
  // An empty catalogue offers it twice.
  await page.getByRole('button', { name }).first().click()
  // Takes both kinds of content: CSV text is encoded as UTF-8, and the bytes of a picture are
  // copied as they are.
  const buffer = Buffer.from(file.text)
  await (await chosen).setFiles({ name: file.name, mimeType: file.mimeType, buffer })
}
const csv = (text: string) => ({ name: 'items.csv', mimeType: 'text/csv', text })

/**
 * Resolves to the text of the downloaded file. As in `choose`, the event is awaited from before
 * the click that causes it.
 */
async function exportCsv(page: Page): Promise<string> {
  const saved = page.waitForEvent('download')
  // Without `exact`, the name would also match "Import CSV", and a locator that finds two buttons
  // refuses to click.
  await page.getByRole('button', { name: 'CSV', exact: true }).click()
  return readFile(await (await saved).path(), 'utf8')
}

// One long story, in which later steps build on earlier ones: the promotion needs the saved item,
// and the amount on the phone's receipt depends on the variant, the option and the promotion
// together.
test('prices can be imported from CSV, and a new item sold with its variant, option and promotion', async () => {
  await shop.hire('Putu')
  const { page } = await open()
  await connect(page, shop, 'console')
  await goTo(page, 'Catalog')
  // Exact names keep "Item" apart from "Items", and "Promotion" from "Promotions".
  const press = (name: string | RegExp) => page.getByRole('button', { name, exact: true }).click()
  const sheet = page.getByRole('dialog')
  const unfold = (title: string) => sheet.locator('summary', { hasText: title }).click()
  // Counts from zero among the direct children of a list, so `row('variants', 1)` is the second
  // variant. The same labels, such as "Name" and "Price", occur in several rows and lists.
  const row = (list: string, at: number) => sheet.locator(`[data-rows="${list}"] > *`).nth(at)

  // Forty items, then forty higher prices; what isn't changed comes back as it was.
  const items = Array.from({ length: 40 }, (_, at) => `Keripik ${at + 1},${(at + 1) * 1_000},Camilan`)
  // Prices run from 1000 for "Keripik 1" to 40000 for "Keripik 40". They share one category, so
  // the preview has to announce one new category and not forty.
  await choose(page, 'Import CSV', csv(['name,price,category', ...items].join('\n')))
  await sheet.getByText('1 new category').waitFor()
  await confirm(page, 'Import catalog')
  await page.getByText('40 items imported.').waitFor()
  const before = await exportCsv(page)
  // An export that is imported unchanged must count as no change. This shows that reading and
  // writing the format agree with each other.
  await choose(page, 'Import CSV', csv(before))
  await sheet.getByText('Nothing to change').waitFor()
  await press('Cancel')
  // Matches a quoted name, two empty columns and the price, and puts back the first part
  // untouched: "1000" becomes "1500". Columns after the price aren't part of the match and stay as
  // exported.
  const raised = before.replaceAll(
    /("Keripik \d+","","",)"(\d+)"/g,
    (_, name, price) => `${name}"${Number(price) + 500}"`,
  )
  // A string pattern replaces the first match, here the raised price of "Keripik 1". With its dot,
  // "1.500" has to be refused in a file, although the form further down takes "20.000" typed that
  // way.
  await choose(page, 'Import CSV', csv(raised.replace('"1500"', '"1.500"')))
  await sheet.getByText('price must be a whole IDR amount').waitFor()
  await press('Cancel')
  await choose(page, 'Import CSV', csv(raised))
  await confirm(page, 'Import catalog')
  // The last item proves that the whole file was applied: 40000 + 500 is shown as Rp 40.500.
  await page
    .getByRole('row', { name: /Keripik 40/ })
    .getByText('Rp 40.500')
    .waitFor()

  await press('Item')
  await sheet.getByLabel('Item name').fill('Es kopi')
  await sheet.getByLabel('Selling price').fill('20.000')
  await sheet.getByLabel('Category', { exact: true }).selectOption('New category…')
  await sheet.getByLabel('Name of the category').fill('Minuman')
  // A screenshot is a real PNG at hand, so the story needs no picture file of its own.
  const photo = await page.screenshot()
  await choose(page, 'Add a photo', { name: 'photo.png', mimeType: 'image/png', text: photo })
  await sheet.getByAltText('Current item photo').waitFor()
  await unfold('Variants')
  await row('variants', 0).getByLabel('Name').fill('Kecil')
  // It costs what the item costs, until somebody says otherwise.
  await press('Add a variant')
  // Differs from the first variant by its capital alone, and must still be refused as a duplicate
  // when saving. The sheet stays open with the other entries, so correcting the name is enough.
  await row('variants', 1).getByLabel('Name').fill('kecil')
  await row('variants', 1).getByLabel('Price').fill('26.000')
  await press('Save')
  await row('variants', 1).getByText('Another row already has this name.').waitFor()
  await row('variants', 1).getByLabel('Name').fill('Besar')
  await unfold('Option groups')
  await press('New group')
  await row('groups', 0).getByLabel('Group name').fill('Gula')
  await row('groups', 0).getByLabel('Choice type').selectOption('Single choice')
  // With a minimum of 1 the group can't be skipped at the till, so the sale on the phone has to
  // choose a sugar.
  await row('groups', 0).getByLabel('Minimum').fill('1')
  await row('options', 0).getByLabel('Name').fill('Normal')
  await row('options', 0).getByLabel('Price').fill('0')
  await press('Add an option')
  await row('options', 1).getByLabel('Name').fill('Gula aren')
  await row('options', 1).getByLabel('Price').fill('4.000')
  await press('Save')
  await page.getByText('Item saved.').waitFor()

  // An edit changes what was edited.
  await page
    .getByRole('row', { name: /Es kopi/ })
    .getByRole('button', { name: 'Edit' })
    .click()
  await sheet.getByLabel('Item name').fill('Es kopi susu')
  // A row whose name was cleared again isn't saved, though it got a price.
  await unfold('Variants')
  await press('Add a variant')
  await row('variants', 2).getByLabel('Name').fill('Jumbo')
  // Leaving the name for the price field is what gives the new row its price here; the story types
  // none. The name is emptied afterwards.
  await row('variants', 2).getByLabel('Price').focus()
  await row('variants', 2).getByLabel('Name').fill('')
  await press('Save')
  // Accepts the category and the variant count in either order. The count must be 2, for the
  // cleared third row would make it 3. Waiting for the picture shows that the edit kept the photo
  // too.
  const edited = page.getByRole('row', { name: /Es kopi susu.*Minuman.*2 variants|Es kopi susu.*2 variants.*Minuman/ })
  await edited.locator('img').waitFor()

  await press('Promotions')
  await press('Promotion')
  await sheet.getByLabel('Name', { exact: true }).fill('Happy hour')
  await sheet.getByLabel('Value').fill('50')
  await sheet.getByLabel('Search').fill('es kopi')
  await sheet.getByText('Es kopi susu').click()
  // Start and end are the same time. The receipt below expects the discount at whatever hour the
  // test runs, so such a window has to cover the whole day.
  await sheet.locator('[name="startTime"]').fill('00:00')
  await sheet.locator('[name="endTime"]').fill('00:00')
  await press('Save')
  await page.getByText('Promotion saved').waitFor()
  // The phone is a separate device and learns of the item and its promotion through the shop, so
  // this page must have sent them first.
  await page.getByRole('button', { name: 'Synced' }).waitFor()

  // On a tablet the search stays wide enough to type in beside all that the page can do.
  await page.setViewportSize({ width: 820, height: 1180 })
  await press('Items')
  await press('More actions')
  const search = await page.getByPlaceholder('Search the catalog').boundingBox()
  expect(search?.width).toBeGreaterThan(200)

  // The Indonesian locale changes the language of the client, which is why the buttons have other
  // names from here on.
  const phone = await open({ viewport: { width: 390, height: 844 }, hasTouch: true, locale: 'id-ID' })
  await connect(phone.page, shop)
  const tap = (name: string | RegExp) => phone.page.getByRole('button', { name }).tap()
  await tap('Buka kasir')
  const tile = phone.page.getByRole('main').locator('.item-card', { hasText: 'Es kopi susu' })
  const [price, offer] = await Promise.all(
    ['.item-price', '.promo-badge'].map((part) => tile.locator(part).boundingBox()),
  )
  // The lower edge of the price may touch the upper edge of the badge but not pass it, or the two
  // would overlap on a narrow tile.
  expect((price?.y ?? 0) + (price?.height ?? 0)).toBeLessThanOrEqual(offer?.y ?? 0)
  await tile.tap()
  const choices = phone.page.getByRole('dialog')
  // The larger size costs 26.000 and its sugar 4.000, together 30.000. Half off leaves the 15.000
  // that the receipt must show.
  await choices.getByText('Besar').tap()
  await choices.getByText('Gula aren').tap()
  await tap(/Tambah ke pesanan/)
  await tap(/^Bayar/)
  await confirm(phone.page, 'Konfirmasi pembayaran')
  // Half of the larger size with its sugar.
  expect(await receiptText(phone.page)).toMatch(/Besar \+ Gula: Gula aren.*Happy hour -50%.*TOTAL Rp 15\.000/)
})

// The items are chosen for values that a form could drop or rewrite on its way through: zeros,
// fractions, inactive entries, references to other records and nested lists.
test('saving an item without changes keeps all of its data', async () => {
  const gram = { id: 'gram', name: 'g', factor: 0.001 }
  // Stored before the items and the group that refer to it. The loop below doesn't open it, but it
  // is part of the comparison, so saving the latte mustn't alter it either.
  await shop.upsert('items', { id: 'beans', name: 'Biji kopi', price: 0, cost: 200_000, unit: 'kg', units: [gram] })
  await shop.upsert('modifierGroups', {
    id: 'milk',
    name: 'Susu',
    selection: 'single',
    min: 1,
    max: 1,
    options: [{ id: 'oat', name: 'Oat', price: 5_000, ingredient: { itemId: 'beans', quantity: 0.01 } }],
  })
  // The latte's cost agrees with its recipe: 18 g at a factor of 0.001 is 0.018 kg, and at 200.000
  // per kg that makes 3.600. "Teh poci" comes before the menu that offers it. The shirt is
  // available from 08:00 to 02:00, a window that runs past midnight.
  const items = [
    { id: 'closed', name: 'Teh poci', price: 8_000, active: false, lowStockThreshold: 2.5, unit: 'pot' },
    {
      id: 'shirt',
      name: 'Kaos',
      price: 90_000,
      color: '#123456',
      tags: ['Happy Hour', 'baju'],
      units: [{ id: 'dozen', name: 'Lusin', factor: 12 }],
      variants: [
        { id: 's', name: 'S', price: 90_000, units: [{ unitId: 'dozen', price: 900_000 }] },
        { id: 'l', name: 'L', price: 95_000, cost: 0, active: false },
      ],
      stockByStore: { main: { s: 3, l: 0 } },
      modifiers: [{ id: 'gift', name: 'Kado', price: 5_000 }],
      negotiable: { maxPercent: 15 },
      availability: { days: [1, 2], startTime: '08:00', endTime: '02:00' },
    },
    {
      id: 'latte',
      name: 'Latte',
      price: 30_000,
      cost: 3_600,
      trackStock: false,
      modifierGroupIds: ['milk'],
      components: [{ itemId: 'beans', unitId: 'gram', unitQuantity: 18 }],
    },
    {
      id: 'set',
      name: 'Paket',
      price: 40_000,
      trackStock: false,
      menu: {
        allocation: 'equal',
        steps: [{ id: 'one', name: 'Minum', min: 0, max: 2, choices: [{ itemId: 'closed', supplement: 2_000 }] }],
      },
    },
  ]
  // The item is spread last, so its own threshold wins: "Teh poci" keeps 2.5 and the other three
  // get 5.
  for (const item of items) await shop.upsert('items', { lowStockThreshold: 5, ...item })
  const stored = async () => {
    const { items, modifierGroups } = await shop.state()
    return { items, modifierGroups }
  }
  // Read back from the shop instead of being built from the literals, so whatever the shop itself
  // adds to a record is part of the comparison.
  const before = await stored()

  const { page } = await open()
  await connect(page, shop, 'console')
  await goTo(page, 'Catalog')
  for (const { name } of items) {
    await page.getByPlaceholder('Search the catalog…').fill(name)
    await page.getByRole('row', { name }).getByRole('button', { name: 'Edit' }).click()
    await confirm(page, 'Save')
    // The next search and click need the page behind, which an open dialog would still cover.
    await page.getByRole('dialog').waitFor({ state: 'detached' })
  }
  // Without this wait the shop could be read before the saves arrive, and the comparison would
  // pass without having tested them.
  await page.getByRole('button', { name: 'Synced' }).waitFor()
  expect(await stored()).toEqual(before)
})

test('an item that is created offline can be sold at once to the customer who waits', async () => {
  // Lets the till sell without a shift being opened first.
  await shop.sendCommand('settings.update', { requireShift: false })
  await shop.upsert('items', { id: 'teh', name: 'Teh', price: 5_000, trackStock: false })
  const { page, context } = await open()
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
  await connect(page, shop)
  await tapItem(page, 'Teh')
  await payCash(page)
  // This line stays in the basket while the new item is made, so the last payment is for 5.000 +
  // 3.000.
  await tapItem(page, 'Teh')

  await press('Tile edit mode')
  await press('New item')
  await page.getByLabel('Item name').fill('Serabi')
  await page.getByLabel('Selling price').fill('3.000')
  // The network goes once the form is filled in, so the save, the tile and the payment have to
  // work from what the device holds.
  await context.setOffline(true)
  await confirm(page, 'Save')
  await press('Done')
  await tapItem(page, 'Serabi')
  const number = await payCash(page)

  await context.setOffline(false)
  // Nothing is pressed after the network returns: the till has to send the new item and its sale
  // by itself, under the number it gave out offline.
  await expect.poll(shop.receiptNumbers).toContain(number)
})
