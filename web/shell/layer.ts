import type { Markup } from '../ui/html.ts'

/** A screen above the open sheet, which stays unchanged below. */
export interface Layer {
  root: HTMLElement
  close(): void
}

/** Marks the button that Escape and the phone's back button press. */
export const BACK_BUTTON = { 'data-back': true }

/** Sheets below a question are hidden, and come after it. */
const topLayer = (container: Element) =>
  [...container.children].findLast((element) => !element.hasAttribute('aria-hidden'))

/** The sheet may have been redrawn since. */
const currentButton = (button: HTMLElement | null, sheet: Element | undefined) =>
  button?.isConnected ? button : sheet?.querySelector<HTMLElement>(`[data-action="${button?.dataset.action}"]`)

/** `onClosed` is called however the layer is closed. */
export function openLayer(page: Document, markup: Markup, onClosed?: () => void): Layer {
  const container = page.getElementById('modal-root') as HTMLElement
  const focusedBefore = page.activeElement as HTMLElement | null
  topLayer(container)?.setAttribute('inert', '')
  container.insertAdjacentHTML('beforeend', markup.text)
  const root = container.lastElementChild as HTMLElement
  // On a phone, the screen keyboard would cover the choices.
  const hasKeyboard = page.defaultView?.matchMedia('(pointer: fine)').matches
  root.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape') return
    event.stopPropagation()
    root.querySelector<HTMLElement>('[data-back]')?.click()
  })
  const watcher = new MutationObserver(() => {
    if (root.isConnected) return
    watcher.disconnect()
    // If the next layer is already open, the sheets below it stay inert.
    const uncovered = topLayer(container)
    uncovered?.removeAttribute('inert')
    // Restore the keyboard focus.
    if (hasKeyboard && page.activeElement === page.body) currentButton(focusedBefore, uncovered)?.focus()
    onClosed?.()
  })
  watcher.observe(container, { childList: true })
  const field = hasKeyboard ? root.querySelector('input') : null
  ;(field ?? root.querySelector('button'))?.focus()
  return { root, close: () => root.remove() }
}
