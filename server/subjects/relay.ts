/*
 * Keeps three lists that let the tills of one store work together without the server: public keys
 * by device, a shared room key by store, and the designated hub by store. A till first registers
 * its public key, then asks for the roster, which brings the room key up to date before it returns
 * key, hub and registered devices. When one till delivers another's command, the author's stored
 * public key decides whether that command counts. Revoking a device therefore affects both the
 * room key and the commands accepted from it, since its state is looked up at the time of the
 * call.
 */
import { createPublicKey, type KeyObject, randomBytes, randomUUID, verify } from 'node:crypto'
import { decide } from '../../shared/access/decision.ts'
import { isPlainObject, type PlainObject } from '../../shared/core/validate.ts'
import { staffRole } from '../../shared/schemas/role-rights.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import { accessSpec } from '../../shared/state/command-table.ts'
import { MAIN_STORE } from '../../shared/state/shops.ts'
import type { Principal } from '../../shared/wire/principal.ts'
import { commandText } from '../../shared/wire/relay-texts.ts'
import { type Call, RefusalError, type Routes, refuse, STAFF_DEVICES, trimmedText } from '../call.ts'
import { defineList } from '../lists.ts'
import { callingMember, verifyGrant } from '../secrets.ts'
import type { Shop } from '../shop.ts'
import { isOwner } from './access/sessions.ts'
import type { Refusals } from './refusals.ts'

/** Connects the tills of a room: their keys, their hub, and commands that one sends for another. */

interface RoomKey {
  /**
   * Changes together with the value, and stays the same when a device merely joins.
   */
  id: string
  value: string
  /** Devices that have the key. If one is revoked, the others get a new key. */
  devices: string[]
}

const MAX_IDS = 1_000

/**
 * Reads a base64 SPKI key in DER form. Malformed input makes createPublicKey throw, which becomes
 * null here, so callers have one failure case to handle.
 */
function parsePublicKey(text: string): KeyObject | null {
  try {
    const key = createPublicKey({ key: Buffer.from(text, 'base64'), format: 'der', type: 'spki' })
    // This is OpenSSL's name for the P-256 curve. An RSA key has no named curve and is turned down
    // as well.
    return key.asymmetricKeyDetails?.namedCurve === 'prime256v1' ? key : null
  } catch {
    return null
  }
}

const publicKeys = defineList<{ publicKey: string }>('relay-devices')
const roomKeys = defineList<RoomKey>('relay-keys')
const roomHubs = defineList<{ deviceId: string; since?: string }>('relay-hubs')

/** Verifies a command that another till sends. Its author must have signed it, and may have been revoked since. */
export function verifyCarried(
  shop: Shop,
  { command, signature }: PlainObject,
): { command: ClientCommand; principal: Principal } {
  const cmd = command as ClientCommand
  // An unknown command type has no spec, so it's refused here too.
  if (!accessSpec(cmd.type)?.relayed?.carried) {
    refuse(403, 'CARRIED_TYPE_FORBIDDEN', `${cmd.type} comes from its own till only`)
  }
  const device = shop.devices.get(cmd.deviceId)
  // Orders taken on a lost phone still count: their guests are waiting.
  const isBeforeRevocation = Date.parse(cmd.at) < Date.parse(device?.endedAt ?? '')
  // A revoked device's key still counts for commands dated before its end. If it ended at 10:00, a
  // command of 09:59 is checked against the key, while one of 10:00 or later gets null and is
  // refused below.
  const key =
    device?.active || isBeforeRevocation ? parsePublicKey(publicKeys(shop).get(cmd.deviceId)?.publicKey ?? '') : null
  const signed = Buffer.from(String(signature), 'base64')
  // The signature is the plain pair r and s, 64 bytes for this curve, as Web Crypto produces it.
  // Node expects DER by default, so without this option valid signatures would fail. The text must
  // be built exactly as the signing till built it.
  const isSigned = key && verify('sha256', Buffer.from(commandText(cmd)), { key, dsaEncoding: 'ieee-p1363' }, signed)
  if (!device || !isSigned || !verifyGrant(shop, cmd)) {
    return refuse(403, 'CARRIED_GRANT_INVALID', 'This operation was not signed by its till and its member')
  }
  // Device and store come from the server's own record of the author, not from the till that
  // delivered the command.
  return { command: cmd, principal: { kind: 'device', deviceId: device.id, storeId: device.storeId } }
}

/**
 * `refusals.has` is handed to a filter as a bare function, so it must work without `this`.
 */
