/*
 * Feeds errors to the function that `createErrorText` returns and compares the texts it gives. The
 * errors come from real engine checks caught by `refused`, from stored refusals rebuilt with
 * `refusalError`, and from plain errors with a status or code attached. Which text is chosen
 * depends on the error's class, name, code and status, and on the answers in `DEPS`, which single
 * tests override. The language is shared by the whole module, so a test that switches it has to
 * switch it back.
 */
import { expect, test } from 'vitest'
import { resolveLinePrice } from '../../shared/catalogue/price-lists.ts'
import { EngineError, fail } from '../../shared/core/errors.ts'
import { assertEnum, assertQuantity } from '../../shared/core/validate.ts'
import { DISCOUNT_KINDS } from '../../shared/schemas/discount-kinds.ts'
import { assertReference } from '../../shared/schemas/fields.ts'
import { finalizeOrderType, type OrderType, orderTypeList } from '../../shared/schemas/order-types.ts'
import type { PriceList } from '../../shared/schemas/price-lists.ts'
import { upsert } from '../../shared/testing/entities.ts'
import { command, item, run, shop } from '../../shared/testing/shop.ts'
import { setLanguage } from '../i18n.ts'
import { createErrorText, refusalError } from './error-text.ts'

/**
 * `maySetUp` is left out on purpose of these defaults: each test passes its own, because it
 * decides between the wording for operators and the one for people who can change the setting.
 */
const DEPS = { state: () => shop(), isSelling: () => false, isPickup: () => false, isTill: () => false }

test('errors of the engine, the server and the network are shown as texts for users', () => {
  const text = createErrorText({ ...DEPS, maySetUp: () => false })
  // The name contains quotes itself. The pattern for stock refusals matches greedily up to the
  // last quote before ` at `, so the name comes out as `Iced "tea"`, with a stock of -1 and 2
  // needed.
  const stock = new EngineError('INSUFFICIENT_STOCK', '"Iced "tea"" at main has -1, needs 2')
  // The name stays `Error`, as for an answer of the server. A code is then translated only because
  // a status is present.
  const answer = (status: number, message: string, code?: string) =>
    Object.assign(new Error(message), { status, ...(code && { code }) })
  // Without permission to set things up and away from a basket, the wording is the one for stock
  // work.
  expect(text(stock)).toContain('Iced "tea"')
  // A transfer between shops charges nobody.
  const atTill = createErrorText({ ...DEPS, maySetUp: () => false, isSelling: () => true })
  expect([text(stock), atTill(stock)].map((told) => told.includes('then charge'))).toEqual([false, true])
  // The guest has paid, so the text must not ask to charge again.
  expect(atTill(refusalError(stock.message, { code: stock.code }))).toMatch(/Iced "tea".*“Send again”/)
  // The message holds no item or quantities, so the pattern doesn't match and the short text
  // without details is used.
  expect(text(answer(409, 'INSUFFICIENT_STOCK', 'INSUFFICIENT_STOCK'))).not.toContain('INSUFFICIENT')
  expect(text(answer(502, 'HTTP 502'))).toContain('502')
  // With neither a status nor the name `EngineError`, the code isn't looked up, and the message is
  // shown as it is.
  expect(text(Object.assign(new Error('Ask a manager.'), { code: 'APPROVAL_REQUIRED' }))).toBe('Ask a manager.')
  expect(text('odd')).toBe('odd')
  for (const missingPart of [
    'Failed to fetch dynamically imported module: http://192.168.1.5/assets/panel.js',
    // Safari, if a sign-in page of the network answers instead.
    "'text/html' is not a valid JavaScript MIME type.",
  ]) {
    // These errors have no code and no status, so they are recognized by the browser's wording
    // alone.
    expect(text(new TypeError(missingPart))).toContain('Check the connection')
  }
})

/** Uses the real refusals, so that a changed wording fails here. */
function refused(act: () => unknown): unknown {
  // If `act` doesn't throw, its result is returned and turned into a string by `errorText`, so the
  // comparison in the test fails instead of passing unnoticed.
  try {
    return act()
  } catch (error) {
    return error
  }
}

