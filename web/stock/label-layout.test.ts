/*
 * Tests the drawn barcodes, label sheets, thermal print jobs and the choice of labels to print.
 * scan reads the SVG bars back into digits with tables of its own, so a mistake in the drawing
 * code can't carry over into the check. The other tests compare sizes, texts and quantities with
 * fixed numbers.
 */
import { expect, test } from 'vitest'
import { catalogEntries, type Label, labelData, receivedEntries } from '../../shared/stock/labels.ts'
import { item, shop } from '../../shared/testing/shop.ts'
import { barcodeSVG, LABEL_PRESETS, labelHTML, printSheetHTML, thermalJobs } from './label-layout.ts'

/** Digits as a scanner reads them: the widths of four bars and spaces, in modules. */
const WIDTHS = ['3211', '2221', '2122', '1411', '1132', '1231', '1114', '1312', '1213', '3112']
/**
 * The first digit has no bars of its own. It follows from which digits of the left half are drawn
 * as in WIDTHS (O) or mirrored (E): OEEOOE stands at index 5 and so means 5.
 */
const FIRST = ['OOOOOO', 'OOEOEE', 'OOEEOE', 'OOEEEO', 'OEOOEE', 'OEEOOE', 'OEEEOO', 'OEOEOE', 'OEOEEO', 'OEEOEO']

/** Decodes the drawn bars, independently of the code that draws them. */
function scan(svg: string): string {
  const number = (name: string, text: string) => Number(new RegExp(` ${name}="([\\d.]+)"`).exec(text)?.[1])
  const line = Array(Number(/viewBox="0 0 (\d+)/.exec(svg)?.[1])).fill(' ')
  for (const [bar] of svg.matchAll(/<rect[^>]*>/g))
    line.fill('#', number('x', bar), number('x', bar) + number('width', bar))
  const runs = [...line.join('').matchAll(/#+| +/g)].map(([run]) => run.length)
  const [left = 0, right = 0] = [runs.shift(), runs.pop()]
  // The 59 runs are 3 for the start, 24 for six digits, 5 for the middle, 24 for six more digits
  // and 3 for the end. The quiet zones have to be at least 11 modules on the left and 7 on the
  // right.
  expect([runs.length, left >= 11, right >= 7]).toEqual([59, true, true])
  const digits = (from: number) =>
    Array.from({ length: 6 }, (_, at) => runs.slice(from + at * 4, from + at * 4 + 4).join(''))
  const mirrored = (widths: string) => [...widths].reverse().join('')
  const odd = digits(3).map((widths) => WIDTHS.includes(widths))
  // No mirrored pattern is also in WIDTHS, so one that isn't found there is turned round first:
  // 1123 becomes 3211, which is 0.
  const read = digits(3).map((widths, at) => WIDTHS.indexOf(odd[at] ? widths : mirrored(widths)))
  const first = FIRST.indexOf(odd.map((is) => (is ? 'O' : 'E')).join(''))
  // The right half starts at run 32, after 3 + 24 + 5. An unknown pattern gives -1, and the code
  // no longer matches.
  return [first, ...read, ...digits(32).map((widths) => WIDTHS.indexOf(widths))].join('')
}

test.each(['2000000000015', '5901234123457', '8997035600010', '0012345678905', '9780201379624', '4006381333931'])(
  'a scanner reads %s from the drawn barcode',
  (code) => expect(scan(barcodeSVG(code).text)).toBe(code),
)

const label = (overrides: Partial<Label> = {}): Label => ({
  itemId: 'tea',
  variantId: null,
  name: 'Tea',
  variantName: '',
  priceText: 'Rp 10',
  barcode: '2000000000015',
  sku: '',
  store: '',
  ...overrides,
})

test('many labels are split into print jobs that fit into the printer’s memory', () => {
  // Each pair is a job's label count and height: 50 labels of 256 dots make 12,800, and 44 of 336
  // make 14,784.
  const sizes = (count: number, preset: string) =>
    thermalJobs(Array(count).fill(label()), preset).map((job) => [job.count, job.heightDots])
  expect(sizes(51, 'thermal58')).toEqual([
    [50, 12_800],
    [1, 256],
  ])
  expect(sizes(45, 'thermal80')).toEqual([
    [44, 14_784],
    [1, 336],
  ])
  expect(thermalJobs([label()], 'thermal58')[0]?.payload).toMatchObject({ feedLines: false, tail: 0 })
  expect(() => thermalJobs([label()], 'a4')).toThrow()
  expect(printSheetHTML(Array(25).fill(label()), 'a4').text.match(/lbl-page/g)).toHaveLength(2)
})

test('the margins of a label sheet are as wide as printers need', () => {
  // If no padding is found, both margins become 0 and the test fails.
  const [, above = 0, beside = 0] = /padding:([\d.]+)mm ([\d.]+)mm/.exec(printSheetHTML([label()], 'a4').text) ?? []
  expect(Math.min(Number(above), Number(beside))).toBeGreaterThan(4.2)
})

test('a label shows a barcode only if its check digit is right, and escapes its texts', () => {
  const drawn = (more: Partial<Label>) =>
    labelHTML(label(more), LABEL_PRESETS.thermal58, { unit: 'px', sku: true }).text
  expect(drawn({})).toContain('width="339px" height="93px"')
  expect(drawn({})).not.toContain('lbl-top')
  // The weighted sum of the first twelve digits is 2 + 3 × 1 = 5, which calls for 5 as check
  // digit, so 6 is wrong.
  expect(drawn({ barcode: '2000000000016' })).not.toContain('<svg')
  expect(drawn({ name: '<b>', sku: '"x"' })).toMatch(/&quot;x&quot;.*&lt;b&gt;/)
})

test('a variant’s label has its own barcode or none, and each piece in stock gets a label', () => {
  const variants = [
    { id: 's', name: 'S', price: 20, barcode: '2000000000022' },
    { id: 'm', name: 'M', price: 25 },
  ]
  const items = [
    item('shirt', 10, {
      barcode: '2000000000015',
      sku: 'SH',
      variants,
      trackStock: true,
      stockByStore: { main: { s: 7, m: -2 } },
    }),
    item('rice', 10, { soldByWeight: true, unit: 'kg', trackStock: true, stockByStore: { main: 40 } }),
  ]
  const state = shop({ items })
  const entries = catalogEntries(state, ['shirt', 'gone', 'rice'], 'main')
  // Size s has 7 in stock and gets 7 labels. Size m at -2 and rice sold by weight get one each,
  // and the unknown id has no entry.
  expect(entries.map(({ quantity }) => quantity)).toEqual([7, 1, 1])
  const labels = entries.map((entry) => labelData(state, entry, { money: (amount) => `Rp ${amount}` }))
  expect(labels.map((one) => [one?.barcode, one?.sku, one?.priceText])).toEqual([
    ['2000000000022', 'SH', 'Rp 20'],
    ['', 'SH', 'Rp 25'],
    ['', '', 'Rp 10 / kg'],
  ])
  const received = [2.5, 1, 0.4].map((quantity, at) => ({
    itemId: at < 2 ? 'shirt' : 'rice',
    variantId: 's',
    quantity,
  }))
  // The 2.5 and 1 of the same size are joined into one entry, and their 3.5 becomes 4. The 0.4
  // yields no entry.
  expect(receivedEntries(received)).toEqual([{ itemId: 'shirt', variantId: 's', quantity: 4 }])
})
