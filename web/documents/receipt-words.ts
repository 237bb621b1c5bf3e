import { paperWords } from '../../shared/documents/words.ts'
import type { Settings } from '../../shared/schemas/settings.ts'
import { getLanguage, isLanguage, type TextKey, translator } from '../i18n.ts'

/** The words of a paper, with all texts of the client. */
export type ReceiptWords = ReturnType<typeof receiptWords>

export function receiptWords({ receiptLanguage, currency }: Pick<Settings, 'receiptLanguage' | 'currency'>) {
  const language = isLanguage(receiptLanguage) ? receiptLanguage : getLanguage()
  return paperWords(language, currency, translator(language))
}

/** Texts for the status of an e-mail. */
export const receiptStatusNames: Readonly<Record<string, TextKey>> = {
  queued: 'receipt.status.queued',
  sending: 'receipt.status.sending',
  sent: 'receipt.status.sent',
  handed_off: 'receipt.status.sent',
  failed: 'receipt.status.failed',
  bounced: 'receipt.status.bounced',
}
