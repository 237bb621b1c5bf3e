/** What somebody types and where their keys are, while the page around it is drawn anew. */

export type FieldElement = HTMLInputElement & HTMLSelectElement
export const FIELDS = 'input, select, textarea'

export interface Typed {
  field: FieldElement
  /** Once it is taken out of the page, a field no longer knows its form. */
  form: string | undefined
  value: string
  checked: boolean
}

const isChoice = ({ type }: { type: string }) => type === 'checkbox' || type === 'radio'

/** Whether a field says something else than the page was drawn with. */
export function isTyped(field: FieldElement): boolean {
  if (field.options) {
    const options = [...field.options]
    // Where nothing was chosen, the browser shows the first.
    return !(options.find((option) => option.defaultSelected) ?? options[0])?.selected
  }
  return isChoice(field) ? field.checked !== field.defaultChecked : field.value !== field.defaultValue
}

/** The same field drawn anew, and for a choice the same value; some have no name, and are known by their place. */
export const isSameField = (field: HTMLInputElement, one: HTMLInputElement): boolean =>
  one.id === field.id &&
  one.name === field.name &&
  one.type === field.type &&
  (!isChoice(field) || one.value === field.value)

const twinOf = (field: HTMLInputElement, form: string | undefined, root: Element): HTMLInputElement | undefined =>
  field.id || field.name
    ? [...root.querySelectorAll<HTMLInputElement>(FIELDS)].find(
        (one) => isSameField(field, one) && one.form?.id === form,
      )
    : undefined

/** What somebody typed into a piece that is about to leave the page. */
export function typedIn(element: Element): Typed[] {
  const fields = [...element.querySelectorAll<FieldElement>(FIELDS)]
  if (element.matches(FIELDS)) fields.push(element as FieldElement)
  return fields
    .filter(isTyped)
    .map((field) => ({ field, form: field.form?.id, value: field.value, checked: field.checked }))
}

/** What somebody typed into a page and hasn't sent yet: drawing the page again, after a sync, must not wipe it. */
export function retype(root: Element, kept: readonly Typed[]): void {
  for (const { field, form, value, checked } of kept) {
    const next = twinOf(field, form, root)
    if (!next) continue
    if (isChoice(field)) next.checked = checked
    else next.value = value
    // What stands beside it (grouped digits, a preview) follows.
    if (!isChoice(field) && !field.options) next.dispatchEvent(new Event('input', { bubbles: true }))
  }
}

/** Whoever works with the keys goes on where they were: no letter, and no digit of a scanned code, gets lost. */
export function keepFocus(root: Element): () => void {
  const focused = root.ownerDocument.activeElement as HTMLInputElement | null
  // A tap needs no focus, and giving it would lay out the page at once.
  if (!focused || !root.contains(focused) || !focused.matches(':focus-visible')) return () => {}
  const { id, selectionStart, selectionEnd } = focused
  const { action, id: row, step } = focused.dataset
  const isButton = ({ dataset }: HTMLElement) =>
    dataset.action === action && dataset.id === row && dataset.step === step
  const isSame = (one: HTMLElement) => (id ? one.id === id : isButton(one))

  return () => {
    if ((focused.isConnected && !focused.disabled) || !(id || action)) return
    const same = [...root.querySelectorAll<HTMLInputElement>(id ? '[id]' : '[data-action]')].find(isSame)
    // At the last piece "+" is off: the keys stay beside it.
    const next = same?.disabled ? same.parentElement?.querySelector<HTMLInputElement>('button:not(:disabled)') : same
    next?.focus({ preventScroll: true })
    if (typeof selectionStart === 'number') next?.setSelectionRange(selectionStart, selectionEnd)
  }
}
