/** What a form says: text by field, boxes as ticked. */
export type FormValues = Readonly<Record<string, string | boolean>>

/** The named fields of a form as texts; an unchecked box reads false instead of being absent. */
export function formValues(form: HTMLFormElement): Record<string, string | boolean> {
  const values: Record<string, string | boolean> = {}
  for (const [name, value] of new FormData(form)) if (typeof value === 'string') values[name] = value
  for (const box of form.querySelectorAll<HTMLInputElement>('input[type="checkbox"][name]')) {
    values[box.name] = box.checked
  }
  return values
}

/** Whether somebody still has the form before them. One that closes is drawn for a moment longer, outside the page. */
export const isFormOpen = (form: Element): boolean => form.ownerDocument?.contains(form) !== false

/** What was typed or chosen in one field, without the spaces around it; empty where the form has no such field. */
export function formText(form: HTMLFormElement, name: string): string {
  const value = formValues(form)[name]
  return typeof value === 'string' ? value.trim() : ''
}

/** What was refused, or is a secret, is typed again. */
export function emptyField(form: ParentNode, name: string): void {
  const field = form.querySelector<HTMLInputElement>(`[name="${name}"]`)
  if (field) field.value = ''
}

/** What was chosen of a closed list; nothing where the form says none of it. */
export const formChoice = <const T extends string>(
  form: HTMLFormElement,
  name: string,
  choices: readonly T[],
): T | undefined => choices.find((choice) => choice === formText(form, name))

/** The checked values of one field, in the order of the screen, each once. */
export function checkedValues(form: HTMLFormElement, name: string): string[] {
  const boxes = [...form.elements] as HTMLInputElement[]
  return [...new Set(boxes.filter((box) => box.name === name && box.checked).map((box) => box.value))]
}
