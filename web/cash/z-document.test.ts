/*
 * Runs textLine and zReportDocument on shifts whose figures can be checked by hand. A state comes
 * from the testing shop or studio, commands such as a sale or a cash movement are replayed on it,
 * and shiftReport turns the result into what the document takes. Most checks read the message,
 * because it has neither padding nor tags. The printer's text is checked for its width, and the
 * markup for its classes and its escaping.
 */
import { describe, expect, it, test } from 'vitest'
import { shiftReport } from '../../shared/reports/shift.ts'
import type { State } from '../../shared/state/model.ts'
import { command, openShift, run, shop } from '../../shared/testing/shop.ts'
import { giftCardLine, sell, studio } from '../../shared/testing/studio.ts'
import { formatMoney, formatNumber, translator } from '../i18n.ts'
import { textLine, type ZOptions, zReportDocument } from './z-document.ts'
import type { RefusedMoney } from './z-sections.ts'

/**
 * Names and ids pass through unchanged, so an expected line shows what the sections themselves
 * add. The date keeps hours and minutes alone, characters 11 to 16 of the instant.
 */
const options: ZOptions = {
  tr: translator('en'),
  money: (amount) => formatMoney(amount, { lang: 'en' }),
  // Indonesian digits under English labels: a rate that skipped this formatter would show as 7.5
  // and not as 7,5.
  number: (value) => formatNumber(value, 'id'),
  date: (at) => at.slice(11, 16),
  staffName: (id) => id ?? '—',
  storeName: (id) => id,
  methodName: ({ name }) => name,
  reasonName: (_id, text) => text,
  printedAt: '2026-03-02T09:00:00.000Z',
}
/**
 * With nothing refused, the sections about refused money stay empty and are left out.
 */
const NONE = { count: 0, amount: 0, cash: 0 }
/**
 * Reports on shift 's', so each state that is passed in needs a shift with that id.
 */
const documentOf = (state: State, rejected: RefusedMoney = NONE) =>
  zReportDocument(shiftReport(state, 's'), rejected, options)

// In the first case the label has 15 characters and the value 12, which leaves 32 − 15 − 12 = 5
// spaces. A label of 32 leaves no room, so its value goes to a line of its own. A value of 34
// digits has no space to break at and stays whole, wider than the paper.
test.each([
  ['a label and its value', ['Sales incl. tax', 'Rp 1.250.000', 32], ['Sales incl. tax     Rp 1.250.000']],
  ['a label as wide as the paper', ['x'.repeat(32), '5', 32], ['x'.repeat(32), ' '.repeat(31).concat('5')]],
  ['a word longer than the paper', ['x'.repeat(40), '5', 32], ['x'.repeat(32), `${'x'.repeat(8)}${' '.repeat(23)}5`]],
  ['a value longer than the paper', ['a', '9'.repeat(34), 32], ['a', '9'.repeat(34)]],
  ['signs that a printer lacks', ['a', '\u2212Rp\u00a05', 10], ['a    -Rp 5']],
] as const)('textLine lays out %s', (_what, [label, value, width], lines) => {
  expect(textLine(label, value, width).split('\n')).toEqual(lines)
})

/**
 * An open shift with a float of 100,000 and no sales. The tests below build on it without changing
 * it.
 */
const start = shop({ shifts: [openShift('s', { startingCash: 100_000 })] })
/**
 * Finds lines that stand between one pair of stars. Strong rows have the same form as titles, so a
 * caller has to tell them apart.
 */
const titles = (text: string) => [...text.matchAll(/^\*([^*]+)\*$/gm)].map(([, title]) => title)

it('the Z report of an empty shift says that there are no payments, and has only basic sections', () => {
  const { share, text } = documentOf(start)
  // A strong row has a colon between its label and value, and no title here has one, so this
  // leaves the titles.
  expect(titles(share).filter((title) => !title?.includes(':'))).toEqual([
    ...['Tobrena · Z report · shift close', 'Sales', 'By payment method', 'Cash drawer'],
  ])
  expect(share).toContain('No payments: —')
  expect(text).toMatch(/Closed +Still open/)
  // The last line needs its line break too, or the printer's next text would join it.
  expect(text.endsWith('\n')).toBe(true)
})

it('the printed Z report fits narrow paper in any language', () => {
  // Labels differ in length between the languages, so each is laid out. The name has 43 characters
  // and must wrap at 32.
  for (const lang of ['id', 'en', 'fr'] as const) {
    const date = () => '02 Mar 2026, 12.00'
    const words = {
      ...options,
      tr: translator(lang),
      date,
      businessName: 'Warung Makan Bu Made Sanur Denpasar Selatan',
    }
    const { text } = zReportDocument(shiftReport(start, 's'), NONE, { ...words, width: 32 })
    // Comparing the lines, and not their count, shows the ones that are too long when this fails.
    expect(text.split('\n').filter((line) => line.length > 32)).toEqual([])
  }
})

it('the Z report formats tax rates like other numbers', () => {
  const items = start.items.map((item) => ({ ...item, taxIds: ['pb1'] }))
  const taxed = { ...start, items, taxes: [{ id: 'pb1', name: 'PB1', rate: 7.5, kind: 'pb1' as const }] }
  // One coffee at 25,000 plus 7.5% is 25,000 + 1,875 = 26,875.
  const sale = { lines: [{ itemId: 'coffee', quantity: 1 }], payments: [{ methodId: 'cash', amount: 26_875 }] }
  expect(documentOf(run(taxed, command('sale.complete', sale))).share).toContain('PB1 7,5%: Rp')
})

