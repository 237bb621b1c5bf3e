import type { Client } from '../client/client.ts'
import { formatNumber, type TextKey, t } from '../i18n.ts'
import { formText } from '../ui/forms.ts'
import { isNumberField, numberFault } from '../ui/number-field.ts'
import { webAddress } from '../ui/web-address.ts'

/** Shows form errors in the form itself, with fields named as their labels are. */

type Field = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement

function fieldLabel(field: Field): string {
  const labelText = field.id && field.ownerDocument.querySelector(`label[for="${CSS.escape(field.id)}"]`)?.textContent
  const label =
    labelText || field.getAttribute('aria-label') || field.closest('.field')?.querySelector('label')?.textContent
  return label?.trim() || t('form.thisField')
}

export function validationText(element: Field): string {
  const field = fieldLabel(element)
  const limit = (name: 'min' | 'max') => formatNumber(Number(element.getAttribute(name)))
  if (element.validity.valueMissing) return t('form.required', { field })
  const fault = isNumberField(element) ? numberFault(element) : null
  if (fault === 'min') return t('form.min', { field, min: limit('min') })
  if (fault === 'max') return t('form.max', { field, max: limit('max') })
  if (fault === 'whole') return t('form.whole', { field })
  return t(isInvalidLink(element) ? 'form.link' : 'form.invalid', { field })
}

const errorElement = (root: ParentNode) => root.querySelector<HTMLElement>('.modal-error')

/** Tells for each visible error whether it still applies. Every error has a function of its own. */
const errorChecks = new WeakMap<Element, () => boolean>()

/** Called before a form is sent again. */
export function hideFormError(form: ParentNode): void {
  const element = errorElement(form)
  if (element) element.hidden = true
}

function hideWhenFixed(element: HTMLElement): void {
  const form = element.closest('form')
  if (!form || errorChecks.has(element)) return
  const check = () => {
    if (!element.hidden && !errorChecks.get(element)?.()) element.hidden = true
  }
  // Choices and buttons may also change other fields, or show a new error. Their handlers run after these listeners.
  const checkLater = () => {
    const isStillWrong = errorChecks.get(element)
    setTimeout(() => errorChecks.get(element) === isStillWrong && check())
  }
  form.addEventListener('input', check)
  form.addEventListener('change', checkLater)
  const sheet = form.closest('.modal') ?? form
  sheet.addEventListener('click', ({ target }) => (target as Element).closest('[data-action]') && checkLater())
}

/**
 * Returns false if the form has no place for errors, or is closed. The error stays while `isStillWrong` returns true,
 * by default until the next change.
 */
export function showErrorInForm(root: ParentNode, text: string, isStillWrong: () => boolean = () => false): boolean {
  const element = errorElement(root)
  if (!element?.isConnected) return false
  // On a phone, older notices would cover it.
  const notices = element.ownerDocument.getElementById('toasts')?.querySelectorAll('.toast:not(.has-action)')
  for (const notice of notices ?? []) notice.remove()
  element.hidden = false
  element.textContent = text
  element.scrollIntoView({ block: 'nearest' })
  hideWhenFixed(element)
  errorChecks.set(element, isStillWrong)
  return true
}

/** An error for the field of this name, with a text of its own. */
export class FieldError extends Error {
  readonly field: string
  constructor(field: string, text: string) {
    super(text)
    this.field = field
  }
}

/** Throws the text `missing` if the field is empty or has only spaces. */
export function requiredText(form: HTMLFormElement, name: string, missing: TextKey): string {
  const text = formText(form, name)
  if (!text) throw new FieldError(name, t(missing))
  return text
}

/** Also opens folded sections. */
function focusInvalid(field: Field): void {
  field.closest('details')?.setAttribute('open', '')
  const isChoice = field.type === 'radio'
  if (isChoice) field.closest('.field, fieldset')?.scrollIntoView({ block: 'center' })
  field.focus({ preventScroll: isChoice })
}

/** Falls back to a notice if the form was closed or redrawn. */
export function showFormError(form: ParentNode, error: unknown, client: Pick<Client, 'errorText' | 'showError'>): void {
  const findField = (name: string) =>
    form.querySelector<Field>(`[name="${CSS.escape(name)}"], [data-col="${CSS.escape(name)}"]`)
  let invalid = error instanceof FieldError ? findField(error.field) : null
  const findLabel = (name: string) => {
    invalid = findField(name)
    return invalid ? fieldLabel(invalid) : undefined
  }
  if (!showErrorInForm(form, client.errorText(error, findLabel))) client.showError(error)
  else if (invalid) focusInvalid(invalid)
}

const isInvalidLink = ({ type, value }: Field): boolean => type === 'url' && value.trim() !== '' && !webAddress(value)

const isInvalid = (field: Field): boolean =>
  field.willValidate &&
  (!field.validity.valid || isInvalidLink(field) || (isNumberField(field) && numberFault(field) !== null))

/** Adds `https://` to links such as "warung.id". */
function completeLinks(fields: readonly Field[]): void {
  for (const field of fields) if (field.type === 'url') field.value = webAddress(field.value) || field.value
}

/**
 * Returns true if a field is invalid, and then shows the error and focuses the field. Forms without `novalidate` are
 * left to the browser.
 */
export function invalidField(form: HTMLFormElement, toast: (text: string) => void): boolean {
  if (!form.noValidate) return false
  const fields = [...form.elements] as Field[]
  completeLinks(fields)
  const invalid = fields.find(isInvalid)
  if (!invalid) return false
  const text = validationText(invalid)
  if (!showErrorInForm(form, text, () => invalid.isConnected && isInvalid(invalid))) toast(text)
  focusInvalid(invalid)
  return true
}
