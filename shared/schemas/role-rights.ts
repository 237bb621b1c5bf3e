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

function seed(id: string, base: RoleBase, permissions: readonly PermissionId[]): Role {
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

/** The roles every shop starts with. They stay virtual until the shop first writes a role. */
export const DEFAULT_ROLES: readonly Role[] = Object.freeze([
  ...ROLE_BASES.map((base) => seed(base, base, DEFAULT_PERMISSIONS[base])),
  seed('timeclock', 'stock', []),
])
export const SEEDED_ROLES: readonly string[] = DEFAULT_ROLES.map((role) => role.id)

interface RoleProfile {
  id: string
  base: RoleBase
  permissions: ReadonlySet<PermissionId>
  approvals: ReadonlySet<PermissionId>
}

/** What the rights read of a staff member. */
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

/** The first role a shop writes stores the seeds too, so that a seeded row can be changed like any other. */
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

export function rolePermissions(role: Partial<Role>): readonly PermissionId[] {
  const base = role.base
  if (!base || !ROLE_BASES.includes(base)) return []
  if (base === 'owner') return PERMISSION_IDS
  if (!Array.isArray(role.permissions)) return DEFAULT_PERMISSIONS[base]
  const rights = new Set(role.permissions)
  for (const [id, parents, since] of IMPLIED) {
    if ((role.permissionsVersion ?? 0) >= since) continue
    const implied = !parents.length || parents.some((parent) => rights.has(parent))
    if (implied && DEFAULT_PERMISSIONS[base].includes(id)) rights.add(id)
  }
  return PERMISSION_IDS.filter((id) => rights.has(id) && BASE_PERMISSIONS[base].includes(id))
}

export function roleApprovals(role: Partial<Role>): readonly PermissionId[] {
  const { base, approvals } = role
  if (base === 'owner' || !Array.isArray(approvals)) return []
  return rolePermissions(role).filter((id) => APPROVABLE.includes(id) && approvals.includes(id))
}

/** Kept as long as the row of their role: a page asks hundreds of times what somebody may do. */
const profiles = new WeakMap<Role, RoleProfile>()

export function roleProfile(state: Rows, id: string | null | undefined): RoleProfile | null {
  const role = findById(roleList(state), id)
  if (!role || role.active === false || !ROLE_BASES.includes(role.base)) return null
  const known = profiles.get(role)
  if (known) return known
  const profile = {
    id: role.id,
    base: role.base,
    permissions: new Set(rolePermissions(role)),
    approvals: new Set(roleApprovals(role)),
  }
  profiles.set(role, profile)
  return profile
}

export function roleBase(state: Rows, id: string | null | undefined): RoleBase | null {
  return roleProfile(state, id)?.base ?? null
}

export function roleCan(state: Rows, id: string | null | undefined, permission: PermissionId): boolean {
  return roleProfile(state, id)?.permissions.has(permission) ?? false
}

const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''

export function staffStoreIds(staff: Pick<Member, 'storeIds'> | null | undefined): string[] {
  return Array.isArray(staff?.storeIds) ? staff.storeIds.filter(isText) : []
}

export function staffStoreRoles(staff: Pick<Member, 'storeRoles'> | null | undefined): Array<[string, string]> {
  if (!isPlainObject(staff?.storeRoles)) return []
  return Object.entries(staff.storeRoles as Record<string, string>).filter(
    ([store, role]) => isText(store) && isText(role),
  )
}

/** A member's role in a shop: their own, unless that shop gives them another. The owner is owner everywhere. */
export function staffRole(state: Rows, staff: Member | null | undefined, storeId?: string | null): string | null {
  if (!staff) return null
  const own = staff.role ?? null
  if (!storeId || roleBase(state, own) === 'owner') return own
  return staffStoreRoles(staff).find(([store]) => store === storeId)?.[1] ?? own
}

/** The bases that run the shop: they read the dashboard, approve what others ask for, and decide what is no routine. */
export const DASHBOARD_BASES: readonly RoleBase[] = ['owner', 'manager']

export const runsShop = (base: string | null | undefined): boolean => DASHBOARD_BASES.includes(base as RoleBase)

/** The shops whose figures a member reads on the dashboard; null means every shop. */
export function dashboardShops(state: Rows, staff: Member | null | undefined): string[] | null {
  if (!staff) return []
  const reads = (storeId?: string) => runsShop(roleBase(state, staffRole(state, staff, storeId)))
  const shops = staffStoreIds(staff)
  if (roleBase(state, staff.role) === 'owner') return null
  if (!shops.length && reads() && staffStoreRoles(staff).every(([store]) => reads(store))) return null
  return rowsOf(state, 'stores')
    .map((store) => store.id)
    .filter((id) => (!shops.length || shops.includes(id)) && reads(id))
}

export function dashboardMember(state: Rows, staff: Member | null | undefined): boolean {
  const shops = dashboardShops(state, staff)
  return shops === null || shops.length > 0
}

/**
 * A fingerprint of all that decides what a member's grant allows. The server signs it into the grant and the till
 * computes it again after each pull, so both must reach it to the bit.
 */
export function rightsVersion(state: Rows, staff: Member | null | undefined): string {
  if (!staff) return ''
  const rights = (role: string | null | undefined) => {
    const profile = roleProfile(state, role)
    return [profile?.base ?? '', [...(profile?.permissions ?? [])].sort(), [...(profile?.approvals ?? [])].sort()]
  }
  const facts: unknown[] = [
    'rights-v1',
    staff.id,
    staff.active !== false,
    staff.role || '',
    ...rights(staff.role),
    staff.pinHash || '',
    staff.pinSalt || '',
    staff.pinIterations || '',
    staffStoreIds(staff).sort(),
  ]
  const perShop = staffStoreRoles(staff).sort(([one], [other]) => (one < other ? -1 : 1))
  if (perShop.length) facts.push(perShop.map(([store, role]) => [store, role, ...rights(role)]))
  return longFingerprint(JSON.stringify(facts))
}
