/** Keeps typed text and focus while the page is drawn again. */

export type FieldElement = HTMLInputElement & HTMLSelectElement
export const FIELD_SELECTOR = 'input, select, textarea'

export interface TypedField {
  field: FieldElement
  /** The form's id: a removed field no longer has a form. */
  form: string | undefined
  value: string
  checked: boolean
}

const isChoice = ({ type }: { type: string }) => type === 'checkbox' || type === 'radio'

/** True if the value differs from the one that was drawn. */
export function isEdited(field: FieldElement): boolean {
  if (field.options) {
    const options = [...field.options]
    // Without a selected option, the browser shows the first.
    return !(options.find((option) => option.defaultSelected) ?? options[0])?.selected
  }
  return isChoice(field) ? field.checked !== field.defaultChecked : field.value !== field.defaultValue
}

/** Choices must have the same value, too. Some fields have no name and are matched by their position. */
export const isSameField = (a: HTMLInputElement, b: HTMLInputElement): boolean =>
  b.id === a.id && b.name === a.name && b.type === a.type && (!isChoice(a) || b.value === a.value)

const findSameField = (
  field: HTMLInputElement,
  form: string | undefined,
  root: Element,
): HTMLInputElement | undefined =>
  field.id || field.name
    ? [...root.querySelectorAll<HTMLInputElement>(FIELD_SELECTOR)].find(
        (candidate) => isSameField(field, candidate) && candidate.form?.id === form,
      )
    : undefined

export function editedFieldsIn(element: Element): TypedField[] {
  const fields = [...element.querySelectorAll<FieldElement>(FIELD_SELECTOR)]
  if (element.matches(FIELD_SELECTOR)) fields.push(element as FieldElement)
  return fields
    .filter(isEdited)
    .map((field) => ({ field, form: field.form?.id, value: field.value, checked: field.checked }))
}

/** Puts unsent text into the redrawn fields, so that a sync doesn't wipe it. */
export function restoreTyped(root: Element, typedFields: readonly TypedField[]): void {
  for (const { field, form, value, checked } of typedFields) {
    const next = findSameField(field, form, root)
    if (!next) continue
    if (isChoice(field)) next.checked = checked
    else next.value = value
    // Updates what depends on the field, such as grouped digits or a preview.
    if (!isChoice(field) && !field.options) next.dispatchEvent(new Event('input', { bubbles: true }))
  }
}

/** Returns a function that restores the focus after a redraw, so that no key and no digit of a scanned code is lost. */
export function captureFocus(root: Element): () => void {
  const focused = root.ownerDocument.activeElement as HTMLInputElement | null
  // Taps need no focus, and setting it would force a layout.
  if (!focused || !root.contains(focused) || !focused.matches(':focus-visible')) return () => {}
  const { id, selectionStart, selectionEnd } = focused
  const { action, id: rowId, step } = focused.dataset
  const isButton = ({ dataset }: HTMLElement) =>
    dataset.action === action && dataset.id === rowId && dataset.step === step
  const isSame = (element: HTMLElement) => (id ? element.id === id : isButton(element))

  return () => {
    if ((focused.isConnected && !focused.disabled) || !(id || action)) return
    const sameElement = [...root.querySelectorAll<HTMLInputElement>(id ? '[id]' : '[data-action]')].find(isSame)
    // "+" is disabled at the maximum: focus the button beside it.
    const next = sameElement?.disabled
      ? sameElement.parentElement?.querySelector<HTMLInputElement>('button:not(:disabled)')
      : sameElement
    next?.focus({ preventScroll: true })
    if (typeof selectionStart === 'number') next?.setSelectionRange(selectionStart, selectionEnd)
  }
}
