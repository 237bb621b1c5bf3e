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

/**
 * Removes an owner's roles in single shops. Refuses a role in a shop that the member isn't assigned to, and a change
 * that leaves no active owner.
 */
export function finalizeStaff(member: Staff, { existing, context, id, path }: FinalizeOptions<Staff>): Staff {
  const { storeRoles, ...rest } = member
  const normalized: Staff = roleBase(context.state, member.role) === 'owner' || !storeRoles ? rest : member
  const unassignedShops = Object.keys(normalized.storeRoles ?? {}).filter(
    (shop) => member.storeIds?.length && !member.storeIds.includes(shop),
  )
  if (unassignedShops.length) {
    fail('STORE_ROLE_NOT_ASSIGNED', `${path}.storeRoles: ${unassignedShops.join(', ')} not among the member's shops`)
  }
  const isOwner = (staff: Staff | undefined) => staff?.role === 'owner' && staff.active !== false
  const hasOtherOwner = context.state.staff.some((colleague) => colleague.id !== id && isOwner(colleague))
  if (isOwner(existing) && !hasOtherOwner && !isOwner(member)) {
    fail('LAST_OWNER', `${path}: at least one active owner must remain`)
  }
  return normalized
}

/** If a change names no permissions, a stored role keeps its own. A role without any gets the defaults of its base. */
function permissionsToSave(role: Role, { data, existing }: FinalizeOptions<Role>): readonly string[] {
  if (!Array.isArray(role.permissions)) return DEFAULT_PERMISSIONS[role.base]
  if (Array.isArray(data.permissions) || !existing) return role.permissions
  return rolePermissions({ ...existing, base: role.base })
}

/**
 * Seeded roles keep their base, and only the seeded owner role has every right. Other roles can't have rights beyond
 * their base. A role can't be deactivated while active members have it.
 */
export function finalizeRole(role: Role, options: FinalizeOptions<Role>): Role {
  const { existing, context, id, path } = options
  const failLocked = (detail: string) => fail('ROLE_SYSTEM_LOCKED', `${path}${detail}`)
  const isSeeded = isSeededRole(id)
  if (isSeeded && role.base !== seededBase(id)) failLocked(`.base: the seeded role "${id}" keeps its base`)
  if (role.base === 'owner' && id !== 'owner') failLocked('.base: only the seeded owner role has every right')
  const name = role.name.trim()
  if (!isSeeded && !name) fail('REQUIRED_FIELD', `${path}.name`)

  const rights = permissionsToSave(role, options)
  const basePermissions: readonly string[] = BASE_PERMISSIONS[role.base]
  const excess = rights.filter((permission) => !basePermissions.includes(permission))
  if (excess.length) {
    fail('PERMISSION_NOT_IN_BASE', `${path}.permissions: ${excess.join(', ')} beyond the "${role.base}" base`)
  }
  const permissions = PERMISSION_IDS.filter((permission) => rights.includes(permission))
  const isOwner = role.base === 'owner'
  if (isOwner && (!role.active || permissions.length < PERMISSION_IDS.length)) {
    failLocked(': the owner role keeps every right')
  }
  const isInUse = context.state.staff.some(
    (member) =>
      member.active !== false && (member.role === id || staffStoreRoles(member).some(([, roleId]) => roleId === id)),
  )
  if (existing && existing.active !== false && !role.active && isInUse) {
    fail('ROLE_IN_USE', `${path}.active: active staff members still have this role`)
  }
  const approvals = isOwner
    ? []
    : permissions.filter((permission) => role.approvals.includes(permission) && APPROVABLE.includes(permission))
  const { limits, ...rest } = role
  return {
    ...rest,
    name,
    permissions,
    approvals,
    permissionsVersion: PERMISSIONS_VERSION,
    ...(limits && !isOwner && { limits }),
  }
}
