import { OWNER_KEYS } from '../access/owner-key.ts'
import type { common } from '../core/common-texts.ts'
import { findById } from '../core/validate.ts'
import { formatDate, formatMoney, formatNumber, type Language, type TextParams } from '../core/words.ts'
import type { State } from '../state/model.ts'
import type { paperTexts } from './paper-texts.ts'

/** Words, amounts and times in the language of a paper. */

type PaperKey = keyof typeof common | keyof typeof paperTexts

export interface PaperWords {
  language: Language
  t: (key: PaperKey, params?: TextParams) => string
  money: (amount: number) => string
  date: (instant: string | null | undefined) => string
  /** Where nobody asks for the hour. */
  day: (instant: string | null | undefined) => string
  /** A weight of 1.233 kg would read as over a thousand where the full stop groups digits. */
  number: (value: number) => string
}

/** What a paper is drawn from: the shop as it looked when the receipt was issued, and the words of that paper. */
export interface Paper {
  state: State
  words: PaperWords
}

/** A paper outlives its year. */
export const PAPER_TIME = {
  day: '2-digit',
  month: 'short',
  year: 'numeric',
  hour: '2-digit',
  minute: '2-digit',
} as const

const PAPER_DAY = { day: 'numeric', month: 'short', year: 'numeric' } as const

export const paperWords = <T extends PaperWords['t']>(language: Language, currency: string | undefined, t: T) => ({
  language,
  t,
  money: (amount: number) => formatMoney(amount, currency, language),
  date: (instant: string | null | undefined) => formatDate(instant, PAPER_TIME, language),
  day: (instant: string | null | undefined) => formatDate(instant, PAPER_DAY, language),
  number: (value: number) => formatNumber(value, language),
})

/** Who it was, in words: also the owner's own key, the server by itself, and whoever isn't in this shop's team any more. */
export function nameOfMember(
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

/** The language of the receipts; Indonesian where they follow each device. */
export function digestLanguage(state: Pick<State, 'settings'>): 'id' | 'en' | 'fr' {
  const { receiptLanguage } = state.settings
  return receiptLanguage === 'en' || receiptLanguage === 'fr' ? receiptLanguage : 'id'
}
