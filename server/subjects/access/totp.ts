/*
 * Creates shared secrets, and derives six-digit codes from them and the current 30-second step.
 */
import { createHmac, randomBytes } from 'node:crypto'

/** Time-based one-time passwords (RFC 6238). */

const BASE32_ALPHABET = 'ABCDEFGHIJKLMNOPQRSTUVWXYZ234567'
const STEP_MS = 30_000

export function newSecret(): string {
  // 256 is a multiple of 32, so the remainder favours no letter. 32 letters of 5 bits hold 160
  // bits.
  return Array.from(randomBytes(32), (byte) => BASE32_ALPHABET[byte % 32]).join('')
}

function decodeBase32(secret: string): Buffer {
  const bits = [...secret].map((letter) => BASE32_ALPHABET.indexOf(letter).toString(2).padStart(5, '0')).join('')
  // Trailing bits that don't fill a byte are dropped.
  return Buffer.from((bits.match(/.{8}/g) ?? []).map((byte) => Number.parseInt(byte, 2)))
}

export const stepAt = (now: number): number => Math.floor(now / STEP_MS)

export function codeAt(secret: string, step: number): string {
  const counter = Buffer.alloc(8)
  counter.writeBigUInt64BE(BigInt(step))
  const digest = createHmac('sha1', decodeBase32(secret)).update(counter).digest()
  // An offset of 0 to 15 keeps the four-byte read within the 20-byte digest.
  const offset = (digest.at(-1) as number) & 15
  return String((digest.readUInt32BE(offset) & 0x7fffffff) % 1_000_000).padStart(6, '0')
}

/** Also accepts the neighbouring steps, since clocks differ. */
export function findCodeStep(secret: string, code: string, now: number): number | null {
  const current = stepAt(now)
  // At 59,000 ms, steps 1, 0 and 2 are tried in that order.
  return [current, current - 1, current + 1].find((step) => codeAt(secret, step) === code) ?? null
}

export function setupLink(secret: string, account: string): string {
  return `otpauth://totp/Tobrena:${encodeURIComponent(account)}?secret=${secret}&issuer=Tobrena`
}
