import { getLanguage, localeOf, readableDigits } from '../i18n.ts'

/** Their amounts have no decimals, so a phone shows its plain number keys. */
const WHOLE_CURRENCIES = new Set(['IDR', 'JPY', 'KRW', 'VND', 'CLP', 'ISK', 'UGX', 'XAF', 'XOF'])

let currency = (): string => 'IDR'

/** The shop's currency is read at every money field, since the owner may change it while the page is open. */
export function configureKit(options: { currency?: (() => string) | undefined }): void {
  if (typeof options.currency === 'function') currency = options.currency
}

export const moneyKeyboard = (): 'numeric' | 'decimal' =>
  WHOLE_CURRENCIES.has(currency() || 'IDR') ? 'numeric' : 'decimal'

export function currencySymbol(code: string | null | undefined = currency()): string {
  const locale = getLanguage() === 'id' ? 'id-ID' : 'en-US'
  const options = { style: 'currency', currency: code || 'IDR', currencyDisplay: 'narrowSymbol' } as const
  try {
    const parts = new Intl.NumberFormat(locale, options).formatToParts(0)
    return parts.find((part) => part.type === 'currency')?.value ?? options.currency
  } catch {
    return code ?? ''
  }
}

const PLAIN_NUMBER = /^(-?)(\d*)(?:(\.)(\d*))?$/

/** Digits as people read them ("35.000"), exact at any length; what is no plain number comes back as typed. */
export function groupDigits(value: unknown, language: string = getLanguage()): string {
  const text = String(value ?? '').trim()
  const [, minus = '', whole = '', point, decimals = ''] = PLAIN_NUMBER.exec(text) ?? []
  if (!whole && !point) return text
  const format = new Intl.NumberFormat(localeOf(language))
  const comma = format.formatToParts(1.1).find((part) => part.type === 'decimal')?.value ?? '.'
  return minus + readableDigits(format.format(BigInt(whole))) + (point ? comma + decimals : '')
}

/** Redraws the grouped digits that lie over a money input; the input itself keeps the plain number. */
export function syncMoneyField(input: HTMLInputElement): void {
  const mirror = input.parentElement?.querySelector('.tf-mirror')
  if (!mirror) return
  const unreadable = input.validity.badInput
  input.closest('.field')?.classList.toggle('tf-raw', unreadable)
  const shown = unreadable ? '' : groupDigits(input.value)
  if (mirror.textContent !== shown) mirror.textContent = shown
}

const isLive = (target: unknown): target is HTMLInputElement =>
  target instanceof Element && target.classList.contains('tf-live-input')

/** Who types "200.000" as it is read means that, and not the 200 that a number field makes of it. */
function dropSeparator(event: InputEvent): void {
  const { target, data } = event
  if (isLive(target) && target.inputMode === 'numeric' && (data === '.' || data === ',')) event.preventDefault()
}

const installed = new WeakSet<Document>()

/** Keeps every money field's grouped digits in step with its value, whether a person or the code writes it. */
export function installKit(page: Document | undefined = globalThis.document): void {
  if (!page || installed.has(page)) return
  installed.add(page)
  page.addEventListener('input', ({ target }) => isLive(target) && syncMoneyField(target), true)
  page.addEventListener('beforeinput', dropSeparator, true)

  const inputs = page.defaultView?.HTMLInputElement.prototype
  const value = inputs && Object.getOwnPropertyDescriptor(inputs, 'value')
  if (!value?.set || !value.configurable) return
  const write = value.set
  Object.defineProperty(inputs, 'value', {
    ...value,
    set(this: HTMLInputElement, text: string) {
      write.call(this, text)
      if (isLive(this)) syncMoneyField(this)
    },
  })
}
