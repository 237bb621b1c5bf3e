import { getOrCreate } from '../../shared/core/groups.ts'
import { numberFormat } from '../../shared/core/words.ts'
import { getLanguage, readableDigits } from '../i18n.ts'
import { installDateFields } from './date-field.ts'
import { installNumberFields, isNumberField } from './number-field.ts'
import { installPhoneFields } from './phone-field.ts'
import { setText } from './set-text.ts'

/** Currencies without decimals, for which a phone shows its plain number keys. */
const WHOLE_CURRENCIES = new Set(['IDR', 'JPY', 'KRW', 'VND', 'CLP', 'ISK', 'UGX', 'XAF', 'XOF'])

let currency = (): string => 'IDR'

/** Currency is a function because the owner may change it while the page is open. */
export function configureKit(options: { currency?: (() => string) | undefined }): void {
  if (typeof options.currency === 'function') currency = options.currency
}

export const moneyKeyboard = (): 'numeric' | 'decimal' =>
  WHOLE_CURRENCIES.has(currency() || 'IDR') ? 'numeric' : 'decimal'

const symbols = new Map<string, string>()

function findSymbol(code: string, locale: string): string {
  try {
    const options = { style: 'currency', currency: code, currencyDisplay: 'narrowSymbol' } as const
    const parts = new Intl.NumberFormat(locale, options).formatToParts(0)
    return parts.find((part) => part.type === 'currency')?.value ?? code
  } catch {
    return code
  }
}

export function currencySymbol(code: string | null | undefined = currency()): string {
  const locale = getLanguage() === 'id' ? 'id-ID' : 'en-US'
  return getOrCreate(symbols, `${locale} ${code}`, () => findSymbol(code || 'IDR', locale))
}

const PLAIN_NUMBER = /^(-?)(\d*)(?:(\.)(\d*))?$/

const decimalSign = (language: string): string =>
  numberFormat(language)
    .formatToParts(1.1)
    .find((part) => part.type === 'decimal')?.value ?? '.'

/** Groups digits ("35.000"), exactly at any length. Returns anything but a plain number as typed. */
export function groupDigits(value: unknown, language: string = getLanguage()): string {
  const text = String(value ?? '').trim()
  const [, minus = '', whole = '', point, decimals = ''] = PLAIN_NUMBER.exec(text) ?? []
  if (!whole && !point) return text
  const groups = readableDigits(numberFormat(language).format(BigInt(whole)))
  return minus + groups + (point ? decimalSign(language) + decimals : '')
}

/** The text of the mirror over a number field. */
export const readableNumber = (value: string, money: boolean): string =>
  money ? groupDigits(value) : value.replace('.', decimalSign(getLanguage()))

/** Updates the mirror; the field itself keeps the plain number. */
export function syncMoneyField(input: HTMLInputElement): void {
  const mirror = input.parentElement?.querySelector('.tf-mirror')
  if (!mirror) return
  setText(mirror, readableNumber(input.value, input.dataset.number === 'money'))
}

const installed = new WeakSet<Document>()

/** Handles the page's number, date and phone fields. Also updates mirrors when code sets a field's value. */
export function installKit(page: Document | undefined = globalThis.document): void {
  if (!page || installed.has(page)) return
  installed.add(page)
  installDateFields(page)
  installNumberFields(page)
  installPhoneFields(page)
  page.addEventListener('input', ({ target }) => isNumberField(target) && syncMoneyField(target), true)

  const inputs = page.defaultView?.HTMLInputElement.prototype
  const value = inputs && Object.getOwnPropertyDescriptor(inputs, 'value')
  if (!value?.set || !value.configurable) return
  const setValue = value.set
  Object.defineProperty(inputs, 'value', {
    ...value,
    set(this: HTMLInputElement, text: string) {
      setValue.call(this, text)
      if (isNumberField(this)) syncMoneyField(this)
    },
  })
}
