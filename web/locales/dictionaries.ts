import type { KeysIn, Text, TextRow, TextRows } from '../../shared/core/texts.ts'
import * as refusals from '../../shared/errors/index.ts'
import * as plugins from '../../shared/plugins/texts.ts'
import * as screens from './index.ts'

export type TextKey = KeysIn<typeof refusals> | KeysIn<typeof plugins> | KeysIn<typeof screens>

/** The files of rows, a subject each. */
export const SUBJECTS = [refusals, plugins, screens].flatMap((files) => Object.values<TextRows>(files))

const TEXTS = Object.assign({}, ...SUBJECTS) as Readonly<Record<TextKey, TextRow>>

/** One language's texts by key. It has no prototype, so that no key but a text's own answers. */
type Dictionary = Record<string, Text>

/** French has a space before these signs, and no line may begin with them: rows are written with plain spaces. */
const unbroken = (form: string) => form.replace(/ (?=[:;?!%»])|(?<=«) /g, '\u00a0')

function inFrench(text: Text): Text {
  if (typeof text === 'string') return unbroken(text)
  return { ...(text.one && { one: unbroken(text.one) }), other: unbroken(text.other) }
}

function dictionary(language: keyof TextRow): Dictionary {
  const texts: Dictionary = Object.create(null)
  for (const [key, row] of Object.entries<TextRow>(TEXTS)) {
    texts[key] = language === 'fr' ? inFrench(row.fr) : row[language]
  }
  return texts
}

const made: Partial<Record<keyof TextRow, Dictionary>> = {}

function dictionaryOf(language: keyof TextRow): Dictionary {
  made[language] ??= dictionary(language)
  return made[language]
}

/**
 * Each is made when it is first read: most devices show one language, and open sooner. They stay writable for plugins
 * that add keys of their own while they load, before any text is shown.
 */
export const DICTIONARIES = {
  get id() {
    return dictionaryOf('id')
  },
  get en() {
    return dictionaryOf('en')
  },
  get fr() {
    return dictionaryOf('fr')
  },
}

/**
 * Brings the texts of a language, or those that a new device asks its first questions with. Here are all; a built client has
 * files for them, and starts with what it shows.
 */
export const loadFirstTexts = (_language: keyof TextRow): Promise<unknown> => Promise.resolve()
export const loadTexts = (_language: keyof TextRow): Promise<unknown> => Promise.resolve()
