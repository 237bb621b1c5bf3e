/*
 * Runs the document-wide listeners of `installEvents` on a fake page, and checks which actions,
 * notices, submits and field listeners an event leads to. `pageOf` builds the page and stubs the
 * dependencies; several stubs push a name to `did`, so a test can assert what ran and in which
 * order. Handlers go on after the event itself has returned, so many tests wait for `did` or the
 * page to reach the expected state.
 */
import { expect, test, vi } from 'vitest'
import { fire, pageWith } from '../ui/fake-page.ts'
import { html, type Markup } from '../ui/html.ts'
import { createActionRegistry } from './actions.ts'
import { type EventDeps, installEvents } from './events.ts'

function pageOf(markup: Markup, listeners: Record<string, unknown[]> = {}, ofSheet = {}) {
  const page = pageWith(markup)
  const did: string[] = []
  const note = (name: string) => () => void did.push(name)
  const registry = createActionRegistry()
  registry.register('core', {
    receipt: note('receipt'),
    'delete-ticket': note('delete-ticket'),
    'close-modal': note('close-modal'),
    fails: () => Promise.reject(new Error('Refused')),
  })
  const submit = vi.fn()
  const memory = { busy: false, operatorMenu: false, view: 'sales' }
  installEvents({
    document: page,
    page: memory,
    sheets: {
      submitHandler: () => submit,
      modalOpen: () => true,
      isAside: () => false,
      listeners: () => ofSheet,
      markSaved() {},
      noteChange() {},
    },
    screens: {
      act: async (name: string, element: HTMLElement) => registry.dispatch(name, element),
      form: () => undefined,
      fields: (type: string) => listeners[type] ?? [],
      enter: () => [],
    },
    interceptAction: () => false,
    toast: note('toast'),
    errorText: (error: Error) => error.message,
    showError() {
      did.push('error')
      // A page with `#toasts` gets a real notice, which `replaceErrors` can find, mark and remove.
      // Without it, the error is only recorded in `did`.
      page.getElementById('toasts')?.insertAdjacentHTML('beforeend', '<p class="error-toast"></p>')
    },
    afterAction: note('changed'),
  } as unknown as EventDeps)
  const tap = (selector: string) => page.querySelector<HTMLElement>(selector)?.click()
  return { page, did, memory, submit, tap }
}

const button = (action: string) => html`<button data-action="${action}"></button>`
const row = (...cells: Markup[]) =>
  html`<table><tbody><tr><td class="name"><a></a><i></i></td>${cells}</tr></tbody></table>`
const work = (...actions: string[]) => html`<td data-cell="action">${actions.map(button)}</td>`

// With two buttons in the action cell, neither the cell nor the row has exactly one, so nothing is
// pressed. The last row has two as well, but just one in its action cell, and that decides.
test.each([
  ['presses its only button', row(work('receipt')), 'i', ['receipt', 'changed']],
  ['presses no button if it hits a link', row(work('receipt')), 'a', []],
  ['never presses a delete button', row(work('delete-ticket')), 'i', []],
  ['presses none of two buttons', row(work('receipt', 'fails')), 'i', []],
  [
    'presses the button of the action cell first',
    row(html`<td>${button('fails')}</td>`, work('receipt')),
    'i',
    ['receipt', 'changed'],
  ],
])('a tap on a table row %s', async (_, table, target, done) => {
  const { did, tap } = pageOf(table)
  tap(target)
  await vi.waitFor(() => expect(did).toEqual(done))
})

test('a failed action shows its error, and saves nothing', async () => {
  const { did, tap } = pageOf(button('fails'))
  tap('button')
  await vi.waitFor(() => expect(did).toEqual(['error']))
})

test('using a button or field again removes its own error, and marks the errors of others as old', async () => {
  const { page, did, tap } = pageOf(
    html`${button('fails')}<a data-action="fails" data-id="tea"></a><input><div id="toasts"></div>`,
    { change: [{ in: 'anywhere', on: 'input', run: () => Promise.reject(new Error('Refused')) }] },
  )
  const change = () => fire(page.querySelector('input') as Element, 'change')
  // The five uses have three sources: button, link and field. The first three leave a notice each.
  // The fourth removes the button's first notice and adds another, and the fifth does the same for
  // the field. That leaves three, and the last use marked the link's and the button's as old.
  const uses = [() => tap('button'), () => tap('a'), change, () => tap('button'), change]
  for (const [index, use] of uses.entries()) {
    use()
    await vi.waitFor(() => expect(did).toHaveLength(index + 1))
  }
  expect(page.querySelectorAll('.error-toast')).toHaveLength(3)
  // New notices may cover all but the last.
  expect(page.querySelectorAll('.error-toast[data-old]')).toHaveLength(2)
})

