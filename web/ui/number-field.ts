import { getLanguage } from '../i18n.ts'

/**
 * Reads typed numbers the same way everywhere. The browser's own number field accepts only the decimal sign of the
 * device's language and drops the other one: a weight of 0,85 became 85. Three digits after a sign are a group in an
 * amount, and grams in a weight, as scales write them. Goods that aren't sold by weight may be either, so their fields
 * are marked `data-goods`, and the language decides. In Indonesian "1.000" straws are a thousand and "12,450" is a fish
 * for the kitchen; in English it's the other way round.
 */

const PLAIN_NUMBER = /^-?(\d+\.?\d*|\.\d+)$/
const GROUP_DIGITS = 3

export const isFraction = (step: unknown): boolean => Number(step || 1) % 1 !== 0

/** Field options for a quantity of any item. */
export const QUANTITY_OPTIONS = { step: 0.001, attrs: { 'data-goods': true } } as const

/** Field options for a number that may be negative: the numeric keyboards of iPhones have no minus. */
export const SIGNED_OPTIONS = { inputmode: 'text' } as const

/** Items that aren't sold by weight are counted in whole pieces. */
export const quantityStep = (byWeight: boolean | undefined): number => (byWeight ? 0.001 : 1)

/**
 * Converts typed text to a plain number: "1.000" is a thousand where digits are grouped, and otherwise one kilo; "0,85"
 * and "0.85" are the same everywhere.
 */
export function plainNumber(typed: string, isGrouped: boolean): string {
  // Phones join two hyphens into a dash.
  const text = typed.replace(/[–—−]/g, '-').replace(/[^\d.,-]/g, '')
  const minus = text.startsWith('-') ? '-' : ''
  const [whole = '', ...rest] = text.replaceAll('-', '').split(/[.,]/)
  const last = rest.pop()
  if (last === undefined) return minus + whole
  const isGroup = (digits: string) => digits.length === GROUP_DIGITS && Number(whole) > 0
  // A sign typed twice is a typing error.
  if (!rest.every(isGroup)) return `${minus}${whole}.${rest.join('')}${last}`
  const wholeDigits = whole + rest.join('')
  return minus + (isGroup(last) && (isGrouped || rest.length > 0) ? wholeDigits + last : `${wholeDigits}.${last}`)
}

export const isNumberField = (target: unknown): target is HTMLInputElement =>
  (target as HTMLElement | null)?.dataset?.number !== undefined

const decimalPlaces = (number: string): number => number.split('.')[1]?.replace(/0+$/, '').length ?? 0

/** True if the field takes thousandths. Otherwise three digits after a sign are a group, even if halves are allowed. */
const hasThousandths = (step: string): boolean => step === 'any' || decimalPlaces(step) >= GROUP_DIGITS

/** Compares digits, since dividing large amounts is inexact. */
const fitsStep = (value: string, step: string): boolean =>
  step === 'any' ||
  (decimalPlaces(value) <= decimalPlaces(step) && (isFraction(step) || Number(value) % Number(step || 1) === 0))

type NumberFault = 'min' | 'max' | 'whole' | 'invalid'

/** Returns what is wrong with the number, by the field's limits. Null if nothing is, or if the field is empty. */
export function numberFault({ value, min, max, step }: HTMLInputElement): NumberFault | null {
  if (!value) return null
  if (!PLAIN_NUMBER.test(value)) return 'invalid'
  const number = Number(value)
  if (min !== '' && number < Number(min)) return 'min'
  if (max !== '' && number > Number(max)) return 'max'
  if (fitsStep(value, step)) return null
  return isFraction(step) || Number.isInteger(number) ? 'invalid' : 'whole'
}

/** True if the typed sign separates groups: the field itself holds a point in its place. */
const groupSignByField = new WeakMap<HTMLInputElement, boolean>()

/** True if three digits after a sign are a group, and false if they are decimals. */
function readsAsGroups(field: HTMLInputElement): boolean {
  const { dataset, step, value } = field
  if (dataset.goods === undefined) return dataset.number === 'money' || !hasThousandths(step)
  // One piece is never written as "1,000".
  return groupSignByField.get(field) || (!isFraction(step) && value.endsWith('000'))
}

/** Replaces typed text with the plain number, and keeps the caret before the same digits. */
function normalizeTyped(field: HTMLInputElement, valueBefore: string): void {
  const { value, selectionEnd } = field
  const separator = value.includes(',') ? ',' : value.split('.').length > valueBefore.split('.').length && '.'
  // A second sign means that both separate groups.
  if (separator)
    groupSignByField.set(field, valueBefore.includes('.') || separator === (getLanguage() === 'en' ? ',' : '.'))
  const plain = plainNumber(value, readsAsGroups(field))
  if (plain === value) return
  const lengthAfterCaret = value.length - (selectionEnd ?? value.length)
  field.value = plain
  const caret = Math.max(0, plain.length - lengthAfterCaret)
  field.setSelectionRange(caret, caret)
}

/** Selects the number of a field that gets the focus, so that typing replaces it. A second tap places the caret. */
function selectOnFocus(page: Document): void {
  let justFocused: EventTarget | null = null
  const select = () => {
    if (isNumberField(justFocused) && justFocused.selectionStart === justFocused.selectionEnd) justFocused.select()
  }
  page.addEventListener('focusin', ({ target }) => {
    justFocused = isNumberField(target) ? target : null
    // The code that sets the focus may also place the caret.
    if (justFocused) queueMicrotask(select)
  })
  page.addEventListener('input', () => {
    justFocused = null
  })
  page.addEventListener('click', ({ target }) => {
    if (!justFocused || target !== justFocused) return
    // Browsers clear the selection after the click event.
    setTimeout(() => {
      select()
      justFocused = null
    })
  })
}

/** The mirror shows the selection itself, because its grouped digits are wider than those of the field. */
function markWhenAllSelected(page: Document): void {
  const field = page.activeElement
  if (!isNumberField(field)) return
  const { value, selectionStart, selectionEnd } = field
  field.toggleAttribute('data-selected', value !== '' && selectionStart === 0 && selectionEnd === value.length)
}

/** Shows how a quantity was read: "12,450" as 12,45, and "1,000" as 1. */
function dropTrailingZeros(field: HTMLInputElement): void {
  if (field.dataset.number !== 'money' && hasThousandths(field.step) && PLAIN_NUMBER.test(field.value)) {
    field.value = String(Number(field.value))
  }
}

/** Must be installed before other listeners, so that all of them read plain numbers. */
export function installNumberFields(page: Document): void {
  let valueBefore = ''
  const rememberValue = ({ target }: Event) => {
    if (isNumberField(target)) valueBefore = target.value
  }
  page.addEventListener('beforeinput', rememberValue, true)
  // Code writes plain numbers.
  const normalize = ({ target, isTrusted }: Event) =>
    isTrusted && isNumberField(target) && normalizeTyped(target, valueBefore)
  page.addEventListener('input', normalize, true)
  page.addEventListener('change', ({ target }) => isNumberField(target) && dropTrailingZeros(target), true)
  page.addEventListener('selectionchange', () => markWhenAllSelected(page))
  selectOnFocus(page)
}
