import { randomUUID } from 'node:crypto'
import { grantStale } from '../../../shared/access/decision.ts'
import { staffInStore } from '../../../shared/access/write-stores.ts'
import { findById } from '../../../shared/core/validate.ts'
import type { Staff } from '../../../shared/schemas/people.ts'
import { rightsVersion, staffRole } from '../../../shared/schemas/role-rights.ts'
import { type Call, isCallingDevice, type Routes, refuse, STAFF_DEVICES, trimmedText } from '../../call.ts'
import { createGuessCounter, withDoublingWait } from '../../guess-limit.ts'
import type { GrantClaims } from '../../records.ts'
import { isEqualSecret, serverKey, signedPayload, signGrant, verifyPayload } from '../../secrets.ts'
import type { Shop } from '../../shop.ts'
import { nowBySales } from '../../trusted-time.ts'
import { createPinMask } from '../../views.ts'
import { derivePinHash } from './pins.ts'

/** Grants prove that a member typed their PIN on a till. */

/** How long a till may stay offline. Online, grants are renewed. */
const GRANT_MS = 7 * 86_400_000

async function isPinCorrect({ pinHash, pinSalt, pinIterations }: Staff, pin: string): Promise<boolean> {
  if (!pinHash || !pinSalt) return false
  return isEqualSecret(await derivePinHash(pin, Buffer.from(pinSalt, 'base64'), pinIterations), pinHash)
}

export function grantRoutes(shop: Shop): Routes {
  const countGuess = createGuessCounter(shop.now, undefined, withDoublingWait)
  const maskPin = createPinMask(shop)
  serverKey(shop, 'grants')

  const deviceStoreId = (deviceId: string) => shop.devices.get(deviceId)?.storeId ?? null

  function claimsFor(member: Staff, deviceId: string, id: string = randomUUID()): GrantClaims {
    const storeId = deviceStoreId(deviceId)
    return {
      id,
      staffId: member.id,
      deviceId,
      role: staffRole(shop.state, member, storeId) ?? '',
      storeId,
      rightsVersion: rightsVersion(shop.state, member),
      // Not `shop.now()`: if the server's clock is behind, the grant would be expired when the till gets it.
      expiresAt: nowBySales(shop) + GRANT_MS,
      proves: 'command',
    }
  }

  async function issueGrant({ body, principal }: Call) {
    const staffId = trimmedText(body.staffId)
    const deviceId = trimmedText(body.deviceId)
    if (!isCallingDevice(principal, deviceId)) {
      refuse(403, 'FORBIDDEN', 'A device asks for grants of its own only')
    }
    const claimedMember = findById(shop.state.staff, staffId)
    // Not counted: invented ids would push the counts of members out.
    if (!claimedMember) return refuse(403, 'INVALID_PIN', 'Wrong PIN.')
    // Counted per device, so that guesses on one don't lock another. A new PIN starts a new count.
    const forgive = countGuess([staffId, claimedMember.pinHash, principal.staffId ?? deviceId].join(' '))
    const isPinRight = await isPinCorrect(claimedMember, trimmedText(body.pin))
    // Hashing took time: the member may have left or changed their PIN.
    const { state } = shop
    const member = findById(state.staff, staffId)
    if (!isPinRight || !member || member.active === false || member.pinHash !== claimedMember.pinHash) {
      return refuse(403, 'INVALID_PIN', 'Wrong PIN.')
    }
    forgive()
    if (!staffInStore(state, member, deviceStoreId(deviceId))) {
      refuse(403, 'STAFF_STORE_DENIED', 'Not assigned to the shop of this till')
    }
    const claims = claimsFor(member, deviceId)
    return {
      grant: signGrant(shop, claims),
      expiresAt: claims.expiresAt,
      // Computed from the member as the caller sees them, so that the caller can detect changed rights.
      rightsVersion: rightsVersion(state, maskPin(principal, member)),
    }
  }

  /**
   * Extends a grant if the member's rights and the device's shop are unchanged, and returns it in a list. The list is
   * empty for others. An expired grant needs the PIN again.
   */
  function renewGrant({ principal }: Call, payload: unknown) {
    const claims = verifyPayload(shop, trimmedText(payload))
    const member = findById(shop.state.staff, claims?.staffId)
    if (!claims || !member || claims.expiresAt <= nowBySales(shop)) return []
    const { id, deviceId, storeId } = claims
    const isCallersGrant = isCallingDevice(principal, deviceId)
    const isAtWork = storeId === deviceStoreId(deviceId) && staffInStore(shop.state, member, storeId)
    if (!isCallersGrant || !isAtWork || grantStale(shop.state, member.id, claims.rightsVersion)) return []
    const nextClaims = claimsFor(member, deviceId, id)
    return [{ before: payload, payload: signedPayload(shop, nextClaims), expiresAt: nextClaims.expiresAt }]
  }

  const renewGrants = (call: Call) => ({
    grants: Array.isArray(call.body.payloads) ? call.body.payloads.flatMap((payload) => renewGrant(call, payload)) : [],
  })

  return {
    'POST /api/staff/grant': [['owner', 'staff', ...STAFF_DEVICES], issueGrant],
    'POST /api/staff/grant/renew': [['owner', 'staff', ...STAFF_DEVICES], renewGrants],
  }
}
