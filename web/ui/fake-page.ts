import { GlobalWindow } from 'happy-dom'
import { vi } from 'vitest'
import type { Markup } from './html.ts'

/** A page without a browser, for tests. */
export function pageWith(markup?: Markup): Document {
  const { document } = new GlobalWindow()
  document.body.innerHTML = markup?.text ?? ''
  return document as unknown as Document
}

type Global = Window & typeof globalThis
const windowOf = (page: Document) => page.defaultView as Global

/** What the program asks of its window is that of this page, until the next file of tests. */
export function openPage(page: Document): void {
  const { Event, MutationObserver } = windowOf(page)
  for (const [name, value] of Object.entries({ document: page, Event, MutationObserver })) vi.stubGlobal(name, value)
}

/** Tells an element of an event, as a browser would, and whether somebody has taken it over. */
export function fire(element: Element, type: string): boolean {
  const { Event } = windowOf(element.ownerDocument)
  return !element.dispatchEvent(new Event(type, { bubbles: true, cancelable: true }))
}
