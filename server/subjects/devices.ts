import { DEFAULT_DEVICE_PROFILE, type DeviceProfile } from '../../shared/access/device-profile.ts'
import { firstNaming } from '../../shared/core/row-index.ts'
import { assertId, findById } from '../../shared/core/validate.ts'
import { sentFrom } from '../../shared/receipts/written.ts'
import { accessSpec } from '../../shared/state/command-table.ts'
import type { AuditRow } from '../../shared/state/model.ts'
import { enrollCode } from '../../shared/wire/enroll-code.ts'
import { receiptPrefix } from '../../shared/wire/receipt-prefix.ts'
import { RELEASE } from '../../shared/wire/release.ts'
import { type Call, EVERY_DEVICE, type Routes, refuse, textOf } from '../call.ts'
import { OwnerError } from '../file/file-fault.ts'
import type { Device } from '../records.ts'
import { endKeys, hasTillKey, issue, open, typedCode } from '../secrets.ts'
import type { Shop } from '../shop.ts'
import { isOwner, type Sessions } from './access/sessions.ts'
import { changeProfile, profileIn, shopsLookedAfter } from './device-profiles.ts'
import type { Incidents } from './incidents.ts'
import { freeName, tillLine, tillsCalled } from './till-names.ts'

const CODE_LENGTH = 10
const CODE_MS = 10 * 60_000
const STALE_MS = 3 * 86_400_000

/** The prefix that a device numbers its receipts with: never another's. */
export function prefixOf(shop: Pick<Shop, 'keep' | 'prefixes'>, deviceId: string): string {
  const own = [...shop.prefixes].findLast(([, owner]) => owner === deviceId)?.[0]
  if (own) return own
  for (let turn = 0; ; turn++) {
    const prefix = receiptPrefix(null, turn ? `${deviceId}#${turn}` : deviceId)
    if (shop.prefixes.has(prefix)) continue
    shop.keep({ kind: 'prefix', prefix, deviceId })
    return prefix
  }
}

/** A prefix that nobody used yet belongs to the device that sold with it first. */
export function claimPrefix(shop: Pick<Shop, 'keep' | 'prefixes'>, prefix: string, deviceId: string): void {
  if (!shop.prefixes.has(prefix)) shop.keep({ kind: 'prefix', prefix, deviceId })
}

/** Shuts out the till of this name or id. What it sold stays, and so do its receipt numbers. */
export function revokeTill(shop: Shop, name: string): Device {
  const tills = [...shop.devices.values()].filter(({ active }) => active)
  const named = tillsCalled(tills, name)
  const found = tills.find(({ id }) => id === name) ?? (named.length === 1 ? named[0] : undefined)
  if (!found) {
    const rows = (named.length ? named : tills).map((till) => tillLine(shop, till))
    const problem = named.length
      ? `Several tills are called “${name}”. Name the one that is gone by what stands in its brackets.`
      : `No till is called “${name}”. One that the owner’s key opened is shut out by a new key: npm start -- --new-key`
    throw new OwnerError([problem, ...rows].join('\n'))
  }
  shop.keep({ kind: 'device', device: { ...found, active: false, endedAt: new Date(shop.now()).toISOString() } })
  endKeys(shop, found.id)
  return found
}

/** Whether a device's id is that of a till, or of a browser in which somebody else works. */
export function isIdTaken(shop: Pick<Shop, 'devices' | 'state'>, deviceId: string, staffId: string): boolean {
  if (!deviceId || shop.devices.has(deviceId)) return true
  // Colleagues clock in and out anywhere.
  const isWork = ({ type }: AuditRow) => accessSpec(type)?.only !== 'everyone'
  const first = firstNaming(shop.state.audit, sentFrom, deviceId, isWork)
  return first !== undefined && first.actor !== staffId
}

/** Where a device works, and what it is for. */
type Place = Pick<Device, 'storeId'> & Partial<Pick<Device, 'profile'>>

/**
 * Makes a device one of a shop's, and gives the key it comes back with: the only one, once it was used. By the owner's key it
 * comes back as what it was.
 */
