import type { ClientCommand } from '../state/command.ts'

/** The letters that a till's receipt numbers begin with: no two tills of a shop have the same. */

export const RECEIPT_PREFIX = /^[A-Z][A-Z0-9]{0,7}$/

/** Without I, O, 0 and 1, which look alike on paper; the letters come first. */
const RECEIPT_ALPHABET = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789'
const LETTERS = 24

/** The prefix of a device that the server gave none: always the same one for the same device. */
function derivedPrefix(deviceId: string): string {
  let hash = 2166136261
  for (const character of deviceId) hash = Math.imul(hash ^ (character.codePointAt(0) ?? 0), 16777619) >>> 0
  const at = (index: number) => RECEIPT_ALPHABET[index]
  return `${at(hash % LETTERS)}${at((hash >>> 5) % 32)}${at((hash >>> 10) % 32)}`
}

interface Numbered {
  deviceId: string
  receiptPrefix?: string
}

export function receiptPrefix(envelope: Numbered | null, deviceId: string = envelope?.deviceId ?? ''): string {
  return (deviceId === envelope?.deviceId && envelope.receiptPrefix) || derivedPrefix(deviceId)
}

const prefixIn = (number: string) => number.slice(0, Math.max(0, number.lastIndexOf('-')))

export function saleNumber({ type, data }: ClientCommand): string | null {
  return type === 'sale.complete' && typeof data.number === 'string' ? data.number : null
}

/** The prefix that a sale was numbered with; empty for any other command. */
export const salePrefix = (command: ClientCommand): string => prefixIn(saleNumber(command) ?? '')