test('a second tap on a button whose command still runs shows no error', async () => {
  const { did, tap, memory } = pageOf(html`${button('receipt')}<a data-action="fails"></a>`)
  tap('button')
  // Set after the first tap, while its element is still in `running`. A tap is dropped only if
  // both hold, so the second one is ignored, but the link, a different element, still runs and
  // fails.
  memory.busy = true
  tap('button')
  tap('a')
  await vi.waitFor(() => expect(did).toEqual(['receipt', 'changed', 'error']))
})

test('a tap beside a sheet closes it, but not a full page, nor while a command runs', () => {
  const { did, tap, memory } = pageOf(
    html`<div class="modal-backdrop is-sheet"></div><div class="modal-backdrop is-page"></div>`,
  )
  tap('.is-page')
  memory.busy = true
  tap('.is-sheet')
  expect(did).toEqual([])
  memory.busy = false
  tap('.is-sheet')
  // Needs no waiting, since the action runs during the click itself; "changed" would follow only
  // after an await.
  expect(did).toEqual(['close-modal'])
})

test('a refused sheet shows its error, stays open and can be sent again', async () => {
  const { page, did, submit } = pageOf(
    html`<form id="modal-form"><p class="modal-error"></p><button type="submit"></button></form>`,
  )
  const [error, send] = [page.querySelector('p'), page.querySelector('button')]
  submit.mockImplementation(() => {
    expect(send?.disabled).toBe(true)
    throw new Error('Not enough stock')
  })
  expect(fire(page.forms[0] as Element, 'submit')).toBe(true)
  await vi.waitFor(() => expect(send?.disabled).toBe(false))
  expect(error).toMatchObject({ hidden: false, textContent: 'Not enough stock' })
  // There is no "error", since the message went into the form's own paragraph. `afterAction` runs
  // even after a refusal.
  expect(did).toEqual(['changed'])
})

test('the button of a sheet shows that it waits for the server', async () => {
  vi.useFakeTimers()
  const { page, submit, tap } = pageOf(html`<form id="modal-form"><button type="submit"></button></form>`)
  submit.mockImplementation(() => new Promise((resolve) => setTimeout(resolve, 1_000)))
  const isBusy = () => page.querySelector('button')?.hasAttribute('aria-busy')
  tap('button')
  const seen = [isBusy()]
  // The steps add up: at 500 ms the 400 ms wait is over and the handler still runs, so the sign
  // shows; at 1,500 ms the handler, done after 1,000, has cleared it.
  for (const time of [500, 1_000]) {
    await vi.advanceTimersByTimeAsync(time)
    seen.push(isBusy())
  }
  vi.useRealTimers()
  expect(seen).toEqual([false, true, false])
})

test('an error that comes after its sheet was closed is shown as a notice', async () => {
  const { page, did, submit } = pageOf(html`<form id="modal-form"><p class="modal-error"></p></form>`)
  submit.mockImplementation(() => {
    // The form must be gone before the error is thrown, so that its own error paragraph can't be
    // used.
    page.querySelector('form')?.remove()
    throw new Error('Not enough stock')
  })
  fire(page.forms[0] as Element, 'submit')
  await vi.waitFor(() => expect(did).toEqual(['error', 'changed']))
})

test('the error notice of a sheet disappears once the same sheet is sent again', async () => {
  const { page, did, submit } = pageOf(
    html`<section class="modal" aria-label="Refund"><form id="modal-form" novalidate><input required value="5"></form></section><div id="toasts"></div>`,
  )
  submit.mockRejectedValueOnce(new Error('Wrong amount'))
  const errorsAfterSending = async (title: string, expected: string[]) => {
    page.querySelector('.modal')?.setAttribute('aria-label', title)
    fire(page.forms[0] as Element, 'submit')
    await vi.waitFor(() => expect(did).toEqual(expected))
    // Empties the array in place, since the stubs keep pushing to this same one.
    did.length = 0
    return page.querySelectorAll('.error-toast').length
  }
  expect(await errorsAfterSending('Refund', ['error', 'changed'])).toBe(1)
  expect(await errorsAfterSending('Count', ['changed'])).toBe(1)
  // The required field is now empty, so the check stops the form and `submit` never runs. The old
  // "Refund" notice goes all the same, because it is removed before the check.
  page.querySelector('input')?.setAttribute('value', '')
  expect(await errorsAfterSending('Refund', ['toast'])).toBe(0)
})

test('typing in a field runs no listeners of other pages or sheets', async () => {
  const woken: string[] = []
  const amount = (place: string) => ({ in: place, on: '[name="amount"]', run: () => woken.push(place) })
  const places = ['page:sales', 'page:stock', 'anywhere']
  const fields = html`<main><input name="amount"></main><div id="modal-root"><input name="amount"></div>`
  const { page } = pageOf(fields, { input: places.map(amount) }, { input: [amount('sheet')] })
  for (const field of page.querySelectorAll('input')) {
    fire(field, 'input')
    // The first listener runs during `fire`, the second one microtask later. Without this pause,
    // the second field's first listener would run before it and change the order.
    await Promise.resolve()
  }
  expect(woken).toEqual(['page:sales', 'anywhere', 'anywhere', 'sheet'])
})
