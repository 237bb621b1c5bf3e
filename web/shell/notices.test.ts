/*
 * Adds notices to one simulated page in sequence, so each expected list depends on all the calls
 * before it. The lists follow element order, in which the last notice is in front.
 */
import { GlobalWindow } from 'happy-dom'
import { expect, test, vi } from 'vitest'
import { createNotices } from './notices.ts'

test('an error notice stays in front of newer notices until something else is used or it isn’t true any more', () => {
  const window = new GlobalWindow()
  vi.stubGlobal('MutationObserver', window.MutationObserver)
  const page = window.document as unknown as Document
  page.body.innerHTML = '<div id="toasts"></div>'
  const toast = createNotices(page, { fadeAway: () => undefined }, () => undefined)
  const said = () => [...page.querySelectorAll('.toast')].map(({ textContent }) => textContent)
  toast('Sold out', { error: true })
  for (const item of ['Tea', 'Rice', 'Cake']) toast(item)
  expect(said()).toEqual(['Rice', 'Cake', 'Sold out'])
  toast('Unknown code', { error: true })
  expect(said()).toEqual(['Cake', 'Sold out', 'Unknown code'])
  toast('Offline', { error: true })
  // With three errors already showing, the oldest, "Sold out", makes room, because the limit never
  // removes the notice just added.
  toast('Give Rp 5.000 back')
  expect(said()).toEqual(['Give Rp 5.000 back', 'Unknown code', 'Offline'])
  // Marked as old, errors no longer hold the front, so "Settings saved" goes last and "Give Rp
  // 5.000 back" drops out.
  for (const error of page.querySelectorAll<HTMLElement>('.error-toast')) error.dataset.old = ''
  toast('Settings saved')
  expect(said()).toEqual(['Unknown code', 'Offline', 'Settings saved'])
  toast('Item scanned', { replaces: 'Unknown code' })
  expect(said()).toEqual(['Offline', 'Settings saved', 'Item scanned'])
  vi.unstubAllGlobals()
})
