import { isPlainObject, type PlainObject } from '../core/validate.ts'
import type { Rows } from '../schemas/fields.ts'
import { PERMISSIONS, type PermissionId } from '../schemas/permissions.ts'
import { accessSpec } from '../state/command-table.ts'
import { listsWhere } from '../state/lists.ts'
import type { State } from '../state/model.ts'
import { commandPermissions } from './command-permissions.ts'
import { isOpenShift } from './predicates.ts'

/** What a device may send and hold, whoever uses it: a phone for orders or a kitchen screen is no till. */

export const DEVICE_PROFILES = ['till', 'waiter', 'kitchen', 'display'] as const
export type DeviceProfile = (typeof DEVICE_PROFILES)[number]
export const DEFAULT_DEVICE_PROFILE: DeviceProfile = 'till'

export const PROFILE_DENIAL = Object.freeze({
  status: 403,
  code: 'DEVICE_PROFILE_FORBIDDEN',
  message: 'This device profile cannot send this operation: enrol it as a till',
  key: 'error.DEVICE_PROFILE_FORBIDDEN',
})

type Narrowed = Exclude<DeviceProfile, 'till'>

const groups = (...names: readonly string[]): PermissionId[] =>
  PERMISSIONS.filter((row) => names.includes(row.group)).map((row) => row.id)

export const PROFILE_PERMISSIONS: Readonly<Record<Narrowed, readonly PermissionId[]>> = Object.freeze({
  waiter: [...groups('tickets', 'customers'), 'price.override'],
  kitchen: ['kitchen.send'],
  display: [],
})

/** Commands without a permission of their own that a profile may send all the same. */
function sendsFreely(profile: Narrowed, type: string): boolean {
  const spec = accessSpec(type)
  if (profile === 'display' || !spec) return false
  return spec.only === 'everyone' || (profile === 'waiter' && spec.waiter !== undefined)
}

export const PROFILE_PAGES: Readonly<Partial<Record<DeviceProfile, readonly string[]>>> = Object.freeze({
  waiter: ['tickets', 'floor', 'pos', 'kitchen', 'timeclock'],
  kitchen: ['kitchen', 'timeclock'],
  display: [],
})

export const PROFILE_DROPPED = listsWhere('phones', 'emptied')

export function isDeviceProfile(value: unknown): value is DeviceProfile {
  return DEVICE_PROFILES.includes(value as DeviceProfile)
}

export function deviceProfileOf(value: unknown): DeviceProfile {
  return isDeviceProfile(value) ? value : DEFAULT_DEVICE_PROFILE
}

/** @public */
export function profilePageAllowed(profile: unknown, page: string): boolean {
  return PROFILE_PAGES[deviceProfileOf(profile)]?.includes(page) ?? true
}

export function profilePermits(profile: DeviceProfile, permission: PermissionId): boolean {
  return profile === 'till' || PROFILE_PERMISSIONS[profile].includes(permission)
}

export interface ProfileRequest {
  type: string
  entity?: unknown
  data?: unknown
  state?: Rows
}

export function profileDecision(profile: unknown, { type, entity, data, state = {} }: ProfileRequest) {
  const kind = deviceProfileOf(profile)
  if (kind === 'till') return { ok: true as const }
  const needed = commandPermissions(type, entity, isPlainObject(data) ? data : {}, state)
  const allowed = needed.length ? needed.every((id) => profilePermits(kind, id)) : sendsFreely(kind, type)
  return allowed ? { ok: true as const } : { ok: false as const, reason: 'deviceProfile' as const, ...PROFILE_DENIAL }
}

const SHIFT_FIELDS = ['id', 'storeId', 'staffId', 'actor', 'deviceId', 'status', 'openedAt']
const FINISHED_SLIPS = ['done', 'served', 'cancelled', 'collected']

/** An order is priced for its guest, and that of a delivery platform for the platform. */
function customersAtWork({ customers, tickets = [], orderTypes = [] }: Partial<State>, sought: readonly string[]) {
  const named = new Set<unknown>([
    ...sought,
    ...tickets.map(({ customerId }) => customerId),
    ...orderTypes.map(({ settlementCustomerId }) => settlementCustomerId),
  ])
  return customers?.filter(({ id }) => named.has(id))
}

/**
 * The state that a device of a profile receives: the catalogue and the open work, and no history of the shop. Those who serve
 * tables get their guests, and the customers that they have `sought`.
 */
export function profileProjection<S extends Partial<State>>(
  state: S,
  profile: unknown,
  sought: readonly string[] = [],
): S {
  const kind = deviceProfileOf(profile)
  if (kind === 'till' || !isPlainObject(state)) return state
  const copy: PlainObject = { ...state }
  for (const name of PROFILE_DROPPED) if (Array.isArray(copy[name])) copy[name] = []
  if (kind === 'waiter' && state.customers) copy.customers = customersAtWork(state, sought)
  const open = new Set(state.tickets?.flatMap(({ id, joined = [] }) => [id, ...joined]))
  if (Array.isArray(state.shifts)) {
    copy.shifts = state.shifts
      .filter(isOpenShift)
      .map((shift) => Object.fromEntries(Object.entries(shift).filter(([key]) => SHIFT_FIELDS.includes(key))))
  }
  if (Array.isArray(state.ticketPayments)) {
    copy.ticketPayments = state.ticketPayments.filter((part) => open.has(part.ticketId))
  }
  if (Array.isArray(state.bills)) copy.bills = state.bills.filter((bill) => open.has(String(bill.ticketId)))
  if (Array.isArray(state.kitchenOrders)) {
    copy.kitchenOrders = state.kitchenOrders.filter(
      ({ ticketId, left, status }) =>
        [ticketId, ...(left ?? []).map(({ to }) => to)].some((id) => open.has(id ?? '')) ||
        !FINISHED_SLIPS.includes(status),
    )
  }
  if (isPlainObject(state.history)) {
    const { from, days } = state.history
    copy.history = {
      from,
      days,
      partial: true,
      totalSales: 0,
      accountCarry: {},
      ingredients: {},
      receiptNumbers: {},
      profile: kind,
    }
  }
  return copy as S
}
