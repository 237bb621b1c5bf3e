/*
 * Turns two-step verification on and off for staff and checks their codes, whether from an
 * authenticator app or a recovery code. The inner rules decide whether a code counts and save the
 * outcome with shop.record; the routes around them settle who is asking and whether a password or
 * the shop's policy stands in the way. A new secret waits in memory until its first code fits, so
 * a restart drops setups in progress. From then on a member's record holds the secret, the hashes
 * of unused recovery codes and the last accepted time step. Every accepted code changes that
 * record, which is how it gets used up.
 */
import { createHash } from 'node:crypto'
import { findById } from '../../../shared/core/validate.ts'
import type { Staff } from '../../../shared/schemas/people.ts'
import { dashboardMember, roleBase } from '../../../shared/schemas/role-rights.ts'
import { type Call, type Routes, refuse, trimmedText } from '../../call.ts'
import { createGuessLimit } from '../../guess-limit.ts'
import { TWO_FACTOR_POLICIES } from '../../records.ts'
import { randomCode } from '../../secrets.ts'
import type { Shop } from '../../shop.ts'
import type { FailedSignInLog } from './failed-sign-ins.ts'
import { signInAddress } from './office-accounts.ts'
import { createPasswordCheck } from './passwords.ts'
import { activeSessions, endSessions, isOwner, type Sessions } from './sessions.ts'
import { findCodeStep, newSecret, setupLink } from './totp.ts'

/** Two-step verification by an authenticator app. */

const RECOVERY_CODES = 10
/**
 * The dash inside a recovery code is hashed along with the rest. Only hashes are recorded, so
 * codes can't be shown again later.
 */
const hashCode = (code: string) => createHash('sha256').update(code).digest('hex')
const refuseDisabled = (): never => refuse(409, 'TWO_FACTOR_OFF', 'Two-step verification is off for this account')
const TOO_MANY_CODES = { code: 'TWO_FACTOR_LOCKED', message: 'Too many wrong codes for this account' } as const

/** False for cashiers, whose accounts are refused anyway. */
export function isTwoFactorRequired({ state, policy }: Pick<Shop, 'policy' | 'state'>, member: Staff): boolean {
  // Under 'owner' only roles based on the owner role are bound. A policy that is neither
  // 'dashboard' nor 'owner', such as 'off', binds nobody.
  if (policy === 'dashboard') return dashboardMember(state, member)
  return policy === 'owner' && roleBase(state, member.role) === 'owner'
}

interface Setup {
  secret: string
  uri: string
}

export function createTwoFactor(shop: Shop) {
  // One limiter, keyed by staffId, serves both enable and verifyCode, so wrong codes during setup
  // and afterwards count together.
  const withGuessLimit = createGuessLimit(shop.now, TOO_MANY_CODES)
  const refuseCode = (): never => refuse(403, 'TWO_FACTOR_INVALID', 'Wrong or already used code')

  function newSetup(member: Staff): Setup {
    const secret = newSecret()
    // An empty address also falls back to the name, which ?? would not do.
    return { secret, uri: setupLink(secret, signInAddress(shop, member) || member.name) }
  }

  function newRecoveryCodes(): string[] {
    return Array.from({ length: RECOVERY_CODES }, () => `${randomCode(5)}-${randomCode(5)}`)
  }

  /** Turns two-step verification on, and returns the recovery codes. They are shown only once. */
  function enable(staffId: string, secret: string, typed: unknown): string[] {
    // Otherwise an older setup could replace the member's phone by a stranger's.
    if (shop.twoFactors.has(staffId)) refuse(409, 'TWO_FACTOR_ACTIVE', 'Two-step verification is already on')
    // The step of this first code is kept as lastStep, so verifyCode won't take the same code
    // again right after setup.
    const lastStep = withGuessLimit(staffId, () => findCodeStep(secret, trimmedText(typed), shop.now())) ?? refuseCode()
    const codes = newRecoveryCodes()
    shop.record({ kind: 'twoFactor', staffId, twoFactor: { secret, recovery: codes.map(hashCode), lastStep } })
    return codes
  }

  /** Accepts a code of the app or a recovery code, each once. */
  function verifyCode(staffId: string, typed: unknown): void {
    const stored = shop.twoFactors.get(staffId) ?? refuseDisabled()
    // Capitals are restored before hashing, so a recovery code typed in small letters gives the
    // same hash.
    const code = trimmedText(typed).toUpperCase()
    const next = withGuessLimit(staffId, () => {
      const step = findCodeStep(stored.secret, code, shop.now())
      // Steps must rise: with lastStep 100, a code of step 100 or 99 is refused, while 101 is
      // accepted and becomes the new lastStep. A code that fits a step is never tried as a
      // recovery code.
      if (step !== null) return step > stored.lastStep ? { ...stored, lastStep: step } : null
      const recovery = stored.recovery.filter((hash) => hash !== hashCode(code))
      // A shorter list means that a hash matched. It is saved without that hash, so ten codes
      // become nine and the used one is gone.
      return recovery.length < stored.recovery.length ? { ...stored, recovery } : null
    })
    // refuseCode throws while the argument is still being built, so a wrong code records nothing.
    shop.record({ kind: 'twoFactor', staffId, twoFactor: next ?? refuseCode() })
  }

  function renewRecoveryCodes(staffId: string): string[] {
    // Read afresh, because verifyCode has just saved a new lastStep or a shorter list. Spreading
    // an older copy would make the spent app code valid again.
    const stored = shop.twoFactors.get(staffId)
    const codes = newRecoveryCodes()
    if (stored) shop.record({ kind: 'twoFactor', staffId, twoFactor: { ...stored, recovery: codes.map(hashCode) } })
    return codes
  }

  return { newSetup, enable, verifyCode, renewRecoveryCodes }
}

