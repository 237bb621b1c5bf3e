import { randomUUID } from 'node:crypto'
import { closeSync, fsyncSync, ftruncateSync, openSync, readSync, statSync, writeSync } from 'node:fs'
import type { PastRows, Places, Reading } from '../../shared/core/long-list.ts'
import { checkOf } from './index-file.ts'
import { rowReadings, type Versions } from './row-readings.ts'

/**
 * Rows that are months old, in a file with a line for each: they are read when somebody asks for them, so that neither the
 * memory nor the start of a shop grows with its years. Beside it stands where each of them begins, and what it is found by.
 */

/** Rows that were added at once. */
export interface Batch {
  /** Tells it from one that a crash left in its place; older ones have none. */
  id?: string
  /** The places of the first one: among all rows, in the text, and in the file of what they are found by. */
  from: { row: number; byte: number; word: number }
  rows: number
  bytes: number
  words: number
  /** The members whose values are among those words. */
  members: readonly string[]
  /** The first and the last row of each day, counted from the first of the batch. */
  days: Array<[day: string, first: number, last: number]>
  check: number
}

/** What rows are looked for by. */
export interface Looked {
  /** The member that holds their time. */
  at: string
  members: readonly string[]
  /** Functions by names of their own, for what they gave is kept as well. */
  readings: Readonly<Record<string, Reading>>
}

export type Row = Record<string, unknown>

/** A file that is made anew from the journal can't be read any more. */
export class DamagedCopy extends Error {
  constructor(file: string) {
    super(`${file} is damaged. Nothing is lost: the shop is made from its journal`)
  }
}

/** A word and the row that holds it make one number; a batch has fewer rows than this. */
const SPAN = 2 ** 20
const NUMBER = Float64Array.BYTES_PER_ELEMENT
/** Text that is read at once for whoever goes through all rows. */
const AHEAD = 262_144
/** Rows that stay in memory, since whoever asked for them asks again; as many from before those. */
const MOST_AT_HAND = 40_000

/** The number of a word, times the span. */
function wordOf(member: string, value: unknown): number {
  const text = `${member} ${value}`
  let hash = 0x811c9dc5
  for (let at = 0; at < text.length; at++) hash = Math.imul(hash ^ text.charCodeAt(at), 0x01000193)
  return (hash >>> 0) * SPAN
}

/** The first place whose number is not smaller than the one wanted. */
function firstFrom(numbers: Float64Array, wanted: number): number {
  let [from, to] = [0, numbers.length]
  while (from < to) {
    const middle = (from + to) >>> 1
    if ((numbers[middle] as number) < wanted) from = middle + 1
    else to = middle
  }
  return from
}

function writeAt(path: string, at: number, bytes: Uint8Array): void {
  const file = openSync(path, at ? 'r+' : 'w', 0o600)
  try {
    for (let done = 0; done < bytes.length; ) done += writeSync(file, bytes, done, bytes.length - done, at + done)
    fsyncSync(file)
  } catch (error) {
    // The journal needs what room a full disk still has.
    ftruncateSync(file, at)
    throw error
  } finally {
    closeSync(file)
  }
}

/** Raises an error where files hold less than they are known to. */
export function assertWhole(path: string, batches: readonly Batch[]): void {
  const last = batches.at(-1)
  if (!last) return
  const { from, bytes, rows, words } = last
  const isWhole =
    statSync(`${path}.jsonl`).size >= from.byte + bytes &&
    statSync(`${path}.words`).size >= from.word + NUMBER * (rows + words)
  if (!isWhole) throw new Error(`${path} is not whole`)
}

