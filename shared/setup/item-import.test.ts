/*
 * Runs CSV texts through `itemImport` and checks the accepted rows, the refusals, and the shop
 * that results once the rows are applied. Most cases start from `catalogue`, a demo shop extended
 * with awkward names, codes, units and variants, while others build an empty shop or one with its
 * own taxes. `read` returns the plain import result, `problems` reduces its errors to short texts,
 * and `imported` also runs the commands that write categories and items. The import only computes
 * changes, so tests can share `catalogue` without affecting each other.
 */
import { describe, expect, test } from 'vitest'
import { itemsCSV } from '../catalogue/item-csv.ts'
import { csv } from '../core/csv.ts'
import { Fault } from '../core/errors.ts'
import type { State } from '../state/model.ts'
import { upsert } from '../testing/entities.ts'
import { command, deepFreeze, item, refusal, run, shop } from '../testing/shop.ts'
import { quantityHint } from './import-hints.ts'
import { itemImport } from './item-import.ts'
import { createState } from './new-shop.ts'

const LATER = '2026-03-03T04:00:00.000Z'

/** A catalogue with every text and shape that a file could spoil. */
const catalogue: State = run(
  createState({ demo: true }),
  upsert('items', { id: 'formula', name: '=1+1', sku: '-50', price: 1_000, barcode: '+62' }),
  upsert('items', { id: 'quoted', name: '\'-50% Kopi "Tubruk"; besar, panas\nsekali', price: 12_000, active: false }),
  upsert('items', { id: 'padded', name: ' Teh ', price: 0, variablePrice: true }),
  upsert('items', {
    id: 'rice',
    name: 'Beras',
    price: 15_000,
    units: [{ id: 'sack', name: 'Karung; 25 kg', factor: 25, price: 350_000, barcode: '899-1' }],
    variants: [
      {
        id: 'red',
        name: 'Merah, "pulen"',
        price: 16_000,
        cost: 9_000,
        sku: 'R-1',
        units: [{ unitId: 'sack', price: 1 }],
      },
      { id: 'white', name: 'Putih', price: 15_000 },
    ],
    stockByStore: { main: { red: 3.5, white: -2 } },
  }),
)

/**
 * Reads without hints, so doubtful cells are refused. The import adds new categories to its own
 * copy of the list, which is why it can work on a frozen state.
 */
function read(text: string, state = catalogue) {
  // Counts afresh in each call, so expected ids such as "new-2" depend only on the order in which
  // one import draws them.
  let drawn = 0
  return itemImport(text, deepFreeze(state), { at: LATER, uid: () => `new-${++drawn}` })
}
const problems = (text: string, state?: State) =>
  read(text, state).errors.map(({ row, error }) => {
    // A `Fault` carries its details as values, which are appended in the order in which the
    // refusal lists them: "4 csv.codeUsedAt sku A 3". An engine refusal has only its message here.
    const values = error instanceof Fault ? Object.values(error.values) : []
    return [row, error.message, ...values].join(' ')
  })
/**
 * Doesn't look at `errors`: a refused row is simply absent from the resulting state, so callers
 * must check the items they expect.
 */
const imported = (state: State, text: string) => {
  const { rows, categories } = read(text, state)
  const importCommands = (entity: string, list: unknown[]) =>
    list.length ? [command('entity.import', { entity, rows: list }, { entity, at: LATER })] : []
  // Categories go first, because the item rows already refer to their new ids.
  return run(state, ...importCommands('categories', categories), ...importCommands('items', rows))
}

