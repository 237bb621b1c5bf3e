/*
 * Checks which field is refused, with what text, and how long the error stays. Plain objects stand
 * in for fields and forms where only the choice and the text matter. Hiding an error depends on
 * event order and timers, so that test fires events on a fake page and waits after them.
 */
import { expect, test, vi } from 'vitest'
import { fire, pageWith } from '../ui/fake-page.ts'
import { html } from '../ui/html.ts'
import { invalidField, showErrorInForm } from './form-check.ts'

// Labels are looked up through `CSS.escape`, which Node lacks; the names used here need no
// escaping.
vi.stubGlobal('CSS', { escape: String })

/**
 * With an empty `fault` the browser's own validity passes, so such a field can fail only the
 * number or link checks.
 */
function fieldOf(name: string, fault: Partial<ValidityState>, more = {}) {
  return {
    id: `field-${name}`,
    type: 'text',
    value: '',
    willValidate: true,
    validity: { valid: !Object.keys(fault).length, ...fault },
    ownerDocument: { querySelector: (selector: string) => selector.includes(name) && { textContent: ` ${name} ` } },
    getAttribute: (name: string) => (more as Record<string, string>)[name] ?? null,
    closest: () => null,
    focus: vi.fn(),
    ...more,
  }
}

/**
 * `querySelector` finds no place for errors, so the text goes to the callback and lands in `said`.
 */
function check(elements: object[], form = {}) {
  const said: string[] = []
  const found = invalidField(
    { noValidate: true, elements, querySelector: () => null, ...form } as unknown as HTMLFormElement,
    (text) => said.push(text),
  )
  return { found, said }
}

test.each([
  ['', { valueMissing: true }, 'Price: required.'],
  ['999', {}, 'Price: at least 1.000.'],
  ['1000001', {}, 'Price: 1.000.000 at most.'],
  ['1000.5', {}, 'Price: a whole number, without decimals.'],
])('an invalid price of "%s" (%o) shows the error "%s"', (value, fault, text) => {
  // The limits in the text come from `getAttribute`, which looks in these extras: "1000" is shown
  // as "1.000".
  const price = { value, min: '1000', max: '1000000', step: '', dataset: { number: 'money' } }
  expect(check([fieldOf('Price', fault, price)]).said).toEqual([text])
})

test('only the first invalid field shows its error and gets the focus, and disabled fields are skipped', () => {
  const [off, good, wrong, later] = [
    fieldOf('Off', { valueMissing: true }, { willValidate: false }),
    fieldOf('Good', {}),
    fieldOf('Name', { valueMissing: true }),
    fieldOf('Note', { valueMissing: true }),
  ]
  expect(check([off, good, wrong, later])).toEqual({ found: true, said: ['Name: required.'] })
  expect(wrong.focus).toHaveBeenCalledOnce()
  expect(later.focus).not.toHaveBeenCalled()
  expect(check([wrong], { noValidate: false }).found).toBe(false)
})

test('a form’s error disappears once its field becomes optional, and stays if a button is refused again', async () => {
  const page = pageWith(
    html`<form><p class="modal-error" hidden></p><select></select><textarea required></textarea><button type="button" data-action="set"></button></form>`,
  )
  const [error, type, note, set] = ['p', 'select', 'textarea', 'button'].map((tag) => page.querySelector(tag))
  // This timer starts after the one that delays the check, so it ends after it too.
  const settled = () => new Promise((resolve) => setTimeout(resolve, 1))
  page.addEventListener('change', () => note?.removeAttribute('required'))
  page.addEventListener('click', () => showErrorInForm(page, 'Whole number from 0 to 100,000.'))
  showErrorInForm(page, 'Note: required.', () => note?.hasAttribute('required') === true)
  fire(type as Element, 'change')
  await settled()
  expect(error).toHaveProperty('hidden', true)
  for (const _press of [1, 2]) {
    // A tap also ends what was typed before it.
    fire(type as Element, 'change')
    // The click stores a new check while the pending timers still hold the old one. They differ,
    // so the timers leave the error alone, although the default check would hide it.
    fire(set as Element, 'click')
    await settled()
    expect(error).toHaveProperty('hidden', false)
  }
})
