/*
 * Runs updateTexts on plain objects in place of DOM nodes. One case expects the new texts in
 * place; the others expect null, because updateTexts returned false.
 */
import { expect, test } from 'vitest'
import { html, type Markup, raw } from './html.ts'
import { updateTexts } from './update-texts.ts'

/** The page's texts after the change, or null if the piece must be redrawn. */
function retold(shown: readonly string[], before: Markup, after: Markup): string[] | null {
  // updateTexts reads only these fields and writes `data` on the same objects, so the map below
  // sees its changes.
  const childNodes = shown.map((data) => ({ nodeType: 3, TEXT_NODE: 3, data }))
  return updateTexts({ childNodes } as never, before, after) ? childNodes.map(({ data }) => data) : null
}

test('updateTexts replaces changed words in place', () => {
  const row = (name: string, count: number) => html`<b>${name}</b> <i>${count}</i>`
  // The space between the tags is a text node too, and shown texts are compared unescaped: `&amp;`
  // in markup matches `&`.
  expect(retold(['Tea & milk', ' ', '1'], row('Tea & milk', 1), row('<Tea>', 2))).toEqual(['<Tea>', ' ', '2'])
})

test.each([
  ['another element', html`<b>1</b>`, html`<i>2</i>`],
  ['another attribute', html`<b title="1">1</b>`, html`<b title="2">2</b>`],
  ['words removed', html`<b>1</b>`, html`<b></b>`],
  ['an input field beside the words', html`<p>1<input></p>`, html`<p>2<input></p>`],
  ['an HTML entity', html`<b>1</b>`, raw('<b>2&times;</b>')],
  ['words that the page no longer shows', html`<b>5</b>`, html`<b>6</b>`],
])('updateTexts leaves other changes to a redraw: %s', (_, before, after) => {
  expect(retold(['1'], before, after)).toBeNull()
})
