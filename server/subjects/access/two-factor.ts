import { createHash } from 'node:crypto'
import { findById } from '../../../shared/core/validate.ts'
import type { Staff } from '../../../shared/schemas/people.ts'
import { dashboardMember, roleBase } from '../../../shared/schemas/role-rights.ts'
import { type Call, type Routes, refuse, textOf } from '../../call.ts'
import { createGuard } from '../../guesses.ts'
import { TWO_FACTOR_POLICIES } from '../../records.ts'
import { typedCode } from '../../secrets.ts'
import type { Shop } from '../../shop.ts'
import type { FailedSignInLog } from './failed-sign-ins.ts'
import { addressOf } from './office-accounts.ts'
import { createPasswordCheck } from './passwords.ts'
import { endSessions, isOwner, type Sessions, sessionsOf } from './sessions.ts'
import { newSecret, setupLink, stepOfCode } from './totp.ts'

/** Two-step verification: a code from the member's phone on top of the password. */

const RECOVERY_CODES = 10
const hashOf = (code: string) => createHash('sha256').update(code).digest('hex')
const off = (): never => refuse(409, 'TWO_FACTOR_OFF', 'Two-step verification is off for this account')
const LOCKED = { code: 'TWO_FACTOR_LOCKED', message: 'Too many wrong codes for this account' } as const

/** A cashier's account opens no office: it is refused, not sent to set up a second step first. */
export function isRequired({ state, policy }: Pick<Shop, 'policy' | 'state'>, member: Staff): boolean {
  if (policy === 'dashboard') return dashboardMember(state, member)
  return policy === 'owner' && roleBase(state, member.role) === 'owner'
}

interface Setup {
  secret: string
  uri: string
}

export function createTwoFactor(shop: Shop) {
  const guarded = createGuard(shop.now, LOCKED)
  const wrong = (): never => refuse(403, 'TWO_FACTOR_INVALID', 'Wrong or already used code')

  function newSetup(member: Staff): Setup {
    const secret = newSecret()
    return { secret, uri: setupLink(secret, addressOf(shop, member) || member.name) }
  }

  function newRecoveryCodes(): string[] {
    return Array.from({ length: RECOVERY_CODES }, () => `${typedCode(5)}-${typedCode(5)}`)
  }

  /** Turns it on with the first code of a new secret, and gives the recovery codes, this once. */
  function confirm(staffId: string, secret: string, typed: unknown): string[] {
    // A setup begun before another one ended would put a stranger's phone in the place of the member's.
    if (shop.twoFactors.has(staffId)) refuse(409, 'TWO_FACTOR_ACTIVE', 'Two-step verification is already on')
    const lastStep = guarded(staffId, () => stepOfCode(secret, textOf(typed), shop.now())) ?? wrong()
    const codes = newRecoveryCodes()
    shop.keep({ kind: 'twoFactor', staffId, twoFactor: { secret, recovery: codes.map(hashOf), lastStep } })
    return codes
  }

  /** Takes a code of the phone, or a recovery code; neither serves twice. */
  function prove(staffId: string, typed: unknown): void {
    const stored = shop.twoFactors.get(staffId) ?? off()
    const code = textOf(typed).toUpperCase()
    const next = guarded(staffId, () => {
      const step = stepOfCode(stored.secret, code, shop.now())
      if (step !== null) return step > stored.lastStep ? { ...stored, lastStep: step } : null
      const recovery = stored.recovery.filter((hash) => hash !== hashOf(code))
      return recovery.length < stored.recovery.length ? { ...stored, recovery } : null
    })
    shop.keep({ kind: 'twoFactor', staffId, twoFactor: next ?? wrong() })
  }

  function renew(staffId: string): string[] {
    const stored = shop.twoFactors.get(staffId)
    const codes = newRecoveryCodes()
    if (stored) shop.keep({ kind: 'twoFactor', staffId, twoFactor: { ...stored, recovery: codes.map(hashOf) } })
    return codes
  }

  return { newSetup, confirm, prove, renew }
}

export type TwoFactorRules = ReturnType<typeof createTwoFactor>