/** The rows with others in some places. What the file gets later isn't among them: whoever holds them has it already. */
function withChanged(past: PastRows, changed: ReadonlyMap<number, object>, length = past.length): PastRows {
  const own = (places: Places) => (past.length === length ? places : places.filter((place) => place < length))
  const also = (places: Places) =>
    changed.size ? [...new Set([...own(places), ...changed.keys()])].sort((one, other) => one - other) : own(places)
  return {
    length,
    changed,
    at: (place) => changed.get(place) ?? past.at(place),
    find: (reading, value) => also(past.find(reading, value)),
    *values(reading) {
      for (const [value, places] of past.values(reading)) {
        yield [value, changed.size ? own(places).filter((place) => !changed.has(place)) : own(places)]
      }
      for (const [place, row] of changed) {
        const value = typeof reading === 'string' ? (row as Row)[reading] : reading(row as never)
        if (value != null) yield [value, [place]]
      }
    },
    between: (member, from, to) => also(past.between(member, from, to)),
    with: (place, row) => withChanged(past, new Map(changed).set(place, row), length),
  }
}

export interface RowFile extends PastRows {
  readonly batches: readonly Batch[]
  /** The rows that it holds now, and none that are added later. */
  now(): PastRows
  add(rows: readonly object[]): void
  /** Reads what the first question would have to wait for, some rows at a time. */
  catchUp(): Generator<void>
}

interface FileOptions {
  /** Those of the readings. */
  versions: Versions
  known?: readonly Batch[]
  /** Hears that a file can't be read any more, before its reader does. */
  damaged?: () => void
}

