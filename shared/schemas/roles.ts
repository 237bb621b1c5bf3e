/*
 * Defines the fields of a stored staff role and the checks for its permissions, approvals and
 * limits. The `Role` type is derived from the field table, so a change in the table changes the
 * type too.
 */
import { fail } from '../core/errors.ts'
import { allowKeys, assertArray, assertMoney } from '../core/validate.ts'
import { bool, custom, oneOf, optional, type Row, readonly, str } from './fields.ts'
import { PERMISSION_IDS, type PermissionId, ROLE_BASES } from './permissions.ts'
import { assertPercent } from './validators.ts'

export const STAFF_ROLES = ROLE_BASES
export const ROLE_LIMIT_KEYS = ['discountPercent', 'compAmount', 'refundAmount'] as const

/** Above these limits, a manager's PIN is required. */
export type RoleLimits = { [K in (typeof ROLE_LIMIT_KEYS)[number]]?: number }

/** Returns each permission once, in the order of `PERMISSION_IDS`. */
function validateRolePermissions(value: unknown, path: string): PermissionId[] {
  // Repeated ids count towards this maximum. A shorter list with repeats passes, and the filter at
  // the end keeps each id once.
  const ids = assertArray(value, path, { max: PERMISSION_IDS.length })
  for (const [index, id] of ids.entries()) {
    if (!PERMISSION_IDS.includes(id as PermissionId)) {
      fail('PERMISSION_UNKNOWN', `${path}[${index}] is not a known permission`)
    }
  }
  return PERMISSION_IDS.filter((id) => ids.includes(id))
}

function validateRoleLimits(value: unknown, path: string): RoleLimits | undefined {
  const data = allowKeys(value, ROLE_LIMIT_KEYS, path)
  const limits: RoleLimits = {}
  for (const key of ROLE_LIMIT_KEYS) {
    // Null means no limit, while 0 goes on to be checked like any other number.
    if (data[key] === undefined || data[key] === null) continue
    const assertLimit = key === 'discountPercent' ? assertPercent : assertMoney
    limits[key] = assertLimit(data[key], `${path}.${key}`)
  }
  return Object.keys(limits).length ? limits : undefined
}

/**
 * `permissions` defaults to null, not to an empty list, because `rolePermissions` gives a cashier
 * without a list the default permissions of that base.
 */
export const ROLE_FIELDS = {
  name: str(80),
  base: custom(oneOf(STAFF_ROLES), { default: 'cashier' }),
  permissions: custom<PermissionId[] | null>(validateRolePermissions, { default: null }),
  approvals: custom(validateRolePermissions, { default: [] }),
  permissionsVersion: readonly(0),
  active: bool(true),
  limits: optional(validateRoleLimits),
}

export type Role = Row<typeof ROLE_FIELDS>
