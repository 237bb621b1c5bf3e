import { findById } from '../core/validate.ts'
import { type Rows, rowsOf } from '../schemas/fields.ts'

/** Whoever works with the owner's own key, and is no member of the staff. */
export const OWNER_KEY = 'owner'
/** What the papers of the staff call them. */
export const DEPLOYMENT_OWNER = 'deployment-owner'
/** Whoever works with the owner's key may stand in a record under either. */
export const OWNER_KEYS: readonly string[] = [OWNER_KEY, DEPLOYMENT_OWNER]

/** Who works with it is nobody on the team, which may have no other: they approve their own work. */
export const approvesByKey = (state: Rows, approverId: unknown, actor: string): boolean =>
  approverId === actor && OWNER_KEYS.includes(actor) && !findById(rowsOf(state, 'staff'), actor)

/** Who signs a paper of the staff. */
export function staffActor(state: Rows, actor: string): string {
  return actor === OWNER_KEY && !findById(rowsOf(state, 'staff'), actor) ? DEPLOYMENT_OWNER : actor
}
