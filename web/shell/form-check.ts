import type { Client } from '../client/client.ts'
import { formatNumber, type TextKey, t } from '../i18n.ts'
import { formText } from '../ui/forms.ts'
import { isNumberField, numberFault } from '../ui/number-field.ts'
import { webAddress } from '../ui/web-address.ts'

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
  const limit = (name: 'min' | 'max') => formatNumber(Number(element.getAttribute(name)))
  if (element.validity.valueMissing) return t('form.required', { field })
  const fault = isNumberField(element) ? numberFault(element) : null
  if (fault === 'min') return t('form.min', { field, min: limit('min') })
  if (fault === 'max') return t('form.max', { field, max: limit('max') })
  if (fault === 'whole') return t('form.whole', { field })
  return t(isNoLink(element) ? 'form.link' : 'form.invalid', { field })
}

const placeIn = (root: ParentNode) => root.querySelector<HTMLElement>('.modal-error')

/** What each refusal in sight waits for: it goes once its cause is gone. */
const causes = new WeakMap<Element, () => boolean>()

/** Before a form is sent again: what was wrong with it may be right by now. */
export function clearRefusal(form: ParentNode): void {
  const place = placeIn(form)
  if (place) place.hidden = true
}

function watch(place: HTMLElement): void {
  const form = place.closest('form')
  if (!form || causes.has(place)) return
  const check = () => {
    if (!place.hidden && !causes.get(place)?.()) place.hidden = true
  }
  form.addEventListener('input', check)
  form.addEventListener('change', check)
  // An amount or a method may be picked with a button, in the head of its sheet too; whoever answers it runs after this.
  const sheet = form.closest('.modal') ?? form
  sheet.addEventListener('click', ({ target }) => (target as Element).closest('[data-action]') && setTimeout(check))
}

/**
 * Puts a message where the form shows its refusals; false where it has no such place, or has left the screen. It stays
 * while `stands` says so, else until something in the form changes.
 */
export function showInForm(root: ParentNode, text: string, stands: () => boolean = () => false): boolean {
  const place = placeIn(root)
  if (!place?.isConnected) return false
  // On a phone both stand in the place of the title: an older notice would lie over it.
  const notices = place.ownerDocument.getElementById('toasts')?.querySelectorAll('.toast:not(.has-action)')
  for (const notice of notices ?? []) notice.remove()
  place.hidden = false
  place.textContent = text
  place.scrollIntoView({ block: 'nearest' })
  watch(place)
  causes.set(place, stands)
  return true
}

/** A refusal that a screen words itself, about the field of this name. */
export class FieldRefused extends Error {
  readonly field: string
  constructor(field: string, text: string) {
    super(text)
    this.field = field
  }
}

/** What was typed into a field that needs it: a few spaces are nothing. */
export function neededText(form: HTMLFormElement, name: string, missing: TextKey): string {
  const text = formText(form, name)
  if (!text) throw new FieldRefused(name, t(missing))
  return text
}

/** Opens what is folded away, which can't be put right, and brings the field under the finger. */
function leadTo(field: Field): void {
  field.closest('details')?.setAttribute('open', '')
  const isChoice = field.type === 'radio'
  if (isChoice) field.closest('.field, fieldset')?.scrollIntoView({ block: 'center' })
  field.focus({ preventScroll: isChoice })
}

/** Nobody is left without an answer: a form that was closed or drawn anew meanwhile is answered by a notice. */
export function showRefusal(form: ParentNode, error: unknown, client: Pick<Client, 'errorText' | 'showError'>): void {
  const find = (name: string) =>
    form.querySelector<Field>(`[name="${CSS.escape(name)}"], [data-col="${CSS.escape(name)}"]`)
  let refused = error instanceof FieldRefused ? find(error.field) : null
  const nameOf = (name: string) => {
    refused = find(name)
    return refused ? labelOf(refused) : undefined
  }
  if (!showInForm(form, client.errorText(error, nameOf))) client.showError(error)
  else if (refused) leadTo(refused)
}

const isNoLink = ({ type, value }: Field): boolean => type === 'url' && value.trim() !== '' && !webAddress(value)

const isWrong = (field: Field): boolean =>
  field.willValidate &&
  (!field.validity.valid || isNoLink(field) || (isNumberField(field) && numberFault(field) !== null))

/** "warung.id" is a link for whoever types it, and becomes one. */
function completeLinks(fields: readonly Field[]): void {
  for (const field of fields) if (field.type === 'url') field.value = webAddress(field.value) || field.value
}

/** Reports the first field that a form with checks of our own refuses, and leads to it. */
export function invalidField(form: HTMLFormElement, toast: (text: string) => void): boolean {
  if (!form.noValidate) return false
  const fields = [...form.elements] as Field[]
  completeLinks(fields)
  const wrong = fields.find(isWrong)
  if (!wrong) return false
  const text = validationText(wrong)
  if (!showInForm(form, text, () => wrong.isConnected && isWrong(wrong))) toast(text)
  leadTo(wrong)
  return true
}
