import { randomUUID } from 'node:crypto'
import { findById } from '../../../shared/core/validate.ts'
import type { Staff } from '../../../shared/schemas/people.ts'
import { dashboardMember } from '../../../shared/schemas/role-rights.ts'
import type { Principal } from '../../../shared/wire/principal.ts'
import { type Call, jsonAnswer, type Routes, refuse, trimmedText, type Visitor } from '../../call.ts'
import { dropExpired } from '../../expired.ts'
import { createGuessCounter } from '../../guess-limit.ts'
import { verifySecret } from '../../secrets.ts'
import type { Shop } from '../../shop.ts'
import { isIdTaken } from '../devices.ts'
import type { FailedSignInLog } from './failed-sign-ins.ts'
import { createFairQueue } from './fair-queue.ts'
import { ACCOUNT_LOCKED, findAccountMember } from './office-accounts.ts'
import { isPasswordCorrect } from './passwords.ts'
import { startSession } from './sessions.ts'
import { isTwoFactorRequired, type TwoFactorRules } from './two-factor.ts'

/** Signs members in by password, with a second step if two-step verification is on or required. */

const CHALLENGE_MS = 10 * 60_000

interface Challenge {
  staffId: string
  deviceId: string
  expiresAt: number
  /** Set if two-step verification is being set up during this sign-in. */
  secret?: string
}

export function createAccountSignIn(shop: Shop, rules: TwoFactorRules, failedSignIns: FailedSignInLog) {
  const challenges = new Map<string, Challenge>()
  const countGuess = createGuessCounter(shop.now, ACCOUNT_LOCKED)
  /** Counts invented names apart, so that they can't push the counts of accounts out. */
  const countUnknownName = createGuessCounter(shop.now, ACCOUNT_LOCKED)
  const runInTurn = createFairQueue()

  /** Returns the member if the password is right, else null. Refuses after too many wrong ones. */
  async function verifyAccount(name: string, { body, token, network, visitor }: Call): Promise<Staff | null> {
    const member = findAccountMember(shop, name)
    // A browser that has opened this account before is counted apart, so that others' guesses don't lock it out.
    const isSignedInHere = member && verifySecret(shop, token, ['session'])?.principal?.staffId === member.id
    const turnKey = isSignedInHere ? `known ${member.id}` : network
    const forgive = member
      ? countGuess(`${member.id} ${turnKey}`)
      : countUnknownName(`${name.toLowerCase()} ${turnKey}`)
    // Hashing is slow. Strangers share a single place in the queue, so that staff don't wait for them.
    const checkPassword = (key: string) => isPasswordCorrect(shop, key, member?.id, body.password)
    if (await (isSignedInHere ? checkPassword(turnKey) : runInTurn(turnKey, () => checkPassword('strangers')))) {
      forgive()
      return member ?? null
    }
    failedSignIns.add(visitor, member?.id)
    return null
  }

  /** Starts the second step after a right password. Returns null if this member needs none. */
  function startSecondStep(member: Staff, deviceId: string) {
    const isEnabled = shop.twoFactors.has(member.id)
    if (!isEnabled && !isTwoFactorRequired(shop, member)) return null
    const challenge = randomUUID()
    dropExpired(challenges, shop.now())
    challenges.set(challenge, { staffId: member.id, deviceId, expiresAt: shop.now() + CHALLENGE_MS })
    return { twoFactor: isEnabled ? 'verify' : 'enroll', challenge }
  }

  function requireChallenge(id: unknown): Challenge {
    const found = challenges.get(trimmedText(id))
    return found && found.expiresAt > shop.now() ? found : refuse(410, 'TWO_FACTOR_EXPIRED', 'This step expired')
  }

  function beginTwoFactorSetup(challengeId: unknown) {
    const challenge = requireChallenge(challengeId)
    const member = findById(shop.state.staff, challenge.staffId)
    if (!member || shop.twoFactors.has(member.id)) return refuse(409, 'TWO_FACTOR_ACTIVE', 'It is already on')
    const setup = rules.newSetup(member)
    challenge.secret = setup.secret
    return setup
  }

  /** Returns the member, and recovery codes after a first setup. */
  function verifySecondStep({ body: { challenge: id, code }, visitor }: Call) {
    const { staffId, deviceId, secret } = requireChallenge(id)
    const recoveryCodes = secret && rules.enable(staffId, secret, code)
    try {
      if (!secret) rules.verifyCode(staffId, code)
    } catch (error) {
      failedSignIns.add(visitor, staffId)
      throw error
    }
    challenges.delete(trimmedText(id))
    const member = findById(shop.state.staff, staffId)
    if (!member || member.active === false) return refuse(403, 'ACCOUNT_PASSWORD_INVALID', 'Wrong account or password')
    return { member, deviceId, ...(recoveryCodes && { recoveryCodes }) }
  }

  return { verifyAccount, startSecondStep, beginTwoFactorSetup, verifySecondStep }
}

export type AccountSignIn = ReturnType<typeof createAccountSignIn>

export function accountSignInRoutes(shop: Shop, signIn: AccountSignIn): Routes {
  function openAccountSession(member: Staff, requestedId: string, visitor: Visitor, extra = {}) {
    if (!dashboardMember(shop.state, member)) {
      refuse(403, 'SESSION_ROLE_DENIED', 'Only an owner or manager account opens the dashboard')
    }
    // With the id of a till, an account would use that till's receipt numbers.
    const deviceId = isIdTaken(shop, requestedId, member.id) ? randomUUID() : requestedId
    const principal: Principal = { kind: 'staff', staffId: member.id, deviceId }
    return jsonAnswer(200, { principal, ...extra }, startSession(shop, principal, visitor))
  }

  async function signInByPassword(call: Call) {
    const { body, visitor } = call
    const deviceId = trimmedText(body.deviceId)
    const member = await signIn.verifyAccount(trimmedText(body.account), call)
    if (!member) return refuse(403, 'ACCOUNT_PASSWORD_INVALID', 'Wrong account or password')
    return signIn.startSecondStep(member, deviceId) ?? openAccountSession(member, deviceId, visitor)
  }

  function signInBySecondStep(call: Call) {
    const { member, deviceId, ...codes } = signIn.verifySecondStep(call)
    return openAccountSession(member, deviceId, call.visitor, codes)
  }

  return {
    'POST /api/session/account': [['anyone'], signInByPassword],
    'POST /api/session/account/2fa/setup': [['anyone'], ({ body }) => signIn.beginTwoFactorSetup(body.challenge)],
    'POST /api/session/account/2fa': [['anyone'], signInBySecondStep],
  }
}
