/**
 * What people type into a number field, read in one way. The browser's own number field takes the decimal sign of the
 * device's language only, and drops the other one: a weight of 0,85 became 85.
 */

/** Leaves one decimal sign, a point. */
const PLAIN = /^-?(\d+\.?\d*|\.\d+)$/
const GROUP = 3

/** Money and pieces have no thousandths: there, three digits after a sign are a group. */
export const isFraction = (step: unknown): boolean => Number(step || 1) % 1 !== 0

/** What is weighed has thousandths; nobody counts half a shirt, nor types 1.000 of them as one. */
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

export type NumberFault = 'min' | 'max' | 'whole' | 'invalid'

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

/** Writes the plain number in place of what was typed, and leaves the caret before the same digits. */
function readTyped(field: HTMLInputElement): void {
  const { value, selectionEnd } = field
  field.dataset.typed = value
  const plain = plainNumber(value, field.dataset.number === 'money' || !hasThousandths(field.step))
  if (plain === value) return
  const behind = value.length - (selectionEnd ?? value.length)
  field.value = plain
  const caret = Math.max(0, plain.length - behind)
  field.setSelectionRange(caret, caret)
}

/** Goods turn out to be weighed after their count was typed: "8,250" is eight kilos then, and no longer eight thousand. */
export function readAgain(field: HTMLInputElement, step: number): void {
  const { typed } = field.dataset
  const untouched = typed !== undefined && plainNumber(typed, !hasThousandths(field.step)) === field.value
  field.step = String(step)
  if (!untouched) return
  field.value = typed
  field.dispatchEvent(new Event('input', { bubbles: true }))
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

/** Runs before any other listener, so that all of them read a plain number. */
export function installNumberFields(page: Document): void {
  page.addEventListener('input', ({ target }) => isNumberField(target) && readTyped(target), true)
  page.addEventListener('selectionchange', () => markSelected(page))
  selectReached(page)
}