// The paths vary on purpose: `data.lines[2].quantity`, `data.quantity` and a bare `quantity` must
// all lead to the same label. The limit is shown with Indonesian separators, 1.000.000.
test.each<[words: string, act: () => unknown]>([
  ['Nilai diskon: harus lebih dari 0.', () => DISCOUNT_KINDS.percent.assertSavedValue(0, 'data.value')],
  ['Jumlah: bilangan bulat, tanpa desimal.', () => assertQuantity(0.5, 'data.lines[2].quantity', { integer: true })],
  ['Jumlah: bilangan bulat, tanpa desimal.', () => assertQuantity(2.5, 'quantity', { integer: true })],
  ['Jumlah: maksimal 1.000.000.', () => assertQuantity(8_991_234_500_017, 'quantity')],
  ['Jumlah: nilai tidak valid.', () => assertQuantity(0.1234, 'data.quantity')],
  ['Nama: wajib diisi.', () => run(shop(), upsert('categories', { id: 'c1' }))],
  ['Kategori: yang dipilih sudah tidak ada.', () => assertReference({}, 'categories', 'x1', 'data.categoryId')],
  ['Status: nilai tidak valid.', () => assertEnum('lost', ['partial', 'received'], 'data.status')],
  [
    'Barcode sudah dipakai di katalog: 8991234500017. Buat ulang untuk mendapat kode baru.',
    () => fail('BARCODE_TAKEN', '8991234500017'),
  ],
])('an error text names the field as its form does: %s', (words, act) => {
  setLanguage('id')
  const text = createErrorText({ ...DEPS, maySetUp: () => true })
  // Knows a single field, as a form with its own label would. For other fields it returns
  // undefined, and the label has to come from the general names.
  const nameOf = (field: string) => (field === 'value' ? 'Nilai diskon' : undefined)
  expect(text(refused(act), nameOf)).toBe(words)
  setLanguage('en')
})

const rides: OrderType = { id: 'rides', name: 'GoFood', kind: 'platform', settlementCustomerId: 'rides' }
/**
 * The listed types all require a phone, while `rides` is added without that rule. The customers
 * below have only an id and a name, so a takeaway sale for `ana` lacks the phone.
 */
const orderTypes = [...orderTypeList({}).map((type) => ({ ...type, requires: ['phone' as const] })), rides]
const customers = ['ana', 'rides'].map((id) => ({ id, name: id }))
/**
 * Returns a function, so that the sale runs inside `refused` and its error is caught there, not
 * while the table is built.
 */
const sell = (orderTypeId: string) => () => {
  const payments = [{ methodId: 'cash', amount: 15_000 }]
  const sale = { lines: [{ itemId: 'tea', quantity: 1 }], orderTypeId, customerId: 'ana', payments }
  return run(shop({ orderTypes, customers }), command('sale.complete', sale))
}
/**
 * Hides the item, so that asking for its price is refused. The text must then start with the
 * item's name, not with the path `data.lines[1]`.
 */
const hidden: PriceList = { id: 'kids', name: 'Kids', entries: [{ itemId: 'Beer', hidden: true }] }

test.each<[words: string, act: () => unknown]>([
  ['Beer: ', () => resolveLinePrice([hidden], item('Beer', 50_000), null, { path: 'data.lines[1]' })],
  ['Takeaway · Customer phone: required.', sell('takeaway')],
  ['GoFood: ', sell('rides')],
])('an error text names the item or the order type: %s', (words, act) => {
  // The state needs the same order types as the sale, because the name of the type is looked up
  // there.
  const text = createErrorText({ ...DEPS, state: () => shop({ orderTypes }), maySetUp: () => false })
  expect(text(refused(act))).toContain(words)
})

test('the text of PLUGIN_DISABLED says that a refused command is kept, and an open sheet wasn’t saved', () => {
  const text = createErrorText({ ...DEPS, maySetUp: () => false })
  // A rebuilt refusal has the name `EngineError` but isn't an instance of the class. That is how a
  // command that was already queued is told apart from one refused on this device.
  expect(text(refusalError('', { code: 'PLUGIN_DISABLED' }))).toContain('set aside, nothing is lost')
  expect(text(new EngineError('PLUGIN_DISABLED'))).toContain('nothing was saved')
})

test('deleting or moving a ticket that another till has changed doesn’t mention lines to keep', () => {
  const text = createErrorText({ ...DEPS, maySetUp: () => false })
  const conflict = new EngineError('TICKET_REVISION_CONFLICT', 'Ticket "T" changed on another till')
  // The conflict borrows the text of `TICKET_REVISION_REQUIRED`, as its own speaks of lines to
  // keep, which only a basket has.
  expect(text(conflict)).toBe('This ticket was changed on another till: open it again before saving.')
})

test('switching on a delivery platform without a settlement customer names the missing field', () => {
  const text = createErrorText({ ...DEPS, maySetUp: () => true })
  // The path `data` matters: the special text is chosen only if the detail starts with
  // `data.settlementCustomerId`.
  const switchOn = () =>
    finalizeOrderType({ id: 'rides', name: 'Rides', kind: 'platform' }, { path: 'data', context: { state: {} } })
  expect(text(refused(switchOn))).toContain('Settlement customer: Required to turn the platform on.')
})
