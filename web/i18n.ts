import { DEFAULT_TIME_ZONE } from '../shared/core/time.ts'
import * as words from '../shared/core/words.ts'
import { FALLBACK_LANGUAGE, isLanguage, type Language, type TextParams } from '../shared/core/words.ts'
import { DICTIONARIES, loadFirstTexts, loadTexts, type TextKey } from './locales/dictionaries.ts'

export { LOCALES, readableDigits, signedMoney } from '../shared/core/words.ts'
export { isLanguage, type Language, type TextKey, type TextParams }

/** In the order of every language picker. */
export const LANGUAGES: readonly Language[] = ['id', 'en', 'fr']

/** Each in its own language, so that everyone finds theirs. */
export const LANGUAGE_NAMES: Readonly<Record<Language, string>> = {
  id: 'Bahasa Indonesia',
  en: 'English',
  fr: 'Français',
}

export const TIME_ZONE = DEFAULT_TIME_ZONE

const STORE_KEY = 'tobrena-language'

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
  return tags.map(baseLanguage).find(isLanguage) ?? FALLBACK_LANGUAGE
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
  active = isLanguage(language) ? language : FALLBACK_LANGUAGE
  // Written again, the same language would still restyle the whole page.
  const root = globalThis.document?.documentElement
  if (root && root.lang !== active) root.lang = active
  return active
}

export const localeOf = (language: string = active): string => words.localeOf(language)

export const languageOptions = () => LANGUAGES.map((id) => ({ id, name: LANGUAGE_NAMES[id] }))

const formIn = (language: Language, key: string, params: TextParams) =>
  words.selectPluralForm(DICTIONARIES[language][key], language, params)

function lookUp(language: string, key: string, params: TextParams): string | undefined {
  const own = isLanguage(language) ? formIn(language, key, params) : undefined
  // Those of another language may still be on their way.
  const text = own ?? formIn(FALLBACK_LANGUAGE, key, params) ?? formIn(first, key, params)
  return text === undefined ? undefined : words.fillPlaceholders(text, params, language)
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

type Amount = Parameters<typeof words.formatNumber>[0]

interface MoneyOptions {
  currency?: string | null | undefined
  lang?: string | undefined
}

export const formatMoney = (value: Amount, { currency, lang = active }: MoneyOptions = {}): string =>
  words.formatMoney(value, currency, lang)

export const formatNumber = (value: Amount, language: string = active): string => words.formatNumber(value, language)

const shortNumbers = new Map<string, Intl.NumberFormat>()

/** On a bar: seven stand side by side on a phone, with three figures each. */
export function shortNumber(value: number): string {
  const make = () =>
    new Intl.NumberFormat(localeOf(), {
      notation: 'compact',
      maximumFractionDigits: 1,
      maximumSignificantDigits: 3,
      roundingPriority: 'lessPrecision',
    })
  return words.getOrCreate(shortNumbers, active, make).format(value)
}

/** An ISO instant or milliseconds, in the shop's time zone. */
export const formatDate = (
  instant: Parameters<typeof words.formatDate>[0],
  options: Intl.DateTimeFormatOptions = words.SHORT_DATE,
  language: string = active,
): string => words.formatDate(instant, options, language)