export function rowFile(path: string, looked: Looked, options: FileOptions): RowFile {
  const { versions, known = [], damaged = () => undefined } = options
  const [texts, words] = [`${path}.jsonl`, `${path}.words`]
  const batches = [...known]
  const length = () => (batches.at(-1)?.from.row ?? 0) + (batches.at(-1)?.rows ?? 0)

  function fail(what: string): never {
    damaged()
    throw new DamagedCopy(what)
  }

  /** Of each batch the places of its rows in the text, and after them its words, from the smallest on. */
  let tables: Float64Array[] | undefined
  function tablesNow(): Float64Array[] {
    if (tables) return tables
    const file = batches.length ? openSync(words, 'r') : undefined
    tables = batches.map(({ from, rows, words: own, check }) => {
      const numbers = new Float64Array(rows + own)
      readSync(file as number, new Uint8Array(numbers.buffer), 0, numbers.byteLength, from.word)
      return checkOf(new Uint32Array(numbers.buffer)) === check ? numbers : fail(words)
    })
    if (file !== undefined) closeSync(file)
    return tables
  }

  // ---------- rows ----------

  let file: number | undefined
  let ahead = { from: 0, bytes: Buffer.alloc(0) }
  function textAt(from: number, size: number): string {
    const start = from - ahead.from
    if (start < 0 || start + size > ahead.bytes.length) {
      file ??= openSync(texts, 'r')
      // Whoever read the row before this one will read the next.
      const bytes = Buffer.allocUnsafe(start === ahead.bytes.length ? Math.max(AHEAD, size) : size)
      ahead = { from, bytes: bytes.subarray(0, readSync(file, bytes, 0, bytes.length, from)) }
    }
    return ahead.bytes.toString('utf8', from - ahead.from, from - ahead.from + size)
  }

  let near = 0
  function read(place: number): Row {
    const isIn = ({ from, rows }: Batch) => place >= from.row && place < from.row + rows
    if (!isIn(batches[near] as Batch)) near = batches.findIndex(isIn)
    const { from, rows, bytes } = batches[near] as Batch
    const table = tablesNow()[near] as Float64Array
    const own = place - from.row
    const start = table[own] as number
    const end = own + 1 < rows ? (table[own + 1] as number) : bytes
    try {
      return JSON.parse(textAt(from.byte + start, end - start))
    } catch {
      return fail(`Line ${place + 1} of ${texts}`)
    }
  }

  let [atHand, before] = [new Map<number, Row>(), new Map<number, Row>()]
  let last = -1
  function at(place: number): Row {
    const isNext = place === last + 1
    last = place
    const found = atHand.get(place)
    if (found) return found
    const row = before.get(place) ?? read(place)
    // Whoever goes through all of them doesn't come back.
    if (isNext) return row
    if (atHand.size >= MOST_AT_HAND) [atHand, before] = [new Map(), atHand]
    atHand.set(place, row)
    return row
  }

  // ---------- what they are found by ----------

  function markAt(rows: number): string | undefined {
    const last = batches.find(({ from, rows: own }) => from.row + own === rows)
    return last && (last.id ?? String(last.check))
  }

  const members = looked.members.filter((member) => known.every((batch) => batch.members.includes(member)))
  // A member that was added later is read like a function.
  const later = looked.members.filter((member) => !members.includes(member)).map((member) => [member, member])
  const readings = rowReadings(`${path}.readings`, { ...looked.readings, ...Object.fromEntries(later) }, versions, {
    length,
    read,
    markAt,
  })

  function find(reading: Reading, value: unknown): Places {
    if (typeof reading !== 'string' || !members.includes(reading)) return readings.of(reading).get(value) ?? []
    const word = wordOf(reading, value)
    return tablesNow().flatMap((table, index) => {
      const { from, rows } = batches[index] as Batch
      const own = table.subarray(rows)
      const places: number[] = []
      for (let place = firstFrom(own, word); (own[place] ?? Number.POSITIVE_INFINITY) < word + SPAN; place++) {
        places.push(from.row + (own[place] as number) - word)
      }
      return places
    })
  }

  function between(member: string, from: string, to: string): Places {
    const places = new Set<number>()
    for (const { from: first, days, rows } of batches) {
      const asked =
        member === looked.at ? days.filter(([day]) => day >= from && day <= to) : [['', 0, rows - 1] as const]
      for (const [, start, end] of asked) for (let place = start; place <= end; place++) places.add(first.row + place)
    }
    return [...places].sort((one, other) => one - other)
  }

  // ---------- more of them ----------

  function addBatch(rows: readonly Row[]): void {
    const lines = rows.map((row) => Buffer.from(`${JSON.stringify(row)}\n`))
    const found = rows.flatMap((row, place) =>
      looked.members.flatMap((member) => (row[member] == null ? [] : wordOf(member, row[member]) + place)),
    )
    const table = new Float64Array(rows.length + found.length)
    const days = new Map<string, [first: number, last: number]>()
    let bytes = 0
    for (const [place, row] of rows.entries()) {
      table[place] = bytes
      bytes += lines[place]?.length ?? 0
      const day = String(row[looked.at] ?? '').slice(0, 10)
      days.set(day, [days.get(day)?.[0] ?? place, place])
    }
    table.set(Float64Array.from(found).sort(), rows.length)
    const { from, ...before } = batches.at(-1) ?? { from: { row: 0, byte: 0, word: 0 }, rows: 0, bytes: 0, words: 0 }
    const next = {
      row: from.row + before.rows,
      byte: from.byte + before.bytes,
      word: from.word + NUMBER * (before.rows + before.words),
    }
    // A crash may have left other rows there.
    ahead = { from: 0, bytes: Buffer.alloc(0) }
    writeAt(texts, next.byte, Buffer.concat(lines))
    writeAt(words, next.word, new Uint8Array(table.buffer))
    tables?.push(table)
    batches.push({
      ...{ id: randomUUID(), from: next, rows: rows.length, bytes, words: found.length, members: looked.members },
      ...{ days: Array.from(days, ([day, places]) => [day, ...places]), check: checkOf(new Uint32Array(table.buffer)) },
    })
  }

  const past: RowFile = {
    get length() {
      return length()
    },
    changed: new Map(),
    batches,
    at,
    find,
    values: (reading) => readings.of(reading),
    between,
    with: (place, row) => withChanged(past, new Map([[place, row]])),
    now: () => withChanged(past, new Map()),
    *catchUp() {
      tablesNow()
      yield
      yield* readings.catchUp()
    },
    add(rows) {
      for (let from = 0; from < rows.length; from += SPAN) addBatch(rows.slice(from, from + SPAN) as Row[])
    },
  }
  return past
}