describe('importing an exported item file', () => {
  test('changes nothing', () => {
    // Cells are compared with the stored item before they are trimmed, so even " Teh " counts as
    // unchanged. Each row then shrinks to its id, and a row with nothing but an id isn't sent.
    const { rows, errors } = read(itemsCSV(catalogue.items))
    expect(errors).toEqual([])
    expect(rows).toEqual([])
  })

  test('recreates the same catalogue in an empty shop', () => {
    // Only the items are removed. The categories must stay, since a `categoryId` that isn't in the
    // state is refused.
    const empty: State = { ...catalogue, items: [] }
    // Units and options have no column.
    const file = itemsCSV(catalogue.items.filter(({ id }) => id !== 'rice' && id !== 'padded'))
    expect(itemsCSV(imported(empty, file).items)).toBe(file)
  })

  test.each([
    [{ sku: '007', barcode: '0899' }, '7,899', {}],
    [{ sku: '', barcode: '8990070000371' }, ',8.99007E+12', {}],
    [{ sku: '00-7', barcode: '0899' }, '0-7,', { sku: '0-7', barcode: '' }],
  ])('keeps codes that a spreadsheet shortened, but takes over edited ones: %j', (codes, cells, changes) => {
    // In the second case, 8990070000371 with five decimals is 8.99007e+12, which equals the cell,
    // so the barcode stays. In the third, "00-7" isn't all digits, so a spreadsheet would have
    // kept its zeros: "0-7" must be an edit, and so must the emptied barcode.
    const state = run(catalogue, upsert('items', { id: 'tea', name: 'Teh', price: 1_000, ...codes }))
    // The new price gives each case one sure change. If the replaced text didn't occur in the
    // export, no row would come back and the test would fail.
    const file = itemsCSV(state.items).replace(`"${codes.sku}","${codes.barcode}","1000"`, `${cells},1200`)
    expect(read(file, state).rows).toEqual([{ id: 'tea', price: 1_200, ...changes }])
  })

  test('applies edited cells, and keeps stock that sales changed since', () => {
    const file = itemsCSV(catalogue.items).replace(
      '"Café latte","COFFEE","","35000"',
      '"Café latte","COFFEE","","37000"',
    )
    // The file is exported before these sales, so its stock cells for juice and rice no longer
    // match the sold state. Both count as kept stock, but neither yields a row, because nothing
    // else in them differs.
    const sell = (goods: object) => command('stock.adjust', { ...goods, storeId: 'main', quantity: -1, reason: 'sold' })
    const sold = run(catalogue, sell({ itemId: 'juice' }), sell({ itemId: 'rice', variantId: 'red' }))
    expect(read(file)).toMatchObject({ rows: [{ id: 'coffee', price: 37_000 }], stockKept: 0 })
    expect(read(file, sold)).toMatchObject({ rows: [{ id: 'coffee', price: 37_000 }], errors: [], stockKept: 2 })
  })
})

test('an item import creates a new category once, and takes an empty price as 0', () => {
  // Kopi has no id, so it draws "new-1" before its category cell is read, and the category gets
  // "new-2". Teh finds the same category because the lookup ignores case.
  const file = 'name;price;category;sku\r\nKopi;15000;Minuman Panas;K1\r\n;;;\r\nTeh;;minuman panas;\r\nRoti;5000;;'
  const state = imported(createState(), file)
  expect(state.categories.map(({ name }) => name)).toEqual(['Minuman Panas'])
  expect(state.items).toMatchObject([
    { name: 'Kopi', price: 15_000, sku: 'K1', categoryId: 'new-2', active: true, trackStock: false },
    { name: 'Teh', price: 0, categoryId: 'new-2' },
    { name: 'Roti', categoryId: null },
  ])
})

test('an imported new item gets the taxes of the other items, unless its category has no service charge', () => {
  const cafe = run(createState({ demo: true }), command('settings.chargesPreset', { mode: 'cafe' }))
  const category = { id: 'goods', name: 'Oleh-oleh', serviceChargeExempt: true }
  const { rows } = read('name,price,category\nKopi,1,Baru\nKaos,1,Oleh-oleh', run(cafe, upsert('categories', category)))
  // `toEqual` treats undefined fields as missing. The empty object therefore also shows that
  // `trackStock` wasn't set to false, unlike in the empty shop of the test before.
  expect(rows.map(({ trackStock, taxIds }) => ({ trackStock, taxIds }))).toEqual([{ taxIds: ['pb1'] }, {}])
})

test('an imported dish gets no PPN beside the regional tax, also in a new category', () => {
  const state = shop({
    items: [item('soap', 1, { taxIds: ['ppn'] })],
    categories: [{ id: 'food', name: 'Makanan', taxClass: 'food_beverage' }],
    taxes: [
      { id: 'ppn', name: 'PPN', rate: 11 },
      { id: 'pbjt', name: 'PBJT', rate: 10, kind: 'order', taxClass: 'food_beverage' },
    ],
  })
  // "Dessert" doesn't exist yet: it is created during the import with the default tax class of the
  // state. "Sabun" has no category, and gets the tax that the other goods have.
  const { rows } = read('name,price,category\nSoto,1,Makanan\nEs campur,1,Dessert\nSabun,1,', state)
  expect(rows.map(({ taxIds }) => taxIds)).toEqual([undefined, undefined, ['ppn']])
})

test('an imported new price applies to the variants that had the former one', () => {
  // The file has no `variants` column, so the stored variants are adjusted: "white" cost 15,000
  // like the item and follows it to 18,000, while "red" at 16,000 keeps its own price.
  const { rows } = read('id,name,price\nrice,Beras,18000')
  expect(rows).toMatchObject([
    {
      price: 18_000,
      variants: [
        { id: 'red', price: 16_000 },
        { id: 'white', price: 18_000 },
      ],
    },
  ])
})

