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
 * Writes rows in an order that the engine accepts. What names a row that is still to come waits for it, a field of its
 * own accord or, where the row can't be without that field, the row; so an import that stopped goes on when sent again.
 */

interface Write {
  area: RowArea
  row: ConfigRow
  isNew: boolean
}

const importOf = (rows: ConfigRow[]): PlanCommand => ({
  type: 'entity.import',
  entity: 'items',
  data: { entity: 'items', rows },
  area: 'items',
  ref: rows.map(({ id }) => id).join(','),
})

/** Ingredients before the dishes that are made of them. */
function ingredientsFirst(rows: readonly ConfigRow[]): ConfigRow[] {
  const byId = new Map(rows.map((row) => [row.id, row]))
  const placed = new Set<ConfigRow>()
  const place = (row: ConfigRow | undefined, within: readonly ConfigRow[]): void => {
    if (!row || placed.has(row) || within.includes(row)) return
    for (const [field, value] of Object.entries(row)) {
      for (const [collection, id] of referencesIn('items', field, value)) {
        if (collection === 'items') place(byId.get(id), [...within, row])
      }
    }
    placed.add(row)
  }
  for (const row of rows) place(row, [])
  return [...placed]
}

export function createWriter(state: State) {
  const commands: PlanCommand[] = []
  const known = new Map<string, Set<string>>()
  const waiting: Write[] = []

  function idsOf(collection: string): Set<string> {
    const ids = known.get(collection) ?? new Set(currentRows(state, collection as RowArea).map(({ id }) => id))
    known.set(collection, ids)
    return ids
  }

  const waits = ({ area, row }: Write, field: string) =>
    referencesIn(area, field, row[field]).some(([collection, id]) => !idsOf(collection).has(id))

  /** The part of the row that can be written now; the rest is kept for later. */
  function ready(write: Write): ConfigRow | null {
    const { area, row, isNew } = write
    const late = Object.keys(row).filter((field) => waits(write, field))
    const fields = ENTITY_SCHEMAS[area]?.fields ?? {}
    if (isNew && late.some((field) => hasOwn(fields, field) && fields[field]?.required)) {
      waiting.push(write)
      return null
    }
    const now: ConfigRow = { ...row }
    const later: ConfigRow = { id: row.id }
    for (const field of late) {
      later[field] = row[field]
      delete now[field]
    }
    if (late.length) waiting.push({ area, row: later, isNew: false })
    if (isNew) idsOf(area).add(row.id)
    return isNew || Object.keys(now).length > 1 ? now : null
  }

  /** Items go out together, in as few commands as carry them. */
  function writeAll(writes: readonly Write[]): void {
    const items: ConfigRow[] = []
    for (const write of writes) {
      const row = ready(write)
      if (row && write.area === 'items') items.push(row)
      else if (row) commands.push(planUpsert(write.area, row))
    }
    commands.push(...importBatches(items).map(importOf))
  }

  return {
    commands,
    add: (area: RowArea, rows: readonly ConfigRow[]) =>
      writeAll((area === 'items' ? ingredientsFirst(rows) : rows).map((row) => ({ area, row, isNew: true }))),
    change(area: RowArea, row: ConfigRow) {
      const now = ready({ area, row, isNew: false })
      if (now) commands.push(planUpsert(area, now))
    },
    /** Writes what had to wait, now that everything else is there. */
    finish() {
      for (let written = -1; waiting.length && written < commands.length; ) {
        written = commands.length
        writeAll(waiting.splice(0))
      }
      // What is left names itself in a circle: the engine says what is wrong with it.
      commands.push(...waiting.map(({ area, row }) => planUpsert(area, row)))
    },
  }
}
