import { randomUUID } from 'node:crypto'
import { findById } from '../../../shared/core/validate.ts'
import type { Staff } from '../../../shared/schemas/people.ts'
import { dashboardMember } from '../../../shared/schemas/role-rights.ts'
import type { Principal } from '../../../shared/wire/principal.ts'
import { answer, type Call, type Routes, refuse, textOf, type Visitor } from '../../call.ts'
import { createCount } from '../../guesses.ts'
import { open } from '../../secrets.ts'
import type { Shop } from '../../shop.ts'
import { isIdTaken } from '../devices.ts'
import type { FailedSignInLog } from './failed-sign-ins.ts'
import { ACCOUNT_LOCKED, accountOf } from './office-accounts.ts'
import { provesPassword } from './passwords.ts'
import { sessionFor } from './sessions.ts'
import { createFairTurns } from './turns.ts'
import { isRequired, type TwoFactorRules } from './two-factor.ts'

/** From a password to an account, with a code in between where two-step verification is on or due. */

const CHALLENGE_MS = 10 * 60_000

interface Challenge {
  staffId: string
  deviceId: string
  expiresAt: number
  /** Of the setup that this sign-in began. */
  secret?: string
}

export function createAccountSignIn(shop: Shop, rules: TwoFactorRules, failed: FailedSignInLog) {
  const challenges = new Map<string, Challenge>()
  const count = createCount(shop.now, ACCOUNT_LOCKED)
  const takeTurn = createFairTurns()

  /** The member whose account and password these are. */
  async function memberBy(name: string, { body, token, caller, from }: Call): Promise<Staff | null> {
    const found = accountOf(shop, name)
    // Somebody may guess at the next table: who opened the account in this browser before doesn't wait for them.
    const isKnown = found && open(shop, token, ['session'])?.principal?.staffId === found.id
    const who = isKnown ? `known ${found.id}` : caller
    const forgive = count(`${found?.id ?? name.toLowerCase()} ${who}`)
    // A password is slow to prove. Strangers do it one at a time, and
    // all of them count as one caller beside the shop's own people.
    const proves = (as: string) => provesPassword(shop, as, found?.id, body.password)
    if (await (isKnown ? proves(who) : takeTurn(who, () => proves('strangers')))) {
      forgive()
      return found ?? null
    }
    failed.note(from, found?.id)
    return null
  }

  /** What still stands between a proven password and the account. */
  function nextStep(member: Staff, deviceId: string) {
    const on = shop.twoFactors.has(member.id)
    if (!on && !isRequired(shop, member)) return null
    const challenge = randomUUID()
    challenges.set(challenge, { staffId: member.id, deviceId, expiresAt: shop.now() + CHALLENGE_MS })
    return { twoFactor: on ? 'verify' : 'enroll', challenge }
  }

  function challengeOf(id: unknown): Challenge {
    const found = challenges.get(textOf(id))
    return found && found.expiresAt > shop.now() ? found : refuse(410, 'TWO_FACTOR_EXPIRED', 'This step expired')
  }

  function beginSetup(id: unknown) {
    const challenge = challengeOf(id)
    const member = findById(shop.state.staff, challenge.staffId)
    if (!member || shop.twoFactors.has(member.id)) return refuse(409, 'TWO_FACTOR_ACTIVE', 'It is already on')
    const setup = rules.newSetup(member)
    challenge.secret = setup.secret
    return setup
  }

  /** The member who passed the second step, with the codes of a first setup. */
  function pass({ body: { challenge: id, code }, from }: Call) {
    const { staffId, deviceId, secret } = challengeOf(id)
    const recoveryCodes = secret && rules.confirm(staffId, secret, code)
    try {
      if (!secret) rules.prove(staffId, code)
    } catch (error) {
      failed.note(from, staffId)
      throw error
    }
    challenges.delete(textOf(id))
    const member = findById(shop.state.staff, staffId)
    if (!member || member.active === false) return refuse(403, 'ACCOUNT_PASSWORD_INVALID', 'Wrong account or password')
    return { member, deviceId, ...(recoveryCodes && { recoveryCodes }) }
  }

  return { memberBy, nextStep, beginSetup, pass }
}

export type AccountSignIn = ReturnType<typeof createAccountSignIn>

export function accountSignInRoutes(shop: Shop, signIn: AccountSignIn): Routes {
  function signedIn(member: Staff, asked: string, from: Visitor, more = {}) {
    if (!dashboardMember(shop.state, member)) {
      refuse(403, 'SESSION_ROLE_DENIED', 'Only an owner or manager account opens the dashboard')
    }
    // Under the id of a till, an account would use up the numbers of its receipts.
    const deviceId = isIdTaken(shop, asked, member.id) ? randomUUID() : asked
    const principal: Principal = { kind: 'staff', staffId: member.id, deviceId }
    return answer(200, { principal, ...more }, sessionFor(shop, principal, from))
  }

  async function openAccount(call: Call) {
    const { body, from } = call
    const deviceId = textOf(body.deviceId)
    const member = await signIn.memberBy(textOf(body.account), call)
    if (!member) return refuse(403, 'ACCOUNT_PASSWORD_INVALID', 'Wrong account or password')
    return signIn.nextStep(member, deviceId) ?? signedIn(member, deviceId, from)
  }

  function secondStep(call: Call) {
    const { member, deviceId, ...codes } = signIn.pass(call)
    return signedIn(member, deviceId, call.from, codes)
  }

  return {
    'POST /api/session/account': [['anyone'], openAccount],
    'POST /api/session/account/2fa/setup': [['anyone'], ({ body }) => signIn.beginSetup(body.challenge)],
    'POST /api/session/account/2fa': [['anyone'], secondStep],
  }
}
