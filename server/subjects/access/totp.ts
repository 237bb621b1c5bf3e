import { createHmac, randomBytes } from 'node:crypto'

/** Codes of six digits that an authenticator app and the server each make from one secret and the time (RFC 6238). */

const LETTERS = 'ABCDEFGHIJKLMNOPQRSTUVWXYZ234567'
const STEP_MS = 30_000

export function newSecret(): string {
  return Array.from(randomBytes(32), (byte) => LETTERS[byte % 32]).join('')
}

function bytesOf(secret: string): Buffer {
  const bits = [...secret].map((letter) => LETTERS.indexOf(letter).toString(2).padStart(5, '0')).join('')
  return Buffer.from((bits.match(/.{8}/g) ?? []).map((byte) => Number.parseInt(byte, 2)))
}

export const stepAt = (now: number): number => Math.floor(now / STEP_MS)

export function codeAt(secret: string, step: number): string {
  const counter = Buffer.alloc(8)
  counter.writeBigUInt64BE(BigInt(step))
  const digest = createHmac('sha1', bytesOf(secret)).update(counter).digest()
  const offset = (digest.at(-1) as number) & 15
  return String((digest.readUInt32BE(offset) & 0x7fffffff) % 1_000_000).padStart(6, '0')
}

/** The step that a typed code belongs to: the present one, or a neighbour, as clocks differ. */
export function stepOfCode(secret: string, code: string, now: number): number | null {
  const present = stepAt(now)
  return [present, present - 1, present + 1].find((step) => codeAt(secret, step) === code) ?? null
}

export function setupLink(secret: string, account: string): string {
  return `otpauth://totp/Tobrena:${encodeURIComponent(account)}?secret=${secret}&issuer=Tobrena`
}
