/*
 * Checks which taps, clicks and Enter presses still get through after ignoreStrayTaps is installed
 * on a page. pageOf builds a page with a fake clock, a hand-driven observer and a fixed element
 * under the finger. Tests then alternate between drawing markup with show and acting with tap,
 * enter or hear, each after a given wait. The taps that reach the page are recorded by their
 * target's text, while enter reports directly whether the key was accepted.
 */
import { Window } from 'happy-dom'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ignoreStrayTaps } from './double-tap.ts'

// Both must be faked: advancing the timers then also moves performance.now(), from which the
// events get their time.
beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'performance'] }))

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

/** The finger is on the first button or row. */
function pageOf(first: string) {
  const { document: page, Event, MouseEvent, PointerEvent } = new Window() as unknown as typeof globalThis
  let changed = () => {}
  const observer = class {
    constructor(tell: () => void) {
      // Keeps the callback, so that show can report a change at once instead of waiting for a real
      // observer.
      changed = tell
    }
    observe() {}
  }
  // Has to come before ignoreStrayTaps, so that an observer created there is this one.
  vi.stubGlobal('MutationObserver', observer)
  // Ignores the coordinates. In a table row the cell comes first, so the tap hits the cell and not
  // its button.
  page.elementFromPoint = () => page.querySelector('button, td')
  ignoreStrayTaps(page, { isMoving: () => false })
  function show(markup: string) {
    page.body.innerHTML = markup
    changed()
  }
  show(first)
  const taps: string[] = []
  // Records the text at the time of the tap. A click that is stopped on its way doesn't get here.
  page.addEventListener('click', ({ target }) => taps.push((target as Element).textContent ?? ''))
  /** Waits, then taps. */
  function tap(after: number, { x = 10, pointerType = 'touch', detail = 1 } = {}) {
    vi.advanceTimersByTime(after)
    const target = page.elementFromPoint(x, 10)
    target?.dispatchEvent(new PointerEvent('pointerdown', { pointerType, bubbles: true }))
    const click = new MouseEvent('click', { clientX: x, clientY: 10, detail, bubbles: true, cancelable: true })
    // The event's own time wouldn't follow the fake clock.
    Object.defineProperty(click, 'timeStamp', { value: performance.now() })
    target?.dispatchEvent(click)
  }
  // Scripts can't create trusted events, so the flag is overridden to imitate a real user's input.
  const hear = (type: string, isTrusted = true) =>
    page.dispatchEvent(Object.defineProperty(new Event(type), 'isTrusted', { value: isTrusted }))
  /** Waits, then presses Enter on the first button or field. Returns false if that does nothing. */
  function enter(after: number, repeat = false): boolean {
    vi.advanceTimersByTime(after)
    const event = Object.assign(new Event('keydown', { bubbles: true, cancelable: true }), { key: 'Enter', repeat })
    Object.defineProperty(event, 'timeStamp', { value: performance.now() })
    // dispatchEvent gives false once the default action is prevented. A page without a button or
    // field also counts as refused.
    return page.querySelector('button, input')?.dispatchEvent(event) ?? false
  }
  return { show, taps, tap, hear, enter }
}

const button = (words: string, own = `data-action="${words}"`) => `<button ${own}>${words}</button>`
const row = (name: string) =>
  `<table><tbody><tr><td>${name}</td><td>${button('Open', `data-id="${name}" data-action="open"`)}</td></tr></tbody></table>`
const sheet = (title: string, inside: string) => `<section class="modal" aria-label="${title}">${inside}</section>`
const history = (on: boolean) => button('History', `data-action="history" aria-pressed="${on}"`)
/**
 * Two such rows are identical, so when one disappears only the number of buttons shows that
 * another row moved up.
 */
const less = button('−', 'data-action="decrease" data-id="0"')
/**
 * Action and id stay the same between the steps; only the status differs.
 */
const step = (status: string) => button(status, `data-action="cook" data-id="1" data-status="${status}"`)

