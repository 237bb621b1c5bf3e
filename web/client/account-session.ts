import { findById } from '../../shared/core/validate.ts'
import { dashboardShops } from '../../shared/schemas/role-rights.ts'
import type { State } from '../../shared/state/model.ts'
import type { Envelope } from '../device/envelope.ts'

/** Sessions of members who signed in with their own account. Such a browser acts as that member, whoever uses it. */

/** True if a member has signed in with their own account. */
export const accountSession = (envelope: Envelope | null): boolean =>
  envelope !== null && !envelope.demo && envelope.principal?.kind === 'staff'

/** Accounts see the shops whose reports their member may read. Other sessions see all shops. */
export function storeAllowed(state: State, envelope: Envelope | null, storeId: string): boolean {
  const member = accountSession(envelope) && findById(state.staff, envelope?.principal?.staffId)
  return !member || (dashboardShops(state, member)?.includes(storeId) ?? true)
}
