/*
 * Runs the sheet stack on a fake page that holds just the containers it looks up, with animations
 * that do nothing. Most checks follow straight after a call, because opening and closing happen at
 * once. Only focus moves later, on a timer, so that test polls for it.
 */
import { expect, test } from 'vitest'
import { pageWith } from '../ui/fake-page.ts'
import { html } from '../ui/html.ts'
import type { Motion } from './motion.ts'
import { createSheets } from './sheets.ts'

test('opening a sheet removes notices that have an undo button', () => {
  const notices = html`<div id="toasts"><p class="toast has-action">Espresso removed</p><p class="toast">Saved</p></div>`
  const page = pageWith(html`<div id="app"></div><div id="modal-root"></div>${notices}`)
  const motion = { dropLeaving() {}, modalIn() {} } as unknown as Motion
  createSheets(page, motion).showModal('Charge', '', null)
  expect(page.getElementById('toasts')?.textContent).toBe('Saved')
})

test('the onClose of a sheet runs if it is closed or replaced, but not if it is redrawn', () => {
  const page = pageWith(html`<div id="app"></div><div id="modal-root"></div>`)
  const motion = { dropLeaving() {}, modalIn() {}, modalOut() {} } as unknown as Motion
  const sheets = createSheets(page, motion)
  const gone: string[] = []
  const show = (title: string, kind?: 'dialog') =>
    sheets.showModal(title, '', null, { ...(kind && { kind }), onClose: () => gone.push(title) })
  // The second sheet has the title of the top one, so it counts as a redraw and its predecessor's
  // onClose is skipped.
  for (const title of ['Payment', 'Payment']) show(title)
  show('Sure?', 'dialog')
  expect(gone).toEqual([])
  // Without a submit handler nothing counts as unsaved, so this closes only the dialog. “Receipt”
  // then replaces “Payment”, which gives the order below.
  sheets.leaveModal()
  show('Receipt')
  expect(gone).toEqual(['Sure?', 'Payment'])
  sheets.closeModal()
  expect(gone).toEqual(['Sure?', 'Payment', 'Receipt'])
})

test('a sheet focuses the first field that its shop sees', async () => {
  const page = pageWith(html`<div id="app"></div><div id="modal-root"></div>`)
  const motion = { dropLeaving() {}, modalIn() {} } as unknown as Motion
  const fields = html`<input name="type"><input name="note">`
  createSheets(page, motion).showModal('Options', fields, null)
  // Hides the first field before the focus timer fires.
  Object.assign(page.querySelector('[name="type"]') ?? {}, { offsetParent: null })
  await expect.poll(() => page.activeElement?.getAttribute('name')).toBe('note')
})
