import type { PlainObject } from '../core/validate.ts'
import type { Rows } from '../schemas/fields.ts'
import { type Member, roleBase, staffStoreIds } from '../schemas/role-rights.ts'
import { accessSpec } from '../state/command-table.ts'

/** Shops that a command writes to, and members who may write there. */

/**
 * Shops that a command writes to: a till that is bound to a shop may send it only for that one. Empty for commands
 * without this limit.
 */
export function writeStores(type: string, data: PlainObject, state: Rows): string[] {
  const shops = accessSpec(type)?.shops?.(data, state) ?? []
  return [...new Set(shops)].filter((id): id is string => Boolean(id))
}

export function staffInStore(state: Rows, staff: Member | null | undefined, storeId?: string | null): boolean {
  if (!storeId || !staff || roleBase(state, staff.role) === 'owner') return true
  const shops = staffStoreIds(staff)
  return !shops.length || shops.includes(storeId)
}

/** True if a member may write in every shop that a command writes to. */
export function staffStoresAllow(
  state: Rows,
  staff: Member | null | undefined,
  type: string,
  data: PlainObject,
): boolean {
  return writeStores(type, data, state).every((storeId) => staffInStore(state, staff, storeId))
}