test('an imported variant keeps the id of the existing variant with its name', () => {
  const cell = (value: unknown) => `"${JSON.stringify(value).replaceAll('"', '""')}"`
  const variants = cell([{ name: 'Putih', price: 17_000 }, { name: 'Hitam' }])
  // The typed list replaces the stored one, so "red" disappears; the stock is emptied beforehand
  // so that it names no variant. "Hitam" has no price, and since the item's price cell is
  // unchanged, it takes the stored 15,000.
  const { rows } = read(`id,name,price,variants\nrice,Beras,15000,${variants}`, {
    ...catalogue,
    items: catalogue.items.map((item) => (item.id === 'rice' ? { ...item, stockByStore: {} } : item)),
  })
  expect(rows).toEqual([
    {
      id: 'rice',
      variants: [
        { id: 'white', name: 'Putih', price: 17_000 },
        { id: 'new-1', name: 'Hitam', price: 15_000 },
      ],
    },
  ])
})

test.each<[cells: Record<string, string>, problem: string]>([
  [{ price: '1.000' }, 'csv.amount price'],
  [{ price: '-1' }, 'csv.amount price'],
  [{ price: '15000.5' }, 'csv.amount price'],
  [{ price: '9'.repeat(20) }, 'INVALID_MONEY: data.price must be an integer amount'],
  [{ name: ' ' }, 'csv.nameRequired'],
  [{ barcode: '8.99123E+12' }, 'csv.codeShortened 8.99123E+12'],
  [{ sku: 'COFFEE' }, 'csv.codeUsedOther sku COFFEE'],
  [{ active: 'yes' }, 'csv.boolean active'],
  [{ variants: '[1]' }, 'csv.variantObject'],
  [{ variants: '{}' }, 'csv.variantsArray'],
  [{ variants: '[{"name":"S","price":0.5}]' }, 'csv.variantPrice S'],
  [{ stockByStore: '{"moon":1}' }, 'csv.unknownStore moon'],
  [{ stockByStore: '{"main":-1}' }, 'csv.stock'],
  [{ stockByStore: '{"main":{"x":1}}' }, 'csv.unknownVariant x'],
  [{ category: 'Toko', categoryId: 'drinks' }, 'csv.categoryBoth'],
])('an item import refuses the row %j', (cells, problem) => {
  // The defaults are valid, so the overriding cells alone cause the refusal. Twenty nines pass the
  // digit check of the reader, and are refused only when the engine's rules are applied to the
  // row.
  const row = { name: 'a', price: '1', ...cells }
  expect(problems(csv([Object.keys(row), Object.values(row)]))).toEqual([`2 ${problem}`])
})

test('the id and codes of a refused row can be used by a later row', () => {
  // Ids and codes are recorded only after a row has passed all checks. Row 2 fails for its name,
  // so row 3 may take both "x" and "A"; rows 4 and 5 then collide with row 3.
  expect(problems('id,name,price,sku\nx,,1,A\nx,b,1,A\ny,c,1,A\nx,d,1,\nz,1')).toEqual([
    '2 csv.nameRequired',
    '4 csv.codeUsedAt sku A 3',
    '5 csv.idUsed x 3',
    '6 csv.columnCount 2 4',
  ])
  // As the spreadsheet numbers them: empty rows count too.
  expect(problems('id,name,price\n,,\n\nx,,1')).toEqual(['4 csv.nameRequired'])
})

test.each([
  ['name,price', 'csv.needRows'],
  ['name,price,name\na,1,b', 'csv.duplicateHeaders'],
  ['Name,price\na,1', 'csv.requiredColumns'],
  ['name,price,colour\na,1,b', 'csv.unknownColumns'],
])('an item import refuses the file %j', (text, key) => {
  // These faults concern the whole file, so they are thrown instead of being listed in `errors`.
  // Without hints, headings must match exactly: "Name" isn't `name`.
  expect(refusal(() => read(text))).toBe(key)
})

test('an item import takes 5,000 rows, and refuses 9,000', () => {
  // Names, SKUs and 13-digit barcodes differ by index. A repeated code would put a row into
  // `errors`, and the size check is skipped if there are any.
  const rows = (count: number) =>
    Array.from(
      { length: count },
      (_, index) => `Barang ${index},B-${index},${899e10 + index},15000,9000,Toko,"{""main"":4}"`,
    )
  const file = (count: number) => `name,sku,barcode,price,cost,category,stockByStore\n${rows(count).join('\n')}`
  const state = imported(createState(), file(5_000))
  expect(state.items).toHaveLength(5_000)
  expect(refusal(() => read(file(9_000)))).toBe('csv.tooMany')
})

