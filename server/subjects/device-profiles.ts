import {
  type DeviceProfile,
  isDeviceProfile,
  type ProfileRequest,
  profileDecision,
} from '../../shared/access/device-profile.ts'
import { findById } from '../../shared/core/validate.ts'
import { dashboardMember, dashboardShops } from '../../shared/schemas/role-rights.ts'
import type { Principal } from '../../shared/wire/principal.ts'
import { type Call, refuse } from '../call.ts'
import type { Device } from '../records.ts'
import type { Shop } from '../shop.ts'
import { isOwner } from './access/sessions.ts'

/**
 * What each device is for. It may be told otherwise while somebody works on it, or while it has no network: what it did until it
 * heard of it counts, and a payment that was open then is ended, so that none is refused whose money lies on the counter.
 */

/** So long a payment may still be open on a device that has just heard. */
const ENDING_MS = 10 * 60_000
/** What others of its room bring of its work, or a server that was put back asks for again, comes later still. */
const UNDER_WAY_MS = 7 * 86_400_000

export const profileIn = (value: unknown): DeviceProfile =>
  isDeviceProfile(value) ? value : refuse(400, 'INVALID_DEVICE_PROFILE', 'Unknown device profile')

function profileAt({ profile, before }: Device, time: number): DeviceProfile {
  return before && !(before.until !== undefined && before.until < time) ? before.profile : profile
}

/** What a device may ask as: what it is for, and what it was, as long as that may be under way. */
export const profilesNow = (shop: Pick<Shop, 'now'>, device: Device): readonly DeviceProfile[] => [
  device.profile,
  profileAt(device, shop.now()),
]

/**
 * Whether a device may send something: as what it is for, or as what it was for when that was done. Weeks later nothing of
 * that is under way any more, whatever time it names.
 */
export function deviceDecision(
  shop: Pick<Shop, 'devices' | 'now'>,
  deviceId: string,
  at: string,
  request: ProfileRequest,
) {
  const device = shop.devices.get(deviceId)
  const decision = profileDecision(device?.profile, request)
  const isOver = shop.now() - (device?.before?.until ?? shop.now()) > UNDER_WAY_MS
  return decision.ok || !device || isOver ? decision : profileDecision(profileAt(device, Date.parse(at)), request)
}

/** Who asks, as a device is told about itself: from then on it is what somebody has made of it. */
export function selfOf(shop: Shop, principal: Principal): Principal {
  const device = principal.kind === 'device' && shop.devices.get(principal.deviceId ?? '')
  if (!device) return principal
  const { before, profile } = device
  if (before && before.until === undefined) {
    shop.keep({ kind: 'device', device: { ...device, before: { ...before, until: shop.now() + ENDING_MS } } })
  }
  return { ...principal, ...(profile !== 'till' && { profile }) }
}

/** The shops whose devices somebody looks after; null for all. */
export function shopsLookedAfter(shop: Shop, { principal }: Call): readonly string[] | null {
  if (isOwner(shop, principal)) return null
  const member = findById(shop.state.staff, principal.staffId)
  if (!member || !dashboardMember(shop.state, member)) refuse(403, 'FORBIDDEN', 'Owner or manager access required')
  return dashboardShops(shop.state, member)
}

export function changeProfile(shop: Shop, call: Call) {
  const profile = profileIn(call.body.profile)
  const shops = shopsLookedAfter(shop, call)
  const device = shop.devices.get(String(call.body.deviceId))
  if (!device?.active || !(shops?.includes(device.storeId) ?? true)) {
    return refuse(404, 'NOT_FOUND', 'This device belongs to no shop of yours')
  }
  const { before: last } = device
  // Where it never heard of the last change, it still works as before that.
  const now = last && last.until === undefined ? last.profile : device.profile
  const before = now === profile ? undefined : { profile: now }
  if (device.profile !== profile) shop.keep({ kind: 'device', device: { ...device, profile, before } })
  return { ok: true }
}
