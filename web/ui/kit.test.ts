/*
 * Checks the finished text of the kit's parts: initials, rows, the app bar and buttons. Patterns
 * that start with ^ also fix the order of the first attributes.
 */
import { expect, test } from 'vitest'
import { html } from './html.ts'
import { payIcon, uiIcon } from './icons.ts'
import { appBar, initialsOf, listRow, primary } from './kit.ts'

// Two words give one letter each, a single word its first two. The emoji must stay whole, although
// it takes two code units.
test.each([
  ['front desk till', 'FD'],
  ['kitchen', 'KI'],
  ['  ', '?'],
  ['É', 'É'],
  ['😀x y', '😀Y'],
])('the initials of "%s" are %s', (name, initials) => {
  expect(initialsOf(name)).toBe(initials)
})

test('a list row with an action is a button with the id of its record, also if the id is 0', () => {
  const row = String(listRow({ title: '<Sari>', action: 'open', id: 0 }))
  expect(row).toMatch(/^<button type="button" class="list-row" data-action="open" data-id="0"/)
  expect(row).toContain('&lt;Sari&gt;')
  expect(row).toContain('list-chevron')
  // An id without an action writes no attribute, and `leading` wins over `avatar`.
  const plain = String(listRow({ title: 'Sari', id: 7, avatar: 'Sari', leading: html`<i></i>` }))
  expect(plain).toMatch(/^<div class="list-row"/)
  expect(plain).not.toMatch(/data-|list-chevron|list-avatar/)
})

test('a list row with its own tap attributes is a button without an action', () => {
  const row = String(
    listRow({ title: 'Count', subtitle: ['Bar', false, '2 days'], tap: { 'data-way': 'x' }, go: 'Start' }),
  )
  expect(row).toMatch(/^<button type="button" class="list-row" data-way="x"/)
  // Three entries make two lines, because false is skipped.
  expect(row.match(/list-subtitle/g)).toHaveLength(2)
  expect(row).toMatch(/row-go">Start<.*button>$/)
  expect(row).not.toMatch(/data-action|list-chevron/)
})

test('the app bar has a back icon, and an unknown payment icon is replaced', () => {
  expect(String(appBar({ title: 'Pay', leading: { action: 'close-modal', label: 'Close' } }))).toContain(
    String(uiIcon('back')),
  )
  expect(String(payIcon('barter'))).toBe(String(payIcon('other')))
  // Every object inherits this name, so a careless lookup would find it.
  expect(String(payIcon('constructor'))).toBe(String(payIcon('other')))
})

// Without a type, a button inside a form would submit it.
test('an action button never submits the form around it', () => {
  expect(String(primary('Go', 'go'))).toMatch(/^<button type="button" class="primary" data-action="go" data-id=""/)
})
