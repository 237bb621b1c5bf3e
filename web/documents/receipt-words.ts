import type { Settings } from '../../shared/schemas/settings.ts'
import {
  formatDate,
  formatMoney,
  formatNumber,
  getLanguage,
  isLanguage,
  type Language,
  type TextKey,
  translator,
} from '../i18n.ts'

/** A paper outlives its year. */
export const PAPER_TIME = {
  day: '2-digit',
  month: 'short',
  year: 'numeric',
  hour: '2-digit',
  minute: '2-digit',
} as const

const PAPER_DAY = { day: 'numeric', month: 'short', year: 'numeric' } as const

/** Words, amounts and times in the language that the shop prints its receipts in. */
export interface ReceiptWords {
  language: Language
  t: ReturnType<typeof translator>
  money: (amount: number) => string
  date: (instant: string | null | undefined) => string
  /** Where nobody asks for the hour. */
  day: (instant: string | null | undefined) => string
  /** A weight of 1.233 kg would read as over a thousand where the full stop groups digits. */
  number: (value: number) => string
}

export function receiptWords({
  receiptLanguage,
  currency,
}: Pick<Settings, 'receiptLanguage' | 'currency'>): ReceiptWords {
  const language = isLanguage(receiptLanguage) ? receiptLanguage : getLanguage()
  return {
    language,
    t: translator(language),
    money: (amount) => formatMoney(amount, { currency, lang: language }),
    date: (instant) => formatDate(instant, PAPER_TIME, language),
    day: (instant) => formatDate(instant, PAPER_DAY, language),
    number: (value) => formatNumber(value, language),
  }
}

/** How far a document got on its way by e-mail. */
export const receiptStatusNames: Readonly<Record<string, TextKey>> = {
  queued: 'receipt.status.queued',
  sending: 'receipt.status.sending',
  sent: 'receipt.status.sent',
  handed_off: 'receipt.status.sent',
  failed: 'receipt.status.failed',
  bounced: 'receipt.status.bounced',
}
