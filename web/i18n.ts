import { getOrCreate } from '../shared/core/groups.ts'
import { DEFAULT_TIME_ZONE } from '../shared/core/time.ts'
import * as words from '../shared/core/words.ts'
import { FALLBACK_LANGUAGE, isLanguage, type Language, type TextParams } from '../shared/core/words.ts'
import { DICTIONARIES, loadFirstTexts, loadTexts, type TextKey } from './locales/dictionaries.ts'

export { DAY_MONTH, DAY_MONTH_YEAR, LOCALES, readableDigits, signedMoney } from '../shared/core/words.ts'
export { isLanguage, type Language, type TextKey, type TextParams }

/** In the order of every language picker. */
export const LANGUAGES: readonly Language[] = ['id', 'en', 'fr']

/** Written in the language itself, so that everyone finds theirs. */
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

/** Used if the local storage is missing, full or blocked: the choice then lasts until the page is closed. */
let chosenLanguage: Language | null = null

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
  chosenLanguage = language
  try {
    globalThis.localStorage.setItem(STORE_KEY, language)
    return true
  } catch {
    return false
  }
}

export const deviceLanguage = (): Language => savedDeviceLanguage() ?? chosenLanguage ?? detectLanguage()

let activeLanguage = deviceLanguage()

const startLanguage = activeLanguage
/** Loads the first texts in the language that the page opens with, as soon as this module runs. */
export const firstTexts = loadFirstTexts(startLanguage)

export const getLanguage = (): Language => activeLanguage

export function setLanguage(language: unknown): Language {
  activeLanguage = isLanguage(language) ? language : FALLBACK_LANGUAGE
  // Setting the same language again would restyle the whole page.
  const root = globalThis.document?.documentElement
  if (root && root.lang !== activeLanguage) root.lang = activeLanguage
  return activeLanguage
}

export const localeOf = (language: string = activeLanguage): string => words.localeOf(language)

export const languageOptions = () => LANGUAGES.map((id) => ({ id, name: LANGUAGE_NAMES[id] }))

const pluralForm = (language: Language, key: string, params: TextParams) =>
  words.selectPluralForm(DICTIONARIES[language][key], language, params)

function findText(language: string, key: string, params: TextParams): string | undefined {
  const preferred = isLanguage(language) ? pluralForm(language, key, params) : undefined
  // The texts of another language may still be loading.
  const text = preferred ?? pluralForm(FALLBACK_LANGUAGE, key, params) ?? pluralForm(startLanguage, key, params)
  return text === undefined ? undefined : words.fillPlaceholders(text, params, language)
}

/** For texts in another language than the screen's, as on receipts and the customer display. Screens call `t`. */
export function translate(language: string, key: TextKey, params: TextParams = {}): string {
  return findText(language, key, params) ?? key
}

export const t = (key: TextKey, params?: TextParams): string => translate(activeLanguage, key, params)

/** For a key made from stored data (an error's code, a role's id), which may have no text. */
export const tIf = (key: string, params: TextParams = {}): string | undefined => findText(activeLanguage, key, params)

/** The key `pos.charge` is in the last file that is loaded. */
const areTextsLoaded = (language: Language) => DICTIONARIES[language]['pos.charge'] !== undefined

/** Null if the texts are already loaded. */
export function loadMissingTexts(language: unknown): Promise<unknown> | null {
  return isLanguage(language) && !areTextsLoaded(language) ? loadTexts(language) : null
}

/** Returns a `t` for a whole document. An unsupported language falls back to that of the screen. */
export function translator(language: string) {
  return (key: TextKey, params?: TextParams): string =>
    translate(isLanguage(language) ? language : activeLanguage, key, params)
}

export function hasKey(key: string, language: string = activeLanguage): key is TextKey {
  return isLanguage(language) && DICTIONARIES[areTextsLoaded(language) ? language : startLanguage][key] !== undefined
}

type Amount = Parameters<typeof words.formatNumber>[0]

interface MoneyOptions {
  currency?: string | null | undefined
  lang?: string | undefined
}

export const formatMoney = (value: Amount, { currency, lang = activeLanguage }: MoneyOptions = {}): string =>
  words.formatMoney(value, currency, lang)

export const formatNumber = (value: Amount, language: string = activeLanguage): string =>
  words.formatNumber(value, language)

const shortNumbers = new Map<string, Intl.NumberFormat>()

/** For bar charts: at most three digits, since seven bars are side by side on a phone. */
export function shortNumber(value: number): string {
  const createFormat = () =>
    new Intl.NumberFormat(localeOf(), {
      notation: 'compact',
      maximumFractionDigits: 1,
      maximumSignificantDigits: 3,
      roundingPriority: 'lessPrecision',
    })
  return getOrCreate(shortNumbers, activeLanguage, createFormat).format(value)
}

/** An ISO instant or milliseconds, in the shop's time zone. */
export const formatDate = (
  instant: Parameters<typeof words.formatDate>[0],
  options: Intl.DateTimeFormatOptions = words.SHORT_DATE,
  language: string = activeLanguage,
): string => words.formatDate(instant, options, language)
