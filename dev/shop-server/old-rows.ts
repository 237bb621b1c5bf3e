import { mkdirSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { longList, type PastRows, partsOf } from '../../shared/core/long-list.ts'
import { DAY_MS } from '../../shared/core/time.ts'
import { HELD_LISTS, type Held, HISTORY_DAYS } from '../../shared/state/lists.ts'
import type { OpaqueRow, State } from '../../shared/state/model.ts'
import { inSteps } from '../../web/device/steps.ts'
import { LISTS } from './looked-for.ts'
import type { Secret } from './records.ts'
import { assertWhole, type Batch, type Looked, type RowFile, rowFile } from './row-file.ts'
import type { Versions } from './row-readings.ts'

/** What a shop did months ago leaves its memory. */
type LongName = keyof typeof LISTS
const LONG_NAMES = Object.keys(LISTS) as LongName[]

/** Each PIN that somebody types at a till makes one, and it may prove a sale that waited there for weeks. */
const GRANTS: Looked = { at: 'at', members: ['id'], readings: {} }
type FileName = LongName | 'grants'

/** Tills ask again and again for what they hold of a list: that stays in the memory, and some days more. */
const MORE_DAYS = 5
const held = new Map<string, Held<OpaqueRow>>(HELD_LISTS)

function daysAtHand(name: LongName): number {
  const { days = HISTORY_DAYS, longer } = held.get(name) ?? {}
  return MORE_DAYS + (longer ? Math.max(days, HISTORY_DAYS) : days)
}
/** Fewer rows aren't worth a batch. */
const FEWEST = 2_000

/** How many of the first rows are older than a day. Where some came late, it may be a few more or less. */
function olderThan(rows: readonly OpaqueRow[], at: string, day: string): number {
  let [from, to] = [0, rows.length]
  while (from < to) {
    const middle = (from + to) >>> 1
    if (String(rows[middle]?.[at]) < day) from = middle + 1
    else to = middle
  }
  return from
}

/** Where they stand, and those that changed since they were put there. */
export interface KeptRows {
  folder: string
  lists: {
    [Name in FileName]?: { batches: readonly Batch[]; changed: ReadonlyArray<readonly [place: number, row: object]> }
  }
}

/** The rows that came later, by the name of their list. */
export type Recent = { [Name in LongName]?: OpaqueRow[] }

/** Divides a state in what changes, and the later rows of what only grows. */
export function divided(state: State): { state: Partial<State>; recent: Recent } {
  const isLong = (name: string) => name in LISTS
  const entries = Object.entries(state)
  return {
    state: Object.fromEntries(entries.filter(([name]) => !isLong(name))),
    recent: Object.fromEntries(
      entries.flatMap(([name, rows]) => (isLong(name) ? [[name, partsOf(rows as object[])?.recent ?? rows]] : [])),
    ),
  }
}

/** `damaged` hears that a file can't be read any more. */
export function oldRows(path: string, versions: Versions, damaged: () => void, kept?: KeptRows) {
  const folder = kept?.folder ?? `${basename(path)}.old-${Date.now().toString(36)}`
  const files = new Map<FileName, RowFile>()
  // A copy that was made while the server ran may lack the end of them.
  for (const [name, { batches }] of Object.entries(kept?.lists ?? {}))
    assertWhole(join(dirname(path), folder, name), batches)

  function fileOf(name: FileName): RowFile {
    const place = join(dirname(path), folder)
    const known = kept?.lists[name]?.batches
    if (!known) mkdirSync(place, { recursive: true })
    const looked = name === 'grants' ? GRANTS : LISTS[name]
    const file = files.get(name) ?? rowFile(join(place, name), looked, { versions, damaged, ...(known && { known }) })
    files.set(name, file)
    return file
  }

  /** A list whose later rows are given. */
  function whole<Row extends object>(
    name: LongName,
    recent: () => Row[],
    changed: Iterable<readonly [number, object]>,
  ) {
    const past = Array.from(changed).reduce<PastRows>((rows, [place, row]) => rows.with(place, row), fileOf(name).now())
    return longList(past, recent)
  }

  /** Takes rows of long ago out of the memory, once they are worth it. */
  function close(state: State, now: number, fewest = FEWEST): State {
    let next = state
    for (const name of LONG_NAMES) {
      const day = new Date(now - daysAtHand(name) * DAY_MS).toISOString()
      const rows = state[name] as OpaqueRow[] | undefined
      const { past, recent = rows ?? [] } = (rows && partsOf(rows)) ?? {}
      const count = olderThan(recent as OpaqueRow[], LISTS[name].at, day)
      if (count < fewest || count * 3 < recent.length) continue
      try {
        fileOf(name).add(recent.slice(0, count))
      } catch (error) {
        // The disk is full: this list stays in memory, and those before it have left it.
        console.error(`The old rows of ${name} could not be put away`, error)
        continue
      }
      const later = recent.slice(count)
      next = { ...next, [name]: whole(name, () => later, past?.changed ?? []) }
    }
    return next
  }

  /** Leaves those that wait for it to the file, once they are worth it. */
  function closeGrants(waiting: Map<string, Secret>): void {
    if (waiting.size < FEWEST) return
    fileOf('grants').add(Array.from(waiting, ([id, secret]) => ({ id, secret })))
    waiting.clear()
  }

  function grant(id: string): Secret | undefined {
    if (!files.has('grants') && !kept?.lists.grants) return undefined
    const file = fileOf('grants')
    const found = file.find('id', id).map((place) => file.at(place) as { id: string; secret: Secret })
    return found.find((row) => row.id === id)?.secret
  }

  /** What tells the next start of them. */
  function known(state: State): KeptRows {
    // Perhaps nobody has asked for them since the start.
    if (kept?.lists.grants) fileOf('grants')
    const lists = Array.from(files, ([name, { batches }]) => {
      const changed = name === 'grants' ? [] : [...(partsOf(state[name] ?? [])?.past.changed ?? [])]
      return [name, { batches, changed }]
    })
    return { folder, lists: Object.fromEntries(lists) }
  }

  /** The lists whose later rows are in a record. */
  function lists(recent: Recent): Partial<State> {
    const found = LONG_NAMES.filter((name) => kept?.lists[name] || name in recent)
    return Object.fromEntries(
      found.map((name) => [name, whole(name, () => recent[name] ?? [], kept?.lists[name]?.changed ?? [])]),
    )
  }

  async function readAhead(): Promise<void> {
    const due = inSteps()
    for (const file of files.values()) for (const _step of file.catchUp()) await due()
  }

  return { close, closeGrants, grant, known, lists, readAhead }
}
