import { GlobalWindow } from 'happy-dom'
import { vi } from 'vitest'
import { type Content, html, type Markup } from './html.ts'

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

/** A form with the content of a sheet, as its handlers read it. Also replaces `FormData`, until the next test file. */
export function formWith(content: Content): HTMLFormElement {
  const page = pageWith(html`<form>${content}</form>`)
  vi.stubGlobal('FormData', pageWindow(page).FormData)
  return page.forms[0] as HTMLFormElement
}

/** Dispatches an event as a browser would. True if a listener prevented its default action. */
export function fire(element: Element, type: string): boolean {
  const { Event } = pageWindow(element.ownerDocument)
  return !element.dispatchEvent(new Event(type, { bubbles: true, cancelable: true }))
}
