import { randomUUID } from 'node:crypto'
import { grantStale } from '../../../shared/access/decision.ts'
import { staffInStore } from '../../../shared/access/write-stores.ts'
import { findById } from '../../../shared/core/validate.ts'
import type { Staff } from '../../../shared/schemas/people.ts'
import { rightsVersion, staffRole } from '../../../shared/schemas/role-rights.ts'
import { type Call, type Routes, refuse, textOf, WORKED_ON } from '../../call.ts'
import { createCount, doubling } from '../../guesses.ts'
import type { GrantFacts } from '../../records.ts'
import { keyOfServer, markedGrant, markedPayload, sameText, signGrant } from '../../secrets.ts'
import type { Shop } from '../../shop.ts'
import { createPinMarks } from '../../views.ts'
import { soldNow } from '../../worked-days.ts'
import { hashOfPin } from './pins.ts'

/** What a till sends along to prove that a member typed their PIN on it. */

/** A till may stay offline this long: while it is online, those who work there are renewed. */
const GRANT_MS = 7 * 86_400_000

async function pinMatches({ pinHash, pinSalt, pinIterations }: Staff, pin: string): Promise<boolean> {
  if (!pinHash || !pinSalt) return false
  return sameText(await hashOfPin(pin, Buffer.from(pinSalt, 'base64'), pinIterations), pinHash)
}

export function grantRoutes(shop: Shop): Routes {
  const count = createCount(shop.now, undefined, doubling)
  const seenBy = createPinMarks(shop)
  keyOfServer(shop, 'grants')

  const shopOf = (deviceId: string) => shop.devices.get(deviceId)?.storeId ?? null

  function factsOf(member: Staff, deviceId: string, id: string = randomUUID()): GrantFacts {
    const storeId = shopOf(deviceId)
    return {
      id,
      staffId: member.id,
      deviceId,
      role: staffRole(shop.state, member, storeId) ?? '',
      storeId,
      rightsVersion: rightsVersion(shop.state, member),
      // By a clock that lost its date, it would have expired before the till gets it.
      expiresAt: soldNow(shop) + GRANT_MS,
      proves: 'command',
    }
  }

  async function grant({ body, principal }: Call) {
    const staffId = textOf(body.staffId)
    const deviceId = textOf(body.deviceId)
    if (principal.kind !== 'owner' && principal.deviceId !== deviceId) {
      refuse(403, 'FORBIDDEN', 'A device asks for grants of its own only')
    }
    const found = findById(shop.state.staff, staffId)
    // Whoever guesses at one device keeps nobody from signing in at another, and a new PIN starts anew.
    const forgive = count([staffId, found?.pinHash, principal.staffId ?? deviceId].join(' '))
    const isRight = found !== undefined && (await pinMatches(found, textOf(body.pin)))
    // The shop went on meanwhile: this member may have left it, or have another PIN.
    const { state } = shop
    const member = findById(state.staff, staffId)
    if (!isRight || !member || member.active === false || member.pinHash !== found.pinHash) {
      return refuse(403, 'INVALID_PIN', 'Wrong PIN.')
    }
    forgive()
    if (!staffInStore(state, member, shopOf(deviceId))) {
      refuse(403, 'STAFF_STORE_DENIED', 'Not assigned to the shop of this till')
    }
    const facts = factsOf(member, deviceId)
    return {
      grant: signGrant(shop, facts),
      expiresAt: facts.expiresAt,
      // Whoever asks tells by it, from the member as they see them, when these rights have changed.
      rightsVersion: rightsVersion(state, seenBy(principal, member)),
    }
  }

  /** A later end for those who still may work there as when they typed their PIN. What has run out takes the PIN. */
  function renewed({ principal }: Call, payload: unknown) {
    const own = markedGrant(shop, textOf(payload))
    const member = findById(shop.state.staff, own?.staffId)
    if (!own || !member || own.expiresAt <= soldNow(shop)) return []
    const { id, deviceId, storeId } = own
    const isOwn = principal.kind === 'owner' || principal.deviceId === deviceId
    const isAtWork = storeId === shopOf(deviceId) && staffInStore(shop.state, member, storeId)
    if (!isOwn || !isAtWork || grantStale(shop.state, member.id, own.rightsVersion)) return []
    const facts = factsOf(member, deviceId, id)
    return [{ before: payload, payload: markedPayload(shop, facts), expiresAt: facts.expiresAt }]
  }

  const renew = (call: Call) => ({
    grants: Array.isArray(call.body.payloads) ? call.body.payloads.flatMap((payload) => renewed(call, payload)) : [],
  })

  return {
    'POST /api/staff/grant': [['owner', 'staff', ...WORKED_ON], grant],
    'POST /api/staff/grant/renew': [['owner', 'staff', ...WORKED_ON], renew],
  }
}
