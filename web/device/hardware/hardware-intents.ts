import { isPlainObject, type PlainObject } from '../../../shared/core/validate.ts'
import { toHex, utf8 } from '../bytes.ts'
import type { HardwareIntent } from '../envelope.ts'

/** Older jobs leave the list: the bridge has a journal of its own. */
export const KEEP_INTENTS = 40
const LONGEST_ID = 90

const FNV_PRIME = 0x01000193
const FNV_PRIME_LOW = 0x01005a42

/** For a page outside a secure context, where the browser has no SHA-256. */
function plainHash(text: string): string {
  let [high, low] = [0xcbf29ce4, 0x84222325]
  for (let at = 0; at < text.length; at++) {
    high = Math.imul(high ^ text.charCodeAt(at), FNV_PRIME)
    low = Math.imul(low ^ text.charCodeAt(at), FNV_PRIME_LOW)
  }
  return `fnv:${[high, low].map((lane) => (lane >>> 0).toString(16).padStart(8, '0')).join('')}`
}

/** Compared for equality only, here and by the bridge. */
export async function hashText(text: string, subtle = globalThis.crypto?.subtle): Promise<string> {
  try {
    return `sha256:${toHex(await subtle.digest('SHA-256', utf8(text)))}`
  } catch {
    return plainHash(text)
  }
}

/** The end stays whole: it is the number of the copy. */
export function requestId(name: string, end = ''): string {
  const clean = (text: string) => text.replace(/[^A-Za-z0-9._:~-]/g, '-')
  return clean(name).slice(0, LONGEST_ID - end.length) + clean(end)
}

/** What the bridge is told; the payload goes as an object. */
export function requestText(intent: HardwareIntent): string {
  const { requestId, operation, profileId, source, destination, document, copies, payloadHash } = intent
  const payload: unknown = JSON.parse(intent.payload ?? '{}')
  const job = { requestId, operation, profileId, source, destination, document, copies, payloadHash, payload }
  return JSON.stringify({ version: 1, ...job })
}

/** The same paper without pictures, for a printer that garbles them. */
export function textOnly(payload: object): PlainObject {
  const { html: _html, css: _css, ...rest } = isPlainObject(payload) ? payload : {}
  return rest
}
