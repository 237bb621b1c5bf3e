import { drawLock } from '../access/lock-screen.ts'
import { installPinPad } from '../access/pin-pad.ts'
import type { LockRows } from '../device/store/lock-rows.ts'
import { deviceLanguage, firstTexts, setLanguage } from '../i18n.ts'

/**
 * Keeps what is chosen and sent before the first page stands, and gives what hands it over. The program listens some time
 * earlier: without an open workspace it would know nobody's PIN.
 */
function holdInput(page: Document): () => void {
  const touched = new Set<Element>()
  const hold = (event: Event) => {
    if (event.type === 'submit') event.preventDefault()
    event.stopPropagation()
    touched.add(event.target as Element)
  }
  const kinds = ['change', 'submit']
  for (const kind of kinds) page.addEventListener(kind, hold, true)
  return () => {
    for (const kind of kinds) page.removeEventListener(kind, hold, true)
    for (const element of touched) {
      // Another language draws it anew.
      if (element instanceof HTMLFormElement) page.querySelector<HTMLFormElement>(`#${element.id}`)?.requestSubmit()
      else element.dispatchEvent(new Event('change', { bubbles: true }))
    }
  }
}

/**
 * Draws the lock of a till at once: the program and the months of receipts come while somebody finds their name. Gives what
 * to call once they are there.
 */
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
