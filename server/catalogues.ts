import { runToEnd } from '../shared/core/incremental-sum.ts'
import { isEqualJson } from '../shared/core/json.ts'
import { applyDiff, diffJson, type JsonDiff } from '../shared/core/json-diff.ts'
import type { roleList } from '../shared/schemas/role-rights.ts'
import type { CatalogSnapshot } from '../shared/state/snapshot.ts'

/**
 * Past catalogues, for sales that were priced with them. Only the latest are held whole, the others as differences,
 * since a shop makes thousands over the years.
 */

export interface Catalogue {
  snapshot: CatalogSnapshot
  /** Roles with their limits at that time. */
  caps: ReturnType<typeof roleList>
}

export interface CatalogueRow {
  version: string
  change: JsonDiff | null
  /** Absent if unchanged. */
  caps?: Catalogue['caps']
}

/** Enough for tills that were offline for a while. */
const MAX_CACHED = 20
/** Replaying the changes of years takes a second, so every hundredth catalogue stays whole once it was rebuilt. */
const CHECKPOINT_INTERVAL = 100

export function createCatalogues(savedRows: readonly CatalogueRow[] = []) {
  const rows = [...savedRows]
  const indexByVersion = new Map(rows.map(({ version }, place) => [version, place]))
  const cache = new Map<number, Catalogue>()
  const checkpoints = new Map<number, Catalogue>()

  function cacheCatalogue(index: number, catalogue: Catalogue): Catalogue {
    cache.set(index, catalogue)
    if (index % CHECKPOINT_INTERVAL === 0) checkpoints.set(index, catalogue)
    if (cache.size > MAX_CACHED) cache.delete(cache.keys().next().value as number)
    return catalogue
  }

  /** Yields at each checkpoint, so that requests are answered in between. */
  function* rebuild(index: number): Generator<void, Catalogue> {
    let checkpoint = index - (index % CHECKPOINT_INTERVAL)
    while (checkpoint > 0 && !checkpoints.has(checkpoint)) checkpoint -= CHECKPOINT_INTERVAL
    let catalogue = checkpoints.get(checkpoint) ?? { snapshot: {}, caps: [] }
    for (let step = checkpoints.has(checkpoint) ? checkpoint + 1 : 0; step <= index; step++) {
      const { change, caps = catalogue.caps } = rows[step] as CatalogueRow
      catalogue = {
        snapshot: change ? (applyDiff(catalogue.snapshot, change) as CatalogSnapshot) : catalogue.snapshot,
        caps,
      }
      if (step % CHECKPOINT_INTERVAL) continue
      checkpoints.set(step, catalogue)
      yield
    }
    return cacheCatalogue(index, catalogue)
  }

  function get(version: string): Catalogue | undefined {
    const index = indexByVersion.get(version)
    return index === undefined ? undefined : (cache.get(index) ?? runToEnd(rebuild(index)))
  }

  function add(version: string, { snapshot, caps }: Catalogue): void {
    const previous = get(rows.at(-1)?.version ?? '')
    const change = diffJson(previous?.snapshot ?? {}, snapshot)
    const nextCaps = previous && isEqualJson(previous.caps, caps) ? previous.caps : caps
    indexByVersion.set(version, rows.length)
    rows.push({ version, change, ...(nextCaps !== previous?.caps && { caps }) })
    // Shares unchanged rows with the previous catalogue, to save memory.
    const shared = change ? (applyDiff(previous?.snapshot ?? {}, change) as CatalogSnapshot) : previous?.snapshot
    cacheCatalogue(rows.length - 1, { snapshot: shared ?? snapshot, caps: nextCaps })
  }

  /** Rebuilds the latest catalogue before the first sale needs it. */
  const readAhead = () => rebuild(rows.length - 1)

  return { rows: rows as readonly CatalogueRow[], get, add, readAhead }
}
