import { getLanguage } from '../i18n.ts'

/**
 * What people type into a number field, read in one way. The browser's own number field takes the decimal sign of the
 * device's language only, and drops the other one: a weight of 0,85 became 85.
 *
 * Three digits after a sign are a group in an amount, and grams in a weight, as scales write them. Goods that aren't sold
 * by weight may be either, so their fields say `data-goods`: there the language decides. In Indonesian "1.000" straws are
 * a thousand, and "12,450" is a fish for the kitchen; in English it's the other way round.
 */

/** Leaves one decimal sign, a point. */
const PLAIN = /^-?(\d+\.?\d*|\.\d+)$/
const GROUP = 3

export const isFraction = (step: unknown): boolean => Number(step || 1) % 1 !== 0

/** For a quantity of whatever goods. */
export const OF_GOODS = { step: 0.001, attrs: { 'data-goods': true } } as const

/** Nobody counts half a shirt. */
export const countStep = (byWeight: boolean | undefined): number => (byWeight ? 0.001 : 1)

/**
 * The plain number that somebody typed as they write it: "1.000" is a thousand where digits are grouped, and one kilo
 * where they aren't; "0,85" and "0.85" are the same everywhere.
 */
export function plainNumber(typed: string, grouped: boolean): string {
  const text = typed.replace(/[^\d.,-]/g, '')
  const minus = text.startsWith('-') ? '-' : ''
  const [whole = '', ...rest] = text.replaceAll('-', '').split(/[.,]/)
  const last = rest.pop()
  if (last === undefined) return minus + whole
  const isGroup = (digits: string) => digits.length === GROUP && Number(whole) > 0
  // A sign typed twice is a slip of the finger.
  if (!rest.every(isGroup)) return `${minus}${whole}.${rest.join('')}${last}`
  const groups = whole + rest.join('')
  return minus + (isGroup(last) && (grouped || rest.length > 0) ? groups + last : `${groups}.${last}`)
}

export const isNumberField = (target: unknown): target is HTMLInputElement =>
  (target as HTMLElement | null)?.dataset?.number !== undefined

const places = (number: string): number => number.split('.')[1]?.replace(/0+$/, '').length ?? 0

/** Without them, three digits after a sign are a group also where halves are allowed. */
const hasThousandths = (step: string): boolean => step === 'any' || places(step) >= GROUP

/** By its digits: a division would find faults in large amounts. */
const fitsStep = (value: string, step: string): boolean =>
  step === 'any' || (places(value) <= places(step) && (isFraction(step) || Number(value) % Number(step || 1) === 0))

type NumberFault = 'min' | 'max' | 'whole' | 'invalid'

/** What is wrong with the number in a field, by the limits on it; an empty one is no number yet. */
export function numberFault({ value, min, max, step }: HTMLInputElement): NumberFault | null {
  if (!value) return null
  if (!PLAIN.test(value)) return 'invalid'
  const number = Number(value)
  if (min !== '' && number < Number(min)) return 'min'
  if (max !== '' && number > Number(max)) return 'max'
  if (fitsStep(value, step)) return null
  return isFraction(step) || Number.isInteger(number) ? 'invalid' : 'whole'
}

/** Whether the sign that somebody typed there groups: the field itself holds a point in its place. */
const groups = new WeakMap<HTMLInputElement, boolean>()

function isGrouped(field: HTMLInputElement): boolean {
  const { dataset, step, value } = field
  if (dataset.goods === undefined) return dataset.number === 'money' || !hasThousandths(step)
  // Of pieces, nobody writes one as "1,000".
  return groups.get(field) || (!isFraction(step) && value.endsWith('000'))
}

/** Writes the plain number in place of what was typed, and leaves the caret before the same digits. */
function readTyped(field: HTMLInputElement, before: string): void {
  const { value, selectionEnd } = field
  const sign = value.includes(',') ? ',' : value.split('.').length > before.split('.').length && '.'
  // No number has two decimal signs.
  if (sign) groups.set(field, before.includes('.') || sign === (getLanguage() === 'en' ? ',' : '.'))
  const plain = plainNumber(value, isGrouped(field))
  if (plain === value) return
  const behind = value.length - (selectionEnd ?? value.length)
  field.value = plain
  const caret = Math.max(0, plain.length - behind)
  field.setSelectionRange(caret, caret)
}

/** The next key replaces the number in a field that was just reached; a second tap places the caret. */
function selectReached(page: Document): void {
  let fresh: EventTarget | null = null
  const select = () => {
    if (isNumberField(fresh) && fresh.selectionStart === fresh.selectionEnd) fresh.select()
  }
  page.addEventListener('focusin', ({ target }) => {
    fresh = isNumberField(target) ? target : null
    // Whoever gives the focus may place the caret too.
    if (fresh) queueMicrotask(select)
  })
  page.addEventListener('input', () => {
    fresh = null
  })
  page.addEventListener('click', ({ target }) => {
    if (!fresh || target !== fresh) return
    // A browser drops the selection for a tap only after it has reported the tap.
    setTimeout(() => {
      select()
      fresh = null
    })
  })
}

/** The digits that lie over a field show that all of them are selected; their groups make them wider than its own. */
function markSelected(page: Document): void {
  const field = page.activeElement
  if (!isNumberField(field)) return
  const { value, selectionStart, selectionEnd } = field
  field.toggleAttribute('data-selected', value !== '' && selectionStart === 0 && selectionEnd === value.length)
}

/** Whoever leaves a quantity reads what it is: "12,450" as 12,45, and "1,000" as 1. */
function dropZeros(field: HTMLInputElement): void {
  if (field.dataset.number !== 'money' && hasThousandths(field.step) && PLAIN.test(field.value)) {
    field.value = String(Number(field.value))
  }
}

/** Runs before any other listener, so that all of them read a plain number. */
export function installNumberFields(page: Document): void {
  let before = ''
  const about = ({ target }: Event) => {
    if (isNumberField(target)) before = target.value
  }
  page.addEventListener('beforeinput', about, true)
  // What the code writes is plain already.
  const read = ({ target, isTrusted }: Event) => isTrusted && isNumberField(target) && readTyped(target, before)
  page.addEventListener('input', read, true)
  page.addEventListener('change', ({ target }) => isNumberField(target) && dropZeros(target), true)
  page.addEventListener('selectionchange', () => markSelected(page))
  selectReached(page)
}
