import type { Text } from '../shared/core/texts.ts'
import { DEFAULT_TIME_ZONE } from '../shared/core/time.ts'
import { DICTIONARIES, loadFirstTexts, loadTexts, type TextKey } from './locales/dictionaries.ts'

export type Language = keyof typeof DICTIONARIES
export type { TextKey }

/** In the order of every language picker. */
export const LANGUAGES: readonly Language[] = ['id', 'en', 'fr']

/** Each in its own language, so that everyone finds theirs. */
export const LANGUAGE_NAMES: Readonly<Record<Language, string>> = {
  id: 'Bahasa Indonesia',
  en: 'English',
  fr: 'Français',
}

/** English is read here by people in Indonesia: amounts look the same as on the price tags. */
export const LOCALES: Readonly<Record<Language, string>> = { id: 'id-ID', en: 'en-ID', fr: 'fr-FR' }

export const TIME_ZONE = DEFAULT_TIME_ZONE

const FALLBACK: Language = 'en'
const STORE_KEY = 'tobrena-language'
const NO_VALUE = '—'

/** What a text's placeholders are filled with. Amounts and dates come formatted. */
export type TextParams = Readonly<Record<string, string | number | boolean | null | undefined>>

export const isLanguage = (value: unknown): value is Language => (LANGUAGES as readonly unknown[]).includes(value)

/** Android's older web views still report Indonesian as "in". */
function baseLanguage(tag: unknown): string {
  const [base = ''] = String(tag ?? '')
    .toLowerCase()
    .split(/[-_]/)
  return base === 'in' ? 'id' : base
}

function preferredTags(): readonly unknown[] {
  const device = globalThis.navigator
  return device?.languages?.length ? device.languages : [device?.language]
}

export function detectLanguage(tags: readonly unknown[] = preferredTags()): Language {
  return tags.map(baseLanguage).find(isLanguage) ?? FALLBACK
}

/** A store may be absent, full or forbidden: the choice then lasts as long as the page. */
let chosen: Language | null = null

export function savedDeviceLanguage(): Language | null {
  try {
    const saved = globalThis.localStorage.getItem(STORE_KEY)
    return isLanguage(saved) ? saved : null
  } catch {
    return null
  }
}

export function saveDeviceLanguage(language: unknown): boolean {
  if (!isLanguage(language)) return false
  chosen = language
  try {
    globalThis.localStorage.setItem(STORE_KEY, language)
    return true
  } catch {
    return false
  }
}

export const deviceLanguage = (): Language => savedDeviceLanguage() ?? chosen ?? detectLanguage()

let active = deviceLanguage()

const first = active
/** The first texts of the language that the page opens with: on their way as soon as this file is here. */
export const firstTexts = loadFirstTexts(first)

export const getLanguage = (): Language => active

export function setLanguage(language: unknown): Language {
  active = isLanguage(language) ? language : FALLBACK
  // Written again, the same language would still restyle the whole page.
  const root = globalThis.document?.documentElement
  if (root && root.lang !== active) root.lang = active
  return active
}

export const localeOf = (language: string = active): string => LOCALES[isLanguage(language) ? language : FALLBACK]

export const languageOptions = () => LANGUAGES.map((id) => ({ id, name: LANGUAGE_NAMES[id] }))

