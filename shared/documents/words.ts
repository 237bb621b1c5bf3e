import { OWNER_KEYS } from '../access/owner-key.ts'
import type { common } from '../core/common-texts.ts'
import { findById } from '../core/validate.ts'
import { DAY_MONTH_YEAR, formatDate, formatMoney, formatNumber, type Language, type TextParams } from '../core/words.ts'
import type { State } from '../state/model.ts'
import type { paperTexts } from './paper-texts.ts'

/** Texts and formats in the language of a paper. */

type PaperKey = keyof typeof common | keyof typeof paperTexts

export interface PaperWords {
  language: Language
  t: (key: PaperKey, params?: TextParams) => string
  money: (amount: number) => string
  date: (instant: string | null | undefined) => string
  /** Without the time. */
  day: (instant: string | null | undefined) => string
  /** Uses the separators of the language: 1.233 kg would read as over a thousand in Indonesian. */
  number: (value: number) => string
}

/**
 * The input of a renderer: the state with the shop's details as the receipt was issued, and the words of its language.
 */
export interface Paper {
  state: State
  words: PaperWords
}

/** With the year, since paper is kept for years. */
export const PAPER_TIME = { ...DAY_MONTH_YEAR, hour: '2-digit', minute: '2-digit' } as const

export const paperWords = <T extends PaperWords['t']>(language: Language, currency: string | undefined, t: T) => ({
  language,
  t,
  money: (amount: number) => formatMoney(amount, currency, language),
  date: (instant: string | null | undefined) => formatDate(instant, PAPER_TIME, language),
  day: (instant: string | null | undefined) => formatDate(instant, DAY_MONTH_YEAR, language),
  number: (value: number) => formatNumber(value, language),
})

/** Also names the owner's key, the server, and people who are no longer in this shop's team. */
export function staffDisplayName(
  { staff }: Pick<State, 'staff'>,
  id: string | null | undefined,
  t: PaperWords['t'],
): string {
  if (!id) return '—'
  const member = findById(staff, id)
  if (member?.name) return member.name
  if (OWNER_KEYS.includes(id)) return t('common.role.owner')
  return t(id.startsWith('server:') ? 'common.byItself' : 'common.otherStaff')
}

/** The language of the receipts, or Indonesian if they follow each device. */
export function digestLanguage(state: { settings: { receiptLanguage?: string | undefined } }): 'id' | 'en' | 'fr' {
  const { receiptLanguage } = state.settings
  return receiptLanguage === 'en' || receiptLanguage === 'fr' ? receiptLanguage : 'id'
}
