import type { PlainObject } from '../core/validate.ts'
import type { State } from './model.ts'

/** Arguments of the rules that check a whole row. */

export type EntityRow = { id: string; createdAt?: string; updatedAt?: string } & PlainObject

/** Upserts need only the time of their command. A dry run has nothing else. */
export interface UpsertCommand extends PlainObject {
  at: string
}

export interface FinalizeOptions<R = EntityRow> {
  /** The input, with aliases resolved. */
  data: PlainObject
  existing: R | undefined
  context: { state: State; command: UpsertCommand }
  id: string
  path: string
}
