import type { PlainObject } from '../core/validate.ts'
import type { State } from './model.ts'

/** What a rule that judges a whole row gets beside the row. */

export type EntityRow = { id: string; createdAt?: string; updatedAt?: string } & PlainObject

/** An upsert needs the time of its record; a dry run has nothing else to give. */
export interface UpsertCommand extends PlainObject {
  at: string
}

export interface FinalizeOptions<R = EntityRow> {
  /** The input, once aliases are resolved. */
  data: PlainObject
  existing: R | undefined
  context: { state: State; command: UpsertCommand }
  id: string
  path: string
}
