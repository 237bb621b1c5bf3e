/*
 * Checks redraws in two ways: the markup must equal that of a fresh drawing, and elements that
 * didn't change must stay the same objects. Some tests call `updatePiece` directly, the others go
 * through `createPageDrawer`, which remembers its last page between calls. Frames are stubbed, so
 * that each test decides whether the later steps of long lists run.
 */
import { expect, test, vi } from 'vitest'
import { pageWith, stubGlobalPage } from './fake-page.ts'
import { html, type Markup } from './html.ts'
import { live, longList } from './live.ts'
import { createPageDrawer, updatePiece } from './page-drawer.ts'

const drawn = (markup?: Markup) => pageWith(markup).body

const line = (name: string, count: number) => live('li', { class: name }, html`<b>${name}</b>`, html`<i>${count}</i>`)
/**
 * The footer adds up the counts, so a changed line changes the footer as well: tea 2, cake 1 and
 * soup 1 make 4.
 */
const ticket = (lines: Record<string, number>, note?: string) =>
  live(
    'section',
    { class: Object.keys(lines).length ? 'ticket' : 'ticket is-empty', title: note },
    Object.keys(lines).length
      ? live(
          'ul',
          {},
          Object.entries(lines).map(([name, count]) => line(name, count)),
        )
      : null,
    html`<footer>${Object.values(lines).reduce((sum, count) => sum + count, 0)}</footer>`,
  )

test('an updated page has the same markup as one that is drawn anew', () => {
  // The steps add the first line, change a count and the title, drop a line from the middle, put
  // one in front, and end with the empty ticket again.
  const steps = [
    ticket({}),
    ticket({ tea: 1 }),
    ticket({ tea: 2 }, 'to go'),
    ticket({ tea: 2, cake: 1, soup: 1 }),
    ticket({ tea: 2, soup: 1 }),
    ticket({ rice: 1, tea: 2, soup: 3 }, 'table 4'),
    ticket({ soup: 3 }),
    ticket({}),
  ]
  const page = drawn(steps[0] as Markup)
  for (const [at, next] of steps.entries()) {
    // The first step is already drawn. Each later one updates the result of the one before, so a
    // leftover from any update shows up in the comparison.
    if (at) updatePiece(page.children[0] as Element, steps[at - 1] as Markup, next)
    expect(page.innerHTML).toBe(drawn(next).innerHTML)
  }
})

test('updatePiece keeps the elements that didn’t change', () => {
  const [before, after] = [ticket({ tea: 1, cake: 1 }), ticket({ tea: 1, cake: 2 })]
  const page = drawn(before)
  const linesOf = () => [...(page.children[0]?.children[0]?.children ?? [])]
  const [tea, cake] = linesOf()
  const name = cake?.children[0]
  updatePiece(page.children[0] as Element, before, after)
  expect(linesOf()).toEqual([tea, cake])
  // `toEqual` would also accept a new element with the same content; `toBe` proves that the old
  // one was kept.
  expect(linesOf()[0]).toBe(tea)
  expect(linesOf()[1]?.children[0]).toBe(name)
})

test('a long page draws its visible rows first, and each other row once', () => {
  const waiting: Array<() => void> = []
  // Frames wait in a list, so the first screen can be checked before the rest is drawn. Idle work
  // runs at once.
  vi.stubGlobal('requestAnimationFrame', (frame: () => void) => waiting.push(frame))
  vi.stubGlobal('requestIdleCallback', (work: () => void) => work())
  const rows = Array.from({ length: 50 }, (_, at) => at)
  const draw = vi.fn((row: number) => html`<li>${row}</li>`)
  const page = drawn()
  const drawPage = createPageDrawer(() => page)
  const days = longList('main', {}, [rows, rows], (day) => longList('ul', {}, day, draw))
  drawPage('sales', days)
  expect(page.querySelectorAll('li').length).toBeLessThan(40)
  // Each step may queue another frame, and `for...of` also visits entries that are pushed during
  // the loop.
  for (const frame of waiting) frame()
  expect(page.innerHTML).toBe(drawn(days).innerHTML)
  // Two days of 50 rows make 100 calls: a row drawn in one step isn't drawn again in the next.
  expect(draw).toHaveBeenCalledTimes(100)
  vi.unstubAllGlobals()
})

