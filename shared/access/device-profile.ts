/*
 * Decides what a kind of device may send, which pages it may open and which part of the state it
 * receives. Each of these answers first turns the given profile into a known one, with the till as
 * the unrestricted fallback. For a command, the permissions it needs are compared with those of
 * the profile; if it needs none, its entry in the command table decides. The projection works on a
 * shallow copy, first emptying whole lists and then putting back or narrowing those that open work
 * needs.
 */
import { isPlainObject, type PlainObject } from '../core/validate.ts'
import type { Rows } from '../schemas/fields.ts'
import { PERMISSIONS, type PermissionId } from '../schemas/permissions.ts'
import { accessSpec } from '../state/command-table.ts'
import { listsWhere } from '../state/lists.ts'
import type { State } from '../state/model.ts'
import { commandPermissions } from './command-permissions.ts'
import { isOpenShift } from './predicates.ts'

/** Limits what a device may send and store, whoever uses it: a waiter's phone or a kitchen screen is no till. */

export const DEVICE_PROFILES = ['till', 'waiter', 'kitchen', 'display'] as const
export type DeviceProfile = (typeof DEVICE_PROFILES)[number]
export const DEFAULT_DEVICE_PROFILE: DeviceProfile = 'till'

export const PROFILE_DENIAL = Object.freeze({
  status: 403,
  code: 'DEVICE_PROFILE_FORBIDDEN',
  message: 'This device profile cannot send this operation: enrol it as a till',
  key: 'error.DEVICE_PROFILE_FORBIDDEN',
})

/**
 * PROFILE_PERMISSIONS must have an entry for each of these, so a profile added to DEVICE_PROFILES
 * does not compile until its permissions are listed.
 */
type LimitedProfile = Exclude<DeviceProfile, 'till'>

/**
 * Whole groups are expanded when the module loads, so a permission added to the tickets or
 * customers group reaches waiter devices without a change here.
 */
const permissionsIn = (...groupNames: readonly string[]): PermissionId[] =>
  PERMISSIONS.filter((row) => groupNames.includes(row.group)).map((row) => row.id)

export const PROFILE_PERMISSIONS: Readonly<Record<LimitedProfile, readonly PermissionId[]>> = Object.freeze({
  waiter: [...permissionsIn('tickets', 'customers'), 'price.override'],
  kitchen: ['kitchen.send'],
  display: [],
})

/** For commands that need no permission. */
function canSendWithoutPermission(profile: LimitedProfile, type: string): boolean {
  const spec = accessSpec(type)
  if (profile === 'display' || !spec) return false
  // For a waiter device it is enough that the command lists a waiter mode; the mode itself is not
  // evaluated here.
  return spec.only === 'everyone' || (profile === 'waiter' && spec.waiter !== undefined)
}

export const PROFILE_PAGES: Readonly<Partial<Record<DeviceProfile, readonly string[]>>> = Object.freeze({
  waiter: ['tickets', 'floor', 'pos', 'kitchen', 'timeclock'],
  kitchen: ['kitchen', 'timeclock'],
  display: [],
})

/** Lists of the state that these devices receive empty. */
export const PROFILE_DROPPED = listsWhere('phones', 'emptied')

export function isDeviceProfile(value: unknown): value is DeviceProfile {
  return DEVICE_PROFILES.includes(value as DeviceProfile)
}

/** Anything that isn't a profile counts as a till. */
export function deviceProfileOf(value: unknown): DeviceProfile {
  return isDeviceProfile(value) ? value : DEFAULT_DEVICE_PROFILE
}

/** @public */
export function profilePageAllowed(profile: unknown, page: string): boolean {
  // A missing entry and an empty one mean opposite things: the till has none and opens every page,
  // the display has an empty list and opens no page.
  return PROFILE_PAGES[deviceProfileOf(profile)]?.includes(page) ?? true
}

export function profilePermits(profile: DeviceProfile, permission: PermissionId): boolean {
  // The till must be tested first, because PROFILE_PERMISSIONS has no entry for it to look up.
  return profile === 'till' || PROFILE_PERMISSIONS[profile].includes(permission)
}

export interface ProfileRequest {
  type: string
  entity?: unknown
  data?: unknown
  state?: Rows
}

