import { fill, type Markup } from '../ui/html.ts'

/** Sign-in pages are redrawn after each sync and when the network changes. This must not disturb typing. */

type Field = HTMLInputElement | HTMLSelectElement

const formFields = (root: Element) => [...root.querySelectorAll<Field>('form input[name], form select[name]')]
const selectorInForm = (field: Element, selector: string) => `#${field.closest('form')?.id ?? ''} ${selector}`

/** Finds the focused control again after a redraw. Null if no control of a form has the focus. */
function focusedSelector(root: Element): string | null {
  const control = root.ownerDocument.activeElement as HTMLInputElement | null
  if (!control || !root.contains(control) || !control.closest('form')) return null
  const { pinKey, pinPerson } = control.dataset
  const attributes = { 'data-pin-key': pinKey, 'data-pin-person': pinPerson, name: control.name }
  const [attribute, value] = Object.entries(attributes).find(([, text]) => text) ?? []
  return value ? selectorInForm(control, `[${attribute}="${CSS.escape(value)}"]`) : null
}

const screenName = (root: Element) => (root.firstElementChild as HTMLElement | null)?.dataset.screen

/** Fills the page. If it still shows the same screen, restores typed values, the visible error and the focus. */
export function redraw(root: Element, markup: Markup): void {
  const typedValues = formFields(root).map(
    (field) => [selectorInForm(field, `[name="${CSS.escape(field.name)}"]`), field.value] as const,
  )
  const refusals = [...root.querySelectorAll<HTMLElement>('form [role="alert"]:not([hidden])')].map(
    ({ id, textContent }) => [id, textContent] as const,
  )
  const focusSelector = focusedSelector(root)
  const screen = screenName(root)
  fill(root, markup)
  if (screenName(root) !== screen) return
  for (const [selector, value] of typedValues) {
    const field = root.querySelector<Field>(selector)
    if (field) field.value = value
  }
  for (const [id, text] of refusals) {
    const line = root.querySelector<HTMLElement>(`#${CSS.escape(id)}`)
    if (!line) continue
    line.textContent = text
    line.hidden = false
  }
  if (focusSelector) root.querySelector<HTMLElement>(focusSelector)?.focus({ preventScroll: true })
}
