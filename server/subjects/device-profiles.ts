import {
  type DeviceProfile,
  isDeviceProfile,
  type ProfileRequest,
  profileDecision,
} from '../../shared/access/device-profile.ts'
import { dashboardMember, dashboardShops } from '../../shared/access/roles.ts'
import { findById } from '../../shared/core/validate.ts'
import type { Principal } from '../../shared/wire/principal.ts'
import { type Call, refuse } from '../call.ts'
import type { Device } from '../records.ts'
import type { Shop } from '../shop.ts'
import { isOwner } from './accounts/sessions.ts'

/**
 * What each device is for. It may be told otherwise while somebody works on it, or while it has no network: then it goes on as
 * before until nothing is under way there, so that no payment is refused whose money lies on the counter.
 */

/** A device that never says that it is ready becomes what it is for all the same. */
const LATEST_MS = 12 * 3_600_000
/** What others of its room bring of its work, or a server that was put back asks for again, comes later still. */
const UNDER_WAY_MS = 7 * 86_400_000

export const profileIn = (value: unknown): DeviceProfile =>
  isDeviceProfile(value) ? value : refuse(400, 'INVALID_DEVICE_PROFILE', 'Unknown device profile')

function profileAt({ profile, before }: Device, time: number): DeviceProfile {
  return before && !(before.until !== undefined && before.until < time) ? before.profile : profile
}

/** What a device is for now, and what it is to become. */
export function profilesNow(shop: Pick<Shop, 'now'>, device: Device): Pick<Principal, 'profile' | 'nextProfile'> {
  const profile = profileAt(device, shop.now())
  return { profile, ...(profile !== device.profile && { nextProfile: device.profile }) }
}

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

function endBefore(shop: Pick<Shop, 'keep'>, device: Device, until: number): void {
  const { before } = device
  if (before) shop.keep({ kind: 'device', device: { ...device, before: { ...before, until } } })
}

/** Who asks, as a device is told about itself: it hears with it what it is to become. */
export function selfOf(shop: Shop, principal: Principal): Principal {
  const device = principal.kind === 'device' && shop.devices.get(principal.deviceId ?? '')
  if (!device) return principal
  if (device.before && device.before.until === undefined) endBefore(shop, device, shop.now() + LATEST_MS)
  const { profile, ...next } = profilesNow(shop, device)
  return { ...principal, ...(profile !== 'till' && { profile }), ...next }
}

/** Nothing is under way on the device any more. */
export function takeUpProfile(shop: Shop, { principal }: Call) {
  const device = shop.devices.get(principal.deviceId ?? '')
  if (device && profilesNow(shop, device).nextProfile) endBefore(shop, device, shop.now() - 1)
  return { ok: true }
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
  const now = profileAt(device, shop.now())
  const before = now === profile ? undefined : { profile: now }
  if (device.profile !== profile) shop.keep({ kind: 'device', device: { ...device, profile, before } })
  return { ok: true }
}
