/*
 * Checks the pad's pure parts as text, without a page: initials, dot counts, the PIN pattern and
 * the generated markup.
 */
import { expect, test } from 'vitest'
import { initials, PIN_PATTERN, pinDots, pinPadHtml } from './pin-pad.ts'

test('the PIN pad shows initials and at least 4 dots, and accepts 4 to 8 digits', () => {
  expect(['Ana', ' Made  Wijaya Putra ', 'x', '', null].map(initials)).toEqual(['AN', 'MW', 'X', 'S', 'S'])
  const places = (typed: number) => pinDots(typed).text.match(/<i/g)?.length
  expect([0, 3, 6, 8].map(places)).toEqual([4, 4, 6, 8])
  // The last entry has full-width digits, which the pattern refuses because it takes ASCII digits
  // only.
  expect(['123', '1234', '12345678', '123456789', '12a4', '１２３４'].filter((pin) => PIN_PATTERN.test(pin))).toEqual([
    '1234',
    '12345678',
  ])
})

test('the PIN pad escapes names, and selects nobody if the chosen person isn’t on it', () => {
  const staff = [{ id: 'a', name: '<b>Ana</b>', role: 'cashier' }]
  // An id that matches no member leaves the empty option as the choice.
  const pad = pinPadHtml({ staff, selected: 'gone' }).text
  expect(pad).toContain('&lt;b&gt;Ana&lt;/b&gt;')
  expect(pad).not.toContain('aria-checked="true"')
  expect(pad).not.toContain(' selected')
  expect(pinPadHtml({ staff, selected: 'a' }).text).toContain('value="a" selected')
})
