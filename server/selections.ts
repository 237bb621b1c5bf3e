import { isEqualJson } from '../shared/core/json.ts'
import { longListParts, type PastRows } from '../shared/core/long-list.ts'
import { copyRows } from '../shared/core/row-index.ts'

interface Selection {
  bounds: string
  past: PastRows | undefined
  recent: readonly object[]
  /** The rows of `recent` that were looked at. */
  source: object[]
  selected: object[]
}

function hasOnlyGrown({ source, recent }: Selection, rows: readonly object[]): boolean {
  // A list that grows in place keeps its rows. Only the last ones may be taken back, with a refused command.
  if (recent === rows && source.length > 0) return source.at(-1) === rows[source.length - 1]
  for (let place = 0; place < source.length; place++) if (source[place] !== rows[place]) return false
  return true
}

/**
 * Selects rows for the answers that each till gets after each change. If a list has only grown since the last call, only
 * its new rows are looked at, and the selection keeps its indexes. Unchanged, it is the same object.
 */
export function createSelections() {
  const selections = new Map<string, Selection>()

  /** Call it with other `bounds` if rows are selected by another rule than before. */
  return function select<T extends object>(
    name: string,
    rows: readonly T[],
    bounds: string,
    isSelected: (row: T) => boolean | undefined,
    selectAll: () => T[] = () => rows.filter(isSelected),
  ): T[] {
    const { past, recent = rows } = longListParts(rows) ?? {}
    const last = selections.get(name)
    if (!last || last.bounds !== bounds || last.past !== past || !hasOnlyGrown(last, recent)) {
      const selected = selectAll()
      selections.set(name, { bounds, past, recent, source: recent.slice(), selected })
      return selected
    }
    last.recent = recent
    const added = recent.slice(last.source.length) as T[]
    for (const row of added) last.source.push(row)
    const selected = added.filter(isSelected)
    // Earlier answers hold the list as it was.
    if (selected.length) last.selected = copyRows(last.selected)
    for (const row of selected) last.selected.push(row)
    return last.selected as T[]
  }
}

/** Computes a value again only if one of its sources is another object than before. `compute` gets the last value. */
export function createMemo() {
  const saved = new Map<string, { sources: readonly unknown[]; value: unknown }>()

  return function remember<T>(name: string, sources: readonly unknown[], compute: (last?: T) => T): T {
    const last = saved.get(name)
    if (last?.sources.every((source, place) => source === sources[place])) return last.value as T
    const value = compute(last?.value as T | undefined)
    saved.set(name, { sources, value })
    return value
  }
}

/** Returns the last value again if the next one is equal, so that nobody has to compare it once more. */
export function createReuse() {
  const values = new Map<string, unknown>()

  return function reuse<T>(name: string, value: T): T {
    const last = values.get(name)
    if (isEqualJson(last, value)) return last as T
    values.set(name, value)
    return value
  }
}

export type Select = ReturnType<typeof createSelections>
