import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import type { Reading } from '../../shared/core/long-list.ts'

/** What functions read of the rows in a file: each row is read once for all of them, as long as the program stays the same. */

type Index = Map<unknown, number[]>

/** Readings that went through the same rows. */
interface Read {
  rows: number
  of: ReadonlyMap<Reading, Index>
}

interface Rows {
  length: () => number
  read: (place: number) => Record<string, unknown>
}

const SOME_ROWS = 500

function note(index: Index, value: unknown, place: number): void {
  const places = index.get(value)
  if (!places) index.set(value, [place])
  else if (places.at(-1) !== place) places.push(place)
}

export function rowReadings(
  path: string,
  named: Readonly<Record<string, Reading>>,
  program: string,
  { length, read }: Rows,
) {
  let listed: Read | undefined
  const others = new Map<Reading, Read>()

  function kept(): Read {
    let found: { rows: number; values: Record<string, Array<[unknown, number[]]>> } = { rows: 0, values: {} }
    try {
      const stored = JSON.parse(readFileSync(path, 'utf8'))
      if (stored.program === program && stored.rows <= length()) found = stored
    } catch {
      // They are made anew, as after each change of the program.
    }
    const of = Object.entries(named).map(([name, reading]) => [reading, new Map(found.values[name])] as const)
    return { rows: found.rows, of: new Map(of) }
  }

  function keep({ rows, of }: Read): void {
    const values = Object.entries(named).map(([name, reading]) => [name, [...(of.get(reading) ?? [])]])
    try {
      writeFileSync(path, JSON.stringify({ program, rows, values: Object.fromEntries(values) }), { mode: 0o600 })
    } catch {
      // The disk is full: the next start reads the rows again.
      rmSync(path, { force: true })
    }
  }

  /** Gives readings the rows that they lack, some at a time. */
  function* update(known: Read): Generator<void> {
    if (known.rows === length()) return
    while (known.rows < length()) {
      const row = read(known.rows)
      for (const [reading, index] of known.of) {
        const value = typeof reading === 'string' ? row[reading] : reading(row as never)
        for (const one of Array.isArray(value) ? value : [value]) if (one != null) note(index, one, known.rows)
      }
      known.rows += 1
      if (known.rows % SOME_ROWS === 0) yield
    }
    if (known === listed) keep(known)
  }

  function* catchUp(): Generator<void> {
    if (!Object.keys(named).length) return
    listed ??= kept()
    yield* update(listed)
  }

  function knownBy(reading: Reading): Read {
    if (Object.values(named).includes(reading)) {
      listed ??= kept()
      return listed
    }
    const known = others.get(reading) ?? { rows: 0, of: new Map([[reading, new Map()]]) }
    others.set(reading, known)
    return known
  }

  /** The rows of each value that a reading gives. */
  function of(reading: Reading): ReadonlyMap<unknown, readonly number[]> {
    const known = knownBy(reading)
    for (const _step of update(known));
    return known.of.get(reading) as Index
  }

  return { of, catchUp }
}
