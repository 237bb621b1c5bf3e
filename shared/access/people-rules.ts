import { fail } from '../core/errors.ts'
import type { Staff } from '../schemas/people.ts'
import {
  APPROVABLE,
  BASE_PERMISSIONS,
  DEFAULT_PERMISSIONS,
  PERMISSION_IDS,
  PERMISSIONS_VERSION,
} from '../schemas/permissions.ts'
import { isSeededRole, roleBase, rolePermissions, seededBase, staffStoreRoles } from '../schemas/role-rights.ts'
import type { Role } from '../schemas/roles.ts'
import type { FinalizeOptions } from '../state/finalize.ts'

/** The owner is owner everywhere, shops and roles agree, and an active owner always remains. */
export function finalizeStaff(member: Staff, { existing, context, id, path }: FinalizeOptions<Staff>): Staff {
  const { storeRoles, ...rest } = member
  const kept: Staff = roleBase(context.state, member.role) === 'owner' || !storeRoles ? rest : member
  const elsewhere = Object.keys(kept.storeRoles ?? {}).filter(
    (shop) => member.storeIds?.length && !member.storeIds.includes(shop),
  )
  if (elsewhere.length) {
    fail('STORE_ROLE_NOT_ASSIGNED', `${path}.storeRoles: ${elsewhere.join(', ')} not among the member's shops`)
  }
  const isOwner = (staff: Staff | undefined) => staff?.role === 'owner' && staff.active !== false
  const others = context.state.staff.some((other) => other.id !== id && isOwner(other))
  if (isOwner(existing) && !others && !isOwner(member)) {
    fail('LAST_OWNER', `${path}: at least one active owner must remain`)
  }
  return kept
}

function permissionsInForce(role: Role, { data, existing }: FinalizeOptions<Role>): readonly string[] {
  if (!Array.isArray(role.permissions)) return DEFAULT_PERMISSIONS[role.base]
  if (Array.isArray(data.permissions) || !existing) return role.permissions
  return rolePermissions({ ...existing, base: role.base })
}

export function finalizeRole(role: Role, options: FinalizeOptions<Role>): Role {
  const { existing, context, id, path } = options
  const locked = (detail: string) => fail('ROLE_SYSTEM_LOCKED', `${path}${detail}`)
  const seeded = isSeededRole(id)
  if (seeded && role.base !== seededBase(id)) locked(`.base: the seeded role "${id}" keeps its base`)
  if (role.base === 'owner' && id !== 'owner') locked('.base: only the seeded owner role has every right')
  const name = role.name.trim()
  if (!seeded && !name) fail('REQUIRED_FIELD', `${path}.name`)

  const rights = permissionsInForce(role, options)
  const ceiling: readonly string[] = BASE_PERMISSIONS[role.base]
  const beyond = rights.filter((permission) => !ceiling.includes(permission))
  if (beyond.length) {
    fail('PERMISSION_NOT_IN_BASE', `${path}.permissions: ${beyond.join(', ')} beyond the "${role.base}" base`)
  }
  const permissions = PERMISSION_IDS.filter((permission) => rights.includes(permission))
  const owner = role.base === 'owner'
  if (owner && (!role.active || permissions.length < PERMISSION_IDS.length)) {
    locked(': the owner role keeps every right')
  }
  const inUse = context.state.staff.some(
    (member) =>
      member.active !== false && (member.role === id || staffStoreRoles(member).some(([, roleId]) => roleId === id)),
  )
  if (existing && existing.active !== false && !role.active && inUse) {
    fail('ROLE_IN_USE', `${path}.active: active staff members still have this role`)
  }
  const approvals = owner
    ? []
    : permissions.filter((permission) => role.approvals.includes(permission) && APPROVABLE.includes(permission))
  const { limits, ...rest } = role
  return {
    ...rest,
    name,
    permissions,
    approvals,
    permissionsVersion: PERMISSIONS_VERSION,
    ...(limits && !owner && { limits }),
  }
}