export function enrolDevice(shop: Shop, { id, name, ...place }: Pick<Device, 'id' | 'name'> & Place) {
  const { endedAt: _, ...known } = shop.devices.get(id) ?? { name: id, profile: place.profile ?? ('till' as const) }
  const called = freeName(shop, id, name.slice(0, 120) || known.name)
  // What it did as something else, and has yet to send, counts as that.
  const isOther = place.profile !== undefined && place.profile !== known.profile
  const before = isOther && { before: { profile: known.profile, until: shop.now() - 1 } }
  const device: Device = { ...known, id, name: called, ...before, ...place, active: true }
  shop.keep({ kind: 'device', device })
  prefixOf(shop, id)
  const { storeId } = place
  const token = issue(shop, { kind: 'device', principal: { kind: 'device', deviceId: id, storeId } })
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

  function storeId(value: unknown): string {
    return findById(shop.state.stores, value)?.id ?? refuse(400, 'INVALID_STORE', 'Unknown store')
  }

  /** Whoever makes a code says what the device is for, also once they see it. */
  function makeCode({ body, home }: Call) {
    const known = codes.get(textOf(body.code))
    const code = known && !known.usedBy && known.expiresAt > shop.now() ? textOf(body.code) : typedCode(CODE_LENGTH)
    const { madeAt = shop.now(), expiresAt = madeAt + CODE_MS } = codes.get(code) ?? {}
    const profile = profileIn(body.profile ?? DEFAULT_DEVICE_PROFILE)
    codes.set(code, { storeId: storeId(body.storeId), profile, madeAt, expiresAt })
    return { code, expiresAt: new Date(expiresAt).toISOString(), server: home }
  }

  /**
   * Whether a device that is one of the shop's is the one that asks. Without its sign-in it names its shop, and nobody has
   * heard of it since it needed a code; and nobody makes something else of it by a code that they were given.
   */
  function isItself({ id, storeId, profile }: Device, { body, principal }: Call, code: SetupCode): boolean {
    if (principal.kind === 'device' && principal.deviceId === id) return true
    return body.storeId === storeId && profile === code.profile && sessions.lastUse(id) <= code.madeAt
  }

  /** A device becomes what its code was made for, whatever it sends. */
  function placeOfCode(call: Call, deviceId: string): Place {
    const code = codes.get(enrollCode(textOf(call.body.code)))
    // What waits on a till that lost its sign-in belongs to its shop.
    const own = textOf(call.body.storeId)
    if (!code) return refuse(404, 'ENROLL_CODE_INVALID', 'Unknown setup code')
    const device = shop.devices.get(deviceId)
    const isActive = device?.active === true
    // Its answer was lost, and the device asks again for what it was given.
    const again = isActive && code.usedBy === deviceId
    if (code.usedBy && !again) refuse(409, 'ENROLL_CODE_USED', 'This setup code was already used')
    if (code.expiresAt <= shop.now()) refuse(409, 'ENROLL_CODE_EXPIRED', 'This setup code expired')
    if (own && own !== code.storeId) refuse(409, 'ENROLL_CODE_STORE_MISMATCH', 'This setup code is of another shop')
    if (isActive && !again && hasTillKey(shop, deviceId) && !isItself(device, call, code))
      refuse(409, 'ENROLL_CODE_DEVICE_TAKEN', 'This device is already an active till')
    code.usedBy = deviceId
    return { storeId: code.storeId, profile: code.profile }
  }

  /**
   * A device becomes a till, or the till again that it was: by a code made for a shop, or by the owner who stands at it. The
   * owner's key, typed there, opens nothing else on it.
   */
  function enroll(call: Call) {
    const { body, principal } = call
    const id = assertId(body.deviceId, 'deviceId', { command: true })
    const [code, key] = [textOf(body.code), textOf(body.token)]
    if (key && !open(shop, key, ['owner'])) refuse(403, 'ACCESS_KEY_INVALID', 'Wrong access key.')
    if (!code && !key && !isOwner(shop, principal)) refuse(403, 'FORBIDDEN', 'Owner access required')
    const place = code
      ? placeOfCode(call, id)
      : { storeId: storeId(body.storeId), ...(!key && { profile: DEFAULT_DEVICE_PROFILE }) }
    return enrolDevice(shop, { id, name: textOf(body.name), ...place })
  }

  function fleet(call: Call) {
    const shops = shopsLookedAfter(shop, call)
    const seen = [...shop.devices.values()].filter((device) => shops?.includes(device.storeId) ?? true)
    const devices = seen.map((device) => {
      const { id, name, storeId, active } = device
      const last = incidents.last(id)
      const printToCheck = incidents.doubtful(id).length
      const quarantined = [...shop.refusals.values()].filter(
        (row) => row.deviceId === id && !shop.accepted.has(row.commandId),
      ).length
      return {
        id,
        name,
        storeId,
        active,
        profile: device.profile,
        lastSeenAt: last ? new Date(last.at).toISOString() : null,
        report: last?.report ?? null,
        stale: last !== undefined && shop.now() - last.at > STALE_MS,
        toRecover: !active && quarantined + printToCheck > 0,
        pending: { quarantined, printToCheck },
      }
    })
    const rejected = devices.reduce((count, device) => count + device.pending.quarantined, 0)
    const found = (shops ?? [null]).map((storeId) => incidents.open(storeId))
    const [print, payment] = [found.flatMap((one) => one.print), found.flatMap((one) => one.payment)]
    const counters = { print: print.length, payment: payment.length, rejected }
    return { devices, incidents: { counters, rows: [...print, ...payment] }, totals: { devices: devices.length } }
  }

  function report({ principal, body }: Call) {
    if (principal.deviceId) incidents.heard(principal.deviceId, body)
    return { ok: true }
  }

  return {
    'POST /api/devices/enroll-code': [['owner'], makeCode],
    'POST /api/devices/enroll': [['anyone'], enroll],
    'POST /api/fleet/report': [EVERY_DEVICE, report],
    'POST /api/devices/profile': [['owner', 'staff'], (call) => changeProfile(shop, call)],
    'GET /api/fleet': [['owner', 'staff'], fleet],
    'GET /api/notices': [['owner', 'staff', ...EVERY_DEVICE], () => ({ client: {} })],
    'GET /api/app/latest': [['owner', 'staff', ...EVERY_DEVICE], () => ({ bundle: RELEASE, releases: [] })],
  }
}
