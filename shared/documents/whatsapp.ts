import { fail } from '../core/errors.ts'
import { allowKeys, assertId, assertString } from '../core/validate.ts'
import { type Command, traceOf } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { receiptShop } from '../state/shops.ts'

/** An international number without its plus sign. */
export const WHATSAPP_NUMBER = /^[1-9][0-9]{7,14}$/

const TYPED_NUMBER = /^\+?[0-9\s().\-/]+$/
const INDONESIA = '62'
/** Only mobile numbers have WhatsApp here. */
const INDONESIAN_MOBILE = /^628[0-9]{7,12}$/

/** Converts a typed phone number to international digits; null if it is no WhatsApp number. */
export function normalizeWhatsAppNumber(input: unknown): string | null {
  const text = String(input ?? '').trim()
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

const CHAT_URL = 'https://wa.me/'

/** A link that opens a chat with this message. Without a number, WhatsApp asks for the contact. */
export function whatsappUrl(number: string | null, text: string): string {
  return `${CHAT_URL}${number ?? ''}?text=${encodeURIComponent(text)}`
}

/**
 * Longer links fail: a browser on Windows passes no more than 2,048 characters to an app, some of them the app's own.
 */
const MAX_LINK_LENGTH = 1_950
const LONGEST_NUMBER = '9'.repeat(15)

/** Writes a message with as many rows as fit into a link. `write` has to say that rows are missing. */
export function fitMessage(rowCount: number, write: (count: number) => string): string {
  const fits = (count: number) => whatsappUrl(LONGEST_NUMBER, write(count)).length <= MAX_LINK_LENGTH
  if (fits(rowCount)) return write(rowCount)
  let count = 0
  while (count + 1 < rowCount && fits(count + 1)) count++
  return write(count)
}

interface ShareData {
  saleId: string
  phone: string
}

/** `receipt.whatsapp`: records the number that a receipt is offered to, before WhatsApp opens. */
export function recordReceiptShare(state: State, command: Command<ShareData>): void {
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
