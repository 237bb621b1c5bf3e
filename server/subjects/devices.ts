import { randomUUID } from 'node:crypto'
import { DEFAULT_DEVICE_PROFILE, type DeviceProfile } from '../../shared/access/device-profile.ts'
import { recentRows } from '../../shared/core/long-list.ts'
import { firstNaming } from '../../shared/core/row-index.ts'
import { DAY_MS } from '../../shared/core/time.ts'
import { assertId, findById } from '../../shared/core/validate.ts'
import { sentFrom } from '../../shared/receipts/written.ts'
import { accessSpec } from '../../shared/state/command-table.ts'
import type { AuditRow } from '../../shared/state/model.ts'
import { enrollCode } from '../../shared/wire/enroll-code.ts'
import { receiptPrefix } from '../../shared/wire/receipt-prefix.ts'
import { RELEASE } from '../../shared/wire/release.ts'
import { type Call, EVERY_DEVICE, type Routes, refuse, trimmedText } from '../call.ts'
import { dropExpired } from '../expired.ts'
import { OwnerError } from '../file/file-errors.ts'
import type { Device } from '../records.ts'
import { deviceSecrets, hasUsedKey, issueSecret, randomCode, revokeDeviceSecrets, verifySecret } from '../secrets.ts'
import type { Shop } from '../shop.ts'
import { isOwner, type Sessions } from './access/sessions.ts'
import { changeProfile, managedStoreIds, parseProfile } from './device-profiles.ts'
import type { Incidents } from './incidents.ts'
import { createRefusedMoney } from './reconciling-refusals.ts'
import { describeTill, findFreeName, tillsNamed } from './till-names.ts'

const CODE_LENGTH = 10
const CODE_MS = 10 * 60_000
const STALE_MS = 3 * 86_400_000

/** A till that sells under any number could use up all short prefixes. After this many attempts, they are longer. */
const SHORT_ATTEMPTS = 100

/** Returns the device's receipt prefix, and assigns an unused one if it has none. */
export function ensurePrefix(shop: Pick<Shop, 'record' | 'prefixes'>, deviceId: string): string {
  const existing = [...shop.prefixes].findLast(([, owner]) => owner === deviceId)?.[0]
  if (existing) return existing
  for (let turn = 0; ; turn++) {
    const name = turn ? `${deviceId}#${turn}` : deviceId
    const prefix = receiptPrefix(null, name) + (turn > SHORT_ATTEMPTS ? receiptPrefix(null, `${name}#`) : '')
    if (shop.prefixes.has(prefix)) continue
    shop.record({ kind: 'prefix', prefix, deviceId })
    return prefix
  }
}

/** An unused prefix belongs to the first device that sells with it. */
export function claimPrefix(shop: Pick<Shop, 'record' | 'prefixes'>, prefix: string, deviceId: string): void {
  if (!shop.prefixes.has(prefix)) shop.record({ kind: 'prefix', prefix, deviceId })
}

/** Revokes a till by name or id. Its sales and receipt numbers stay. */
export function revokeTill(shop: Shop, name: string): Device {
  const tills = [...shop.devices.values()].filter(({ active }) => active)
  const sameName = tillsNamed(tills, name)
  const found = tills.find(({ id }) => id === name) ?? (sameName.length === 1 ? sameName[0] : undefined)
  if (!found) {
    const rows = (sameName.length ? sameName : tills).map((till) => describeTill(shop, till))
    const problem = sameName.length
      ? `Several tills are called “${name}”. Name the one that is gone by what stands in its brackets.`
      : `No till is called “${name}”. One that the owner’s key opened is shut out by a new key: npm start -- --new-key`
    throw new OwnerError([problem, ...rows].join('\n'))
  }
  shop.record({ kind: 'device', device: { ...found, active: false, endedAt: new Date(shop.now()).toISOString() } })
  revokeDeviceSecrets(shop, found.id)
  return found
}

/**
 * True if the id belongs to a till, or to a browser in which somebody other than this member has worked. Without a
 * member, also if people only clocked in there.
 */
export function isIdTaken(shop: Pick<Shop, 'devices' | 'state'>, deviceId: string, staffId?: string): boolean {
  if (!deviceId || shop.devices.has(deviceId)) return true
  // Colleagues may clock in and out in a member's browser, which keeps its id.
  const isOthersWork = ({ type, actor }: AuditRow) =>
    actor !== staffId && (!staffId || accessSpec(type)?.only !== 'everyone')
  return firstNaming(shop.state.audit, sentFrom, deviceId, isOthersWork) !== undefined
}

