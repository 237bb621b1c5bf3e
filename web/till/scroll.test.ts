/*
 * Checks that a new search moves a scrolled list of tiles back to its top, by running the
 * requested animation frames by hand.
 */
import { expect, test, vi } from 'vitest'
import { searchFor } from '../client/on-screen.ts'
import { createPageMemory } from '../client/page-memory.ts'
import { fire, pageWith } from '../ui/fake-page.ts'
import { html } from '../ui/html.ts'
import { createScrollKeeper } from './scroll.ts'

test('a till that was scrolled shows what is searched from the first tile on', () => {
  const frames: Array<() => void> = []
  vi.stubGlobal('requestAnimationFrame', (frame: () => void) => frames.push(frame))
  const document = pageWith(html`<section class="catalog-pane"></section>`)
  const pane = document.querySelector('.catalog-pane') as Element
  const memory = createPageMemory()
  const { keepScroll } = createScrollKeeper(document, memory)
  // The first call is made before the redraw and the second after it. This round makes the empty
  // search the last known one.
  keepScroll()()
  pane.scrollTop = 900
  fire(pane, 'scroll')
  searchFor(memory, 'tea')
  // The changed search makes a new key, so the recorded 900 is replaced by 0, which is applied
  // when the frame runs.
  keepScroll()()
  for (const frame of frames) frame()
  expect(pane.scrollTop).toBe(0)
  vi.unstubAllGlobals()
})
