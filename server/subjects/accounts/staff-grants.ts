import { pbkdf2Sync, randomUUID } from 'node:crypto'
import { rightsVersion, staffRole } from '../../../shared/access/roles.ts'
import { staffInStore } from '../../../shared/access/write-stores.ts'
import { findById } from '../../../shared/core/validate.ts'
import type { Staff } from '../../../shared/schemas/people.ts'
import { type Call, type Routes, refuse, textOf } from '../../call.ts'
import { createGuard, doubling } from '../../guesses.ts'
import { keyOf, sameText, signGrant } from '../../secrets.ts'
import type { Shop } from '../../shop.ts'
import { createPinMarks } from '../../views.ts'

/** What a till sends along to prove that a member typed their PIN on it. */

/** A till may stay offline this long after a member's last sign-in online. */
const GRANT_MS = 7 * 86_400_000

function pinMatches({ pinHash, pinSalt, pinIterations = 100_000 }: Staff, pin: string): boolean {
  if (!pinHash || !pinSalt) return false
  const hash = pbkdf2Sync(pin, Buffer.from(pinSalt, 'base64'), pinIterations, 32, 'sha256').toString('hex')
  return sameText(hash, pinHash)
}

export function grantRoutes(shop: Shop): Routes {
  const guarded = createGuard(shop.now, undefined, doubling)
  const seenBy = createPinMarks(shop)
  keyOf(shop, 'grants')

  function grant({ body, principal }: Call) {
    const staffId = textOf(body.staffId)
    const deviceId = textOf(body.deviceId)
    if (principal.kind !== 'owner' && principal.deviceId !== deviceId) {
      refuse(403, 'FORBIDDEN', 'A device asks for grants of its own only')
    }
    const { state } = shop
    const found = findById(state.staff, staffId)
    // Whoever guesses at one device keeps nobody from signing in at another, and a new PIN starts anew.
    const member = guarded([staffId, found?.pinHash, principal.staffId ?? deviceId].join(' '), () =>
      found && found.active !== false && pinMatches(found, textOf(body.pin)) ? found : null,
    )
    if (!member) return refuse(403, 'INVALID_PIN', 'Wrong PIN.')
    const storeId = shop.devices.get(deviceId)?.storeId ?? null
    if (!staffInStore(state, member, storeId)) {
      refuse(403, 'STAFF_STORE_DENIED', 'Not assigned to the shop of this till')
    }
    const facts = {
      id: randomUUID(),
      staffId,
      deviceId,
      role: staffRole(state, member, storeId) ?? '',
      storeId,
      rightsVersion: rightsVersion(state, member),
      expiresAt: shop.now() + GRANT_MS,
      proves: 'command' as const,
    }
    return {
      grant: signGrant(shop, facts),
      expiresAt: facts.expiresAt,
      // Whoever asks tells by it, from the member as they see them, when these rights have changed.
      rightsVersion: rightsVersion(state, seenBy(principal, member)),
    }
  }

  return { 'POST /api/staff/grant': [['owner', 'device', 'staff'], grant] }
}
