import { expect, test } from 'vitest'
import { pageWith } from '../ui/fake-page.ts'
import { html, type Markup } from '../ui/html.ts'
import { type BackDeps, createBackButton, followBrowserBack } from './back-button.ts'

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
    act: (action: string, id = '') => acts.push(`${action} ${id}`.trim()),
  } as unknown as BackDeps)
  return { page, acts, back, stays: back() }
}

const body = html`<div class="modal-body"></div>`
const review = html`<form id="modal-form"><div data-close-step="review"></div></form>`

test.each([
  ['a running command', body, { busy: true }, true, []],
  ['a sheet on the lock screen', body, { closed: true }, true, ['close-modal']],
  ['the review of a shift', review, {}, true, ['close-shift-edit']],
  ['the lock screen', null, { closed: true, view: 'sales' }, false, []],
  ['the open basket before the menu', null, { basketExpanded: true, navOpen: true }, true, ['collapse-basket']],
  ['the menu', null, { navOpen: true, view: 'sales' }, true, ['toggle-nav']],
  ['another page', null, { view: 'sales' }, true, ['navigate pos']],
  ['the till itself', null, {}, false, []],
])('back on %s', (_, sheet, now, stays, acts) => {
  expect(press(sheet, now)).toMatchObject({ stays, acts })
})

test('what lies over a sheet, such as the QR code of a payment, is left by its own button', () => {
  const { page, acts, back } = press(html`${body}<section><button data-back></button></section>`)
  const pressed: unknown[] = []
  page.addEventListener('click', ({ target }) => pressed.push(target))
  back()
  expect([pressed, acts]).toEqual([[page.querySelector('[data-back]')], []])
})

test('a payment is left with a second press only', () => {
  const { page, acts, back } = press(html`<div class="modal-body"><div id="payment-rows"></div></div>`)
  expect(acts).toEqual([])
  expect(page.querySelector('.back-confirm')).not.toBeNull()
  back()
  expect(acts).toEqual(['close-modal'])
})

test('a till that Safari brings back from its history opens anew, without a question', () => {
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