export function profileDecision(profile: unknown, { type, entity, data, state = {} }: ProfileRequest) {
  const deviceProfile = deviceProfileOf(profile)
  if (deviceProfile === 'till') return { ok: true as const }
  const permissions = commandPermissions(type, entity, isPlainObject(data) ? data : {}, state)
  // The length is tested because every() is true for an empty list: without it, a display could
  // send any command that needs no permission.
  const allowed = permissions.length
    ? permissions.every((id) => profilePermits(deviceProfile, id))
    : canSendWithoutPermission(deviceProfile, type)
  return allowed ? { ok: true as const } : { ok: false as const, reason: 'deviceProfile' as const, ...PROFILE_DENIAL }
}

/**
 * Fields not named here are removed, so a new shift field, such as a cash amount, stays off
 * limited devices until it is added.
 */
const SHIFT_FIELDS = ['id', 'storeId', 'staffId', 'actor', 'deviceId', 'status', 'openedAt']
const FINISHED_SLIPS = ['done', 'served', 'cancelled', 'collected']

/**
 * Customers of open tickets, delivery platforms (which may have their own prices), and customers that were searched.
 */
function customersInUse({ customers, tickets = [], orderTypes = [] }: Partial<State>, searchedIds: readonly string[]) {
  const ids = new Set<unknown>([
    ...searchedIds,
    ...tickets.map(({ customerId }) => customerId),
    ...orderTypes.map(({ settlementCustomerId }) => settlementCustomerId),
  ])
  return customers?.filter(({ id }) => ids.has(id))
}

/**
 * The state that a device of a profile receives: the catalogue and the open work, without the shop's history. Waiters
 * get the customers of open tickets, and those that they have searched.
 */
export function profileProjection<S extends Partial<State>>(
  state: S,
  profile: unknown,
  searchedIds: readonly string[] = [],
): S {
  const deviceProfile = deviceProfileOf(profile)
  if (deviceProfile === 'till' || !isPlainObject(state)) return state
  const copy: PlainObject = { ...state }
  // This must run before the customers are set below, or a waiter's selection would be emptied
  // again. Lists that the state lacks are not created.
  for (const name of PROFILE_DROPPED) if (Array.isArray(copy[name])) copy[name] = []
  if (deviceProfile === 'waiter' && state.customers) copy.customers = customersInUse(state, searchedIds)
  // Joined tickets count as open too: ticket A with B in joined keeps the payments and bills of
  // both. Without tickets the set is empty.
  const openTicketIds = new Set(state.tickets?.flatMap(({ id, joined = [] }) => [id, ...joined]))
  if (Array.isArray(state.shifts)) {
    copy.shifts = state.shifts
      .filter(isOpenShift)
      .map((shift) => Object.fromEntries(Object.entries(shift).filter(([key]) => SHIFT_FIELDS.includes(key))))
  }
  if (Array.isArray(state.ticketPayments)) {
    copy.ticketPayments = state.ticketPayments.filter((part) => openTicketIds.has(part.ticketId))
  }
  if (Array.isArray(state.bills)) copy.bills = state.bills.filter((bill) => openTicketIds.has(String(bill.ticketId)))
  if (Array.isArray(state.kitchenOrders)) {
    // A slip stays while its ticket, or a ticket that one of its left entries points to, is open,
    // even if it is finished. A slip with no open ticket stays until its status is in
    // FINISHED_SLIPS.
    copy.kitchenOrders = state.kitchenOrders.filter(
      ({ ticketId, left, status }) =>
        [ticketId, ...(left ?? []).map(({ to }) => to)].some((id) => openTicketIds.has(id ?? '')) ||
        !FINISHED_SLIPS.includes(status),
    )
  }
  if (isPlainObject(state.history)) {
    const { from, days } = state.history
    // The history is built anew instead of copied, so only its start and length survive. Totals
    // become zero or empty, and partial marks them as incomplete.
    copy.history = {
      from,
      days,
      partial: true,
      totalSales: 0,
      accountCarry: {},
      ingredients: {},
      receiptNumbers: {},
      profile: deviceProfile,
    }
  }
  return copy as S
}
