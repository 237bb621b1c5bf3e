import type { Reading } from '../../shared/core/long-list.ts'
import { type IndexHead, type IndexPlaces, readHead, readIndex, writeIndex } from './index-file.ts'

/**
 * What functions read of the rows in a file. What each gave stands in a file of its own, and counts as long as the function
 * reads the same: a change of the program leaves the others as they are.
 */

interface Index {
  /** How many rows are in it. */
  rows: number
  places: IndexPlaces
}

interface Rows {
  length: () => number
  read: (place: number) => Record<string, unknown>
  /** Tells the first so many rows from others that a crash left there; nothing where they end in the middle of a batch. */
  markAt: (rows: number) => string | undefined
}

/** Tells one meaning of each function from another, by its name. */
export type Versions = ReadonlyMap<string, string>

const SOME_ROWS = 100

function note({ places }: Index, value: unknown, place: number): void {
  const known = places.get(value)
  if (!known) places.set(value, [place])
  else if (known.at(-1) !== place) known.push(place)
}

export function rowReadings(
  path: string,
  named: Readonly<Record<string, Reading>>,
  versions: Versions,
  { length, read, markAt }: Rows,
) {
  const indexes = new Map<Reading, Index>()
  const fileOf = (name: string) => `${path}.${name}`
  const nameOf = (reading: Reading) => Object.entries(named).find(([, other]) => other === reading)?.[0]

  /** What an index of so many rows is made of, where it may be kept. */
  function headOf(name: string, rows: number): IndexHead | undefined {
    // What a member holds means the same for ever.
    const version = typeof named[name] === 'string' ? 'member' : versions.get(name)
    const mark = markAt(rows)
    return version && mark ? { version, rows, mark } : undefined
  }

  /** How many rows the kept index has. */
  function keptRows(name: string): number {
    const { version, rows = 0, mark } = readHead(fileOf(name)) ?? {}
    const now = headOf(name, rows)
    return now && now.version === version && now.mark === mark ? rows : 0
  }

  function stored(name: string | undefined): Index {
    const rows = name ? keptRows(name) : 0
    try {
      if (name && rows) return { rows, places: readIndex(fileOf(name)) }
    } catch {
      // It is made anew.
    }
    return { rows: 0, places: new Map() }
  }

  function indexOf(reading: Reading): Index {
    const index = indexes.get(reading) ?? stored(nameOf(reading))
    indexes.set(reading, index)
    return index
  }

  /** Gives readings the rows that they lack, some at a time; each row is read once for all of them. */
  function* update(readings: readonly Reading[]): Generator<void> {
    const behind = readings.map(indexOf)
    for (let place = Math.min(...behind.map(({ rows }) => rows)); place < length(); place++) {
      let row: Record<string, unknown> | undefined
      for (const [at, reading] of readings.entries()) {
        const index = behind[at] as Index
        // Somebody may have asked for it meanwhile.
        if (index.rows !== place) continue
        row ??= read(place)
        const value = typeof reading === 'string' ? row[reading] : reading(row as never)
        for (const one of Array.isArray(value) ? value : [value]) if (one != null) note(index, one, place)
        index.rows += 1
      }
      if (place % SOME_ROWS === 0) yield
    }
  }

  /** Reads what the first question would have to wait for, and keeps it for the next start. */
  function* catchUp(): Generator<void> {
    const behind = Object.entries(named).filter(([name]) => keptRows(name) < length())
    yield* update(behind.map(([, reading]) => reading))
    for (const [name, reading] of behind) {
      const { rows, places } = indexOf(reading)
      const head = headOf(name, rows)
      try {
        if (head) writeIndex(fileOf(name), head, places)
      } catch {
        // The disk is full: the next start reads the rows again.
      }
      yield
    }
  }

  /** The rows of each value that a reading gives. */
  function of(reading: Reading): ReadonlyMap<unknown, readonly number[]> {
    const index = indexOf(reading)
    const together = nameOf(reading) ? Object.values(named) : [reading]
    if (index.rows < length()) for (const _step of update(together));
    return index.places
  }

  return { of, catchUp }
}
