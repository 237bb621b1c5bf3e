import { hasOwn } from '../core/validate.ts'
import { importBatches } from '../state/import-batches.ts'
import type { State } from '../state/model.ts'
import type { ConfigRow } from './config-document.ts'
import { currentRows } from './config-export.ts'
import type { RowArea } from './config-incoming.ts'
import { referencesIn } from './config-references.ts'
import { ENTITY_SCHEMAS } from './entity-schemas.ts'
import { type PlanCommand, planUpsert } from './plan.ts'

/**
 * Plans writes in an order that the engine accepts. A field that refers to a row still to come is written after that
 * row; if the field is required, its whole row waits. So an import that stopped midway can be sent again.
 */

interface PlannedWrite {
  area: RowArea
  row: ConfigRow
  isNew: boolean
}

const planItemImport = (rows: ConfigRow[]): PlanCommand => ({
  type: 'entity.import',
  entity: 'items',
  data: { entity: 'items', rows },
  area: 'items',
  ref: rows.map(({ id }) => id).join(','),
})

/** Sorts ingredients before the dishes that contain them. */
function ingredientsFirst(rows: readonly ConfigRow[]): ConfigRow[] {
  const byId = new Map(rows.map((row) => [row.id, row]))
  const sorted = new Set<ConfigRow>()
  const visit = (row: ConfigRow | undefined, ancestors: readonly ConfigRow[]): void => {
    if (!row || sorted.has(row) || ancestors.includes(row)) return
    for (const [field, value] of Object.entries(row)) {
      for (const [collection, id] of referencesIn('items', field, value)) {
        if (collection === 'items') visit(byId.get(id), [...ancestors, row])
      }
    }
    sorted.add(row)
  }
  for (const row of rows) visit(row, [])
  return [...sorted]
}

export function createCommandPlanner(state: State) {
  const commands: PlanCommand[] = []
  const idsByCollection = new Map<string, Set<string>>()
  const postponed: PlannedWrite[] = []

  /** Ids of the shop's rows, and of those planned so far. */
  function existingIds(collection: string): Set<string> {
    const ids =
      idsByCollection.get(collection) ?? new Set(currentRows(state, collection as RowArea).map(({ id }) => id))
    idsByCollection.set(collection, ids)
    return ids
  }

  const refersToMissing = ({ area, row }: PlannedWrite, field: string) =>
    referencesIn(area, field, row[field]).some(([collection, id]) => !existingIds(collection).has(id))

  /** Returns the part of the row that can be written now, if any, and postpones the rest. */
  function takeWritable(write: PlannedWrite): ConfigRow | null {
    const { area, row, isNew } = write
    const postponedFields = Object.keys(row).filter((field) => refersToMissing(write, field))
    const fields = ENTITY_SCHEMAS[area]?.fields ?? {}
    if (isNew && postponedFields.some((field) => hasOwn(fields, field) && fields[field]?.required)) {
      postponed.push(write)
      return null
    }
    const writable: ConfigRow = { ...row }
    const postponedRow: ConfigRow = { id: row.id }
    for (const field of postponedFields) {
      postponedRow[field] = row[field]
      delete writable[field]
    }
    if (postponedFields.length) postponed.push({ area, row: postponedRow, isNew: false })
    if (isNew) existingIds(area).add(row.id)
    return isNew || Object.keys(writable).length > 1 ? writable : null
  }

  /**
   * Plans one command for each row, and as few as possible for all items. Postpones what refers to rows still to come.
   */
  function planWrites(writes: readonly PlannedWrite[]): void {
    const items: ConfigRow[] = []
    for (const write of writes) {
      const row = takeWritable(write)
      if (row && write.area === 'items') items.push(row)
      else if (row) commands.push(planUpsert(write.area, row))
    }
    commands.push(...importBatches(items).map(planItemImport))
  }

  return {
    commands,
    add: (area: RowArea, rows: readonly ConfigRow[]) =>
      planWrites((area === 'items' ? ingredientsFirst(rows) : rows).map((row) => ({ area, row, isNew: true }))),
    change(area: RowArea, row: ConfigRow) {
      const writable = takeWritable({ area, row, isNew: false })
      if (writable) commands.push(planUpsert(area, writable))
    },
    /** Plans the postponed writes, now that all other rows exist. */
    finish() {
      for (let plannedCount = -1; postponed.length && plannedCount < commands.length; ) {
        plannedCount = commands.length
        planWrites(postponed.splice(0))
      }
      // The remaining rows refer to each other in a circle: the engine will refuse them with a reason.
      commands.push(...postponed.map(({ area, row }) => planUpsert(area, row)))
    },
  }
}