export function twoFactorRoutes(
  shop: Shop,
  rules: TwoFactorRules,
  sessions: Sessions,
  failed: FailedSignInLog,
): Routes {
  /** Secrets whose first code is awaited, by member. */
  const pending = new Map<string, string>()
  const assertPassword = createPasswordCheck(shop)

  /** The business's key has no account of its own. */
  function ownAccount({ principal }: Call): Staff {
    return findById(shop.state.staff, principal.staffId) ?? refuse(403, 'FORBIDDEN', 'Sign in with an account')
  }

  async function setup(call: Call) {
    const member = ownAccount(call)
    await assertPassword(member.id, call)
    if (shop.twoFactors.has(member.id)) refuse(409, 'TWO_FACTOR_ACTIVE', 'Two-step verification is already on')
    const made = rules.newSetup(member)
    pending.set(member.id, made.secret)
    return made
  }

  function confirm(call: Call) {
    const { id } = ownAccount(call)
    const secret = pending.get(id) ?? refuse(409, 'TWO_FACTOR_NOT_PENDING', 'No setup in progress')
    const recoveryCodes = rules.confirm(id, secret, call.body.code)
    pending.delete(id)
    return { recoveryCodes }
  }

  function recovery(call: Call) {
    const { id } = ownAccount(call)
    rules.prove(id, call.body.code)
    return { recoveryCodes: rules.renew(id) }
  }

  async function disable(call: Call) {
    const member = ownAccount(call)
    if (isRequired(shop, member)) refuse(409, 'TWO_FACTOR_POLICY', 'Two-step verification is required here')
    await assertPassword(member.id, call)
    rules.prove(member.id, call.body.code)
    shop.keep({ kind: 'twoFactor', staffId: member.id, twoFactor: null })
    return { ok: true }
  }

  function setPolicy({ body, principal }: Call) {
    const policy = TWO_FACTOR_POLICIES.find((known) => known === body.required)
    if (!policy) return refuse(400, 'INVALID_TWO_FACTOR_POLICY', 'Unknown rule')
    if (policy !== 'off' && principal.staffId && !shop.twoFactors.has(principal.staffId)) {
      refuse(409, 'TWO_FACTOR_SETUP_FIRST', 'Turn it on for your own account first')
    }
    shop.keep({ kind: 'policy', policy })
    return { ok: true }
  }

  function reset({ body }: Call) {
    const staffId = textOf(body.staffId)
    if (!shop.twoFactors.has(staffId)) off()
    shop.keep({ kind: 'twoFactor', staffId, twoFactor: null })
    endSessions(shop, staffId)
    return { ok: true }
  }

  const twoFactorOf = (member: Staff) => ({
    enabled: shop.twoFactors.has(member.id),
    required: isRequired(shop, member),
    recoveryLeft: shop.twoFactors.get(member.id)?.recovery.length ?? 0,
  })

  function overview({ principal, token }: Call) {
    const own = findById(shop.state.staff, principal.staffId)
    const accounts = shop.state.staff.filter(
      (member) => member.active !== false && shop.passwords.has(member.id) && dashboardMember(shop.state, member),
    )
    const members = accounts.map((member) => ({
      staffId: member.id,
      name: member.name,
      self: member.id === own?.id,
      twoFactor: shop.twoFactors.has(member.id),
      required: isRequired(shop, member),
      sessions: sessionsOf(shop, member.id).length,
    }))
    return {
      policy: shop.policy,
      sessions: own ? sessions.rowsOf(own.id, token) : [],
      ...(own && { twoFactor: twoFactorOf(own) }),
      ...(isOwner(shop, principal) && { members, failed: failed.all() }),
    }
  }

  return {
    'GET /api/accounts/security': [['owner', 'staff'], overview],
    'POST /api/accounts/2fa/setup': [['staff'], setup],
    'POST /api/accounts/2fa/confirm': [['staff'], confirm],
    'POST /api/accounts/2fa/recovery': [['staff'], recovery],
    'POST /api/accounts/2fa/disable': [['staff'], disable],
    'POST /api/accounts/2fa/policy': [['owner'], setPolicy],
    'POST /api/accounts/2fa/reset': [['owner'], reset],
  }
}
