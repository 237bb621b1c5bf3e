import { longFingerprint } from '../core/digest.ts'
import { clone } from '../core/json.ts'
import { findById, isPlainObject } from '../core/validate.ts'
import { type Rows, rowsOf } from './fields.ts'
import {
  APPROVABLE,
  BASE_PERMISSIONS,
  DEFAULT_PERMISSIONS,
  IMPLIED,
  PERMISSION_IDS,
  PERMISSIONS_VERSION,
  type PermissionId,
  ROLE_BASES,
  type RoleBase,
} from './permissions.ts'
import type { Role } from './roles.ts'

function createDefaultRole(id: string, base: RoleBase, permissions: readonly PermissionId[]): Role {
  return Object.freeze({
    id,
    name: '',
    base,
    permissions: Object.freeze([...permissions]) as PermissionId[],
    approvals: Object.freeze([]) as unknown as PermissionId[],
    permissionsVersion: PERMISSIONS_VERSION,
    active: true,
  })
}

/** Default roles. They aren't stored until the shop changes or adds a role. */
export const DEFAULT_ROLES: readonly Role[] = Object.freeze([
  ...ROLE_BASES.map((base) => createDefaultRole(base, base, DEFAULT_PERMISSIONS[base])),
  createDefaultRole('timeclock', 'stock', []),
])
export const SEEDED_ROLES: readonly string[] = DEFAULT_ROLES.map((role) => role.id)

interface RoleProfile {
  id: string
  base: RoleBase
  permissions: ReadonlySet<PermissionId>
  approvals: ReadonlySet<PermissionId>
}

/** The fields of a staff member that decide about rights. */
export interface Member {
  id: string
  role?: string | undefined
  active?: boolean | undefined
  storeIds?: readonly string[] | undefined
  storeRoles?: Readonly<Record<string, string>> | undefined
  pinHash?: string | null | undefined
  pinSalt?: string | null | undefined
  pinIterations?: number | undefined
}

export function roleList(state: Rows): readonly Role[] {
  const stored = rowsOf<Role>(state, 'roles')
  return stored.length ? [...stored, ...DEFAULT_ROLES.filter((role) => !findById(stored, role.id))] : DEFAULT_ROLES
}

/** Stores the default roles before the shop's first change to a role, so that they can be changed like any other. */
export function seedRoles(state: { roles?: Role[] }): Role[] {
  if (!state.roles?.length) state.roles = clone([...DEFAULT_ROLES])
  return state.roles
}

export function isSeededRole(id: string): boolean {
  return SEEDED_ROLES.includes(id)
}

export function seededBase(id: string): RoleBase | null {
  return findById(DEFAULT_ROLES, id)?.base ?? null
}

/**
 * Includes permissions that are newer than the stored role, if its base has them by default and its other permissions
 * imply them. Some need no other permission.
 */
export function rolePermissions(role: Partial<Role>): readonly PermissionId[] {
  const base = role.base
  if (!base || !ROLE_BASES.includes(base)) return []
  if (base === 'owner') return PERMISSION_IDS
  if (!Array.isArray(role.permissions)) return DEFAULT_PERMISSIONS[base]
  const rights = new Set(role.permissions)
  for (const [id, impliedBy, version] of IMPLIED) {
    if ((role.permissionsVersion ?? 0) >= version) continue
    const isImplied = !impliedBy.length || impliedBy.some((right) => rights.has(right))
    if (isImplied && DEFAULT_PERMISSIONS[base].includes(id)) rights.add(id)
  }
  return PERMISSION_IDS.filter((id) => rights.has(id) && BASE_PERMISSIONS[base].includes(id))
}

/** Permissions that the role may use only with a manager's PIN. */
export function roleApprovals(role: Partial<Role>): readonly PermissionId[] {
  const { base, approvals } = role
  if (base === 'owner' || !Array.isArray(approvals)) return []
  return rolePermissions(role).filter((id) => APPROVABLE.includes(id) && approvals.includes(id))
}

/** Cached by role row: a page checks rights hundreds of times. */
const cachedProfiles = new WeakMap<Role, RoleProfile>()

