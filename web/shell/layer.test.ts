/*
 * Stacks layers over a sheet in a happy-dom window and closes them out of order, then redraws the
 * sheet before its focus returns.
 */
import { GlobalWindow } from 'happy-dom'
import { afterEach, expect, test, vi } from 'vitest'
import { html } from '../ui/html.ts'
import { openLayer } from './layer.ts'

afterEach(() => vi.unstubAllGlobals())

test('a sheet stays inert until the last layer above it is closed, and then gets the focus back', async () => {
  const { document, MutationObserver, happyDOM } = new GlobalWindow()
  vi.stubGlobal('MutationObserver', MutationObserver)
  const sheet = '<div id="sheet"><button data-action="split-open"></button></div>'
  document.body.innerHTML = `<div id="modal-root">${sheet}</div>`
  document.querySelector('button')?.focus()
  const open = () => openLayer(document as unknown as Document, html`<section></section>`)
  const isShut = async () => {
    await happyDOM.waitUntilComplete()
    return document.getElementById('sheet')?.hasAttribute('inert')
  }
  const card = open()
  card.close()
  // Opens before the observer reports the first removal, so its callback finds this layer on top,
  // not the sheet.
  const otherCard = open()
  expect(await isShut()).toBe(true)
  const code = open()
  otherCard.close()
  expect(await isShut()).toBe(true)
  code.close()
  // The choice redraws the sheet below at once.
  document.querySelector('#sheet')?.replaceChildren(document.createElement('input'), document.createElement('button'))
  // The button that had the focus is gone, so its replacement is found by the same `data-action`;
  // the new input must not get the focus.
  document.querySelector('button')?.setAttribute('data-action', 'split-open')
  expect(await isShut()).toBe(false)
  expect(document.activeElement?.getAttribute('data-action')).toBe('split-open')
})
