import { type Clock, pageContext } from './clock.ts'
import type { TillPage } from './till.ts'

/** Taps, types and reads on a page, and waits after each step until the screen has answered. */

const BLINK_MS = 100
const MAX_WAIT_MS = 60_000
const BUSY_SELECTOR = '#modal-form button[type=submit]:disabled, form[data-busy]'

export const elementText = (element: Element | null) => (element?.textContent ?? '').replace(/\s+/g, ' ').trim()
export const parseAmount = (text: string) => Number(text.replace(/\D/g, ''))
/** Parses an amount that may be negative. */
export const parseSignedAmount = (text: string) => parseAmount(text) * (/[-−]\s?Rp/.test(text) ? -1 : 1)

export function createHand(clock: Clock, page: () => TillPage) {
  /** Ignores elements that are covered or disabled. */
  function find<T extends HTMLElement = HTMLInputElement>(selector: string): T | undefined {
    const { isAlive, document } = page()
    const elements = isAlive ? [...document.querySelectorAll<T>(selector)] : []
    return elements.find((element) => !element.closest('[inert], [hidden], :disabled'))
  }

  async function waitForScreen(): Promise<void> {
    const currentPage = page()
    // A sheet that waits for an approval isn't busy.
    const isBusy = () =>
      currentPage.isAlive &&
      (currentPage.client.page.busy || currentPage.document.querySelector(BUSY_SELECTOR) !== null) &&
      !find('#approval-root [data-pin-confirm]')
    for (let waited = 0; !waited || (waited < MAX_WAIT_MS && isBusy()); waited += BLINK_MS) await clock.pause(BLINK_MS)
  }

  /** Returns false if there is nothing to tap. */
  async function tap(selector: string): Promise<boolean> {
    const button = find(selector)
    if (!button) return false
    pageContext.run(page(), () => button.click())
    await waitForScreen()
    return true
  }

  async function type(selector: string, value: string | number): Promise<void> {
    const field = find(selector)
    if (!field || field.readOnly) return
    pageContext.run(page(), () => {
      field.focus()
      field.value = String(value)
      for (const name of ['input', 'change']) field.dispatchEvent(new Event(name, { bubbles: true }))
    })
    await waitForScreen()
  }

  const readText = (selector: string) => elementText(find(selector) ?? null)
  return { find, tap, type, readText, readAmount: (selector: string) => parseAmount(readText(selector)) }
}
export type Hand = ReturnType<typeof createHand>
