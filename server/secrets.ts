import { createHash, createHmac, randomBytes, randomInt, randomUUID, timingSafeEqual } from 'node:crypto'
import { grantStale } from '../shared/access/decision.ts'
import { findById } from '../shared/core/validate.ts'
import type { Staff } from '../shared/schemas/people.ts'
import type { ClientCommand } from '../shared/state/command.ts'
import type { Principal } from '../shared/wire/principal.ts'
import { keptList } from './lists.ts'
import type { GrantFacts, Secret } from './records.ts'
import type { Shop } from './shop.ts'

/** Without 0, 1, I, L and O, which look alike. */
const CODE_SIGNS = '23456789ABCDEFGHJKMNPQRSTUVWXYZ'

/** A code that a person reads here and types there. */
export const typedCode = (length: number): string =>
  Array.from({ length }, () => CODE_SIGNS[randomInt(CODE_SIGNS.length)]).join('')

const hashOf = (text: string) => createHash('sha256').update(text).digest()

export function sameText(a: string, b: string): boolean {
  return timingSafeEqual(hashOf(a), hashOf(b))
}

/** Makes a secret, `<name>.<random text>`: the name finds it, the rest proves it. */
export function issue(shop: Pick<Shop, 'keep'>, facts: Omit<Secret, 'hash'>, name: string = randomUUID()): string {
  const proof = randomBytes(24).toString('base64url')
  shop.keep({ kind: 'secret', name, secret: { ...facts, hash: hashOf(proof).toString('hex') } })
  return `${name}.${proof}`
}

/** The name in the text of a secret. */
export const nameOf = (text: string): string => text.slice(0, Math.max(0, text.lastIndexOf('.')))
const proofIn = (text: string) => text.slice(text.lastIndexOf('.') + 1)

/** The keys and sign-ins of a till. */
export const keysOf = ({ secrets }: Pick<Shop, 'secrets'>, deviceId = '') =>
  [...secrets].filter(([, { principal }]) => principal?.kind === 'device' && principal.deviceId === deviceId)

/** Whether a till ever came with a key of its own: the answer that held it may have been lost. */
export const hasTillKey = (shop: Pick<Shop, 'secrets'>, deviceId: string): boolean =>
  keysOf(shop, deviceId).some(([, { kind, at }]) => kind === 'session' || at !== undefined)

/** Ends the keys and sign-ins of a till, so that one which was lost reads nothing more. */
export function endKeys(shop: Pick<Shop, 'keep' | 'secrets'>, deviceId?: string, spared?: string): void {
  for (const [name] of keysOf(shop, deviceId)) if (name !== spared) shop.keep({ kind: 'secret', name, secret: null })
}

/** The former key of a till opens it until the new one has arrived there. */
export function noteUse(shop: Shop, text: string, secret: Secret): void {
  if (secret.kind !== 'device' || secret.at !== undefined) return
  const name = nameOf(text)
  endKeys(shop, secret.principal?.deviceId, name)
  shop.keep({ kind: 'secret', name, secret: { ...secret, at: shop.now() } })
}

const serverKeys = keptList<{ secret: string }>('keys')

/** A key that never leaves this server. Asked for at the start, it is in every copy of the journal. */
export function keyOfServer(shop: Shop, name: 'pins' | 'grants'): string {
  const keys = serverKeys(shop)
  if (!keys.get(name)) keys.put(name, { secret: randomBytes(32).toString('hex') })
  return keys.get(name)?.secret ?? ''
}

const proofOf = (shop: Shop, name: string) =>
  createHmac('sha256', keyOfServer(shop, 'grants')).update(name).digest('base64url')

/** What a grant is for, with a mark that only this server makes. It opens nothing: a till may keep it in clear. */
export function markedPayload(shop: Shop, facts: GrantFacts): string {
  const mark = proofOf(shop, JSON.stringify(facts))
  return Buffer.from(JSON.stringify({ ...facts, mark })).toString('base64url')
}

/**
 * A member's grant says what it is for and is signed, not kept: a server that was put back from a copy still knows those that
 * it has given since, and takes again what tills did with them. Its proof belongs to its id, so that it may get a later end.
 */
export const signGrant = (shop: Shop, facts: GrantFacts): string =>
  `${markedPayload(shop, facts)}.${proofOf(shop, facts.id)}`

function factsIn(name: string): GrantFacts & { mark?: string } {
  try {
    return JSON.parse(Buffer.from(name, 'base64url').toString()) ?? {}
  } catch {
    return {} as GrantFacts
  }
}

/** What a payload says, where this server wrote it. */
export function markedGrant(shop: Shop, name: string): GrantFacts | null {
  const { mark, ...grant } = factsIn(name)
  return mark && sameText(String(mark), proofOf(shop, JSON.stringify(grant))) ? grant : null
}

function signedGrant(shop: Shop, name: string): Secret | undefined {
  const grant = markedGrant(shop, name)
  return grant?.id ? { kind: 'grant', grant, hash: hashOf(proofOf(shop, grant.id)).toString('hex') } : undefined
}

const find = (shop: Shop, name: string): Secret | undefined => shop.secrets.get(name) ?? signedGrant(shop, name)

/** What the text opens, if it was issued here and still holds. */
export function open(shop: Shop, text: unknown, kinds?: readonly Secret['kind'][]): Secret | null {
  if (typeof text !== 'string') return null
  const secret = find(shop, nameOf(text))
  const proven = timingSafeEqual(hashOf(proofIn(text)), Buffer.from(secret?.hash ?? '0'.repeat(64), 'hex'))
  return secret && proven && (!kinds || kinds.includes(secret.kind)) ? secret : null
}

/**
 * What a secret opens for one purpose, by a text that only its holder could make of it. Whoever finds the text on a till
 * can use it for nothing else.
 */
export function openProof(shop: Shop, text: unknown, purpose: unknown): Secret | null {
  if (typeof text !== 'string') return null
  const secret = find(shop, nameOf(text))
  if (!secret) return null
  const proof = createHmac('sha256', Buffer.from(secret.hash, 'hex')).update(JSON.stringify(purpose)).digest('hex')
  return sameText(proof, proofIn(text)) ? secret : null
}

/** The member who asks: with their own account, or at a till with the grant of their PIN while it still says what they may. */
export function memberAsking(shop: Shop, { kind, staffId, deviceId }: Principal, text: unknown): Staff | null {
  if (kind === 'staff') return findById(shop.state.staff, staffId) ?? null
  const grant = open(shop, text, ['grant'])?.grant
  const holds = grant && grant.deviceId === deviceId && grant.expiresAt > shop.now()
  if (!holds || grantStale(shop.state, grant.staffId, grant.rightsVersion)) return null
  return findById(shop.state.staff, grant.staffId) ?? null
}

/** What proves who acted. A till that sends something again has no more than the proof for it. */
export const grantOf = (shop: Shop, { id, actor, grant }: ClientCommand): Secret | null =>
  openProof(shop, grant, [id, actor]) ?? open(shop, grant, ['grant'])
