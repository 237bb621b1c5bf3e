import { isPlainObject, type PlainObject } from '../../../shared/core/validate.ts'
import { toHex, utf8 } from '../bytes.ts'
import type { HardwareIntent } from '../envelope.ts'

/** Older jobs are only in the bridge's own journal. */
export const KEEP_INTENTS = 40
const MAX_ID_LENGTH = 90

const FNV_PRIME = 0x01000193
const FNV_PRIME_LOW = 0x01005a42

/** For pages without HTTPS, where browsers have no SHA-256. */
function fnvHash(text: string): string {
  let [high, low] = [0xcbf29ce4, 0x84222325]
  for (let index = 0; index < text.length; index++) {
    high = Math.imul(high ^ text.charCodeAt(index), FNV_PRIME)
    low = Math.imul(low ^ text.charCodeAt(index), FNV_PRIME_LOW)
  }
  return `fnv:${[high, low].map((lane) => (lane >>> 0).toString(16).padStart(8, '0')).join('')}`
}

/** Only compared for equality, here and by the bridge. */
export async function hashText(text: string, subtle = globalThis.crypto?.subtle): Promise<string> {
  try {
    return `sha256:${toHex(await subtle.digest('SHA-256', utf8(text)))}`
  } catch {
    return fnvHash(text)
  }
}

/** Shortens the name but not the end, which has the copy number. */
export function requestId(name: string, end = ''): string {
  const clean = (text: string) => text.replace(/[^A-Za-z0-9._:~-]/g, '-')
  return clean(name).slice(0, MAX_ID_LENGTH - end.length) + clean(end)
}

/** The job as the bridge expects it, with the payload as an object. */
export function requestText(intent: HardwareIntent): string {
  const { requestId, operation, profileId, source, destination, document, copies, payloadHash } = intent
  const payload: unknown = JSON.parse(intent.payload ?? '{}')
  const job = { requestId, operation, profileId, source, destination, document, copies, payloadHash, payload }
  return JSON.stringify({ version: 1, ...job })
}

/** Keeps only the plain text, for printers that can't print images. */
export function textOnly(payload: object): PlainObject {
  const { html: _html, css: _css, ...rest } = isPlainObject(payload) ? payload : {}
  return rest
}
