/*
 * Checks how templates and attributes turn values into text: what is escaped, what is kept and
 * what is left out.
 */
import { expect, test } from 'vitest'
import { attributes, esc, html, plainText, raw } from './html.ts'

test('html escapes texts once, and keeps markup and lists of it', () => {
  const name = `<b onclick="x()">Tom & 'Co'</b>`
  const safe = '&lt;b onclick=&quot;x()&quot;&gt;Tom &amp; &#39;Co&#39;&lt;/b&gt;'
  const row = html`<li title="${name}">${name}</li>`
  expect(String(html`<ul>${[row, 'a<', raw('<hr>')]}</ul>`)).toBe(`<ul><li title="${safe}">${safe}</li>a&lt;<hr></ul>`)
  expect(esc(undefined)).toBe('')
})

// The typed text itself contains `&lt;`, stored as `&amp;lt;`. Decoding in one pass gives `&lt;`
// back; a second pass would wrongly make it `<`.
test('plainText returns the visible text as it was typed', () => {
  expect(plainText(html`<b>${'Fish &lt; Chips'}</b> <i>now</i>`)).toBe('Fish &lt; Chips now')
})

test('html writes nothing for missing values, but writes a zero', () => {
  expect(String(html`[${false}${null}${undefined}${''}${[]}${0}]`)).toBe('[0]')
})

// The text 'false' is kept, unlike the boolean.
test('attributes() leaves out missing and false values', () => {
  const given = { 'data-id': 0, title: 'a"b', disabled: true, hidden: false, 'aria-expanded': 'false', min: undefined }
  expect(String(attributes(given))).toBe('data-id="0" title="a&quot;b" disabled aria-expanded="false"')
})
