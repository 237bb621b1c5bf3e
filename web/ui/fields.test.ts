/*
 * Renders form controls to markup and compares the text with strings and patterns, so no page is
 * needed. Language and currency are settings shared by all tests here: the language is set before
 * each one, and the currency goes back to IDR afterwards, so the switch to USD can't leak into
 * later tests.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { setLanguage } from '../i18n.ts'
import { field, selectOptions, switchRow, tickChips } from './fields.ts'
import { configureKit } from './money-field.ts'

beforeEach(() => setLanguage('id'))
afterEach(() => configureKit({ currency: () => 'IDR' }))

test('a price field holds a plain number, and shows it with grouped digits', () => {
  // A step of 0 is falsy and left out, while a min of 0 is kept. Without a max, a money field gets
  // the highest amount allowed.
  const price = String(field('price', 'Harga', 35000, 'number', { min: 0, step: 0, help: 'Per porsi' }))
  expect(price).toContain('<div class="field tf tf-input tf-money tf-live">')
  expect(price).toMatch(
    /<input [^>]*class="tf-live-input" value="35000" [^>]*name="price" id="field-price" min="0" max="10000000000000" inputmode="numeric"/,
  )
  expect(price).toContain('<span class="tf-mirror" aria-hidden="true">35.000</span>')
  expect(price).toContain('<span class="tf-prefix" aria-hidden="true">Rp</span>')
  expect(price).toContain('aria-describedby="field-price-help"')
  expect(price).toContain('id="field-price-help"')
  expect(price).not.toContain('step=')
})

// Each case breaks one condition: the option turns money off, the name isn't in the list, or the
// type isn't a number.
test.each([
  ['price', 'number', { money: false }],
  ['quantity', 'number', {}],
  ['price', 'text', {}],
] as const)('a field named %s of type %s with the options %j is no money field', (name, type, options) => {
  expect(String(field(name, 'x', 1, type, options))).not.toContain('tf-money')
})

test('the price field of a currency with cents opens a keyboard with a decimal sign', () => {
  configureKit({ currency: () => 'USD' })
  const price = String(field('price', 'Price', 2.5, 'number'))
  expect(price).toContain('inputmode="decimal"')
  expect(price).toContain('>$</span>')
})

test('a select field selects the option with the same id, whether text or number', () => {
  // The value 2 is compared as text, so it matches the id '2'. A bare 3 serves as both id and
  // name.
  const choices = [{ id: '1', name: 'One' }, { id: '2', name: 'Two <b>' }, 3]
  const select = String(field('size', 'Size', 2, 'select', { options: choices, placeholder: 'none' }))
  expect(select.match(/<option[^/]*<\/option>/g)).toEqual([
    '<option value="1">One</option>',
    '<option value="2" selected>Two &lt;b&gt;</option>',
    '<option value="3">3</option>',
  ])
  expect(select).not.toContain('placeholder')
})

test('choices with the same name also show their address, phone or price', () => {
  const options = [
    { id: '1', name: 'UD Sari', phone: '0811' },
    { id: '2', name: 'UD Sari', address: 'Jl. Raya 2' },
    { id: '3', name: 'CV Jaya', phone: '0812' },
    { id: '4', name: 'Kopi', price: 25_000 },
    { id: '5', name: 'Kopi', price: 35_000 },
  ]
  // CV Jaya occurs once, so its phone is left out.
  const names = ['UD Sari · 0811', 'UD Sari · Jl. Raya 2', 'CV Jaya', 'Kopi · 25.000', 'Kopi · 35.000']
  // Takes the text right before a closing option or label tag, so one pattern reads both kinds of
  // markup.
  const shownNames = (markup: unknown) => String(markup).match(/(?<=>)[^<>]+(?=<\/(option|label)>)/g)
  expect(shownNames(selectOptions(options))).toEqual(names)
  expect(shownNames(tickChips({ label: 'x', name: 'ids', options, ticked: [] }))).toEqual(names)
})

test('a checkbox field is on for any value but an empty one or 0', () => {
  expect([0, '', false, null].map((value) => String(field('on', 'On', value, 'checkbox'))).join()).not.toContain(
    'checked',
  )
  expect(String(field('on', 'On', 'yes', 'checkbox'))).toContain('checked')
  // Without a name or id there is nothing to derive an id from, so neither attribute is written.
  expect(String(switchRow({ label: 'On' }))).not.toMatch(/name=|id=/)
})

test('a text area keeps a first empty line', () => {
  // Browsers drop the first line feed, so an extra one is written before the value's own.
  expect(String(field('note', 'Note', '\nsecond', 'textarea'))).toContain('>\n\nsecond</textarea>')
})
