import { formatNumber, t } from '../i18n.ts'

/** One message for a field that a form refuses, in the page's language and naming the field as its label does. */

type Field = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement

function labelOf(field: Field): string {
  const named = field.id && field.ownerDocument.querySelector(`label[for="${CSS.escape(field.id)}"]`)?.textContent
  const label =
    named || field.getAttribute('aria-label') || field.closest('.field')?.querySelector('label')?.textContent
  return label?.trim() || t('form.thisField')
}

export function validationText(element: Field): string {
  const field = labelOf(element)
  const { valueMissing, rangeUnderflow, rangeOverflow } = element.validity
  const limit = (name: 'min' | 'max') => formatNumber(Number(element.getAttribute(name)))
  if (valueMissing) return t('form.required', { field })
  if (rangeUnderflow) return t('form.min', { field, min: limit('min') })
  if (rangeOverflow) return t('form.max', { field, max: limit('max') })
  return t('form.invalid', { field })
}

/** Puts a message where the open form shows its refusals; false where it has no such place. */
export function showInForm(root: ParentNode, text: string): boolean {
  const place = root.querySelector<HTMLElement>('#modal-error, #staff-login-error')
  if (!place) return false
  place.hidden = false
  place.textContent = text
  place.scrollIntoView({ block: 'nearest' })
  return true
}

/** Reports the first field that a form with checks of our own refuses. */
export function invalidField(form: HTMLFormElement, toast: (text: string) => void): boolean {
  if (!form.noValidate) return false
  const fields = [...form.elements] as Field[]
  const wrong = fields.find((field) => field.willValidate && !field.validity.valid)
  if (!wrong) return false
  const text = validationText(wrong)
  if (!showInForm(form, text)) toast(text)
  if (wrong.type !== 'radio') wrong.focus()
  return true
}
