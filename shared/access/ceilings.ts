import { findById } from '../core/validate.ts'
import { ROLE_BASES, type RoleBase } from '../schemas/permissions.ts'
import { roleBase, roleList } from '../schemas/role-rights.ts'
import type { RoleLimits } from '../schemas/roles.ts'
import type { State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'

/** How far a role may go before a manager's PIN is asked. */

/** The discount ceiling of a shop that sets none, in percent. */
export const DEFAULT_DISCOUNT_LIMIT = 20
const LIMITED_BASES: readonly RoleBase[] = ['cashier', 'waiter', 'stock']

/** A role's ceilings as they stood when a sale's catalogue was frozen; only the shop server knows them. */
export interface RoleCaps {
  id: string
  base?: string
  limits?: RoleLimits
}

export function roleLimits(state: State, roleId: string | null | undefined): RoleLimits {
  const role = findById(roleList(state), roleId)
  return (role && role.base !== 'owner' && role.limits) || {}
}

/** The highest discount that a role gives in a shop, in percent; null when nothing bounds it. */
export function discountLimit(state: State, roleId: string, storeId: string | null | undefined): number | null {
  const base = roleBase(state, roleId)
  if (!base || base === 'owner') return null
  const own = roleLimits(state, roleId).discountPercent ?? null
  if (!LIMITED_BASES.includes(base)) return own
  const shop = findById(state.stores, storeId || MAIN_STORE)?.maxDiscountPercent ?? DEFAULT_DISCOUNT_LIMIT
  return own === null ? shop : Math.min(shop, own)
}

/** The state on which ceilings are measured: roles keep everything but the base and limits that the caps froze. */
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

/** A measure that cannot be taken asks nothing: the engine then refuses the command on its own terms. */
export function measured<T>(measure: () => T): T | null {
  try {
    return measure()
  } catch {
    return null
  }
}