type DevicePlace = Pick<Device, 'storeId'> & Partial<Pick<Device, 'profile'>>

/**
 * Adds a device to a shop and returns its key. Former keys end when this one is used. Enrolled by the owner's key, it
 * keeps its profile.
 */
export function enrollDevice(shop: Shop, { id, name, ...place }: Pick<Device, 'id' | 'name'> & DevicePlace) {
  const { endedAt: _, ...known } = shop.devices.get(id) ?? { name: id, profile: place.profile ?? ('till' as const) }
  const freeTillName = findFreeName(shop, id, name.slice(0, 120) || known.name)
  // Unsent work of the device counts under its former profile.
  const isProfileChanged = place.profile !== undefined && place.profile !== known.profile
  const before = isProfileChanged && { before: { profile: known.profile, until: shop.now() - 1 } }
  const device: Device = { ...known, id, name: freeTillName, ...before, ...place, active: true }
  shop.record({ kind: 'device', device })
  ensurePrefix(shop, id)
  const { storeId } = place
  const token = issueSecret(shop, { kind: 'device', principal: { kind: 'device', deviceId: id, storeId } })
  return { token, deviceId: id, storeId }
}

interface SetupCode {
  storeId: string
  profile: DeviceProfile
  madeAt: number
  expiresAt: number
  usedBy?: string
}

