import type { Client } from '../app/client.ts'
import { formatNumber, t } from '../i18n.ts'

/** Why a form is refused: said in the form itself, in the page's language, and naming a field as its label does. */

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

const placeIn = (root: ParentNode) => root.querySelector<HTMLElement>('.modal-error')

/** Before a form is sent again: what was wrong with it may be right by now. */
export function clearRefusal(form: ParentNode): void {
  const place = placeIn(form)
  if (place) place.hidden = true
}

/** Puts a message where the form shows its refusals; false where it has no such place, or has left the screen. */
export function showInForm(root: ParentNode, text: string): boolean {
  const place = placeIn(root)
  if (!place?.isConnected) return false
  place.hidden = false
  place.textContent = text
  place.scrollIntoView({ block: 'nearest' })
  return true
}

/** Nobody is left without an answer: a form that was closed or drawn anew meanwhile is answered by a notice. */
export function showRefusal(form: ParentNode, error: unknown, client: Pick<Client, 'errorText' | 'showError'>): void {
  if (!showInForm(form, client.errorText(error))) client.showError(error)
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
