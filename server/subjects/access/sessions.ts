import { findById } from '../../../shared/core/validate.ts'
import { rightsVersion, roleBase } from '../../../shared/schemas/role-rights.ts'
import type { Principal } from '../../../shared/wire/principal.ts'
import { answer, type Call, type Routes, refuse, textOf, type Visitor } from '../../call.ts'
import { issue, keysOf, nameOf, noteUse, open } from '../../secrets.ts'
import type { Shop } from '../../shop.ts'
import type { FailedSignInLog } from './failed-sign-ins.ts'

/** Browsers that are signed in, with a key or with a member's account. */

export const SESSION_COOKIE = 'tobrena-session'
const ACCOUNT_MS = 30 * 86_400_000
/** A browser signed in with a key stays so while it is used; the key itself can be taken away. */
const KEY_MS = 365 * 86_400_000
const RENEWED_MS = 30 * 86_400_000

const cookie = (value: string, seconds: number) => ({
  'set-cookie': `${SESSION_COOKIE}=${value}; Path=/; HttpOnly; SameSite=Strict; Max-Age=${seconds}`,
})

/** The business's own key, or the account of an owner. */
export function isOwner({ state }: Pick<Shop, 'state'>, { kind, staffId }: Principal): boolean {
  return kind === 'owner' || (kind === 'staff' && roleBase(state, findById(state.staff, staffId)?.role) === 'owner')
}

/** Whose account the caller asks about: their own, or anybody's for an owner. */
export function memberAsked(shop: Pick<Shop, 'state'>, { principal }: Call, asked: string): string {
  const staffId = asked || principal.staffId || ''
  if (staffId !== principal.staffId && !isOwner(shop, principal)) refuse(403, 'FORBIDDEN', 'Owner access required')
  return staffId
}

/** The headers that sign a browser in. */
export function sessionFor(shop: Shop, principal: Principal, from: Visitor) {
  const at = shop.now()
  const account = principal.kind === 'staff'
  const member = findById(shop.state.staff, principal.staffId)
  const limits = account && { expiresAt: at + ACCOUNT_MS, rightsVersion: rightsVersion(shop.state, member) }
  const token = issue(shop, { kind: 'session', principal, at, ...from, ...limits })
  // Outliving its sign-in, it still tells whose browser this was.
  return cookie(token, KEY_MS / 1000)
}

/** Browsers forget a cookie when its year is over: one that is used gets it anew every month. */
export function renewed(shop: Shop, token: string): Record<string, string> {
  const name = nameOf(token)
  const { kind, at = 0, expiresAt } = shop.secrets.get(name) ?? {}
  if (kind !== 'session' || expiresAt !== undefined || Math.abs(shop.now() - at) < RENEWED_MS) return {}
  const session = open(shop, token)
  if (!session) return {}
  shop.keep({ kind: 'secret', name, secret: { ...session, at: shop.now() } })
  return cookie(token, KEY_MS / 1000)
}

/** The sign-ins of one member that still hold, newest first. */
export function sessionsOf(shop: Pick<Shop, 'now' | 'secrets'>, staffId: string) {
  return [...shop.secrets]
    .filter(([, { kind, principal, expiresAt = 0 }]) => {
      return kind === 'session' && principal?.staffId === staffId && expiresAt > shop.now()
    })
    .reverse()
}

/** Signs a member out everywhere, but for the one sign-in that is spared. */
export function endSessions(shop: Shop, staffId: string, spared = ''): number {
  const ended = sessionsOf(shop, staffId).filter(([name]) => name !== spared)
  for (const [name] of ended) shop.keep({ kind: 'secret', name, secret: null })
  return ended.length
}

/** The sign-ins as their owner recognises them, with when each was last used since the start. */
export function createSessions(shop: Shop) {
  const lastSeen = new Map<string, number>()

  const noteSeen = (token: string): void => void lastSeen.set(nameOf(token), shop.now())

  /** When a device was last heard of, since the start. */
  const lastUse = (deviceId: string): number =>
    Math.max(0, ...keysOf(shop, deviceId).map(([name]) => lastSeen.get(name) ?? 0))

  const rowsOf = (staffId: string, token: string) =>
    sessionsOf(shop, staffId).map(([id, { agent = '', ip = '', at = 0 }]) => ({
      id,
      agent,
      ip,
      lastSeenAt: new Date(lastSeen.get(id) ?? at).toISOString(),
      current: id === nameOf(token),
    }))

  return { noteSeen, lastUse, rowsOf }
}

export type Sessions = ReturnType<typeof createSessions>

export function sessionRoutes(shop: Shop, sessions: Sessions, failed: FailedSignInLog): Routes {
  /** A browser gets a cookie that the page cannot read, in exchange for a key. */
  function openSession({ body, from }: Call) {
    const key = open(shop, body.token, ['owner', 'device'])
    if (!key?.principal) {
      failed.note(from)
      return refuse(403, 'ACCESS_KEY_INVALID', 'Wrong access key.')
    }
    noteUse(shop, textOf(body.token), key)
    return answer(200, { ok: true }, sessionFor(shop, key.principal, from))
  }

  function closeSession({ token }: Call) {
    if (open(shop, token, ['session'])) shop.keep({ kind: 'secret', name: nameOf(token), secret: null })
    return answer(200, { ok: true }, cookie('', 0))
  }

  function list(call: Call) {
    return { sessions: sessions.rowsOf(memberAsked(shop, call, call.query.get('staffId') ?? ''), call.token) }
  }

  function end(call: Call) {
    const { body, token } = call
    const staffId = memberAsked(shop, call, textOf(body.staffId))
    if (body.scope === 'others') return { ended: endSessions(shop, staffId, nameOf(token)) }
    if (body.scope === 'all') return { ended: endSessions(shop, staffId) }
    const id = textOf(body.id)
    if (!id) refuse(400, 'INVALID_SCOPE', 'Name a session, or a scope')
    if (!sessionsOf(shop, staffId).some(([name]) => name === id)) {
      refuse(404, 'SESSION_NOT_FOUND', 'This session has already ended')
    }
    shop.keep({ kind: 'secret', name: id, secret: null })
    return { ended: 1 }
  }

  return {
    'POST /api/session': [['anyone'], openSession],
    'DELETE /api/session': [['anyone'], closeSession],
    'GET /api/accounts/sessions': [['owner', 'staff'], list],
    'POST /api/accounts/sessions/revoke': [['owner', 'staff'], end],
  }
}