test.each([
  ['24', 24],
  ['2,5', 2.5],
  ['1.250,00', 1_250],
  ['1,250.5', 1_250.5],
  ['1.250', undefined],
  ['1.250.00', undefined],
])('the stock figure %s of another program is read as %s', (cell, quantity) => {
  // "1.250" fails because at most two digits may follow a decimal separator, and a dot groups
  // thousands only if a decimal comma follows. "1.250.00" lacks that comma too.
  expect(quantityHint(cell)).toBe(quantity)
})

test('an item import suggests corrections for unreadable cells, and reports names that exist already', () => {
  const cells = (text: string) => read(text).errors.map(({ cell }) => cell?.suggestion)
  const amounts = ['18.000', 'Rp 18.000,00', '18rb', '1,5k', '1.500rb', '18.5', 'tanya', 'IDR 1,250,000']
  expect(cells(csv([['name', 'price'], ...amounts.map((amount) => ['a', amount])]))).toEqual([
    ...['18000', '18000', '18000', '1500', '1500000', undefined, undefined, '1250000'],
  ])
  // Only costs from 1,000 are rounded, so 833,33 gets no suggestion.
  const costs = ['2.716,67', '2716.5', '833,33']
  expect(cells(csv([['name', 'price', 'cost'], ...costs.map((cost) => ['a', '1', cost])]))).toEqual([
    ...['2717', '2717', undefined],
  ])
  expect(cells('name,price,active\na,1,ya\nb,1,entah')).toEqual(['true', undefined])
  const columns = (header: string) => {
    try {
      // The data row is needed: a file with only a header is refused before its headings are read.
      return read(`${header}\na;1;2;3`)
    } catch (error) {
      return (error as Fault).values.columns
    }
  }
  expect(columns('Nama Barang;Harga Jual;Harga Beli;Stok')).toBe(
    '“Nama Barang” → name, “Harga Jual” → price, “Harga Beli” → cost, “Stok” → stock',
  )
  // The two empty headings give the same hint, which is listed once.
  expect(columns('Nama;Harga;;')).toBe('“Nama” → name, “Harga” → price, “”')
  expect(columns('Layanan;Harga;Durasi;Modal')).toBe('“Layanan” → name, “Harga” → price, “Durasi”, “Modal” → cost')
  const list =
    'Nama Barang;Harga Jual;Stok;Aktif;;\nKaos;Rp 85.000;10;ya;;\nTopi;65rb;;tidak;;\nSandal;12.5;;;;\nPaku;2000;22,5;;;'
  // Calls the import directly, since `read` sets neither hints nor a store. “Aktif” and the empty
  // headings resemble no column and are skipped. Topi has no figure in a file with a stock column,
  // so it isn't counted; 22,5 makes Paku sold by weight. 12.5 has no hint, so Sandal is refused
  // even here.
  const { items, errors } = itemImport(list, createState(), {
    at: LATER,
    uid: () => `${Math.random()}`,
    usesHints: true,
    storeId: 'main',
  })
  expect(items).toMatchObject([
    { name: 'Kaos', price: 85_000, trackStock: true, soldByWeight: false, stockByStore: { main: 10 } },
    { name: 'Topi', price: 65_000, trackStock: false },
    { name: 'Paku', soldByWeight: true, stockByStore: { main: 22.5 } },
  ])
  expect(errors.map(({ row }) => row)).toEqual([4])
  // Namesakes are reported but not refused. Case and repeated spaces don't matter, and a name from
  // an earlier row counts as well as one in the shop.
  expect(read('name,price\ncafé  LATTE,1\nBaru,1\nbaru,2').namesakes).toEqual(['café  LATTE', 'baru'])
})

test('an item import finds the headings below a title, but not among the goods', () => {
  const read = (text: string) =>
    itemImport(text, createState(), { at: LATER, uid: () => `${Math.random()}`, usesHints: true })
  // The third row is the first with both a name and a price heading. The rows above it have one
  // filled cell against its three, so they are dropped as a title, yet row numbers still count
  // them: "tanya" is in row 5.
  const titled = read('DAFTAR HARGA;;;\nMaret;;;\nNo;Nama Barang;Harga Jual;\n1;Blus;185.000;\n2;Rok;tanya;')
  expect(titled.items).toMatchObject([{ name: 'Blus', price: 185_000 }])
  expect(titled.errors.map(({ row }) => row)).toEqual([5])
  // "Papan menu;Label harga" also resembles a header, but the rows above it are just as full and
  // so are no title. The first row therefore stays the header, and it lacks a price.
  expect(refusal(() => read('Nama;Jual\nBlus;1\nPapan menu;Label harga\nRok;2'))).toBe('csv.requiredColumns')
})
