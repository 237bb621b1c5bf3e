import { createPublicKey, type KeyObject, randomBytes, randomUUID, verify } from 'node:crypto'
import { decide } from '../../shared/access/decision.ts'
import { isPlainObject, type PlainObject } from '../../shared/core/validate.ts'
import { staffRole } from '../../shared/schemas/role-rights.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import { accessSpec } from '../../shared/state/command-table.ts'
import { MAIN_STORE } from '../../shared/state/shops.ts'
import type { Principal } from '../../shared/wire/principal.ts'
import { commandText } from '../../shared/wire/relay-texts.ts'
import { type Call, Refused, type Routes, refuse, textOf, WORKED_ON } from '../call.ts'
import { keptList } from '../lists.ts'
import { grantOf, memberAsking } from '../secrets.ts'
import type { Shop } from '../shop.ts'
import { isOwner } from './access/sessions.ts'
import type { Refusals } from './refusals.ts'

/** Who the tills of a room are, which of them leads, and what they bring of each other's work. */

interface RoomKey {
  id: string
  value: string
  /** Who was given it: once one of them is shut out, the others get a new one. */
  devices: string[]
}

const MOST_ASKED = 1_000

function readKey(text: string): KeyObject | null {
  try {
    const key = createPublicKey({ key: Buffer.from(text, 'base64'), format: 'der', type: 'spki' })
    return key.asymmetricKeyDetails?.namedCurve === 'prime256v1' ? key : null
  } catch {
    return null
  }
}

const publicKeys = keptList<{ publicKey: string }>('relay-devices')
const roomKeys = keptList<RoomKey>('relay-keys')
const roomHubs = keptList<{ deviceId: string; since?: string }>('relay-hubs')

/** A command that another till brings along: its author must have signed it, and may have been let go since. */
export function carriedBy(
  shop: Shop,
  { command, signature }: PlainObject,
): { command: ClientCommand; principal: Principal } {
  const cmd = command as ClientCommand
  if (!accessSpec(cmd.type)?.relayed?.carried) {
    refuse(403, 'CARRIED_TYPE_FORBIDDEN', `${cmd.type} comes from its own till only`)
  }
  const device = shop.devices.get(cmd.deviceId)
  // A phone is lost with the tables that it wrote down: their guests sit there all the same.
  const isBefore = Date.parse(cmd.at) < Date.parse(device?.endedAt ?? '')
  const key = device?.active || isBefore ? readKey(publicKeys(shop).get(cmd.deviceId)?.publicKey ?? '') : null
  const signed = Buffer.from(String(signature), 'base64')
  const isTheirs = key && verify('sha256', Buffer.from(commandText(cmd)), { key, dsaEncoding: 'ieee-p1363' }, signed)
  if (!device || !isTheirs || !grantOf(shop, cmd)) {
    return refuse(403, 'CARRIED_GRANT_INVALID', 'This operation was not signed by its till and its member')
  }
  return { command: cmd, principal: { kind: 'device', deviceId: device.id, storeId: device.storeId } }
}

export function relayRoutes(shop: Shop, refusals: Pick<Refusals, 'has'>): Routes {
  const keys = roomKeys(shop)
  const hubs = roomHubs(shop)
  const isActive = (id: string) => shop.devices.get(id)?.active === true
  /** What is no till holds too little of the shop to judge the others' work. */
  const mayLead = (id: string) => isActive(id) && shop.devices.get(id)?.profile === 'till'

  function register({ principal, body }: Call) {
    const publicKey = textOf(body.publicKey)
    if (!readKey(publicKey)) refuse(400, 'RELAY_KEY_INVALID', 'This relay key is not usable')
    const { deviceId = '' } = principal
    if (publicKeys(shop).get(deviceId)?.publicKey !== publicKey) publicKeys(shop).put(deviceId, { publicKey })
    return { ok: true }
  }

  function keyFor(storeId: string, deviceId: string): RoomKey {
    const known = keys.get(storeId)
    if (known?.devices.every(isActive) && known.devices.includes(deviceId)) return known
    const key = known?.devices.every(isActive)
      ? { ...known, devices: [...known.devices, deviceId] }
      : { id: randomUUID(), value: randomBytes(32).toString('base64'), devices: [deviceId] }
    keys.put(storeId, key)
    return key
  }

  function roster({ principal }: Call) {
    const { deviceId = '', storeId = MAIN_STORE } = principal
    const { id, value } = keyFor(storeId, deviceId)
    const { deviceId: hub, since } = hubs.get(storeId) ?? {}
    const devices = [...shop.devices.values()].filter((device) => device.active && device.storeId === storeId)
    return {
      storeId,
      key: { id, value },
      hubDeviceId: hub && mayLead(hub) ? hub : null,
      ...(since && { hubSince: since }),
      devices: devices.flatMap((device) => {
        const row = publicKeys(shop).get(device.id)
        return row ? [{ deviceId: device.id, publicKey: row.publicKey }] : []
      }),
    }
  }

  /** The owner, or whoever runs this shop and has just proved it at the till. */
  function assertMay({ principal, body }: Call, storeId: string): void {
    if (isOwner(shop, principal)) return
    const member = memberAsking(shop, principal, body.grant)
    if (!member || member.id !== body.staffId) {
      throw new Refused(403, 'STAFF_GRANT_REQUIRED', 'This operation needs a staff grant')
    }
    const role = staffRole(shop.state, member, storeId) ?? ''
    const access = { type: 'relay.designate', entity: null, data: {}, state: shop.state, actorId: member.id }
    const decision = decide({ ...access, role, boundStoreId: storeId })
    if (!decision.ok) refuse(decision.status, decision.code, decision.message)
  }

  function designate(call: Call) {
    const { principal, body } = call
    const hubDeviceId = textOf(body.hubDeviceId)
    const device = shop.devices.get(hubDeviceId)
    const storeId = principal.storeId ?? device?.storeId ?? (textOf(body.storeId) || MAIN_STORE)
    assertMay(call, storeId)
    if (hubDeviceId && (!device || !mayLead(hubDeviceId) || device.storeId !== storeId)) {
      refuse(409, 'RELAY_DEVICE_INVALID', 'This device is no active till of the shop')
    }
    const since = new Date(shop.now()).toISOString()
    hubs.put(storeId, hubDeviceId ? { deviceId: hubDeviceId, since } : null)
    return { ok: true, hubDeviceId: hubDeviceId || null }
  }

  function known({ body }: Call) {
    const { ids } = body
    if (!Array.isArray(ids) || ids.length > MOST_ASKED) return refuse(400, 'INVALID_ID', 'ids: at most 1000')
    const asked = ids.filter((id): id is string => typeof id === 'string')
    const known = asked.filter((id) => shop.accepted.has(id))
    // Refused to their own till: nobody else should go on showing them.
    return { known, refused: asked.filter(refusals.has) }
  }

  return {
    'POST /api/relay/register': [WORKED_ON, register],
    'GET /api/relay/roster': [WORKED_ON, roster],
    'POST /api/relay/designate': [['owner', 'device'], designate],
    'POST /api/relay/known': [['owner', 'staff', ...WORKED_ON], known],
  }
}

export const isCarried = (value: unknown): value is PlainObject & { command: ClientCommand } =>
  isPlainObject(value) && isPlainObject(value.command) && isPlainObject(value.command.data)
