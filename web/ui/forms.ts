export type FormValues = Readonly<Record<string, string | boolean>>

/** Includes unticked boxes as false, which `FormData` leaves out. */
export function formValues(form: HTMLFormElement): Record<string, string | boolean> {
  const values: Record<string, string | boolean> = {}
  for (const [name, value] of new FormData(form)) if (typeof value === 'string') values[name] = value
  for (const box of form.querySelectorAll<HTMLInputElement>('input[type="checkbox"][name]')) {
    values[box.name] = box.checked
  }
  return values
}

/** False for a form that is closing: it is drawn outside the page for a moment longer. */
export const isFormOpen = (form: Element): boolean => form.ownerDocument?.contains(form) !== false

/** The trimmed value, or an empty text if the form has no such field. */
export function formText(form: HTMLFormElement, name: string): string {
  const value = formValues(form)[name]
  return typeof value === 'string' ? value.trim() : ''
}

/** For secrets and refused values, which have to be typed again. */
export function clearField(form: ParentNode, name: string): void {
  const field = form.querySelector<HTMLInputElement>(`[name="${name}"]`)
  if (field) field.value = ''
}

/** Undefined if the value is none of `choices`. */
export const formChoice = <const T extends string>(
  form: HTMLFormElement,
  name: string,
  choices: readonly T[],
): T | undefined => choices.find((choice) => choice === formText(form, name))

/** In the order of the screen, without duplicates. */
export function checkedValues(form: HTMLFormElement, name: string): string[] {
  const boxes = [...form.elements] as HTMLInputElement[]
  return [...new Set(boxes.filter((box) => box.name === name && box.checked).map((box) => box.value))]
}
