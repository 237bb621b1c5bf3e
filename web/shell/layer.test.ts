import { GlobalWindow } from 'happy-dom'
import { afterEach, expect, test, vi } from 'vitest'
import { html } from '../ui/html.ts'
import { openLayer } from './layer.ts'

afterEach(() => vi.unstubAllGlobals())

test('one screen follows another, and the sheet below stays shut until the last has gone', async () => {
  const { document, MutationObserver, happyDOM } = new GlobalWindow()
  vi.stubGlobal('MutationObserver', MutationObserver)
  document.body.innerHTML = '<div id="modal-root"><div id="sheet"></div></div>'
  const open = () => openLayer(document as unknown as Document, html`<section></section>`)
  const isShut = async () => {
    await happyDOM.waitUntilComplete()
    return document.getElementById('sheet')?.hasAttribute('inert')
  }
  const card = open()
  card.close()
  const otherCard = open()
  expect(await isShut()).toBe(true)
  const code = open()
  otherCard.close()
  expect(await isShut()).toBe(true)
  code.close()
  expect(await isShut()).toBe(false)
})
