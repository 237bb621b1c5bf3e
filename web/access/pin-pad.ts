import { codeOf } from '../device/failure.ts'
import { t } from '../i18n.ts'
import { selectOptions } from '../ui/fields.ts'
import { attributes, type Content, fill, html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { initialsOf } from '../ui/kit.ts'

/** Who is it, and their PIN: the same pad wherever a PIN is asked. */

const LONGEST_PIN = 8
export const PIN_PATTERN = /^[0-9]{4,8}$/
const FEWEST_DOTS = 4
const DIGIT_KEYS = ['1', '2', '3', '4', '5', '6', '7', '8', '9']

interface PadPerson {
  id: string
  name: string
  role?: string | undefined
}

interface PinPadOptions {
  staff?: readonly PadPerson[]
  selected?: string | undefined
  staffField?: string
  pinField?: string
  submitLabel?: string
  roleName?(role: string): string
  /** Stands between the people and the keys. */
  between?: Content
}

/** "S" for staff when there is no name to take letters from. */
export const initials = (name: string | null | undefined): string => initialsOf(name?.trim() || 'S')

export function pinDots(typed: number): Markup {
  const places = Math.max(FEWEST_DOTS, Math.min(LONGEST_PIN, typed))
  return html`${Array.from({ length: places }, (_, at) => (at < typed ? html`<i class="on"></i>` : html`<i></i>`))}`
}

export function pinPadHtml(options: PinPadOptions = {}): Markup {
  const { staff = [], staffField = 'staffId', pinField = 'pin', roleName = (role) => role, between } = options
  const selected = staff.find(({ id }) => id === options.selected)?.id
  const people = staff.map(({ id, name, role }) => {
    const on = id === selected
    const own = attributes({ 'data-pin-person': id, 'aria-checked': String(on) })
    return html`<button type="button" class="person${on && ' active'}" role="radio" ${own}><span class="avatar" aria-hidden="true">${initials(name)}</span><span class="person-name">${name}</span>${role && html`<small>${roleName(role)}</small>`}</button>`
  })
  const digit = (key: string) => html`<button type="button" data-pin-key="${key}">${key}</button>`
  const fieldId = `field-${pinField}`
  return html`<div class="pin-pad" data-pin-pad>
    <div class="people" role="radiogroup" aria-label="${t('pin.staff')}">${people}</div>
    <select name="${staffField}" data-pin-staff tabindex="-1" aria-hidden="true" hidden><option value=""></option>${selectOptions(staff, selected)}</select>
    ${between}
    <div class="pin-entry"><label for="${fieldId}">${t('pin.pin')}</label><input id="${fieldId}" name="${pinField}" type="password" inputmode="none" autocomplete="off" maxlength="${LONGEST_PIN}" required data-pin-input><span class="pin-dots" data-typed="0" aria-hidden="true">${pinDots(0)}</span></div>
    <div class="pin-keys" role="group" aria-label="${t('pin.keypad')}">
      ${DIGIT_KEYS.map(digit)}
      <button type="button" class="pin-quiet" data-pin-key="erase" aria-label="${t('pin.erase')}">${uiIcon('backspace')}</button>
      ${digit('0')}
      <button type="submit" class="pin-confirm" data-pin-confirm aria-label="${options.submitLabel ?? t('pin.ok')}">${uiIcon('check')}</button>
    </div>
  </div>`
}

const chooserOf = (pad: Element) => pad.querySelector<HTMLSelectElement>('[data-pin-staff]')
const fieldOf = (pad: Element) => pad.querySelector<HTMLInputElement>('[data-pin-input]')

/** Shows on the pad what its fields hold. */
export function syncPinPad(pad: Element | null | undefined): void {
  if (!pad) return
  const chosen = chooserOf(pad)?.value ?? ''
  const pin = fieldOf(pad)?.value ?? ''
  for (const person of pad.querySelectorAll<HTMLElement>('[data-pin-person]')) {
    const on = person.dataset.pinPerson === chosen
    person.classList.toggle('active', on)
    person.setAttribute('aria-checked', String(on))
  }
  pad.querySelector('[data-pin-confirm]')?.classList.toggle('ready', chosen !== '' && PIN_PATTERN.test(pin))
  const dots = pad.querySelector<HTMLElement>('.pin-dots')
  if (!dots || dots.dataset.typed === String(pin.length)) return
  dots.dataset.typed = String(pin.length)
  fill(dots, pinDots(pin.length))
}

function choosePerson(pad: Element, id: string): void {
  const chooser = chooserOf(pad)
  if (chooser && chooser.value !== id) {
    chooser.value = id
    chooser.dispatchEvent(new Event('change', { bubbles: true }))
  }
  syncPinPad(pad)
  fieldOf(pad)?.focus({ preventScroll: true })
}

function pressKey(pad: Element, key: string): void {
  const field = fieldOf(pad)
  if (!field) return
  if (key === 'erase') field.value = field.value.slice(0, -1)
  else if (field.value.length < LONGEST_PIN) field.value += key
  field.dispatchEvent(new Event('input', { bubbles: true }))
  field.focus({ preventScroll: true })
}

/** A refused PIN is typed again; one that was only too short is finished. */
export function retryPin(form: Element, error: unknown): void {
  const entry = form.querySelector<HTMLElement>('.pin-entry')
  const field = form.querySelector<HTMLInputElement>('[data-pin-input]')
  if (field && codeOf(error) !== 'PIN_INPUT') field.value = ''
  syncPinPad(form.querySelector('[data-pin-pad]'))
  if (!entry) return
  entry.classList.remove('is-wrong')
  // Reading the layout lets the same shake start again.
  entry.classList.toggle('is-wrong', entry.offsetWidth > 0 && codeOf(error) === 'INVALID_PIN')
}

const installed = new WeakSet<Document>()

/** Listens once for every pad that the page ever shows. */
export function installPinPad(page: Document = document): void {
  if (installed.has(page)) return
  installed.add(page)
  const padOf = (element: Element) => element.closest('[data-pin-pad]')

  page.addEventListener('click', ({ target }) => {
    const button = (target as Element).closest?.<HTMLElement>('[data-pin-person], [data-pin-key]')
    const pad = button && padOf(button)
    if (!pad) return
    const { pinPerson, pinKey } = button.dataset
    if (pinKey) pressKey(pad, pinKey)
    else choosePerson(pad, pinPerson ?? '')
  })
  page.addEventListener('input', ({ target }) => {
    const field = target as HTMLInputElement
    if (!field.matches?.('[data-pin-input]')) return
    const digits = field.value.replace(/[^0-9]/g, '').slice(0, LONGEST_PIN)
    if (digits !== field.value) field.value = digits
    syncPinPad(padOf(field))
  })
  page.addEventListener('change', ({ target }) => {
    const chooser = target as Element
    if (chooser.matches?.('[data-pin-staff]')) syncPinPad(padOf(chooser))
  })
}
