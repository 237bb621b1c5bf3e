import { type Clock, pages } from './clock.ts'
import type { TillPage } from './till.ts'

/** What a hand does with what stands on the page. It waits until the screen has answered. */

const BLINK_MS = 100
const PATIENCE_MS = 60_000
const AT_WORK = '#modal-form button[type=submit]:disabled, form[data-busy]'

export const words = (element: Element | null) => (element?.textContent ?? '').replace(/\s+/g, ' ').trim()
export const amountIn = (text: string) => Number(text.replace(/\D/g, ''))
/** The same where less than nothing may be owed. */
export const signedIn = (text: string) => amountIn(text) * (/[-−]\s?Rp/.test(text) ? -1 : 1)

export function createHand(clock: Clock, page: () => TillPage) {
  /** What is covered or switched off can't be tapped. */
  function see<T extends HTMLElement = HTMLInputElement>(what: string): T | undefined {
    const { isAlive, document } = page()
    const all = isAlive ? [...document.querySelectorAll<T>(what)] : []
    return all.find((one) => !one.closest('[inert], [hidden], :disabled'))
  }

  async function settled(): Promise<void> {
    const of = page()
    // Whoever is asked to agree has to answer first.
    const isAtWork = () =>
      of.isAlive &&
      (of.client.page.busy || of.document.querySelector(AT_WORK) !== null) &&
      !see('#approval-root [data-pin-confirm]')
    for (let spent = 0; !spent || (spent < PATIENCE_MS && isAtWork()); spent += BLINK_MS) await clock.pause(BLINK_MS)
  }

  /** Whether it was there to be tapped. */
  async function tap(what: string): Promise<boolean> {
    const button = see(what)
    if (!button) return false
    pages.run(page(), () => button.click())
    await settled()
    return true
  }

  async function type(what: string, value: string | number): Promise<void> {
    const field = see(what)
    if (!field || field.readOnly) return
    pages.run(page(), () => {
      field.focus()
      field.value = String(value)
      for (const name of ['input', 'change']) field.dispatchEvent(new Event(name, { bubbles: true }))
    })
    await settled()
  }

  const read = (what: string) => words(see(what) ?? null)
  return { see, tap, type, read, amount: (what: string) => amountIn(read(what)) }
}
export type Hand = ReturnType<typeof createHand>
