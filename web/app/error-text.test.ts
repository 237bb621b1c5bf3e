/*
 * Checks the words that operators read when something fails. The same code can need different
 * advice, depending on whether the device sells, whether the refusal arrived later from the
 * server, and which form or order type it concerns. Errors are built by hand or raised by the real
 * schema, then passed to a text function made for one kind of device.
 */
import { expect, test } from 'vitest'
import { EngineError } from '../../shared/core/errors.ts'
import { finalizeOrderType, orderTypeList } from '../../shared/schemas/order-types.ts'
import { shop } from '../../shared/testing/shop.ts'
import { setLanguage } from '../i18n.ts'
import { createErrorText, refusalError } from './error-text.ts'

/**
 * A device that neither sells nor hands anything over. `maySetUp` is left out, so each test has to
 * state it.
 */
const NOWHERE = { state: () => shop(), sells: () => false, handsOver: () => false, isTill: () => false }

test('errors are shown in words, by who raised them', () => {
  const text = createErrorText({ ...NOWHERE, maySetUp: () => false })
  // The item's name contains quotes itself, inside the quotes of the message. The name must come
  // out whole.
  const stock = new EngineError('INSUFFICIENT_STOCK', '"Iced "tea"" at main has -1, needs 2')
  // Imitates a server's answer: an error with a status, and with a code only if one is given.
  const answer = (status: number, message: string, code?: string) =>
    Object.assign(new Error(message), { status, ...(code && { code }) })
  expect(text(stock)).toContain('Iced "tea"')
  // Whoever moves goods between shops charges nobody.
  const atTill = createErrorText({ ...NOWHERE, maySetUp: () => false, sells: () => true })
  expect([text(stock), atTill(stock)].map((told) => told.includes('then charge'))).toEqual([false, true])
  // Its guest has paid: nothing is to be charged again.
  expect(atTill(refusalError(stock.message, { code: stock.code }))).toMatch(/Iced "tea".*“Send again”/)
  // The message is nothing but the code, which must not reach the operator.
  expect(text(answer(409, 'INSUFFICIENT_STOCK', 'INSUFFICIENT_STOCK'))).not.toContain('INSUFFICIENT')
  expect(text(answer(502, 'HTTP 502'))).toContain('502')
  // This message is already in words, so it is shown as it stands despite its code.
  expect(text(Object.assign(new Error('Ask a manager.'), { code: 'APPROVAL_REQUIRED' }))).toBe('Ask a manager.')
  // Anything can be thrown, so a bare string must work too.
  expect(text('odd')).toBe('odd')
})

test.each([
  ['INVALID_NUMBER', 'data.value must be > 0', 'Nilai diskon: harus lebih dari 0.'],
  [
    'INVALID_QUANTITY',
    'data.lines[2].quantity must be a whole number for this item',
    'Jumlah: bilangan bulat, tanpa desimal.',
  ],
  ['REQUIRED_FIELD', 'data.name', 'Nama: wajib diisi.'],
  [
    'UNKNOWN_REFERENCE',
    'data.categoryId references unknown categories "x1"',
    'Kategori: yang dipilih sudah tidak ada.',
  ],
  ['INVALID_ENUM', 'data.status must be one of partial, received', 'Status: nilai tidak valid.'],
  [
    'BARCODE_TAKEN',
    '8991234500017',
    'Barcode sudah dipakai di katalog: 8991234500017. Buat ulang untuk mendapat kode baru.',
  ],
] as const)('%s names its field as the form does', (code, detail, words) => {
  // The language is shared by the whole module, so it is set back below for the tests that expect
  // English.
  setLanguage('id')
  const text = createErrorText({ ...NOWHERE, maySetUp: () => true })
  // Stands for a form that labels only `value` itself. For the other fields it returns undefined,
  // and their names have to come from elsewhere.
  const nameOf = (field: string) => (field === 'value' ? 'Nilai diskon' : undefined)
  expect(text(new EngineError(code, detail), nameOf)).toBe(words)
  setLanguage('en')
})

test.each([
  ['ITEM_HIDDEN_FOR_PRICE_LIST', 'data.lines[1]: "Beer" is not sold with this list', 'Beer: '],
  [
    'ORDER_TYPE_FIELD_REQUIRED',
    'data: order type "takeaway" needs a customer with a phone number',
    'Takeaway · Customer phone: required.',
  ],
  ['ORDER_TYPE_CUSTOMER_MISMATCH', 'data.customerId: a GoFood order belongs to its settlement customer', 'GoFood: '],
] as const)('%s names the dish or the order type', (code, detail, words) => {
  // The shop needs order types in its state, so that the id in a message can be shown as a name.
  const orderTypes = [...orderTypeList({})]
  const text = createErrorText({ ...NOWHERE, state: () => shop({ orderTypes }), maySetUp: () => false })
  expect(text(new EngineError(code, detail))).toContain(words)
})

test('a plugin that is off keeps what the server refused later, and nothing of a sheet that was still open', () => {
  const text = createErrorText({ ...NOWHERE, maySetUp: () => false })
  // The same code gets two texts: a refusal that came later concerns work that is kept, while an
  // error raised at once means that nothing was stored.
  expect(text(refusalError('', { code: 'PLUGIN_DISABLED' }))).toContain('set aside, nothing is lost')
  expect(text(new EngineError('PLUGIN_DISABLED'))).toContain('nothing was saved')
})

test('a delivery platform that is switched on too early is told in words what it lacks', () => {
  const text = createErrorText({ ...NOWHERE, maySetUp: () => true })
  const switchOn = () => {
    try {
      // Uses the real check instead of a handmade error, so the test also notices if its message
      // and the wording drift apart.
      finalizeOrderType({ id: 'rides', name: 'Rides', kind: 'platform' }, { path: 'data', context: { state: {} } })
    } catch (error) {
      // If nothing is thrown, the function returns undefined and the expectation fails.
      return text(error)
    }
  }
  expect(switchOn()).toBe('Settlement customer: Required to turn the platform on.')
})