export function relayRoutes(shop: Shop, refusals: Pick<Refusals, 'has'>): Routes {
  const keys = roomKeys(shop)
  const hubs = roomHubs(shop)
  const isActive = (id: string) => shop.devices.get(id)?.active === true
  /** True if the device may be the hub: an active till. Others hold too little data to check the tills' commands. */
  const canLead = (id: string) => isActive(id) && shop.devices.get(id)?.profile === 'till'

  function registerKey({ principal, body }: Call) {
    const publicKey = trimmedText(body.publicKey)
    if (!parsePublicKey(publicKey)) refuse(400, 'RELAY_KEY_INVALID', 'This relay key is not usable')
    const { deviceId = '' } = principal
    // Registering the same key again writes nothing, so a till may repeat this call.
    if (publicKeys(shop).get(deviceId)?.publicKey !== publicKey) publicKeys(shop).put(deviceId, { publicKey })
    return { ok: true }
  }

  // Returns the store's key after making sure that the device is listed as a holder. With holders
  // A and B, a call from C keeps the key and lists A, B, C. If B is then revoked, the next call
  // from A creates a new key held by A alone, and C is added when it asks again.
  function ensureRoomKey(storeId: string, deviceId: string): RoomKey {
    const current = keys.get(storeId)
    if (current?.devices.every(isActive) && current.devices.includes(deviceId)) return current
    const key = current?.devices.every(isActive)
      ? { ...current, devices: [...current.devices, deviceId] }
      : { id: randomUUID(), value: randomBytes(32).toString('base64'), devices: [deviceId] }
    keys.put(storeId, key)
    return key
  }

  /** The devices, hub and key of the caller's room. The caller gets a new key if it needs one. */
  function roster({ principal }: Call) {
    const { deviceId = '', storeId = MAIN_STORE } = principal
    // Must run before the answer is built, because it may replace the key. This GET request can
    // therefore write to the list.
    const { id, value } = ensureRoomKey(storeId, deviceId)
    const { deviceId: hub, since } = hubs.get(storeId) ?? {}
    const devices = [...shop.devices.values()].filter((device) => device.active && device.storeId === storeId)
    return {
      storeId,
      key: { id, value },
      hubDeviceId: hub && canLead(hub) ? hub : null,
      ...(since && { hubSince: since }),
      devices: devices.flatMap((device) => {
        // Active devices that haven't registered a key yet are left out.
        const row = publicKeys(shop).get(device.id)
        return row ? [{ deviceId: device.id, publicKey: row.publicKey }] : []
      }),
    }
  }

  /** Allows the owner, and members with the right whose PIN was typed on this till. */
  function assertCanDesignate({ principal, body }: Call, storeId: string): void {
    if (isOwner(shop, principal)) return
    const member = callingMember(shop, principal, body.grant)
    // The grant must belong to the member named in the request, so one member's grant can't be
    // used under another's name.
    if (!member || member.id !== body.staffId) {
      throw new RefusalError(403, 'STAFF_GRANT_REQUIRED', 'This operation needs a staff grant')
    }
    const role = staffRole(shop.state, member, storeId) ?? ''
    const access = { type: 'relay.designate', entity: null, data: {}, state: shop.state, actorId: member.id }
    const decision = decide({ ...access, role, boundStoreId: storeId })
    if (!decision.ok) refuse(decision.status, decision.code, decision.message)
  }

  function designateHub(call: Call) {
    const { principal, body } = call
    const hubDeviceId = trimmedText(body.hubDeviceId)
    const device = shop.devices.get(hubDeviceId)
    // The caller's own store comes first, so a till can't choose another one through the request.
    // The store in the body matters for callers without a store when no known device is named, for
    // example when an owner removes a hub.
    const storeId = principal.storeId ?? device?.storeId ?? (trimmedText(body.storeId) || MAIN_STORE)
    // Rights are checked before the device, so callers without them get 403 whatever device they
    // name.
    assertCanDesignate(call, storeId)
    if (hubDeviceId && (!device || !canLead(hubDeviceId) || device.storeId !== storeId)) {
      refuse(409, 'RELAY_DEVICE_INVALID', 'This device is no active till of the shop')
    }
    const since = new Date(shop.now()).toISOString()
    // An empty device id removes the hub, and the roster then reports null.
    hubs.put(storeId, hubDeviceId ? { deviceId: hubDeviceId, since } : null)
    return { ok: true, hubDeviceId: hubDeviceId || null }
  }

  function findKnownCommands({ body }: Call) {
    const { ids } = body
    if (!Array.isArray(ids) || ids.length > MAX_IDS) return refuse(400, 'INVALID_ID', 'ids: at most 1000')
    // Entries that aren't strings are dropped silently. Ids that were neither accepted nor refused
    // appear in neither result.
    const requestedIds = ids.filter((id): id is string => typeof id === 'string')
    const known = requestedIds.filter((id) => shop.accepted.has(id))
    // Refused commands, so that other tills stop showing them.
    return { known, refused: requestedIds.filter(refusals.has) }
  }

  return {
    'POST /api/relay/register': [STAFF_DEVICES, registerKey],
    'GET /api/relay/roster': [STAFF_DEVICES, roster],
    'POST /api/relay/designate': [['owner', 'device'], designateHub],
    'POST /api/relay/known': [['owner', 'staff', ...STAFF_DEVICES], findKnownCommands],
  }
}

/**
 * Checks the shape alone: the value, its command and the command's data must be plain objects.
 * Type, ids and signature are still unchecked afterwards and are left to verifyCarried.
 */
export const isCarried = (value: unknown): value is PlainObject & { command: ClientCommand } =>
  isPlainObject(value) && isPlainObject(value.command) && isPlainObject(value.command.data)