export type TwoFactorRules = ReturnType<typeof createTwoFactor>

export function twoFactorRoutes(
  shop: Shop,
  rules: TwoFactorRules,
  sessions: Sessions,
  failedSignIns: FailedSignInLog,
): Routes {
  /** Secrets by member, until their first code is entered. */
  const pending = new Map<string, string>()
  const assertPassword = createPasswordCheck(shop)

  /** Refuses the owner's key, which has no account. */
  function ownAccount({ principal }: Call): Staff {
    return findById(shop.state.staff, principal.staffId) ?? refuse(403, 'FORBIDDEN', 'Sign in with an account')
  }

  // Nothing is recorded yet. Starting again replaces the waiting secret, so only the setup shown
  // last can be confirmed.
  async function startSetup(call: Call) {
    const member = ownAccount(call)
    await assertPassword(member.id, call)
    if (shop.twoFactors.has(member.id)) refuse(409, 'TWO_FACTOR_ACTIVE', 'Two-step verification is already on')
    const pendingSetup = rules.newSetup(member)
    pending.set(member.id, pendingSetup.secret)
    return pendingSetup
  }

  function confirmSetup(call: Call) {
    const { id } = ownAccount(call)
    const secret = pending.get(id) ?? refuse(409, 'TWO_FACTOR_NOT_PENDING', 'No setup in progress')
    const recoveryCodes = rules.enable(id, secret, call.body.code)
    // Reached only if enable accepted the code. After a typing error the secret stays, and the
    // member can try the next code with the same setup.
    pending.delete(id)
    return { recoveryCodes }
  }

  // Costs one code, from the app or from the old list. All remaining old recovery codes stop
  // working, since the new hashes replace the whole list.
  function replaceRecoveryCodes(call: Call) {
    const { id } = ownAccount(call)
    rules.verifyCode(id, call.body.code)
    return { recoveryCodes: rules.renewRecoveryCodes(id) }
  }

  async function disableTwoFactor(call: Call) {
    const member = ownAccount(call)
    // Comes first, so that a refusal by policy uses up no code.
    if (isTwoFactorRequired(shop, member)) refuse(409, 'TWO_FACTOR_POLICY', 'Two-step verification is required here')
    await assertPassword(member.id, call)
    rules.verifyCode(member.id, call.body.code)
    shop.record({ kind: 'twoFactor', staffId: member.id, twoFactor: null })
    return { ok: true }
  }

  function setPolicy({ body, principal }: Call) {
    const policy = TWO_FACTOR_POLICIES.find((known) => known === body.required)
    if (!policy) return refuse(400, 'INVALID_TWO_FACTOR_POLICY', 'Unknown rule')
    // Keeps an owner from requiring what their own account lacks. A caller without a staffId has
    // no account to check, and 'off' is accepted from anyone who may call this.
    if (policy !== 'off' && principal.staffId && !shop.twoFactors.has(principal.staffId)) {
      refuse(409, 'TWO_FACTOR_SETUP_FIRST', 'Turn it on for your own account first')
    }
    shop.record({ kind: 'policy', policy })
    return { ok: true }
  }

  // Needs no code of the member, unlike disableTwoFactor, and ends their sessions as well.
  function resetTwoFactor({ body }: Call) {
    const staffId = trimmedText(body.staffId)
    if (!shop.twoFactors.has(staffId)) refuseDisabled()
    shop.record({ kind: 'twoFactor', staffId, twoFactor: null })
    endSessions(shop, staffId)
    return { ok: true }
  }

  const twoFactorStatus = (member: Staff) => ({
    enabled: shop.twoFactors.has(member.id),
    required: isTwoFactorRequired(shop, member),
    recoveryLeft: shop.twoFactors.get(member.id)?.recovery.length ?? 0,
  })

  function securityOverview({ principal, token }: Call) {
    const own = findById(shop.state.staff, principal.staffId)
    // Only a member explicitly set inactive is left out; a missing flag counts as active.
    const accounts = shop.state.staff.filter(
      (member) => member.active !== false && shop.passwords.has(member.id) && dashboardMember(shop.state, member),
    )
    const members = accounts.map((member) => ({
      staffId: member.id,
      name: member.name,
      self: member.id === own?.id,
      twoFactor: shop.twoFactors.has(member.id),
      required: isTwoFactorRequired(shop, member),
      sessions: activeSessions(shop, member.id).length,
    }))
    // Spreading undefined or false adds no keys. A caller without an account therefore gets no
    // twoFactor and an empty session list, and only owners receive members and failed.
    return {
      policy: shop.policy,
      sessions: own ? sessions.listSessions(own.id, token) : [],
      ...(own && { twoFactor: twoFactorStatus(own) }),
      ...(isOwner(shop, principal) && { members, failed: failedSignIns.all() }),
    }
  }

  return {
    'GET /api/accounts/security': [['owner', 'staff'], securityOverview],
    'POST /api/accounts/2fa/setup': [['staff'], startSetup],
    'POST /api/accounts/2fa/confirm': [['staff'], confirmSetup],
    'POST /api/accounts/2fa/recovery': [['staff'], replaceRecoveryCodes],
    'POST /api/accounts/2fa/disable': [['staff'], disableTwoFactor],
    'POST /api/accounts/2fa/policy': [['owner'], setPolicy],
    'POST /api/accounts/2fa/reset': [['owner'], resetTwoFactor],
  }
}