/** Kept for the life of the page: a till writes hundreds of amounts at a tap, and making a formatter takes long. */
function kept<Value>(cache: Map<string, Value>, name: string, make: () => Value): Value {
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

function textIn(language: Language, key: string, params: TextParams): string | undefined {
  const entry: Text | undefined = DICTIONARIES[language][key]
  if (entry === undefined || typeof entry === 'string') return entry
  const forms: Partial<Record<Intl.LDMLPluralRule, string>> = entry
  return forms[pluralForm(language, params.count)] ?? forms.other
}

/** 1.5 kg would read as over a thousand where the full stop groups digits. Whole numbers may be a year or a code, but for a count. */
const written = (name: string, value: unknown, language: string) =>
  typeof value === 'number' && (name === 'count' || !Number.isInteger(value))
    ? formatNumber(value, language)
    : String(value)

function fill(text: string, params: TextParams, language: string): string {
  return text.replace(/\{(\w+)\}/g, (placeholder, name) => written(name, params[name] ?? placeholder, language))
}

function lookUp(language: string, key: string, params: TextParams): string | undefined {
  const own = isLanguage(language) ? textIn(language, key, params) : undefined
  // Those of another language may still be on their way.
  const text = own ?? textIn(FALLBACK, key, params) ?? textIn(first, key, params)
  return text === undefined ? undefined : fill(text, params, language)
}

/** The text in a language of its own: a receipt's or the customer display's. Screens call `t`. */
export function translate(language: string, key: TextKey, params: TextParams = {}): string {
  return lookUp(language, key, params) ?? key
}

export const t = (key: TextKey, params?: TextParams): string => translate(active, key, params)

/** For a key made from stored data (an error's code, a role's id), which may have no text. */
export const tIf = (key: string, params: TextParams = {}): string | undefined => lookUp(active, key, params)

/** All of them: this one comes with the last. */
const isHere = (language: Language) => DICTIONARIES[language]['pos.charge'] !== undefined

/** The texts of a language that are not here yet; null once they are. */
export function textsComing(language: unknown): Promise<unknown> | null {
  return isLanguage(language) && !isHere(language) ? loadTexts(language) : null
}

/** One language for a whole document; an unsupported one follows the screen. */
export function translator(language: string) {
  return (key: TextKey, params?: TextParams): string => translate(isLanguage(language) ? language : active, key, params)
}

export function hasKey(key: string, language: string = active): key is TextKey {
  return isLanguage(language) && DICTIONARIES[isHere(language) ? language : first][key] !== undefined
}

type Amount = number | string | null | undefined

function numberFormat(language: string, currency: string): Intl.NumberFormat {
  const options: Intl.NumberFormatOptions = currency ? { style: 'currency', currency, maximumFractionDigits: 0 } : {}
  return kept(numberFormats, `${language}|${currency}`, () => new Intl.NumberFormat(localeOf(language), options))
}

export interface MoneyOptions {
  currency?: string | null | undefined
  lang?: string | undefined
}

/** French groups digits by a thin space, which the screen's typeface hardly shows and text printers don't have. */
export const readableDigits = (digits: string) => digits.replaceAll('\u202f', '\u00a0')

export function formatMoney(value: Amount, { currency, lang = active }: MoneyOptions = {}): string {
  return readableDigits(numberFormat(lang, currency || 'IDR').format(Number(value || 0)))
}

/** An amount that may go either way, always with its sign. */
export function signedMoney(amount: number, money: (amount: number) => string): string {
  if (!amount) return money(0)
  return (amount > 0 ? '+' : '−') + money(Math.abs(amount))
}

export function formatNumber(value: Amount, language: string = active): string {
  return readableDigits(numberFormat(language, '').format(Number(value || 0)))
}

/** On a bar: seven stand side by side on a phone, with three figures each. */
export function shortNumber(value: number): string {
  const make = () =>
    new Intl.NumberFormat(localeOf(), {
      notation: 'compact',
      maximumFractionDigits: 1,
      maximumSignificantDigits: 3,
      roundingPriority: 'lessPrecision',
    })
  return kept(numberFormats, `${active} short`, make).format(value)
}

const SHORT_DATE: Intl.DateTimeFormatOptions = { day: '2-digit', month: 'short', hour: '2-digit', minute: '2-digit' }

function dateFormat(language: string, options: Intl.DateTimeFormatOptions): Intl.DateTimeFormat {
  const key = `${language} ${options === SHORT_DATE ? '' : JSON.stringify(options)}`
  const make = () => new Intl.DateTimeFormat(localeOf(language), { timeZone: TIME_ZONE, ...options })
  return kept(dateFormats, key, make)
}

/** An ISO instant or milliseconds, in the shop's time zone. What is no instant shows a dash, never a broken page. */
export function formatDate(
  instant: string | number | Date | null | undefined,
  options: Intl.DateTimeFormatOptions = SHORT_DATE,
  language: string = active,
): string {
  const date = new Date(instant || Number.NaN)
  if (Number.isNaN(date.getTime())) return NO_VALUE
  return dateFormat(language, options).format(date)
}
