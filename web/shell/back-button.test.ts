/*
 * Tests which layer the back button closes first, and when it lets the app exit. `press` builds a
 * fake page, presses once and records the actions requested. The last test covers
 * `followBrowserBack` with a fake window.
 */
import { expect, test } from 'vitest'
import { pageWith } from '../ui/fake-page.ts'
import { html, type Markup } from '../ui/html.ts'
import { type BackDeps, createBackButton, followBrowserBack } from './back-button.ts'

/**
 * `closed` stands for the lock screen; the other fields of `now` override the page's state. A null
 * sheet means that no modal is open.
 */
function press(sheet: Markup | null, now: Partial<BackDeps['page']> & { closed?: boolean } = {}) {
  const page = pageWith(html`<div id="modal-root">${sheet}</div>`)
  const acts: string[] = []
  const back = createBackButton({
    document: page,
    page: { view: 'pos', ...now },
    sheets: { modalOpen: () => sheet !== null, asksToLeave: () => false },
    isLocked: () => now.closed === true,
    fallbackView: () => 'pos',
    showReplacement: () => false,
    // An id is joined to its action, as in `navigate pos`; without one, `trim` drops the space.
    act: (action: string, id = '') => acts.push(`${action} ${id}`.trim()),
  } as unknown as BackDeps)
  // The first press happens here, so a test that calls `back` makes the second one.
  return { page, acts, back, stays: back() }
}

const body = html`<div class="modal-body"></div>`
const review = html`<form id="modal-form"><div data-close-step="review"></div></form>`

// Columns: name, sheet, page state, whether the app stays open, and actions. Rows with two states
// at once check the order, such as a sheet that closes although the till is locked.
test.each([
  ['does nothing while a command runs', body, { busy: true }, true, []],
  ['closes a sheet on the lock screen', body, { closed: true }, true, ['close-modal']],
  ['returns from the review of a shift to its form', review, {}, true, ['close-shift-edit']],
  ['leaves the app from the lock screen', null, { closed: true, view: 'sales' }, false, []],
  ['closes the open basket before the menu', null, { basketExpanded: true, navOpen: true }, true, ['collapse-basket']],
  ['closes the menu', null, { navOpen: true, view: 'sales' }, true, ['toggle-nav']],
  ['returns to the till from another page', null, { view: 'sales' }, true, ['navigate pos']],
  ['leaves the app from the till', null, {}, false, []],
])('the back button %s', (_, sheet, now, stays, acts) => {
  expect(press(sheet, now)).toMatchObject({ stays, acts })
})

test('the back button uses the close button of a layer above a sheet, such as a QRIS code', () => {
  const { page, acts, back } = press(html`${body}<section><button data-back></button></section>`)
  const pressed: unknown[] = []
  // Added after the first press, so only the click of the second is recorded.
  page.addEventListener('click', ({ target }) => pressed.push(target))
  back()
  expect([pressed, acts]).toEqual([[page.querySelector('[data-back]')], []])
})

// The first press only adds the `.back-confirm` notice. The second finds it there and closes the
// sheet.
test('the back button leaves a payment only when it is pressed twice', () => {
  const { page, acts, back } = press(html`<div class="modal-body"><div id="payment-rows"></div></div>`)
  expect(acts).toEqual([])
  expect(page.querySelector('.back-confirm')).not.toBeNull()
  back()
  expect(acts).toEqual(['close-modal'])
})

test('a till that Safari restores from its history reloads without a question', () => {
  const done: unknown[] = []
  const view = Object.assign(new EventTarget(), {
    document: { body: {} },
    location: { reload: () => done.push(view.dispatchEvent(new Event('beforeunload', { cancelable: true }))) },
  })
  followBrowserBack(
    view as never,
    () => false,
    () => true,
  )
  const show = (persisted: boolean) => view.dispatchEvent(Object.assign(new Event('pageshow'), { persisted }))
  show(false)
  expect(done).toEqual([])
  show(true)
  expect(done).toEqual([true])
})