test('long lists beside each other all draw their visible rows first', () => {
  // This frame never calls back, so the page stays at its first screens.
  vi.stubGlobal('requestAnimationFrame', () => 0)
  const page = drawn()
  const slips = Array.from({ length: 90 }, (_, at) => at)
  const column = () => longList('ol', {}, slips, (slip) => html`<li>${slip}</li>`, { height: 200, beside: true })
  createPageDrawer(() => page)('kitchen', live('main', {}, column(), column()))
  const [first, second] = page.children[0]?.children ?? []
  expect(first?.childElementCount).toBeLessThan(slips.length)
  // Equal counts show that the first column doesn't use up the space of the second.
  expect(second?.childElementCount).toBe(first?.childElementCount)
  vi.unstubAllGlobals()
})

test('a long list that begins below the window still draws some rows', () => {
  vi.stubGlobal('requestAnimationFrame', () => 0)
  const page = drawn()
  const list = longList('ol', {}, [1, 2], (row) => html`<li>${row}</li>`, { height: 44, above: 5_000 })
  createPageDrawer(() => page)('pos', live('main', {}, list))
  expect(page.querySelectorAll('li').length).toBeGreaterThan(0)
  vi.unstubAllGlobals()
})

test('a redraw requested by a field that is just being removed runs after the current one', () => {
  const page = drawn()
  const drawPage = createPageDrawer(() => page)
  const filtered = (words: string) => live('main', {}, html`<input title="${words}">`)
  drawPage('stock', filtered('all'))
  const leaving = page.querySelector('input') as Element
  const { replaceWith } = leaving
  // Draws again in the middle of the replacement, as a listener of the removed field would. The
  // real method is put back first, or the last call would end up here again.
  leaving.replaceWith = (next) => {
    leaving.replaceWith = replaceWith
    drawPage('stock', filtered('tea, sold'))
    leaving.replaceWith(next)
  }
  drawPage('stock', filtered('tea'))
  expect(page.innerHTML).toBe(drawn(filtered('tea, sold')).innerHTML)
})

test('a typed text stays in its field if the page is redrawn, but not on another page', () => {
  const page = drawn()
  const drawPage = createPageDrawer(() => page)
  const note = () => page.querySelector('#note')
  stubGlobalPage(page.ownerDocument)
  const field = (count: number) => html`<label>${count}<input id="note"></label>`
  drawPage('stock', live('main', {}, field(1), html`<p>1</p>`, html`<p>2</p>`))
  // Stands for typing: the value now differs from the default.
  Object.assign(note() as Element, { value: 'two boxes', defaultValue: '' })
  drawPage('stock', live('main', {}, field(2), html`<p>1</p>`, html`<p>2</p>`))
  expect(note()).toHaveProperty('value', 'two boxes')
  // The number of pieces and the place of the field change too, so the text has to reach a new
  // element.
  drawPage('stock', live('main', {}, html`<p>1</p>`, field(3)))
  expect(note()).toHaveProperty('value', 'two boxes')
  drawPage('count', live('main', {}, html`<p>1</p>`, field(4)))
  expect(note()).not.toHaveProperty('value', 'two boxes')
})

test('a redrawn page keeps its scrolled element, and another page gets a new one', () => {
  const body = drawn()
  const draw = createPageDrawer(() => body)
  const page = (words: string) => live('div', {}, live('main', {}, html`<p>${words}</p>`))
  const main = () => body.querySelector('main')
  draw('dashboard/', page('Today'))
  const first = main()
  // The part of the key before the slash names the page, so this is only another tab of the
  // dashboard.
  draw('dashboard/week', page('Week'))
  expect(main()).toBe(first)
  draw('reports/', page('Reports'))
  expect(main()).not.toBe(first)
})

test('a page made of two elements throws an error that names the page', () => {
  const body = drawn()
  const draw = createPageDrawer(() => body)
  // The first draw fills the empty root without counting elements. Only an update parses single
  // pieces, so the error needs a page to start from.
  draw('pos/', live('div', {}, html`<main>Till</main>`))
  expect(() => draw('suppliers/', live('div', {}, html`<h2>Suppliers</h2><p>None yet</p>`))).toThrow('suppliers')
})
