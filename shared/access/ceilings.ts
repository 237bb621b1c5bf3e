import { findById } from '../core/validate.ts'
import { ROLE_BASES, type RoleBase } from '../schemas/permissions.ts'
import { roleBase, roleList } from '../schemas/role-rights.ts'
import type { RoleLimits } from '../schemas/roles.ts'
import type { State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'

/** Limits of a role, above which a manager has to approve. */

/** In percent, for shops that don't set their own. */
export const DEFAULT_DISCOUNT_LIMIT = 20
const LIMITED_BASES: readonly RoleBase[] = ['cashier', 'waiter', 'stock']

/** A role's limits at the time of a sale's catalogue version. Only the shop server has them. */
export interface RoleCaps {
  id: string
  base?: string
  limits?: RoleLimits
}

export function roleLimits(state: State, roleId: string | null | undefined): RoleLimits {
  const role = findById(roleList(state), roleId)
  return (role && role.base !== 'owner' && role.limits) || {}
}

/** The highest discount that a role may give in a shop, in percent; null if there is no limit. */
export function discountLimit(state: State, roleId: string, storeId: string | null | undefined): number | null {
  const base = roleBase(state, roleId)
  if (!base || base === 'owner') return null
  const roleLimit = roleLimits(state, roleId).discountPercent ?? null
  if (!LIMITED_BASES.includes(base)) return roleLimit
  const shopLimit = findById(state.stores, storeId || MAIN_STORE)?.maxDiscountPercent ?? DEFAULT_DISCOUNT_LIMIT
  return roleLimit === null ? shopLimit : Math.min(shopLimit, roleLimit)
}

/** Replaces the base and limits of roles by those in `caps`, to check a command by the limits of its time. */
export function ceilingState(state: State, caps?: readonly RoleCaps[] | null): State {
  if (!caps?.length) return state
  const roles = roleList(state).map((role) => {
    const cap = findById(caps, role.id)
    if (!cap) return role
    const { limits: _current, ...rest } = role
    const base = ROLE_BASES.includes(cap.base as RoleBase) ? (cap.base as RoleBase) : role.base
    return { ...rest, base, ...(cap.limits && { limits: cap.limits }) }
  })
  return { ...state, roles }
}

/** Null if `measure` throws. Such a command needs no approval: the engine refuses it for its own reasons. */
export function tryMeasure<T>(measure: () => T): T | null {
  try {
    return measure()
  } catch {
    return null
  }
}
