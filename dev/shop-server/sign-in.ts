/*
 * Exchanges keys, PINs and passwords for sessions and till grants, and changes the passwords
 * themselves. The routes close over one shop and one attempts guard, which the PIN, account and
 * current-password checks share. A key or an account password ends in sessionFor, which issues a
 * session secret and wraps it in a cookie; a PIN ends in a grant that goes back in the answer's
 * body. A new password is written through keep first, and only then are the member's sign-ins
 * taken away.
 */
import { pbkdf2Sync, randomBytes, randomUUID, scryptSync } from 'node:crypto'
import { dashboardMember, rightsVersion, staffRole } from '../../shared/access/roles.ts'
import { staffInStore } from '../../shared/access/write-stores.ts'
import { findById } from '../../shared/core/validate.ts'
import type { Staff } from '../../shared/schemas/people.ts'
import type { Principal } from '../../web/device/envelope.ts'
import { answer, type Call, createAttempts, type Routes, refuse, textOf } from './call.ts'
import { encodedFacts, issue, open, revoke, sameText } from './secrets.ts'
import { keep, type Shop } from './shop.ts'

export const SESSION_COOKIE = 'tobrena-session'
/**
 * 30 days. The cookie gets the same span in seconds: 2,592,000,000 ms become a Max-Age of
 * 2,592,000.
 */
const ACCOUNT_MS = 30 * 86_400_000
/** A browser signed in with a key stays so; the key itself can be taken away. */
const KEY_MS = 365 * 86_400_000
/** A till may stay offline this long after a member's last sign-in online. */
const GRANT_MS = 7 * 86_400_000
const SHORTEST_PASSWORD = 10
const LONGEST_PASSWORD = 256

/**
 * HttpOnly hides the value from scripts of the page, and SameSite=Strict keeps it off requests
 * that other sites start. An age of 0 makes the browser drop the cookie, which is how closeSession
 * uses it.
 */
const cookie = (value: string, seconds: number) => ({
  'set-cookie': `${SESSION_COOKIE}=${value}; Path=/; HttpOnly; SameSite=Strict; Max-Age=${seconds}`,
})

/**
 * A member without a stored hash or salt matches no PIN. The 32 bytes are compared as 64 hex
 * digits, so pinHash has to be in that form, made with the same salt and number of rounds.
 */
function pinMatches({ pinHash, pinSalt, pinIterations = 100_000 }: Staff, pin: string): boolean {
  if (!pinHash || !pinSalt) return false
  const hash = pbkdf2Sync(pin, Buffer.from(pinSalt, 'base64'), pinIterations, 32, 'sha256').toString('hex')
  return sameText(hash, pinHash)
}

/**
 * The salt goes in as its hex text, not as the bytes behind it. Another key length or other scrypt
 * settings would leave every stored password unmatched.
 */
const passwordHash = (password: string, salt: string) => scryptSync(password, salt, 32).toString('hex')