/** Null if the role is unknown or inactive. */
export function roleProfile(state: Rows, id: string | null | undefined): RoleProfile | null {
  const role = findById(roleList(state), id)
  if (!role || role.active === false || !ROLE_BASES.includes(role.base)) return null
  const cached = cachedProfiles.get(role)
  if (cached) return cached
  const profile = {
    id: role.id,
    base: role.base,
    permissions: new Set(rolePermissions(role)),
    approvals: new Set(roleApprovals(role)),
  }
  cachedProfiles.set(role, profile)
  return profile
}

export function roleBase(state: Rows, id: string | null | undefined): RoleBase | null {
  return roleProfile(state, id)?.base ?? null
}

export function roleCan(state: Rows, id: string | null | undefined, permission: PermissionId): boolean {
  return roleProfile(state, id)?.permissions.has(permission) ?? false
}

const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''

/** Ids of the shops that a member is limited to. Empty means no limit. */
export function staffStoreIds(staff: Pick<Member, 'storeIds'> | null | undefined): string[] {
  return Array.isArray(staff?.storeIds) ? staff.storeIds.filter(isText) : []
}

/** Shops in which a member has another role than usual, each with that role. */
export function staffStoreRoles(staff: Pick<Member, 'storeRoles'> | null | undefined): Array<[string, string]> {
  if (!isPlainObject(staff?.storeRoles)) return []
  return Object.entries(staff.storeRoles as Record<string, string>).filter(
    ([store, role]) => isText(store) && isText(role),
  )
}

/**
 * A member's role in a shop: the one that the shop gives them in `storeRoles`, or their usual one. Owners are owners
 * everywhere.
 */
export function staffRole(state: Rows, staff: Member | null | undefined, storeId?: string | null): string | null {
  if (!staff) return null
  const mainRole = staff.role ?? null
  if (!storeId || roleBase(state, mainRole) === 'owner') return mainRole
  return staffStoreRoles(staff).find(([store]) => store === storeId)?.[1] ?? mainRole
}

/** Bases that run the shop: they see the dashboard, approve requests, and decide about exceptions. */
export const DASHBOARD_BASES: readonly RoleBase[] = ['owner', 'manager']

/** True for owners and managers. */
export const runsShop = (base: string | null | undefined): boolean => DASHBOARD_BASES.includes(base as RoleBase)

/** Ids of the shops that a member sees on the dashboard. Null means all shops. */
export function dashboardShops(state: Rows, staff: Member | null | undefined): string[] | null {
  if (!staff) return []
  const canReadShop = (storeId?: string) => runsShop(roleBase(state, staffRole(state, staff, storeId)))
  const shops = staffStoreIds(staff)
  if (roleBase(state, staff.role) === 'owner') return null
  if (!shops.length && canReadShop() && staffStoreRoles(staff).every(([store]) => canReadShop(store))) return null
  return rowsOf(state, 'stores')
    .map((store) => store.id)
    .filter((id) => (!shops.length || shops.includes(id)) && canReadShop(id))
}

/** True if the member sees the dashboard of at least one shop. */
export function dashboardMember(state: Rows, staff: Member | null | undefined): boolean {
  const shops = dashboardShops(state, staff)
  return shops === null || shops.length > 0
}

/**
 * A fingerprint of all that decides about a member's rights. The server signs it into the grant, and the till computes
 * it again after each pull: both must get exactly the same.
 */
export function rightsVersion(state: Rows, staff: Member | null | undefined): string {
  if (!staff) return ''
  const roleFacts = (role: string | null | undefined) => {
    const profile = roleProfile(state, role)
    return [profile?.base ?? '', [...(profile?.permissions ?? [])].sort(), [...(profile?.approvals ?? [])].sort()]
  }
  const facts: unknown[] = [
    'rights-v1',
    staff.id,
    staff.active !== false,
    staff.role || '',
    ...roleFacts(staff.role),
    staff.pinHash || '',
    staff.pinSalt || '',
    staff.pinIterations || '',
    staffStoreIds(staff).sort(),
  ]
  const storeRoles = staffStoreRoles(staff).sort(([a], [b]) => (a < b ? -1 : 1))
  if (storeRoles.length) facts.push(storeRoles.map(([store, role]) => [store, role, ...roleFacts(role)]))
  return longFingerprint(JSON.stringify(facts))
}
