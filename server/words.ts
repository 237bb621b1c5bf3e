/*
 * Merges three tables of texts into one, where a later table wins if two share a key, and looks up
 * single texts in it. Mails get the same lookup as a callback, bound to one language, next to the
 * shop's currency.
 */
import { common } from '../shared/core/common-texts.ts'
import type { TextRow } from '../shared/core/texts.ts'
import { fillPlaceholders, type Language, selectPluralForm, type TextParams } from '../shared/core/words.ts'
import { paperTexts } from '../shared/documents/paper-texts.ts'
import { digestLanguage, type PaperWords, paperWords } from '../shared/documents/words.ts'
import { digestTexts } from '../shared/reports/digest-texts.ts'
import type { State } from '../shared/state/model.ts'

/** Texts that the server writes in mails and tables. By default, their language is the shop's setting. */

const TEXTS = { ...common, ...paperTexts, ...digestTexts }

export function serverText(language: Language, key: keyof typeof TEXTS, params: TextParams = {}): string {
  const row: TextRow = TEXTS[key]
  // Without a form for this language the key itself is written, and its placeholders are filled in
  // the same way.
  return fillPlaceholders(selectPluralForm(row[language], language, params) ?? key, params, language)
}

export function mailWords(state: Pick<State, 'settings'>, language = digestLanguage(state)): PaperWords {
  return paperWords(language, state.settings.currency, (key, params) => serverText(language, key, params))
}
