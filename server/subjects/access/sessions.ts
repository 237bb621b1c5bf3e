import { findById } from '../../../shared/core/validate.ts'
import { rightsVersion, roleBase } from '../../../shared/schemas/role-rights.ts'
import type { Principal } from '../../../shared/wire/principal.ts'
import { type Call, jsonAnswer, type Routes, refuse, trimmedText, type Visitor } from '../../call.ts'
import { deviceSecrets, issueSecret, markKeyUsed, secretName, verifySecret } from '../../secrets.ts'
import type { Shop } from '../../shop.ts'
import type { FailedSignInLog } from './failed-sign-ins.ts'

/** Sessions of browsers, opened by a key or by an account. */

export const SESSION_COOKIE = 'tobrena-session'
const ACCOUNT_SESSION_MS = 30 * 86_400_000
/** Renewed while the browser is used. Revoking the key ends it. */
const KEY_SESSION_MS = 365 * 86_400_000
/** Short, since the renewal also tells when a device was last used, after a restart of the server. */
const RENEWAL_INTERVAL_MS = 86_400_000

const cookieHeader = (value: string, seconds: number) => ({
  'set-cookie': `${SESSION_COOKIE}=${value}; Path=/; HttpOnly; SameSite=Strict; Max-Age=${seconds}`,
})

/** True for the owner's key and for accounts of owners. */
export function isOwner({ state }: Pick<Shop, 'state'>, { kind, staffId }: Principal): boolean {
  return kind === 'owner' || (kind === 'staff' && roleBase(state, findById(state.staff, staffId)?.role) === 'owner')
}

/** Members may ask about themselves, owners about anybody. */
export function requestedStaffId(shop: Pick<Shop, 'state'>, { principal }: Call, requested: string): string {
  const staffId = requested || principal.staffId || ''
  if (staffId !== principal.staffId && !isOwner(shop, principal)) refuse(403, 'FORBIDDEN', 'Owner access required')
  return staffId
}

/** Stores a new session, and returns the header that gives the browser its cookie. */
export function startSession(shop: Shop, principal: Principal, visitor: Visitor) {
  const at = shop.now()
  const isAccount = principal.kind === 'staff'
  const member = findById(shop.state.staff, principal.staffId)
  const limits = isAccount && { expiresAt: at + ACCOUNT_SESSION_MS, rightsVersion: rightsVersion(shop.state, member) }
  const token = issueSecret(shop, { kind: 'session', principal, at, ...visitor, ...limits })
  // The cookie outlives the session, to recognise the browser later.
  return cookieHeader(token, KEY_SESSION_MS / 1000)
}

/**
 * Renews the cookie of a key's session each day, since browsers drop it after a year. Returns no header if it isn't due,
 * and for sessions of accounts, which end.
 */
export function renewCookie(shop: Shop, token: string): Record<string, string> {
  const name = secretName(token)
  const { kind, at = 0, expiresAt } = shop.secrets.get(name) ?? {}
  if (kind !== 'session' || expiresAt !== undefined || Math.abs(shop.now() - at) < RENEWAL_INTERVAL_MS) return {}
  const session = verifySecret(shop, token)
  if (!session) return {}
  shop.record({ kind: 'secret', name, secret: { ...session, at: shop.now() } })
  return cookieHeader(token, KEY_SESSION_MS / 1000)
}

/** A member's valid sessions, newest first. */
export function activeSessions(shop: Pick<Shop, 'now' | 'secrets'>, staffId: string) {
  return [...shop.secrets]
    .filter(([, { kind, principal, expiresAt = 0 }]) => {
      return kind === 'session' && principal?.staffId === staffId && expiresAt > shop.now()
    })
    .reverse()
}

/** Ends all sessions of a member, except `exceptName`. Returns their number. */
export function endSessions(shop: Shop, staffId: string, exceptName = ''): number {
  const ended = activeSessions(shop, staffId).filter(([name]) => name !== exceptName)
  for (const [name] of ended) shop.record({ kind: 'secret', name, secret: null })
  return ended.length
}

/** Remembers when sessions were last used. A restart forgets it. */
export function createSessions(shop: Shop) {
  const lastSeen = new Map<string, number>()

  const markSeen = (token: string): void => void lastSeen.set(secretName(token), shop.now())

  /** Returns 0 if the device wasn't used since the start. */
  const lastUsedAt = (deviceId: string): number =>
    Math.max(0, ...deviceSecrets(shop, deviceId).map(([name]) => lastSeen.get(name) ?? 0))

  const listSessions = (staffId: string, token: string) =>
    activeSessions(shop, staffId).map(([id, { agent = '', ip = '', at = 0 }]) => ({
      id,
      agent,
      ip,
      lastSeenAt: new Date(lastSeen.get(id) ?? at).toISOString(),
      current: id === secretName(token),
    }))

  return { markSeen, lastUsedAt, listSessions }
}

export type Sessions = ReturnType<typeof createSessions>

export function sessionRoutes(shop: Shop, sessions: Sessions, failedSignIns: FailedSignInLog): Routes {
  /** Exchanges a key for a cookie that scripts can't read. */
  function openSession({ body, visitor }: Call) {
    const key = verifySecret(shop, body.token, ['owner', 'device'])
    if (!key?.principal) {
      failedSignIns.add(visitor)
      return refuse(403, 'ACCESS_KEY_INVALID', 'Wrong access key.')
    }
    markKeyUsed(shop, trimmedText(body.token), key)
    return jsonAnswer(200, { ok: true }, startSession(shop, key.principal, visitor))
  }

  function closeSession({ token }: Call) {
    if (verifySecret(shop, token, ['session'])) shop.record({ kind: 'secret', name: secretName(token), secret: null })
    return jsonAnswer(200, { ok: true }, cookieHeader('', 0))
  }

  function listMemberSessions(call: Call) {
    return {
      sessions: sessions.listSessions(requestedStaffId(shop, call, call.query.get('staffId') ?? ''), call.token),
    }
  }

  function endMemberSessions(call: Call) {
    const { body, token } = call
    const staffId = requestedStaffId(shop, call, trimmedText(body.staffId))
    if (body.scope === 'others') return { ended: endSessions(shop, staffId, secretName(token)) }
    if (body.scope === 'all') return { ended: endSessions(shop, staffId) }
    const id = trimmedText(body.id)
    if (!id) refuse(400, 'INVALID_SCOPE', 'Name a session, or a scope')
    if (!activeSessions(shop, staffId).some(([name]) => name === id)) {
      refuse(404, 'SESSION_NOT_FOUND', 'This session has already ended')
    }
    shop.record({ kind: 'secret', name: id, secret: null })
    return { ended: 1 }
  }

  return {
    'POST /api/session': [['anyone'], openSession],
    'DELETE /api/session': [['anyone'], closeSession],
    'GET /api/accounts/sessions': [['owner', 'staff'], listMemberSessions],
    'POST /api/accounts/sessions/revoke': [['owner', 'staff'], endMemberSessions],
  }
}
