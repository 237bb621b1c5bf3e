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

/** The button that led away, also where its sheet was drawn anew since. */
const sameButton = (button: HTMLElement | null, sheet: Element | undefined) =>
  button?.isConnected ? button : sheet?.querySelector<HTMLElement>(`[data-action="${button?.dataset.action}"]`)

/** `gone` is told once it has left the screen, by whatever way. */
export function openLayer(page: Document, markup: Markup, gone?: () => void): Layer {
  const place = page.getElementById('modal-root') as HTMLElement
  const leftAt = page.activeElement as HTMLElement | null
  topOf(place)?.setAttribute('inert', '')
  place.insertAdjacentHTML('beforeend', markup.text)
  const root = place.lastElementChild as HTMLElement
  // On a phone the keyboard would cover what there is to choose.
  const hasKeys = page.defaultView?.matchMedia('(pointer: fine)').matches
  root.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape') return
    event.stopPropagation()
    root.querySelector<HTMLElement>('[data-back]')?.click()
  })
  const watcher = new MutationObserver(() => {
    if (root.isConnected) return
    watcher.disconnect()
    // The next one may lie there already: what it covers stays shut.
    const under = topOf(place)
    under?.removeAttribute('inert')
    // Whoever works by keys goes on where they left.
    if (hasKeys && page.activeElement === page.body) sameButton(leftAt, under)?.focus()
    gone?.()
  })
  watcher.observe(place, { childList: true })
  const field = hasKeys ? root.querySelector('input') : null
  ;(field ?? root.querySelector('button'))?.focus()
  return { root, close: () => root.remove() }
}
