import { findById, isPlainObject } from '../core/validate.ts'
import { type Rows, rowsOf } from '../schemas/fields.ts'
import type { Customer } from '../schemas/people.ts'
import { rightsVersion, roleBase, roleProfile, staffRole, staffStoreRoles } from '../schemas/role-rights.ts'
import { type AccessMode, accessSpec, type SentCommand } from '../state/command-table.ts'
import type { State } from '../state/model.ts'
import { commandPermissions, isEntityCommand, permissionOf, writtenEntity } from './command-permissions.ts'
import { MODE_RULES } from './command-rules.ts'
import { ALLOWED, type Decision, type DenialReason, deny } from './denials.ts'
import { CASHIER_CUSTOMER_FIELDS, changesPaymentQr } from './predicates.ts'
import { writeStores } from './write-stores.ts'

export interface AccessRequest {
  /** The role of the acting member in the shop of the command. */
  role: string
  type: string
  entity?: unknown
  data?: unknown
  /** The shop of an enrolled till. */
  boundStoreId?: string | null
  state?: Rows
  actorId?: string | null
  deviceId?: string | null
}

/** Rules for managers. */
function managerDenial({ type, entity, data, state }: SentCommand): DenialReason | null {
  const writes = isEntityCommand(type)
  if (accessSpec(type)?.only === 'owner' || (writes && !permissionOf(type, entity))) return 'ownerOnly'
  return writes && entity === 'paymentMethods' && changesPaymentQr(type, data, state) ? 'paymentQr' : null
}

/** Rules for customers that cashiers and waiters edit. */
function customerDenial({ data, state }: SentCommand): DenialReason | null {
  if (data.points !== undefined) {
    const stored = findById(rowsOf<Customer>(state, 'customers'), data.id)?.points ?? 0
    if (!Number.isFinite(data.points) || data.points !== stored) return 'loyalty'
  }
  return Object.keys(data).every((key) => CASHIER_CUSTOMER_FIELDS.includes(key)) ? null : 'customerFields'
}

/** Rules for cashiers, waiters and stock staff. Commands that don't list their base are refused. */
function operatorDenial(command: SentCommand, base: 'cashier' | 'waiter' | 'stock'): DenialReason | null {
  const { type, entity } = command
  if (type === 'entity.upsert' && entity === 'customers' && base !== 'stock') return customerDenial(command)
  const mode: AccessMode | undefined = accessSpec(type)?.[base]
  if (!mode) return 'roleDenied'
  return typeof mode === 'function' ? mode(command) : MODE_RULES[mode](command)
}

function baseDenial(request: Omit<SentCommand, 'base'>): DenialReason | null {
  const { type, data, bound, shop, state, role } = request
  const spec = accessSpec(type)
  if (spec?.only === 'everyone') return bound && data.storeId !== bound ? 'otherShop' : null
  if (spec?.only === 'server') return 'serverOnly'
  const base = roleBase(state, role)
  if (!base) return 'unknownRole'
  if (shop && writeStores(type, data, state).some((storeId) => storeId !== shop)) return 'otherShop'
  const command = { ...request, base }
  const denial = spec?.refuses?.(command)
  if (denial || base === 'owner') return denial ?? null
  return base === 'manager' ? managerDenial(command) : operatorDenial(command, base)
}

function parseRequest(request: AccessRequest): Omit<SentCommand, 'base'> {
  const { role, type, state = {}, boundStoreId = null } = request
  return {
    role,
    type,
    entity: writtenEntity(request.entity, request.data),
    data: isPlainObject(request.data) ? request.data : {},
    bound: boundStoreId,
    shop: findById(rowsOf(state, 'stores'), boundStoreId)?.id ?? null,
    state,
    actorId: request.actorId ?? null,
    deviceId: request.deviceId ?? null,
  }
}

/** Checks only the rules of the role's base, not the permissions of the role. */
export function baseDecision(request: AccessRequest): Decision {
  const reason = baseDenial(parseRequest(request))
  return reason ? deny(reason) : ALLOWED
}

/** Decides if a member may send a command. Tills ask before they queue it, the shop server before it applies it. */
export function decide(request: AccessRequest): Decision {
  const decision = baseDecision(request)
  if (!decision.ok || accessSpec(request.type)?.only === 'everyone') return decision
  const { type, entity, data, state, role } = parseRequest(request)
  const profile = roleProfile(state, role)
  if (profile?.base === 'owner') return ALLOWED
  const hasPermissions = commandPermissions(type, entity, data, state).every((id) => profile?.permissions.has(id))
  return hasPermissions ? ALLOWED : deny('roleDenied')
}

/** The state as one shop sees it: members have the role that they have there. */
export function storeView(state: State, storeId?: string | null): State {
  if (!storeId || !state.staff?.some((member) => staffStoreRoles(member).length)) return state
  const staff = state.staff.map((member) => {
    const role = staffRole(state, member, storeId)
    return role && role !== member.role ? { ...member, role } : member
  })
  return { ...state, staff }
}

/** True if a member's rights have changed since a till got their grant, or if they have left. */
export function grantStale(state: Rows, staffId: string, version?: unknown): boolean {
  const member = findById(rowsOf<State['staff'][number]>(state, 'staff'), staffId)
  if (!member || member.active === false) return true
  return typeof version === 'string' && version !== rightsVersion(state, member)
}
