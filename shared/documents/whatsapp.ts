import { fail } from '../core/errors.ts'
import { allowKeys, assertId, assertString } from '../core/validate.ts'
import { type Command, traceOf } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { receiptShop } from '../state/shops.ts'

/** An international number without its plus sign: country code first. */
export const WHATSAPP_NUMBER = /^[1-9][0-9]{7,14}$/

const TYPED_NUMBER = /^\+?[0-9\s().\-/]+$/
const INDONESIA = '62'
/** Only mobile numbers have WhatsApp here. */
const INDONESIAN_MOBILE = /^628[0-9]{7,12}$/

/** The international digits of a number as people write it; null when it can't be one. */
export function normalizeWhatsAppNumber(typed: unknown): string | null {
  const text = String(typed ?? '').trim()
  if (!TYPED_NUMBER.test(text)) return null
  const digits = internationalDigits(text).replace(/^620/, INDONESIA)
  if (!WHATSAPP_NUMBER.test(digits)) return null
  return digits.startsWith(INDONESIA) && !INDONESIAN_MOBILE.test(digits) ? null : digits
}

function internationalDigits(text: string): string {
  const digits = text.replace(/[^0-9]/g, '')
  if (text.startsWith('+') || text.startsWith('00')) return digits.replace(/^00/, '')
  if (digits.startsWith('0')) return INDONESIA + digits.slice(1)
  return digits.startsWith('8') ? INDONESIA + digits : digits
}

const CHAT = 'https://wa.me/'

/** Opens a chat with the message written; without a number WhatsApp asks for the contact. */
export function whatsappUrl(number: string | null, text: string): string {
  return `${CHAT}${number ?? ''}?text=${encodeURIComponent(text)}`
}

/**
 * Longer links get lost on their way: a browser on Windows hands an app no more than 2.048 characters, of which some are the
 * app's own.
 */
const LONGEST_LINK = 1_950
const LONGEST_NUMBER = '9'.repeat(15)

/** A message with as many of its rows as a link carries. Whoever writes it says what is left out. */
export function fittingMessage(rows: number, write: (shown: number) => string): string {
  const fits = (shown: number) => whatsappUrl(LONGEST_NUMBER, write(shown)).length <= LONGEST_LINK
  if (fits(rows)) return write(rows)
  let shown = 0
  while (shown + 1 < rows && fits(shown + 1)) shown++
  return write(shown)
}

interface ShareData {
  saleId: string
  phone: string
}

/** `receipt.whatsapp`: notes to whom a receipt was offered, before WhatsApp opens. */
export function shareReceipt(state: State, command: Command<ShareData>): void {
  const data = allowKeys(command.data, ['saleId', 'phone'], 'data')
  const saleId = assertId(data.saleId, 'data.saleId')
  if (!receiptShop(state, saleId)) fail('UNKNOWN_SALE', 'Receipt not found')
  const phone = assertString(data.phone, 'data.phone', { min: 8, max: 15 })
  if (!WHATSAPP_NUMBER.test(phone)) {
    fail('INVALID_PHONE', 'A WhatsApp number in international format (digits only, country code first) is required')
  }
  state.receiptShares ??= []
  state.receiptShares.push({
    id: command.id,
    saleId,
    channel: 'whatsapp',
    phone,
    status: 'initiated',
    ...traceOf(command),
  })
}