test.each([
  ['a sheet opened with its button there', button('Charge'), button('Confirm')],
  ['a table row opened something with a button there', row('Supplier'), button('Receive goods')],
  ['another list took the place of the first', row('Account'), row('Room')],
  ['the button now sets the next status of a dish', step('Start'), step('Ready')],
  ['it would turn a switch off again', history(false), history(true)],
  ['it would close another sheet', sheet('Customer', button('Close')), sheet('Order', button('Close'))],
  ['the next row moved there', less + less, less],
  ['the next step of a form has its button there', button('Next', 'type="submit"'), button('Next', 'type="submit"')],
])('a second tap in the same place is ignored for a moment if %s', (_name, first, second) => {
  const { tap, taps, show } = pageOf(first)
  tap(1_000)
  // A slow tablet draws it late, and later taps must count.
  vi.advanceTimersByTime(900)
  show(second)
  // These fall 0, 300, 600 and 900 ms after the new content. With the first tap, two count in
  // total, so three of the four are ignored.
  for (const after of [0, 300, 300, 300]) tap(after)
  expect(taps).toHaveLength(2)
})

test('a tap on new content counts at once after the finger moved or scrolled', () => {
  const { hear, tap, taps, show } = pageOf(button('Charge'))
  tap(1_000)
  show(button('Confirm'))
  // 50 pixels beside the first tap, so it is no repetition although only 200 ms have passed.
  tap(200, { x: 60 })
  show(button('Close'))
  // The finger scrolled.
  hear('pointercancel')
  tap(200, { x: 60 })
  expect(taps).toEqual(['Charge', 'Confirm', 'Close'])
})

test('quick taps on a button that stays in its place all count, although its text changes', () => {
  // Action and id stay the same, which makes it the same button despite the new text.
  const tile = (count: number) => button(`${count}`, 'data-action="add-item" data-id="coffee"')
  const { tap, taps, show } = pageOf(tile(0))
  for (const count of [1, 2, 3]) {
    tap(120)
    show(tile(count))
  }
  expect(taps).toEqual(['0', '1', '2'])
})

test.each([
  ['print a receipt', button('Print', 'data-action="print-sale"')],
  ['send a form', button('Save', 'type="submit"')],
])('a quick second tap doesn’t %s again, unless something was typed in between', (_name, markup) => {
  const { hear, tap, taps } = pageOf(markup)
  // The repeats come 150, 450 and 750 ms after the first tap. The untrusted input below must not
  // make the next tap count as a new attempt.
  for (const after of [1_000, 150, 300, 300]) tap(after)
  // A redraw puts typed text back.
  hear('input', false)
  tap(100)
  expect(taps).toHaveLength(2)
  // The form's error was fixed.
  hear('input')
  tap(100)
  expect(taps).toHaveLength(3)
})

test('only the second click of a double click is ignored with a mouse', () => {
  const { tap, taps, show } = pageOf(button('Charge'))
  tap(1_000, { pointerType: 'mouse' })
  show(button('Confirm'))
  // The detail of 2 marks the second click of a double click. The next click, with 1, counts just
  // 150 ms later.
  tap(150, { pointerType: 'mouse', detail: 2 })
  tap(150, { pointerType: 'mouse' })
  expect(taps).toEqual(['Charge', 'Confirm'])
})

test('a second Enter does nothing in a sheet that has just opened, unless something was typed or tapped', () => {
  const { enter, hear, show, tap } = pageOf(button('Charge'))
  const accepted = [enter(1_000)]
  show(sheet('Payment', '<input>'))
  // Pressed 150, 450 and 750 ms after the sheet opened: the first two are refused, the third is
  // accepted.
  for (const after of [150, 300, 300]) accepted.push(enter(after))
  show(sheet('Receipt', button('New sale')))
  // A held key is refused even after 600 ms, and so is a new press 50 ms later. Typing then lets
  // Enter through after 10 ms.
  accepted.push(enter(600, true), enter(50))
  hear('input')
  accepted.push(enter(10))
  show(button('Charge'))
  tap(100)
  show(sheet('Payment', '<input>'))
  // The sheet was opened by a tap and not by Enter, so this is no second press and counts after
  // 100 ms.
  accepted.push(enter(100))
  expect(accepted).toEqual([true, false, false, true, false, false, true, true])
})
