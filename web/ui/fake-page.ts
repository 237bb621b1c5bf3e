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
const pageWindow = (page: Document) => page.defaultView as Global

/** Makes the page the global `document`, until the next test file. */
export function stubGlobalPage(page: Document): void {
  const { Event, MutationObserver } = pageWindow(page)
  for (const [name, value] of Object.entries({ document: page, Event, MutationObserver })) vi.stubGlobal(name, value)
}

/** Dispatches an event as a browser would. True if a listener prevented its default action. */
export function fire(element: Element, type: string): boolean {
  const { Event } = pageWindow(element.ownerDocument)
  return !element.dispatchEvent(new Event(type, { bubbles: true, cancelable: true }))
}
