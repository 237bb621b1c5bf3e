import { isPlainObject, type PlainObject } from '../../shared/core/validate.ts'
import type { Member } from '../../shared/schemas/role-rights.ts'
import type { Approval, ClientCommand } from '../../shared/state/command.ts'
import { type Bytes, fromBase64, toBase64, toHex, utf8 } from './bytes.ts'
import { failure } from './failure.ts'

/** PINs are stored as slow hashes. A grant for offline use is encrypted with its PIN. */

const ITERATIONS = 100_000
const SALT_BYTES = 16
const IV_BYTES = 12

export interface PinHash {
  pinSalt: string
  pinHash: string
  pinIterations: number
}

export interface SealedGrant {
  encrypted: string
  salt: string
  iv: string
  /** Epoch milliseconds. */
  expiresAt: number
  rightsVersion?: string
  /** The grant's content since its last renewal. Without the sealed part it proves nothing. */
  payload?: string
}

const randomBytes = (length: number): Bytes => crypto.getRandomValues(new Uint8Array(length))

const derivation = (salt: Bytes, iterations: number): Pbkdf2Params => ({
  name: 'PBKDF2',
  hash: 'SHA-256',
  salt,
  iterations,
})

const pinKey = (pin: string, usage: KeyUsage) => crypto.subtle.importKey('raw', utf8(pin), 'PBKDF2', false, [usage])

async function pinDigest(pin: string, salt: Bytes, iterations: number): Promise<string> {
  const bits = await crypto.subtle.deriveBits(derivation(salt, iterations), await pinKey(pin, 'deriveBits'), 256)
  return toHex(bits)
}

export async function hashPin(pin: string, salt: Bytes = randomBytes(SALT_BYTES)): Promise<PinHash> {
  return { pinSalt: toBase64(salt), pinHash: await pinDigest(pin, salt, ITERATIONS), pinIterations: ITERATIONS }
}

export async function verifyPin(
  pin: string,
  { pinSalt, pinHash, pinIterations }: Pick<Member, keyof PinHash>,
): Promise<boolean> {
  if (!pinSalt || !pinHash) return false
  return (await pinDigest(pin, fromBase64(pinSalt), pinIterations ?? ITERATIONS)) === pinHash.toLowerCase()
}

async function sealingKey(pin: string, salt: Bytes): Promise<CryptoKey> {
  const algorithm = { name: 'AES-GCM', length: 256 }
  const base = await pinKey(pin, 'deriveKey')
  return crypto.subtle.deriveKey(derivation(salt, ITERATIONS), base, algorithm, false, ['encrypt', 'decrypt'])
}

/** A grant is its payload, a dot, and the server's proof. */
const proofIndex = (grant: string) => Math.max(0, grant.lastIndexOf('.'))
export const payloadOf = (grant: string): string => grant.slice(0, proofIndex(grant))
/** Replaces the payload of a grant, if there is a new one, and keeps the proof. */
export const withPayload = (grant: string, payload: string | undefined): string =>
  payload ? payload + grant.slice(proofIndex(grant)) : grant

export async function sealGrant(pin: string, grant: string, expiresAt: number): Promise<SealedGrant> {
  const salt = randomBytes(SALT_BYTES)
  const iv = randomBytes(IV_BYTES)
  const sealed = await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, await sealingKey(pin, salt), utf8(grant))
  const payload = payloadOf(grant)
  return { encrypted: toBase64(sealed), salt: toBase64(salt), iv: toBase64(iv), expiresAt, ...(payload && { payload }) }
}

/** Reads a grant without verifying it, which only the server can do. */
export function grantPayload(grant: unknown): PlainObject | null {
  try {
    const [text = ''] = String(grant ?? '').split('.')
    const bytes = fromBase64(text.replaceAll('-', '+').replaceAll('_', '/'))
    const payload = JSON.parse(new TextDecoder().decode(bytes))
    return isPlainObject(payload) ? payload : null
  } catch {
    return null
  }
}

const PROOF = /\.[0-9a-f]{64}$/

/**
 * Replaces a grant by a proof for one command. Data that is stored for days must not contain grants, since anybody
 * could open the till with one in its member's name. Servers that don't support proofs get the grant.
 */
async function proofFor(grant: string, purpose: readonly unknown[]): Promise<string> {
  const facts = grantPayload(grant)
  // Browsers offer no cryptography on pages without HTTPS.
  if (!crypto.subtle || PROOF.test(grant) || facts?.proves !== 'command') return grant
  const start = grant.lastIndexOf('.') + 1
  const secret = await crypto.subtle.digest('SHA-256', utf8(grant.slice(start)))
  const key = await crypto.subtle.importKey('raw', secret, { name: 'HMAC', hash: 'SHA-256' }, false, ['sign'])
  const proof = await crypto.subtle.sign('HMAC', key, utf8(JSON.stringify(purpose)))
  return grant.slice(0, start) + toHex(proof)
}

/**
 * Replaces the grant of an approval by a proof, since approvals may be stored for days, in the queue or the list of
 * refusals.
 */
export async function approvalWithProof(
  { id, actor }: Pick<ClientCommand, 'id' | 'actor'>,
  approval: Approval,
): Promise<Approval> {
  const { grant, actions } = approval
  return grant ? { ...approval, grant: await proofFor(grant, [id, actor, actions]) } : approval
}

/** Replaces the grant of an accepted command by a proof, to store the command and send it again if needed. */
export async function withProof(command: ClientCommand): Promise<ClientCommand> {
  const { id, actor, grant } = command
  return grant ? { ...command, grant: await proofFor(grant, [id, actor]) } : command
}

export const isGrantExpired = (sealed: Partial<SealedGrant>, now: number): boolean =>
  !sealed.expiresAt || !(Number(sealed.expiresAt) > now)

export async function openGrant(pin: string, sealed: Partial<SealedGrant>, now = Date.now()): Promise<string> {
  const { encrypted, salt = '', iv = '' } = sealed
  if (!encrypted || isGrantExpired(sealed, now)) throw failure('pin.renewOnline')
  try {
    const key = await sealingKey(pin, fromBase64(salt))
    const text = await crypto.subtle.decrypt({ name: 'AES-GCM', iv: fromBase64(iv) }, key, fromBase64(encrypted))
    return withPayload(new TextDecoder().decode(text), sealed.payload)
  } catch {
    throw failure('pin.unreadableGrant')
  }
}
