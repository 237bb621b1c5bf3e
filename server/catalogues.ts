import { runToEnd } from '../shared/core/added-up.ts'
import { applyDiff, diffJson, type JsonDiff } from '../shared/core/changes.ts'
import { isEqualJson } from '../shared/core/json.ts'
import type { roleList } from '../shared/schemas/role-rights.ts'
import type { CatalogSnapshot } from '../shared/state/snapshot.ts'

/**
 * The catalogue as it stood after each change of it, for sales that tills priced with it: the last ones whole, and of all
 * others only what each of them changed. A shop makes thousands of them in its years.
 */

export interface Catalogue {
  snapshot: CatalogSnapshot
  /** The ceilings that the tills then had. */
  caps: ReturnType<typeof roleList>
}

export interface CatalogueRow {
  version: string
  change: JsonDiff | null
  /** Absent where they stayed as they were. */
  caps?: Catalogue['caps']
}

/** Tills that are without a network for a while price with one of these. */
const MOST_WHOLE = 20
/** Changes from one that stays whole to the next: going through those of years takes a second. */
const SPAN = 100

export function createCatalogues(known: readonly CatalogueRow[] = []) {
  const rows = [...known]
  const places = new Map(rows.map(({ version }, place) => [version, place]))
  const whole = new Map<number, Catalogue>()
  const marks = new Map<number, Catalogue>()

  function keepWhole(place: number, catalogue: Catalogue): Catalogue {
    whole.set(place, catalogue)
    if (place % SPAN === 0) marks.set(place, catalogue)
    if (whole.size > MOST_WHOLE) whole.delete(whole.keys().next().value as number)
    return catalogue
  }

  /** Pauses now and then, for a server that tills ask meanwhile. */
  function* making(place: number): Generator<void, Catalogue> {
    let last = place - (place % SPAN)
    while (last > 0 && !marks.has(last)) last -= SPAN
    let made = marks.get(last) ?? { snapshot: {}, caps: [] }
    for (let at = marks.has(last) ? last + 1 : 0; at <= place; at++) {
      const { change, caps = made.caps } = rows[at] as CatalogueRow
      made = { snapshot: change ? (applyDiff(made.snapshot, change) as CatalogSnapshot) : made.snapshot, caps }
      if (at % SPAN) continue
      marks.set(at, made)
      yield
    }
    return keepWhole(place, made)
  }

  function get(version: string): Catalogue | undefined {
    const place = places.get(version)
    return place === undefined ? undefined : (whole.get(place) ?? runToEnd(making(place)))
  }

  function add(version: string, { snapshot, caps }: Catalogue): void {
    const before = get(rows.at(-1)?.version ?? '')
    const change = diffJson(before?.snapshot ?? {}, snapshot)
    const next = before && isEqualJson(before.caps, caps) ? before.caps : caps
    places.set(version, rows.length)
    rows.push({ version, change, ...(next !== before?.caps && { caps }) })
    // Rows that did not change stand once in memory.
    const shared = change ? (applyDiff(before?.snapshot ?? {}, change) as CatalogSnapshot) : before?.snapshot
    keepWhole(rows.length - 1, { snapshot: shared ?? snapshot, caps: next })
  }

  /** Makes the last one, with which the first sale after a start is priced. */
  const readAhead = () => making(rows.length - 1)

  return { rows: rows as readonly CatalogueRow[], get, add, readAhead }
}
