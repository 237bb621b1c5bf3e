/*
 * Draws the PIN pad as markup and keeps it working through listeners on the whole document. The
 * pad's state lives in its form fields: a hidden select for the member and a password input for
 * the PIN. Clicks change those fields and send change or input events, whose listeners call
 * syncPinPad to bring the highlighted member, the dots and the confirm button in line.
 * installPinPad must have run on the document before a pad reacts to clicks.
 */
import { codeOf } from '../device/failure.ts'
import { t } from '../i18n.ts'
import { selectOptions } from '../ui/fields.ts'
import { attributes, type Content, fill, html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { initialsOf } from '../ui/kit.ts'

/** The pad on which members choose their name and type their PIN. */

const MAX_PIN_LENGTH = 8
/**
 * The upper bound must match MAX_PIN_LENGTH, which limits what can be entered.
 */
export const PIN_PATTERN = /^[0-9]{4,8}$/
const MIN_DOTS = 4
const DIGIT_KEYS = ['1', '2', '3', '4', '5', '6', '7', '8', '9']

interface PinPadMember {
  id: string
  name: string
  role?: string | undefined
}

interface PinPadOptions {
  staff?: readonly PinPadMember[]
  selected?: string | undefined
  staffField?: string
  pinField?: string
  submitLabel?: string
  roleName?(role: string): string
  /** Shown between the members and the keys. */
  between?: Content
}

/** "S" for staff if the name is empty. */
export const initials = (name: string | null | undefined): string => initialsOf(name?.trim() || 'S')

/**
 * Draws between 4 and 8 dots, with the typed ones on: 3 digits give 4 dots with three on, 6 digits
 * give 6 dots, all on.
 */
export function pinDots(typedCount: number): Markup {
  const dotCount = Math.max(MIN_DOTS, Math.min(MAX_PIN_LENGTH, typedCount))
  return html`${Array.from({ length: dotCount }, (_, index) => (index < typedCount ? html`<i class="on"></i>` : html`<i></i>`))}`
}

export function pinPadHtml(options: PinPadOptions = {}): Markup {
  const { staff = [], staffField = 'staffId', pinField = 'pin', roleName = (role) => role, between } = options
  // Looked up in the list so that an id of somebody who isn't on the pad selects nobody.
  const selected = staff.find(({ id }) => id === options.selected)?.id
  const people = staff.map(({ id, name, role }) => {
    const isSelected = id === selected
    const attrs = attributes({ 'data-pin-person': id, 'aria-checked': String(isSelected) })
    return html`<button type="button" class="person${isSelected && ' active'}" role="radio" ${attrs}><span class="avatar" aria-hidden="true">${initials(name)}</span><span>${name}</span>${role && html`<small>${roleName(role)}</small>`}</button>`
  })
  const digitKey = (key: string) => html`<button type="button" data-pin-key="${key}">${key}</button>`
  const fieldId = `field-${pinField}`
  // The hidden select puts the chosen id among the form's values, and inputmode "none" keeps the
  // on-screen keyboard away because the pad has its own keys. The confirm key is a submit button,
  // so the pad has to stand inside a form.
  return html`<div class="pin-pad" data-pin-pad>
    <div class="people" role="radiogroup" aria-label="${t('pin.staff')}">${people}</div>
    <select name="${staffField}" data-pin-staff tabindex="-1" aria-hidden="true" hidden><option value=""></option>${selectOptions(staff, selected)}</select>
    ${between}
    <div class="pin-entry"><label for="${fieldId}">${t('pin.pin')}</label><input id="${fieldId}" name="${pinField}" type="password" inputmode="none" autocomplete="off" maxlength="${MAX_PIN_LENGTH}" required data-pin-input><span class="pin-dots" data-typed="0" aria-hidden="true">${pinDots(0)}</span></div>
    <div class="pin-keys" role="group" aria-label="${t('pin.keypad')}">
      ${DIGIT_KEYS.map(digitKey)}
      <button type="button" class="pin-quiet" data-pin-key="erase" aria-label="${t('pin.erase')}">${uiIcon('backspace')}</button>
      ${digitKey('0')}
      <button type="submit" data-pin-confirm aria-label="${options.submitLabel ?? t('pin.ok')}">${uiIcon('check')}</button>
    </div>
  </div>`
}

const staffSelect = (pad: Element) => pad.querySelector<HTMLSelectElement>('[data-pin-staff]')
const pinInput = (pad: Element) => pad.querySelector<HTMLInputElement>('[data-pin-input]')

/** Updates the selected member and the dots to match the pad's fields. */
export function syncPinPad(pad: Element | null | undefined): void {
  if (!pad) return
  const selectedId = staffSelect(pad)?.value ?? ''
  const pin = pinInput(pad)?.value ?? ''
  for (const person of pad.querySelectorAll<HTMLElement>('[data-pin-person]')) {
    const isSelected = person.dataset.pinPerson === selectedId
    person.classList.toggle('active', isSelected)
    person.setAttribute('aria-checked', String(isSelected))
  }
  // "ready" is only a class: the button can still be pressed with an incomplete PIN.
  pad.querySelector('[data-pin-confirm]')?.classList.toggle('ready', selectedId !== '' && PIN_PATTERN.test(pin))
  const dots = pad.querySelector<HTMLElement>('.pin-dots')
  // The dots depend only on the length, so they are redrawn only when it differs from the one
  // noted in data-typed.
  if (!dots || dots.dataset.typed === String(pin.length)) return
  dots.dataset.typed = String(pin.length)
  fill(dots, pinDots(pin.length))
}

function selectMember(pad: Element, id: string): void {
  const select = staffSelect(pad)
  if (select && select.value !== id) {
    select.value = id
    // Setting a select's value from script fires no event, so one is sent for listeners further up
    // the page.
    select.dispatchEvent(new Event('change', { bubbles: true }))
  }
  // Needed even after the event above, since none is sent when the member was already selected.
  syncPinPad(pad)
  pinInput(pad)?.focus({ preventScroll: true })
}

function pressKey(pad: Element, key: string): void {
  const field = pinInput(pad)
  if (!field) return
  // The length is checked here because maxlength limits what a user types, not values set by
  // script. Erasing an empty field leaves it empty.
  if (key === 'erase') field.value = field.value.slice(0, -1)
  else if (field.value.length < MAX_PIN_LENGTH) field.value += key
  // Has the page's input listener update the dots, as it does for typed digits.
  field.dispatchEvent(new Event('input', { bubbles: true }))
  field.focus({ preventScroll: true })
}

/** Clears a refused PIN, and shakes the field if it was wrong. Keeps a PIN that was only incomplete. */
export function resetPinEntry(form: Element, error: unknown): void {
  const entry = form.querySelector<HTMLElement>('.pin-entry')
  const field = form.querySelector<HTMLInputElement>('[data-pin-input]')
  if (field && codeOf(error) !== 'PIN_INPUT') field.value = ''
  // Clearing the field from script sends no input event, so the dots would otherwise still show
  // the old PIN.
  syncPinPad(form.querySelector('[data-pin-pad]'))
  if (!entry) return
  entry.classList.remove('is-wrong')
  // Reading the layout restarts the shake animation.
  entry.classList.toggle('is-wrong', entry.offsetWidth > 0 && codeOf(error) === 'INVALID_PIN')
}

/**
 * Holds documents weakly, so remembering one doesn't keep it in memory.
 */
const installedPages = new WeakSet<Document>()

/** Handles events of all pads on the page, including later ones. Does nothing if called again. */
export function installPinPad(page: Document = document): void {
  if (installedPages.has(page)) return
  installedPages.add(page)
  const closestPad = (element: Element) => element.closest('[data-pin-pad]')

  page.addEventListener('click', ({ target }) => {
    // The optional call covers targets without a closest method, such as the document itself.
    const button = (target as Element).closest?.<HTMLElement>('[data-pin-person], [data-pin-key]')
    const pad = button && closestPad(button)
    if (!pad) return
    const { pinPerson, pinKey } = button.dataset
    // The key "0" is a non-empty string and therefore truthy, so it counts as a key press like the
    // others.
    if (pinKey) pressKey(pad, pinKey)
    else selectMember(pad, pinPerson ?? '')
  })
  page.addEventListener('input', ({ target }) => {
    const field = target as HTMLInputElement
    if (!field.matches?.('[data-pin-input]')) return
    // Cleans typed and pasted text alike: "12a4" becomes "124", and digits after the eighth are
    // dropped. Writing the value back fires no new input event, so this can't loop.
    const digits = field.value.replace(/[^0-9]/g, '').slice(0, MAX_PIN_LENGTH)
    if (digits !== field.value) field.value = digits
    syncPinPad(closestPad(field))
  })
  page.addEventListener('change', ({ target }) => {
    const select = target as Element
    if (select.matches?.('[data-pin-staff]')) syncPinPad(closestPad(select))
  })
}