it('the Z report lists sold cards, deposits and top-ups between the sales and the payments', () => {
  const customers = [{ id: 'sari', name: 'Sari' }]
  const cash = (amount: number) => ({ amount, payments: [{ methodId: 'cash', amount }] })
  // Tea at 15,000 and a card of 100,000, paid together with 115,000.
  const goods = sell(['tea', giftCardLine(100_000)], 115_000)
  const { share } = documentOf(
    run(
      studio({ shifts: start.shifts, customers }),
      goods,
      command('deposit.take', { customerId: 'sari', ...cash(50_000) }),
      command('prepaid.issue', { customerId: 'sari', ...cash(20_000) }),
    ),
  )
  // Amounts are written with no-break spaces, which would not match the plain ones typed below.
  const lines = share.replaceAll('\u00a0', ' ')
  // 15,000 + 100,000 equals the 115,000 paid, so no row for shares of bills stands between them.
  expect(lines).toContain(
    'Net sales incl. tax: Rp 15.000\nCard or balance sold (1): +Rp 100.000\n*Payments in all: Rp 115.000*',
  )
  // The deposit and the top-up were both paid in cash: 50,000 + 20,000 = 70,000.
  expect(lines).toContain('Deposit taken (1): +Rp 50.000\nBalance topped up (1): +Rp 20.000\n· Cash: +Rp 70.000\n')
  // All of it is part of the sum of the drawer.
  expect(lines).toContain('Deposits and balance: +Rp 70.000')
})

it('the Z report’s cash out includes cash that a refused sale had paid out', () => {
  // The refused sale took 45,000 by card and gave 15,000 out of the drawer, so the guest is owed
  // 45,000 − 15,000 = 30,000.
  const came = [
    { methodId: 'edc-bca', amount: 45_000 },
    { methodId: 'cash', amount: -15_000 },
  ]
  const back = { shiftId: 's', type: 'out', amount: 30_000, reason: 'Refused sale', moneyId: 'x', came }
  const { share } = documentOf(run(start, command('cash.move', back)))
  const lines = share.replaceAll('\u00a0', ' ')
  // 30,000 handed back now and 15,000 paid out by the sale make 45,000. The list of movements has
  // to show both, or it wouldn't add up to this.
  expect(lines).toContain('Cash out: −Rp 45.000')
  expect(lines).toContain('− Refused sale: Rp 30.000\n− Cash of refused sales: Rp 15.000')
})

describe('the Z report of a closed shift', () => {
  const sale = { lines: [{ itemId: 'coffee', quantity: 1 }], payments: [{ methodId: 'cash', amount: 25_000 }] }
  // The drawer should hold 100,000 + 25,000 − 5,000 = 120,000. The count is 119,000, so 1,000 is
  // missing. The note holds a tag for the test of escaping.
  const closed = run(
    start,
    command('sale.complete', sale),
    command('cash.move', { shiftId: 's', type: 'out', amount: 5_000, reason: 'Ice', note: '<b>' }),
    command('shift.close', { id: 's', actualCash: 119_000, differenceReason: 'Wrong change' }),
  )

  it('lists how the expected cash adds up, then the counted cash and the difference', () => {
    const { share } = documentOf(closed)
    // A blank line comes before each section of the message, so the text up to the next one is the
    // whole section.
    const drawer = share.slice(share.indexOf('*Cash drawer*')).split('\n\n')[0]?.split('\n')
    expect(drawer).toEqual([
      '*Cash drawer*',
      'Opening cash: Rp\u00a0100.000',
      'Cash taken (net): +Rp\u00a025.000',
      'Cash in: Rp\u00a00',
      'Cash out: −Rp\u00a05.000',
      '*Expected cash: Rp\u00a0120.000*',
      '*Counted cash: Rp\u00a0119.000*',
      '*Difference: −Rp\u00a01.000*',
      'Reason for the difference: Wrong change',
    ])
  })

  it('marks a difference, and escapes text that users typed', () => {
    const { html } = documentOf(closed)
    expect(html.text).toContain('<div class="receipt-row z-strong z-diff"><span>Difference</span>')
    expect(html.text).toContain('− Ice · &lt;b&gt;')
  })

  it('adds the cash of refused sales to the expected cash, and subtracts that of refused refunds', () => {
    // 120,000 expected plus 10,000 of refused cash is 130,000. The amount of 30,000 doesn't count,
    // as the rest of it never was in the drawer.
    const refused = { count: 1, amount: 30_000, cash: 10_000 }
    expect(documentOf(closed, refused).share).toContain('*Expected + refused cash: Rp\u00a0130.000*')
    // Refused refunds come in below zero, so they are added like the rest: 130,000 − 25,000 =
    // 105,000.
    const refunds = { count: 1, amount: -25_000, cash: -25_000 }
    expect(documentOf(closed, { ...refused, refunds }).share).toContain('*Expected + refused cash: Rp\u00a0105.000*')
  })
})