export function signInRoutes(shop: Shop): Routes {
  // The callbacks answer null for a failed check. PINs go by the bare staffId, the others by a
  // prefix and a name, so that the three kinds of check are told apart.
  const guarded = createAttempts(shop.now)

  /** A browser gets a cookie that the page cannot read, in exchange for a key. */
  function openSession({ body }: Call) {
    const key = open(shop, body.token, ['owner', 'device'])
    if (!key?.principal) return refuse(403, 'ACCESS_KEY_INVALID', 'Wrong access key.')
    return answer(200, { ok: true }, sessionFor(key.principal))
  }

  function sessionFor(principal: Principal) {
    const expiresAt = shop.now() + ACCOUNT_MS
    const account = principal.kind === 'staff'
    const member = findById(shop.state.staff, principal.staffId)
    // For a principal that isn't staff this is false, and spreading false adds nothing: the secret
    // then carries neither an expiry nor a rights version.
    const limits = account && { expiresAt, rightsVersion: rightsVersion(shop.state, member) }
    const token = issue(shop, { kind: 'session', principal, ...limits })
    return cookie(token, (account ? ACCOUNT_MS : KEY_MS) / 1000)
  }

  function closeSession({ token }: Call) {
    // Only a token that opens as a session is revoked, so a key sent here stays valid. The answer
    // is the same either way.
    if (open(shop, token, ['session'])) revoke(shop, token)
    return answer(200, { ok: true }, cookie('', 0))
  }

  function grant({ body, principal }: Call) {
    const staffId = textOf(body.staffId)
    const deviceId = textOf(body.deviceId)
    if (principal.kind === 'device' && principal.deviceId !== deviceId) {
      refuse(403, 'FORBIDDEN', 'A till asks for grants of its own only')
    }
    const { state } = shop
    const found = findById(state.staff, staffId)
    // An unknown or inactive member fails inside the guard like a wrong PIN and gets the same
    // refusal. A member without an `active` field counts as active.
    const member = guarded(staffId, () =>
      found && found.active !== false && pinMatches(found, textOf(body.pin)) ? found : null,
    )
    if (!member) return refuse(403, 'INVALID_PIN', 'Wrong PIN.')
    // Null where the device is unknown or has no store; the store check and the role below then
    // work with null.
    const storeId = shop.devices.get(deviceId)?.storeId ?? null
    if (!staffInStore(state, member, storeId)) {
      refuse(403, 'STAFF_STORE_DENIED', 'Not assigned to the shop of this till')
    }
    const version = rightsVersion(state, member)
    const facts = {
      id: randomUUID(),
      staffId,
      deviceId,
      role: staffRole(state, member, storeId) ?? '',
      storeId,
      rightsVersion: version,
      expiresAt: shop.now() + GRANT_MS,
    }
    const text = issue(shop, { kind: 'grant', grant: facts }, encodedFacts(facts))
    return { grant: text, expiresAt: facts.expiresAt, rightsVersion: version }
  }

  // The first member in staff order wins. Inactive ones are passed over, so an active member
  // further on with the same email is still found.
  const accountOf = (name: string) =>
    shop.state.staff.find(
      (member) =>
        member.active !== false &&
        (member.id === name || [member.email, member.phone].some((value) => value && value === name)),
    )

  function openAccount({ body }: Call) {
    const name = textOf(body.account)
    const member = guarded(`account ${name}`, () => {
      const found = accountOf(name)
      const stored = found && shop.passwords.get(found.id)
      // The hash is worked out even where no account was found, so an unknown name costs the same
      // scrypt work as a wrong password. The next line refuses it for want of `stored`, whatever
      // the hash.
      const typed = passwordHash(String(body.password ?? ''), stored?.salt ?? '')
      return found && stored && sameText(typed, stored.hash) ? found : null
    })
    if (!member) return refuse(403, 'ACCOUNT_PASSWORD_INVALID', 'Wrong account or password')
    // Comes after the password check, so only somebody who knows the password learns that the role
    // is the obstacle.
    if (!dashboardMember(shop.state, member)) {
      refuse(403, 'SESSION_ROLE_DENIED', 'Only an owner or manager account opens the dashboard')
    }
    const principal: Principal = { kind: 'staff', staffId: member.id, deviceId: textOf(body.deviceId) }
    return answer(200, { principal }, sessionFor(principal))
  }

  function readPassword({ query, principal }: Call) {
    // A member sees their own, whatever the query names; only the owner's query counts.
    const staffId = principal.kind === 'staff' ? principal.staffId : query.get('staffId')
    const stored = shop.passwords.get(staffId ?? '')
    return { set: stored !== undefined, updatedAt: stored?.at ?? null }
  }

  /** The owner sets anybody's; a member changes their own, and proves the one before. */
  function writePassword({ body, principal }: Call) {
    const staffId = textOf(body.staffId) || principal.staffId || ''
    if (!findById(shop.state.staff, staffId)) refuse(404, 'UNKNOWN_STAFF', 'Unknown staff member')
    if (principal.kind === 'staff') {
      if (principal.staffId !== staffId) refuse(403, 'FORBIDDEN', 'Owner access required')
      const stored = shop.passwords.get(staffId)
      const typed = passwordHash(String(body.currentPassword ?? ''), stored?.salt ?? '')
      // Without a stored password the member is refused before the guard is asked, so a first
      // password has to come from the owner.
      if (!stored || !guarded(`password ${staffId}`, () => (sameText(typed, stored.hash) ? stored : null))) {
        refuse(403, 'ACCOUNT_PASSWORD_INVALID', 'Wrong password')
      }
    }
    const password = String(body.password ?? '')
    // Spreading counts code points, not UTF-16 units: five emoji of two units each count as 5 and
    // are refused, though `.length` would say 10.
    const length = [...password].length
    if (length < SHORTEST_PASSWORD || length > LONGEST_PASSWORD) {
      refuse(400, 'ACCOUNT_PASSWORD_WEAK', 'The password must hold 10 to 256 characters')
    }
    const salt = randomBytes(16).toString('hex')
    const at = new Date(shop.now()).toISOString()
    keep(shop, { kind: 'password', staffId, salt, hash: passwordHash(password, salt), at })
    // Runs after the password is kept, so a failed write leaves the sign-ins as they were. It ends
    // the session that sent this request too, if it is the member's own. Grants are held in
    // shop.grants and stay. Each keep deletes from the map being walked, which a Map allows.
    for (const [name, secret] of shop.secrets) {
      if (secret.principal?.kind === 'staff' && secret.principal.staffId === staffId) {
        keep(shop, { kind: 'secret', name, secret: null })
      }
    }
    return { set: true, updatedAt: at }
  }

  return {
    'POST /api/session': [['anyone'], openSession],
    'DELETE /api/session': [['anyone'], closeSession],
    'POST /api/staff/grant': [['owner', 'device', 'staff'], grant],
    'POST /api/session/account': [['anyone'], openAccount],
    'GET /api/accounts/password': [['owner', 'staff'], readPassword],
    'POST /api/accounts/password': [['owner', 'staff'], writePassword],
  }
}
