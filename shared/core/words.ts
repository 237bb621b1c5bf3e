import { getOrCreate } from './groups.ts'
import type { Text, TextRow } from './texts.ts'
import { DEFAULT_TIME_ZONE } from './time.ts'

/** Formats texts, amounts and times in each language, for screens and for what the shop server sends. */

export type Language = keyof TextRow

/**
 * Uses Indonesian conventions for English. Older tablets don't know that locale, and would fall back to American dates.
 */
const ENGLISH = new Intl.DateTimeFormat('en-ID').resolvedOptions().locale === 'en-ID' ? 'en-ID' : 'en-GB'

export const LOCALES: Readonly<Record<Language, string>> = { id: 'id-ID', en: ENGLISH, fr: 'fr-FR' }

export const FALLBACK_LANGUAGE: Language = 'en'
const NO_VALUE = '—'

/** Values for the placeholders of a text. Amounts and dates are already formatted. */
export type TextParams = Readonly<Record<string, string | number | boolean | null | undefined>>

export const isLanguage = (value: unknown): value is Language =>
  typeof value === 'string' && Object.hasOwn(LOCALES, value)

export const localeOf = (language: string): string => LOCALES[isLanguage(language) ? language : FALLBACK_LANGUAGE]

// Cached, since creating a formatter is slow, and a till formats hundreds of amounts at a tap.
const pluralRules = new Map<string, Intl.PluralRules>()
const numberFormats = new Map<string, Intl.NumberFormat>()
const dateFormats = new Map<string, Intl.DateTimeFormat>()

/** A formatted count such as "1.000" is a thousand, not 1. */
const GROUPED_DIGITS = /^\d{1,3}(\.\d{3})+$/

function pluralCategory(language: Language, count: unknown): Intl.LDMLPluralRule {
  const number = count == null || GROUPED_DIGITS.test(String(count)) ? Number.NaN : Number(count)
  if (!Number.isFinite(number)) return 'other'
  return getOrCreate(pluralRules, language, () => new Intl.PluralRules(LOCALES[language])).select(number)
}

/**
 * Formats counts and fractions: unformatted, 1.234 kg would read as over a thousand. Other whole numbers may be a year
 * or a code, and stay as they are.
 */
const formatParam = (name: string, value: unknown, language: string) =>
  typeof value === 'number' && (name === 'count' || !Number.isInteger(value))
    ? formatNumber(value, language)
    : String(value)

/** Chooses the plural form for `params.count`. */
export function selectPluralForm(text: Text | undefined, language: Language, params: TextParams): string | undefined {
  if (text === undefined || typeof text === 'string') return text
  const forms: Partial<Record<Intl.LDMLPluralRule, string>> = text
  return forms[pluralCategory(language, params.count)] ?? forms.other
}

export const fillPlaceholders = (text: string, params: TextParams, language: string): string =>
  text.replace(/\{(\w+)\}/g, (placeholder, name) => formatParam(name, params[name] ?? placeholder, language))

type Amount = number | string | null | undefined

/** Formats plain numbers if no currency is given. */
export function numberFormat(language: string, currency = ''): Intl.NumberFormat {
  const options: Intl.NumberFormatOptions = currency ? { style: 'currency', currency, maximumFractionDigits: 0 } : {}
  // In English too, amounts look as on the price tags.
  const locale = localeOf(language)
  const make = () => new Intl.NumberFormat(locale === ENGLISH ? LOCALES.id : locale, options)
  return getOrCreate(numberFormats, `${language}|${currency}`, make)
}

/** French groups digits with a thin space, which the screen's font hardly shows and text printers lack. */
export const readableDigits = (digits: string) => digits.replaceAll('\u202f', '\u00a0')

export const formatMoney = (value: Amount, currency: string | null | undefined, language: string): string =>
  readableDigits(numberFormat(language, currency || 'IDR').format(Number(value || 0)))

/** As wide as a plus. */
export const MINUS = '−'

/** Always shows the sign, except for 0. */
export function signedMoney(amount: number, money: (amount: number) => string): string {
  if (!amount) return money(0)
  return (amount > 0 ? '+' : MINUS) + money(Math.abs(amount))
}

export const formatNumber = (value: Amount, language: string): string =>
  readableDigits(numberFormat(language).format(Number(value || 0)))

/** Short dates have two digits, since many of them are side by side. */
export const DAY_MONTH = { day: '2-digit', month: 'short' } as const
export const DAY_MONTH_YEAR = { ...DAY_MONTH, year: 'numeric' } as const
export const SHORT_DATE: Intl.DateTimeFormatOptions = { ...DAY_MONTH, hour: '2-digit', minute: '2-digit' }

function dateFormat(language: string, options: Intl.DateTimeFormatOptions): Intl.DateTimeFormat {
  const key = `${language} ${options === SHORT_DATE ? '' : JSON.stringify(options)}`
  const make = () => new Intl.DateTimeFormat(localeOf(language), { timeZone: DEFAULT_TIME_ZONE, ...options })
  return getOrCreate(dateFormats, key, make)
}

/**
 * Formats an ISO instant or milliseconds in the shop's time zone, which is ahead of UTC, so that a day without a time
 * stays that day. Invalid instants show a dash.
 */
export function formatDate(
  instant: string | number | Date | null | undefined,
  options: Intl.DateTimeFormatOptions,
  language: string,
): string {
  const date = new Date(instant || Number.NaN)
  if (Number.isNaN(date.getTime())) return NO_VALUE
  return dateFormat(language, options).format(date)
}
