import type { Markup } from '../ui/html.ts'

/** A screen over the open sheet, which stays as it was underneath. */
export interface Layer {
  root: HTMLElement
  close(): void
}

/** Its way back. The keyboard and the phone's own button press it too. */
export const BACK = { 'data-back': true }

/** What is at hand there. A sheet under a question is hidden from everybody, and comes after it. */
const topOf = (place: Element) => [...place.children].findLast((one) => !one.hasAttribute('aria-hidden'))

/** `gone` is told once it has left the screen, by whatever way. */
export function openLayer(page: Document, markup: Markup, gone?: () => void): Layer {
  const place = page.getElementById('modal-root') as HTMLElement
  topOf(place)?.setAttribute('inert', '')
  place.insertAdjacentHTML('beforeend', markup.text)
  const root = place.lastElementChild as HTMLElement
  root.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape') return
    event.stopPropagation()
    root.querySelector<HTMLElement>('[data-back]')?.click()
  })
  const watcher = new MutationObserver(() => {
    if (root.isConnected) return
    watcher.disconnect()
    // The next one may lie there already: what it covers stays shut.
    topOf(place)?.removeAttribute('inert')
    gone?.()
  })
  watcher.observe(place, { childList: true })
  // On a phone the keyboard would cover what there is to choose.
  const types = page.defaultView?.matchMedia('(pointer: fine)').matches
  const field = types ? root.querySelector('input') : null
  ;(field ?? root.querySelector('button'))?.focus()
  return { root, close: () => root.remove() }
}
