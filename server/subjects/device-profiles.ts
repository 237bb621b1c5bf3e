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
 * Profiles of devices. A profile may change while a device is in use or offline. Work under the former profile counts
 * until the device has learned of the change, and a payment that is open then can still be completed: its money may
 * already lie on the counter.
 */

/** How long an open payment may take after the device has learned of its new profile. */
const ENDING_MS = 10 * 60_000
/** Work that other tills bring, or that a restored server asks for again, may come this late. */
const MAX_LATE_MS = 7 * 86_400_000

export const parseProfile = (value: unknown): DeviceProfile =>
  isDeviceProfile(value) ? value : refuse(400, 'INVALID_DEVICE_PROFILE', 'Unknown device profile')

function profileAt({ profile, before }: Device, time: number): DeviceProfile {
  return before && !(before.until !== undefined && before.until < time) ? before.profile : profile
}

/** The current profile, and the former one while work under it may still arrive. */
export const activeProfiles = (shop: Pick<Shop, 'now'>, device: Device): readonly DeviceProfile[] => [
  device.profile,
  profileAt(device, shop.now()),
]

/**
 * Judges a request by the device's profile now, or by its profile at the time of the work. After a week only the
 * current one counts.
 */
export function deviceDecision(
  shop: Pick<Shop, 'devices' | 'now'>,
  deviceId: string,
  at: string,
  request: ProfileRequest,
) {
  const device = shop.devices.get(deviceId)
  const decision = profileDecision(device?.profile, request)
  const isOver = shop.now() - (device?.before?.until ?? shop.now()) > MAX_LATE_MS
  return decision.ok || !device || isOver ? decision : profileDecision(profileAt(device, Date.parse(at)), request)
}

/**
 * Adds the device's profile to what it is told about itself. From then on, it may use a former profile only for
 * `ENDING_MS`.
 */
export function announceProfile(shop: Shop, principal: Principal): Principal {
  const device = principal.kind === 'device' && shop.devices.get(principal.deviceId ?? '')
  if (!device) return principal
  const { before, profile } = device
  if (before && before.until === undefined) {
    shop.record({ kind: 'device', device: { ...device, before: { ...before, until: shop.now() + ENDING_MS } } })
  }
  return { ...principal, ...(profile !== 'till' && { profile }) }
}

/** The shops whose devices the caller manages. Null for all. */
export function managedStoreIds(shop: Shop, { principal }: Call): readonly string[] | null {
  if (isOwner(shop, principal)) return null
  const member = findById(shop.state.staff, principal.staffId)
  if (!member || !dashboardMember(shop.state, member)) refuse(403, 'FORBIDDEN', 'Owner or manager access required')
  return dashboardShops(shop.state, member)
}

export function changeProfile(shop: Shop, call: Call) {
  const profile = parseProfile(call.body.profile)
  const storeIds = managedStoreIds(shop, call)
  const device = shop.devices.get(String(call.body.deviceId))
  if (!device?.active || !(storeIds?.includes(device.storeId) ?? true)) {
    return refuse(404, 'NOT_FOUND', 'This device belongs to no shop of yours')
  }
  const { before: lastChange } = device
  // If the device never learned of the last change, it still works as before.
  const current = lastChange && lastChange.until === undefined ? lastChange.profile : device.profile
  const before = current === profile ? undefined : { profile: current }
  if (device.profile !== profile) shop.record({ kind: 'device', device: { ...device, profile, before } })
  return { ok: true }
}
