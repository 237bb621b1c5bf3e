import type { PlainObject } from '../core/validate.ts'
import type { Rows } from '../schemas/fields.ts'
import { type Member, roleBase, staffStoreIds } from '../schemas/role-rights.ts'
import { accessSpec } from '../state/command-table.ts'

/** Whom a shop's writes are open to. */

/** The distinct shops of a write that a bound till keeps in its own; none for any other command. */
export function writeStores(type: string, data: PlainObject, state: Rows): string[] {
  const shops = accessSpec(type)?.shops?.(data, state) ?? []
  return [...new Set(shops)].filter((id): id is string => Boolean(id))
}

export function staffInStore(state: Rows, staff: Member | null | undefined, storeId?: string | null): boolean {
  if (!storeId || !staff || roleBase(state, staff.role) === 'owner') return true
  const shops = staffStoreIds(staff)
  return !shops.length || shops.includes(storeId)
}

/** Whether an account's member may write where a command lands. */
export function staffStoresAllow(
  state: Rows,
  staff: Member | null | undefined,
  type: string,
  data: PlainObject,
): boolean {
  return writeStores(type, data, state).every((storeId) => staffInStore(state, staff, storeId))
}
