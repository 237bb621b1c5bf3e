import { isPlainObject, type PlainObject } from '../../../shared/core/validate.ts'
import type { State } from '../../../shared/state/model.ts'
import { MAIN_STORE } from '../../../shared/state/shops.ts'
import { RELAY_VERSION } from '../../../shared/wire/relay-texts.ts'
import { fromBase64, toBase64, utf8 } from '../bytes.ts'

/**
 * Messages between the tills of a room. They are encrypted with the shop's key, and commands are signed by their till.
 */

export const RELAY_RETENTION = { entries: 5_000, ms: 86_400_000 }

export interface RelaySnapshot extends Pick<State, 'tickets' | 'kitchenOrders'> {
  storeId: string
}

export type RelayMessage = { t: string } & PlainObject

export class RelayError extends Error {
  readonly code: string
  /** Makes the text of its code show, as for a refusal of the server. */
  readonly status = 409
  readonly isOpen: boolean

  constructor(code: string, message = code, isOpen = false) {
    super(message)
    this.code = code
    this.isOpen = isOpen
  }
}

export const unauthorized = (message: string) => new RelayError('RELAY_UNAUTHORIZED', message)
/** If `isOpen`, the command was sent, and the hub may have accepted it. */
export const unreachable = (isOpen = false, message = 'local relay unreachable') =>
  new RelayError('RELAY_UNREACHABLE', message, isOpen)
export const isUnreachable = (error: unknown) => (error as RelayError | undefined)?.code === 'RELAY_UNREACHABLE'

// ---------- signatures ----------

const CURVE = { name: 'ECDSA', namedCurve: 'P-256' }
const SIGNING = { name: 'ECDSA', hash: 'SHA-256' }

function subtle(): SubtleCrypto {
  const { crypto } = globalThis
  if (!crypto?.subtle) throw new RelayError('RELAY_UNSUPPORTED', 'cryptography is unavailable')
  return crypto.subtle
}

export interface Signer {
  sign(text: string): Promise<string>
}

/**
 * For a device without a key store of its own.
 * @public
 */
export async function createIdentity(): Promise<Signer & { publicKey: string }> {
  const { privateKey, publicKey } = await subtle().generateKey(CURVE, false, ['sign', 'verify'])
  return {
    publicKey: toBase64(await subtle().exportKey('spki', publicKey)),
    sign: async (text) => toBase64(await subtle().sign(SIGNING, privateKey, utf8(text))),
  }
}

const publicKeys = new Map<string, Promise<CryptoKey>>()

function importPublicKey(text: string): Promise<CryptoKey> {
  const cached = publicKeys.get(text)
  if (cached) return cached
  const key = subtle().importKey('spki', fromBase64(text), CURVE, false, ['verify'])
  publicKeys.set(text, key)
  return key
}

export async function verifySignature(publicKey: string, text: string, signature: unknown): Promise<boolean> {
  try {
    const key = await importPublicKey(publicKey)
    return await subtle().verify(SIGNING, key, fromBase64(String(signature)), utf8(text))
  } catch {
    return false
  }
}

// ---------- frames ----------

/** Authenticated with each frame, so that frames of other shops or keys are refused. */
interface Seal {
  keyId: unknown
  storeId: string
}

export const importStoreKey = (raw: string): Promise<CryptoKey> =>
  subtle().importKey('raw', fromBase64(raw), 'AES-GCM', false, ['encrypt', 'decrypt'])

const cipher = (iv: Uint8Array<ArrayBuffer>, { keyId, storeId }: Seal) => ({
  name: 'AES-GCM',
  iv,
  additionalData: utf8(`tobrena-relay-v${RELAY_VERSION}|${storeId}|${keyId}`),
  tagLength: 128,
})

export async function seal(key: CryptoKey, keyInfo: Seal, message: object): Promise<string> {
  const nonce = crypto.getRandomValues(new Uint8Array(12))
  const content = await subtle().encrypt(cipher(nonce, keyInfo), key, utf8(JSON.stringify(message)))
  return JSON.stringify({ v: RELAY_VERSION, k: keyInfo.keyId, n: toBase64(nonce), c: toBase64(content) })
}

function readFrame(line: string): PlainObject {
  try {
    const frame = JSON.parse(line)
    if (isPlainObject(frame)) return frame
  } catch {
    // Refused below.
  }
  throw unauthorized('unreadable frame')
}

export async function unseal(key: CryptoKey, keyInfo: Seal, line: string): Promise<RelayMessage> {
  const { v, k, n, c } = readFrame(line)
  if (v !== RELAY_VERSION || k !== keyInfo.keyId) throw unauthorized('frame of another relay key')
  try {
    const content = await subtle().decrypt(cipher(fromBase64(String(n)), keyInfo), key, fromBase64(String(c)))
    const message = JSON.parse(new TextDecoder().decode(content))
    if (isPlainObject(message)) return message as RelayMessage
  } catch {
    // Refused below.
  }
  throw unauthorized('frame refused (altered or foreign)')
}

// ---------- snapshots ----------

/**
 * For a till that was away longer than the hub's log. Includes finished slips of open tickets, which tell what the
 * kitchen has made.
 */
export function relaySnapshot(state: Pick<State, 'tickets' | 'kitchenOrders'>, storeId: string): RelaySnapshot {
  const isHere = (row: { storeId?: string | null }) => (row.storeId ?? MAIN_STORE) === storeId
  const tickets = (state.tickets ?? []).filter(isHere)
  const openIds = new Set<unknown>(tickets.map(({ id }) => id))
  const slips = (state.kitchenOrders ?? []).filter(
    (slip) => isHere(slip) && (!slip.closedAt || openIds.has(slip.ticketId)),
  )
  return { storeId, tickets, kitchenOrders: slips }
}
