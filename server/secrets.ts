import { createHash, createHmac, randomBytes, randomInt, randomUUID, timingSafeEqual } from 'node:crypto'
import { grantStale } from '../shared/access/decision.ts'
import { findById } from '../shared/core/validate.ts'
import type { Staff } from '../shared/schemas/people.ts'
import type { ClientCommand } from '../shared/state/command.ts'
import type { Principal } from '../shared/wire/principal.ts'
import { isCallingDevice } from './call.ts'
import { defineList } from './lists.ts'
import type { GrantClaims, Secret } from './records.ts'
import type { Shop } from './shop.ts'

/** Without 0, 1, I, L and O, which are easily confused. */
const CODE_ALPHABET = '23456789ABCDEFGHJKMNPQRSTUVWXYZ'

/** A code for people to read and type. */
export const randomCode = (length: number): string =>
  Array.from({ length }, () => CODE_ALPHABET[randomInt(CODE_ALPHABET.length)]).join('')

const sha256 = (text: string) => createHash('sha256').update(text).digest()

export function isEqualSecret(a: string, b: string): boolean {
  return timingSafeEqual(sha256(a), sha256(b))
}

/**
 * Stores a secret's hash, and returns its text, `<name>.<random text>`: the name finds the secret, the rest proves it.
 */
export function issueSecret(
  shop: Pick<Shop, 'record'>,
  attrs: Omit<Secret, 'hash'>,
  name: string = randomUUID(),
): string {
  const proof = randomBytes(24).toString('base64url')
  shop.record({ kind: 'secret', name, secret: { ...attrs, hash: sha256(proof).toString('hex') } })
  return `${name}.${proof}`
}

export const secretName = (text: string): string => text.slice(0, Math.max(0, text.lastIndexOf('.')))
const secretProof = (text: string) => text.slice(text.lastIndexOf('.') + 1)

export const deviceSecrets = ({ secrets }: Pick<Shop, 'secrets'>, deviceId = '') =>
  [...secrets].filter(([, { principal }]) => principal?.kind === 'device' && principal.deviceId === deviceId)

/** False if the device never used a key: the answer that held it may have been lost. */
export const hasUsedKey = (shop: Pick<Shop, 'secrets'>, deviceId: string): boolean =>
  deviceSecrets(shop, deviceId).some(([, { kind, at }]) => kind === 'session' || at !== undefined)

/** Revokes all keys and sessions of a till, except `exceptName`. */
export function revokeDeviceSecrets(
  shop: Pick<Shop, 'record' | 'secrets'>,
  deviceId?: string,
  exceptName?: string,
): void {
  for (const [name] of deviceSecrets(shop, deviceId))
    if (name !== exceptName) shop.record({ kind: 'secret', name, secret: null })
}

/**
 * Revokes a till's former keys when it first uses a new one. Until then they stay valid, since the answer that held the
 * new key may get lost.
 */
export function markKeyUsed(shop: Shop, text: string, secret: Secret): void {
  if (secret.kind !== 'device' || secret.at !== undefined) return
  const name = secretName(text)
  revokeDeviceSecrets(shop, secret.principal?.deviceId, name)
  shop.record({ kind: 'secret', name, secret: { ...secret, at: shop.now() } })
}

const serverKeys = defineList<{ secret: string }>('keys')

/** A key that stays on the server, created at its first use. Request it at the start, so that every backup has it. */
export function serverKey(shop: Shop, name: 'pins' | 'grants'): string {
  const keys = serverKeys(shop)
  if (!keys.get(name)) keys.put(name, { secret: randomBytes(32).toString('hex') })
  return keys.get(name)?.secret ?? ''
}

const signText = (shop: Shop, text: string) =>
  createHmac('sha256', serverKey(shop, 'grants')).update(text).digest('base64url')

/** The claims of a grant, signed by this server. They open nothing, so tills may store them unencrypted. */
export function signedPayload(shop: Shop, claims: GrantClaims): string {
  const mark = signText(shop, JSON.stringify(claims))
  return Buffer.from(JSON.stringify({ ...claims, mark })).toString('base64url')
}

/**
 * Grants are signed and not stored, so that a server restored from a backup still accepts those that it issued since.
 * The proof depends on the id alone, so a grant can be extended.
 */
export const signGrant = (shop: Shop, claims: GrantClaims): string =>
  `${signedPayload(shop, claims)}.${signText(shop, claims.id)}`

function parseClaims(payload: string): GrantClaims & { mark?: string } {
  try {
    return JSON.parse(Buffer.from(payload, 'base64url').toString()) ?? {}
  } catch {
    return {} as GrantClaims
  }
}

/** Returns the claims if this server signed them. */
export function verifyPayload(shop: Shop, payload: string): GrantClaims | null {
  const { mark, ...grant } = parseClaims(payload)
  return typeof mark === 'string' && isEqualSecret(mark, signText(shop, JSON.stringify(grant))) ? grant : null
}

/** Builds a grant's secret from its payload, since grants aren't stored. Undefined if this server didn't sign it. */
function grantSecret(shop: Shop, payload: string): Secret | undefined {
  const grant = verifyPayload(shop, payload)
  return grant?.id ? { kind: 'grant', grant, hash: sha256(signText(shop, grant.id)).toString('hex') } : undefined
}

const findSecret = (shop: Shop, name: string): Secret | undefined => shop.secrets.get(name) ?? grantSecret(shop, name)

/** Returns the secret if the text proves it. Callers check whether it has expired. */
export function verifySecret(shop: Shop, text: unknown, kinds?: readonly Secret['kind'][]): Secret | null {
  if (typeof text !== 'string') return null
  const secret = findSecret(shop, secretName(text))
  const isProven = timingSafeEqual(sha256(secretProof(text)), Buffer.from(secret?.hash ?? '0'.repeat(64), 'hex'))
  return secret && isProven && (!kinds || kinds.includes(secret.kind)) ? secret : null
}

/**
 * Verifies a proof that its holder derived from a secret for one purpose. A stolen proof is useless for anything else.
 */
export function verifyProof(shop: Shop, text: unknown, purpose: unknown): Secret | null {
  if (typeof text !== 'string') return null
  const secret = findSecret(shop, secretName(text))
  if (!secret) return null
  const proof = createHmac('sha256', Buffer.from(secret.hash, 'hex')).update(JSON.stringify(purpose)).digest('hex')
  return isEqualSecret(proof, secretProof(text)) ? secret : null
}

/**
 * The member who calls: by their account, or by their valid grant on a till while their rights are unchanged. Otherwise
 * null.
 */
export function callingMember(shop: Shop, principal: Principal, grantText: unknown): Staff | null {
  if (principal.kind === 'staff') return findById(shop.state.staff, principal.staffId) ?? null
  const grant = verifySecret(shop, grantText, ['grant'])?.grant
  const isValid = grant && isCallingDevice(principal, grant.deviceId) && grant.expiresAt > shop.now()
  if (!isValid || grantStale(shop.state, grant.staffId, grant.rightsVersion)) return null
  return findById(shop.state.staff, grant.staffId) ?? null
}

/**
 * Returns the grant that proves who acted, or null. When a till sends a command again, it has only a proof and not the
 * grant itself.
 */
export const verifyGrant = (shop: Shop, { id, actor, grant }: ClientCommand): Secret | null =>
  verifyProof(shop, grant, [id, actor]) ?? verifySecret(shop, grant, ['grant'])
