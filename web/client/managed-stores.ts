import { findById, isActive } from '../../shared/core/validate.ts'
import { dashboardShops } from '../../shared/schemas/role-rights.ts'
import type { Client } from './client.ts'

/** Active shops that the signed-in member manages. The server refuses their changes in others. */
export function managedStores({ state, actor }: Pick<Client, 'state' | 'actor'>) {
  const member = findById(state.staff, actor())
  // The owner's key may belong to nobody in the team.
  const managedIds = member ? dashboardShops(state, member) : null
  return state.stores.filter((store) => isActive(store) && (managedIds?.includes(store.id) ?? true))
}
