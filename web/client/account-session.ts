import { findById } from '../../shared/core/validate.ts'
import { dashboardShops } from '../../shared/schemas/role-rights.ts'
import type { State } from '../../shared/state/model.ts'
import type { Envelope } from '../device/envelope.ts'

/** A browser in which a member has signed in with an account of their own: it acts as that member, whoever is there. */

export const accountSession = (envelope: Envelope | null): boolean =>
  envelope !== null && !envelope.demo && envelope.principal?.kind === 'staff'

/** An account sees the shops whose figures its member may read; every other session sees all. */
export function storeAllowed(state: State, envelope: Envelope | null, storeId: string): boolean {
  const member = accountSession(envelope) && findById(state.staff, envelope?.principal?.staffId)
  return !member || (dashboardShops(state, member)?.includes(storeId) ?? true)
}
