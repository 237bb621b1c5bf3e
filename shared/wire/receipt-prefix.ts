import type { ClientCommand } from '../state/command.ts'

/** The start of a till's receipt numbers, unique within a shop. */

export const RECEIPT_PREFIX = /^[A-Z][A-Z0-9]{0,7}$/

/** Without I, O, 0 and 1, which are easily confused. Letters come first. */
const RECEIPT_ALPHABET = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789'
const LETTER_COUNT = 24

/** A prefix derived from the device id, if the server has assigned none. */
function derivedPrefix(deviceId: string): string {
  let hash = 2166136261
  for (const character of deviceId) hash = Math.imul(hash ^ (character.codePointAt(0) ?? 0), 16777619) >>> 0
  const characterAt = (index: number) => RECEIPT_ALPHABET[index]
  return `${characterAt(hash % LETTER_COUNT)}${characterAt((hash >>> 5) % 32)}${characterAt((hash >>> 10) % 32)}`
}

interface Numbered {
  deviceId: string
  receiptPrefix?: string
}

export function receiptPrefix(envelope: Numbered | null, deviceId: string = envelope?.deviceId ?? ''): string {
  return (deviceId === envelope?.deviceId && envelope.receiptPrefix) || derivedPrefix(deviceId)
}

const prefixOfNumber = (number: string) => number.slice(0, Math.max(0, number.lastIndexOf('-')))

export function saleNumber({ type, data }: ClientCommand): string | null {
  return type === 'sale.complete' && typeof data.number === 'string' ? data.number : null
}

/** Empty for commands other than sales. */
export const salePrefix = (command: ClientCommand): string => prefixOfNumber(saleNumber(command) ?? '')
