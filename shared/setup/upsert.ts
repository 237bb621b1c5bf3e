import { fail } from '../core/errors.ts'
import { assertId, assertPlainObject, findById, type PlainObject } from '../core/validate.ts'
import { mergeConcurrentEdits } from '../schemas/concurrent-edits.ts'
import { rowsOf, validateRecord } from '../schemas/fields.ts'
import { runHooks } from '../schemas/hooks.ts'
import { seedOrderTypes } from '../schemas/order-types.ts'
import { seedRoles } from '../schemas/role-rights.ts'
import { seedStations } from '../schemas/stations.ts'
import { openTasks } from '../staff/open-work.ts'
import { collectionNames, removalBlocker } from '../state/collections.ts'
import type { EntityRow, UpsertCommand } from '../state/finalize.ts'
import type { State } from '../state/model.ts'
import { ENTITY_SCHEMAS } from './entity-schemas.ts'

/** The collections that the entity commands write. */
export const COLLECTIONS: readonly string[] = collectionNames('writable')

const SEEDERS: Readonly<Record<string, (state: State) => unknown>> = {
  stations: seedStations,
  roles: seedRoles,
  orderTypes: seedOrderTypes,
}

/** Accepts opening stock as one number, for the main store. */
function expandStock(data: PlainObject): PlainObject {
  const { stock, ...rest } = data
  if (stock === undefined || stock === null) return data
  if (rest.stockByStore !== undefined && rest.stockByStore !== null) {
    fail('INVALID_STOCK', 'data: use either stock or stockByStore, not both')
  }
  return { ...rest, stockByStore: { main: stock } }
}

/** An indexed search pays off only if thousands of rows are written at once. */
export type FindRow = (rows: readonly EntityRow[], id: string) => EntityRow | undefined

/** Merges the input into the stored row, validates the result as a whole, and returns it. The caller stores it. */
export function normalizeEntityUpsert(
  state: State,
  collection: string,
  input: unknown,
  command: UpsertCommand,
  find: FindRow = findById,
): EntityRow {
  const schema = ENTITY_SCHEMAS[collection]
  if (!schema || !COLLECTIONS.includes(collection)) {
    return fail('UNKNOWN_ENTITY', `entity "${collection}" cannot be written`)
  }
  const path = 'data'
  const inputRow = assertPlainObject(input, path)
  const id = assertId(inputRow.id, 'data.id')
  SEEDERS[collection]?.(state)
  const existing = find(rowsOf<EntityRow>(state, collection), id)
  const changes = mergeConcurrentEdits(inputRow, existing, path)
  const data = collection === 'items' ? expandStock(changes) : changes
  const context = { state, command: { ...command, data } }
  const validated = validateRecord(data, schema.fields, path, context, existing)
  const record = schema.finalize?.(validated, { data, existing, context, id, path }) ?? validated
  runHooks('entity.validate', state, record, { collection, id, existing, command })
  const { createdAt = existing ? undefined : command.at } = existing ?? {}
  return { id, ...record, ...(createdAt !== undefined && { createdAt }), updatedAt: command.at }
}

/** The reason why a row can't be deleted, in words for people, or null. Order types and plugins throw theirs. */
export function deletionBlocker(state: State, collection: string, id: string, at = ''): string | null {
  if (Array.isArray((state as PlainObject)[collection])) SEEDERS[collection]?.(state)
  const record = findById(rowsOf(state, collection), id)
  if (!record) return `unknown ${collection} "${id}"`
  const reason = removalBlocker(state, collection, id, record, {
    openShifts: state.shifts.filter((shift) => shift.status === 'open'),
    openDocuments: state.documents.filter((row) => !row.stockApplied && row.status !== 'rejected'),
    openTasks: openTasks(state),
    at,
  })
  if (!reason) runHooks('entity.beforeDelete', state, record, { collection, id })
  return reason
}
