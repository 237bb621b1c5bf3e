import { findById } from '../core/validate.ts'
import { type Rows, rowsOf } from '../schemas/fields.ts'

/** The actor if somebody uses the owner's key and is no member of the staff. */
export const OWNER_KEY = 'owner'
/** The same actor in staff documents. */
export const DEPLOYMENT_OWNER = 'deployment-owner'
/** Records may have either id for the owner's key. */
export const OWNER_KEYS: readonly string[] = [OWNER_KEY, DEPLOYMENT_OWNER]

/** With the owner's key, people may approve their own work: the team may have nobody else. */
export const approvesByKey = (state: Rows, approverId: unknown, actor: string): boolean =>
  approverId === actor && OWNER_KEYS.includes(actor) && !findById(rowsOf(state, 'staff'), actor)

/** The id under which an actor signs staff documents. */
export function staffActor(state: Rows, actor: string): string {
  return actor === OWNER_KEY && !findById(rowsOf(state, 'staff'), actor) ? DEPLOYMENT_OWNER : actor
}
