import type { Text, TextRow } from './texts.ts'
import { DEFAULT_TIME_ZONE } from './time.ts'

/** How texts, amounts and times are written in each language: on every screen, and in what the shop server sends. */

export type Language = keyof TextRow

/** English is read here by people in Indonesia. Older tablets don't know theirs, and would write times as in America. */
const ENGLISH = new Intl.DateTimeFormat('en-ID').resolvedOptions().locale === 'en-ID' ? 'en-ID' : 'en-GB'

export const LOCALES: Readonly<Record<Language, string>> = { id: 'id-ID', en: ENGLISH, fr: 'fr-FR' }

export const FALLBACK: Language = 'en'
const NO_VALUE = '—'

/** What a text's placeholders are filled with. Amounts and dates come formatted. */
export type TextParams = Readonly<Record<string, string | number | boolean | null | undefined>>

export const isLanguage = (value: unknown): value is Language =>
  typeof value === 'string' && Object.hasOwn(LOCALES, value)

export const localeOf = (language: string): string => LOCALES[isLanguage(language) ? language : FALLBACK]

/** Kept for the life of the page: a till writes hundreds of amounts at a tap, and making a formatter takes long. */
export function kept<Value>(cache: Map<string, Value>, name: string, make: () => Value): Value {
  const known = cache.get(name)
  if (known) return known
  const made = make()
  cache.set(name, made)
  return made
}

const pluralRules = new Map<string, Intl.PluralRules>()
const numberFormats = new Map<string, Intl.NumberFormat>()
const dateFormats = new Map<string, Intl.DateTimeFormat>()

/** A count that comes grouped in threes ("1.000") is a large one, not the number 1. */
const GROUPED = /^\d{1,3}(\.\d{3})+$/

function pluralForm(language: Language, count: unknown): Intl.LDMLPluralRule {
  const number = count == null || GROUPED.test(String(count)) ? Number.NaN : Number(count)
  if (!Number.isFinite(number)) return 'other'
  return kept(pluralRules, language, () => new Intl.PluralRules(LOCALES[language])).select(number)
}

/** 1.5 kg would read as over a thousand where the full stop groups digits. Whole numbers may be a year or a code, but for a count. */
const written = (name: string, value: unknown, language: string) =>
  typeof value === 'number' && (name === 'count' || !Number.isInteger(value))
    ? formatNumber(value, language)
    : String(value)

/** The form of a text that its count asks for. */
export function countedForm(text: Text | undefined, language: Language, params: TextParams): string | undefined {
  if (text === undefined || typeof text === 'string') return text
  const forms: Partial<Record<Intl.LDMLPluralRule, string>> = text
  return forms[pluralForm(language, params.count)] ?? forms.other
}

export const filled = (form: string, params: TextParams, language: string): string =>
  form.replace(/\{(\w+)\}/g, (placeholder, name) => written(name, params[name] ?? placeholder, language))

type Amount = number | string | null | undefined

/** Without a currency, for plain numbers. */
export function numberFormat(language: string, currency = ''): Intl.NumberFormat {
  const options: Intl.NumberFormatOptions = currency ? { style: 'currency', currency, maximumFractionDigits: 0 } : {}
  // In English too, amounts look the same as on the price tags.
  const locale = localeOf(language)
  const make = () => new Intl.NumberFormat(locale === ENGLISH ? LOCALES.id : locale, options)
  return kept(numberFormats, `${language}|${currency}`, make)
}

/** French groups digits by a thin space, which the screen's typeface hardly shows and text printers don't have. */
export const readableDigits = (digits: string) => digits.replaceAll('\u202f', '\u00a0')

export const formatMoney = (value: Amount, currency: string | null | undefined, language: string): string =>
  readableDigits(numberFormat(language, currency || 'IDR').format(Number(value || 0)))

/** As wide as a plus. */
export const MINUS = '−'

/** An amount that may go either way, always with its sign. */
export function signedMoney(amount: number, money: (amount: number) => string): string {
  if (!amount) return money(0)
  return (amount > 0 ? '+' : MINUS) + money(Math.abs(amount))
}

export const formatNumber = (value: Amount, language: string): string =>
  readableDigits(numberFormat(language).format(Number(value || 0)))

export const SHORT_DATE: Intl.DateTimeFormatOptions = {
  day: '2-digit',
  month: 'short',
  hour: '2-digit',
  minute: '2-digit',
}

function dateFormat(language: string, options: Intl.DateTimeFormatOptions): Intl.DateTimeFormat {
  const key = `${language} ${options === SHORT_DATE ? '' : JSON.stringify(options)}`
  const make = () => new Intl.DateTimeFormat(localeOf(language), { timeZone: DEFAULT_TIME_ZONE, ...options })
  return kept(dateFormats, key, make)
}

/**
 * An ISO instant or milliseconds, in the shop's time zone, which is ahead of UTC: a day alone reads as that day. What is no
 * instant shows a dash, never a broken page.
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