export function deviceRoutes(shop: Shop, incidents: Incidents, sessions: Sessions): Routes {
  const codes = new Map<string, SetupCode>()
  const refusedMoney = createRefusedMoney(shop)

  function assertStoreId(value: unknown): string {
    return findById(shop.state.stores, value)?.id ?? refuse(400, 'INVALID_STORE', 'Unknown store')
  }

  /** Sending a valid code again changes its shop and profile, while it is shown. */
  function makeCode({ body, baseUrl }: Call) {
    const existing = codes.get(trimmedText(body.code))
    const code =
      existing && !existing.usedBy && existing.expiresAt > shop.now() ? trimmedText(body.code) : randomCode(CODE_LENGTH)
    const { madeAt = shop.now(), expiresAt = madeAt + CODE_MS } = codes.get(code) ?? {}
    const profile = parseProfile(body.profile ?? DEFAULT_DEVICE_PROFILE)
    // Kept for a day, so that a till is told that its code expired.
    dropExpired(codes, shop.now() - DAY_MS)
    codes.set(code, { storeId: assertStoreId(body.storeId), profile, madeAt, expiresAt })
    return { code, expiresAt: new Date(expiresAt).toISOString(), server: baseUrl }
  }

  /**
   * Tells whether the caller is the enrolled device itself. Without its session, the shop and profile must match, and
   * the device must be unused since the code was made.
   */
  function isSameDevice({ id, storeId, profile }: Device, { body, principal }: Call, code: SetupCode): boolean {
    if (principal.kind === 'device' && principal.deviceId === id) return true
    return body.storeId === storeId && profile === code.profile && sessions.lastUsedAt(id) <= code.madeAt
  }

  /** The shop and profile come from the code, whatever the device sends. */
  function redeemCode(call: Call, deviceId: string): DevicePlace {
    const code = codes.get(enrollCode(trimmedText(call.body.code)))
    // The shop of the till's unsent work, if it lost its session.
    const claimedStoreId = trimmedText(call.body.storeId)
    if (!code) return refuse(404, 'ENROLL_CODE_INVALID', 'Unknown setup code')
    const device = shop.devices.get(deviceId)
    const isActive = device?.active === true
    // The device repeats a request whose answer was lost.
    const isRetry = isActive && code.usedBy === deviceId
    if (code.usedBy && !isRetry) refuse(409, 'ENROLL_CODE_USED', 'This setup code was already used')
    if (code.expiresAt <= shop.now()) refuse(409, 'ENROLL_CODE_EXPIRED', 'This setup code expired')
    if (claimedStoreId && claimedStoreId !== code.storeId)
      refuse(409, 'ENROLL_CODE_STORE_MISMATCH', 'This setup code is of another shop')
    if (isActive && hasUsedKey(shop, deviceId) && !isSameDevice(device, call, code))
      refuse(409, 'ENROLL_CODE_DEVICE_TAKEN', 'This device is already an active till')
    code.usedBy = deviceId
    return { storeId: code.storeId, profile: code.profile }
  }

  /**
   * Enrolls a device by a setup code, by the owner's session, or by the owner's key, which opens nothing else there.
   */
  function enroll(call: Call) {
    const { body, principal } = call
    const requestedId = assertId(body.deviceId, 'deviceId', { command: true })
    const [code, key] = [trimmedText(body.code), trimmedText(body.token)]
    if (key && !verifySecret(shop, key, ['owner'])) refuse(403, 'ACCESS_KEY_INVALID', 'Wrong access key.')
    if (!code && !key && !isOwner(shop, principal)) refuse(403, 'FORBIDDEN', 'Owner access required')
    // Replaces the id of a browser that the owner's key or an account opened, since all members can read it.
    const isBrowserId = code !== '' && !shop.devices.has(requestedId) && isIdTaken(shop, requestedId)
    // A till that names its shop may have unsent work, which needs its id. It gets it back by the owner's key.
    if (isBrowserId && body.storeId) refuse(403, 'FORBIDDEN', 'Only the owner’s key gives this device its id back')
    const id = isBrowserId ? randomUUID() : requestedId
    const place = code
      ? redeemCode(call, id)
      : { storeId: assertStoreId(body.storeId), ...(!key && { profile: DEFAULT_DEVICE_PROFILE }) }
    return enrollDevice(shop, { id, name: trimmedText(body.name), ...place })
  }

  /**
   * Returns 0 for a device that was never used. A restart forgets its calls, but neither what was done there lately nor
   * when its session was renewed, which happens daily.
   */
  function lastActivity(deviceId: string): number {
    const change = recentRows(shop.state.audit).findLast((row) => row.deviceId === deviceId)
    const beginnings = deviceSecrets(shop, deviceId).map(([, { at = 0 }]) => at)
    return Math.max(sessions.lastUsedAt(deviceId), change ? Date.parse(change.at) : 0, ...beginnings)
  }

  /** The devices that the caller manages, with their last reports, and open incidents. */
  function fleet(call: Call) {
    const storeIds = managedStoreIds(shop, call)
    const visible = [...shop.devices.values()].filter((device) => storeIds?.includes(device.storeId) ?? true)
    // Refused orders took no money, so nobody settles them. Sales did, even if they can't be priced any more.
    const unsettled = refusedMoney.all().filter(({ commandId, type, amount, settled }) => {
      const hasMoney = amount !== null || type === 'sale.complete'
      return hasMoney && !settled && !shop.accepted.has(commandId)
    })
    const devices = visible.map((device) => {
      const { id, name, storeId, active } = device
      const seenAt = lastActivity(id)
      const printToCheck = incidents.doubtfulPrints(id).length
      const quarantined = unsettled.filter((row) => row.deviceId === id).length
      return {
        id,
        name,
        storeId,
        active,
        profile: device.profile,
        lastSeenAt: seenAt ? new Date(seenAt).toISOString() : null,
        report: incidents.lastReport(id)?.report ?? null,
        stale: seenAt > 0 && shop.now() - seenAt > STALE_MS,
        toRecover: !active && quarantined + printToCheck > 0,
        pending: { quarantined, printToCheck },
      }
    })
    const rejected = devices.reduce((count, device) => count + device.pending.quarantined, 0)
    const openIncidents = (storeIds ?? [null]).map((storeId) => incidents.openIncidents(storeId))
    const [print, payment] = [
      openIncidents.flatMap((incident) => incident.print),
      openIncidents.flatMap((incident) => incident.payment),
    ]
    const counters = { print: print.length, payment: payment.length, rejected }
    return { devices, incidents: { counters, rows: [...print, ...payment] }, totals: { devices: devices.length } }
  }

  function receiveReport({ principal, body }: Call) {
    if (principal.deviceId) incidents.receiveReport(principal.deviceId, body)
    return { ok: true }
  }

  return {
    'POST /api/devices/enroll-code': [['owner'], makeCode],
    'POST /api/devices/enroll': [['anyone'], enroll],
    'POST /api/fleet/report': [EVERY_DEVICE, receiveReport],
    'POST /api/devices/profile': [['owner', 'staff'], (call) => changeProfile(shop, call)],
    'GET /api/fleet': [['owner', 'staff'], fleet],
    'GET /api/notices': [['owner', 'staff', ...EVERY_DEVICE], () => ({ client: {} })],
    'GET /api/app/latest': [['owner', 'staff', ...EVERY_DEVICE], () => ({ bundle: RELEASE, releases: [] })],
  }
}
