import { fill, type Markup } from '../ui/html.ts'

/** These pages are drawn again whenever a sync ends or the network comes and goes: whoever types must not notice. */

type Field = HTMLInputElement | HTMLSelectElement

const fieldsOf = (root: Element) => [...root.querySelectorAll<Field>('form input[name], form select[name]')]
const inForm = (field: Element, selector: string) => `#${field.closest('form')?.id ?? ''} ${selector}`

/** How to find the control again that has the focus. */
function focused(root: Element): string | null {
  const control = root.ownerDocument.activeElement as HTMLInputElement | null
  if (!control || !root.contains(control) || !control.closest('form')) return null
  const { pinKey, pinPerson } = control.dataset
  const marks = { 'data-pin-key': pinKey, 'data-pin-person': pinPerson, name: control.name }
  const [attribute, value] = Object.entries(marks).find(([, mark]) => mark) ?? []
  return value ? inForm(control, `[${attribute}="${CSS.escape(value)}"]`) : null
}

const screenOf = (root: Element) => (root.firstElementChild as HTMLElement | null)?.dataset.screen

/** Fills the page, and puts back what was typed, the refusal that shows, and the focus, if it is the same screen still. */
export function redraw(root: Element, markup: Markup): void {
  const typed = fieldsOf(root).map(
    (field) => [inForm(field, `[name="${CSS.escape(field.name)}"]`), field.value] as const,
  )
  const refusals = [...root.querySelectorAll<HTMLElement>('form [role="alert"]:not([hidden])')].map(
    ({ id, textContent }) => [id, textContent] as const,
  )
  const focus = focused(root)
  const screen = screenOf(root)
  fill(root, markup)
  if (screenOf(root) !== screen) return
  for (const [selector, value] of typed) {
    const field = root.querySelector<Field>(selector)
    if (field) field.value = value
  }
  for (const [id, text] of refusals) {
    const line = root.querySelector<HTMLElement>(`#${CSS.escape(id)}`)
    if (!line) continue
    line.textContent = text
    line.hidden = false
  }
  if (focus) root.querySelector<HTMLElement>(focus)?.focus({ preventScroll: true })
}
