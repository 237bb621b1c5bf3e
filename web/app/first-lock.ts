import { drawLock } from '../access/lock-screen.ts'
import { installPinPad } from '../access/pin-pad.ts'
import type { LockRows } from '../device/store/lock-rows.ts'
import { deviceLanguage, firstTexts, setLanguage } from '../i18n.ts'

/**
 * Collects input until the first page is drawn, and returns a function that replays it. The program listens earlier,
 * but can't check a PIN without an open workspace.
 */
function holdInput(page: Document): () => void {
  const targets = new Set<Element>()
  const keepEvent = (event: Event) => {
    if (event.type === 'submit') event.preventDefault()
    event.stopPropagation()
    targets.add(event.target as Element)
  }
  const types = ['change', 'submit']
  for (const type of types) page.addEventListener(type, keepEvent, true)
  return () => {
    for (const type of types) page.removeEventListener(type, keepEvent, true)
    for (const element of targets) {
      // A change of language may have redrawn the form.
      if (element instanceof HTMLFormElement) page.querySelector<HTMLFormElement>(`#${element.id}`)?.requestSubmit()
      else element.dispatchEvent(new Event('change', { bubbles: true }))
    }
  }
}

/** Draws the lock screen at once, while program and data are loading. Returns a function to call afterwards. */
export async function showFirstLock(page: Document, rows: LockRows): Promise<() => void> {
  await firstTexts
  setLanguage(deviceLanguage())
  installPinPad(page)
  drawLock(page.getElementById('app') as HTMLElement, {
    ...rows,
    network: navigator.onLine ? 'unknown' : 'down',
    signedOut: false,
    links: null,
  })
  return holdInput(page)
}
