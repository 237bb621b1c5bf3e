import { createHash } from 'node:crypto'
import {
  closeSync,
  fstatSync,
  fsyncSync,
  openSync,
  readdirSync,
  readFileSync,
  readSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
  writeSync,
} from 'node:fs'
import { join } from 'node:path'
import type { CatalogSnapshot } from '../../shared/catalogue/snapshot.ts'
import { type Change, changed, changeOf } from '../../shared/core/changes.ts'
import type { State } from '../../shared/state/model.ts'
import { type Path, readPieces, writePieces } from '../../web/device/pieces.ts'
import type { Mark } from './journal.ts'
import type { JournalRow } from './records.ts'

/**
 * The shop as it stood after a line of its journal, kept beside it: a start reads only what came since. The journal alone
 * counts. This copy may be deleted at any time, and is of no use to another version of the program.
 */

/** What the rows of the journal made. */
export interface Memory {
  state: State
  /** All rows but the commands, which the state tells. */
  rows: readonly JournalRow[]
  catalogues: ReadonlyArray<{ version: string; caps: unknown; change: Change | null }>
  photos: ReadonlyArray<{ id: string; type: string; data: string }>
  changes: number
  lastCommand: string
  /** What tills hold of it: the first of the morning needn't wait until the years before were read. */
  held?: State
  past?: unknown
}

export interface KeptState {
  /** Null where there is none, or where another version of the program kept it and that won't do. */
  read(options?: { anyVersion?: boolean }): { memory: Memory; mark: Mark } | null
  write(memory: Memory, mark: Mark): void
}

/** Where each piece stands in the file of pieces. */
type Place = readonly [path: Path, at: number, length: number]

interface Index {
  program: string
  mark: Mark
  places: Place[]
  lengths: Lengths
}

/** A file with more of what is out of date than this is written anew. */
const MOST_LEFTOVERS = 100_000_000

const keyOf = (path: Path) => JSON.stringify(path)

/** Pieces of a list in their order, behind the names that lead there. */
function inOrder([one]: Place, [other]: Place): number {
  const [first, second] = [one, other].map((path) => path.filter((name) => typeof name === 'string').join('\n'))
  if (first !== second) return (first ?? '') < (second ?? '') ? -1 : 1
  return Number(one.at(-1)) - Number(other.at(-1)) || 0
}

type Lengths = Readonly<Record<string, number>>

/** Lists grow in place on the server: what was written is remembered by lists of its own, as long as they were then. */
function asWritten(memory: Memory, lengths: Lengths = {}): Memory {
  const lists = (record: object) =>
    Object.fromEntries(
      Object.entries(record).map(([name, value]) => [
        name,
        Array.isArray(value) ? value.slice(0, lengths[name]) : value,
      ]),
    )
  return { ...lists(memory), state: lists(memory.state), ...(memory.held && { held: { ...memory.held } }) } as Memory
}

const lengthsOf = (memory: Memory): Lengths =>
  Object.fromEntries(
    Object.entries({ ...memory, ...memory.state }).flatMap(([name, value]) =>
      Array.isArray(value) ? [[name, value.length]] : [],
    ),
  )

/** Other rules may make another shop of the same journal. */
export function programVersion(): string {
  const hash = createHash('sha256')
  for (const folder of ['shared', 'dev/shop-server']) {
    for (const name of readdirSync(folder, { recursive: true }).map(String).sort()) {
      if (name.endsWith('.ts') && !name.endsWith('.test.ts')) hash.update(name).update(readFileSync(join(folder, name)))
    }
  }
  return hash.digest('hex')
}

/** `program` tells one version of the rules from another. */
export function keptState(path: string, program: string = programVersion()): KeptState {
  const [pieces, index] = [`${path}.state`, `${path}.state-index`]
  let places = new Map<string, Place>()
  /** What the file holds: as it was written, or as it was read, with the lengths of its lists then. */
  let written: { memory: Memory; lengths?: Lengths } | undefined

  function load(anyVersion: boolean): { memory: Memory; mark: Mark } {
    const known: Index = JSON.parse(readFileSync(index, 'utf8'))
    if (known.program !== program && !anyVersion) throw new Error('It was kept by another version')
    const file = openSync(pieces, 'r')
    const end = Math.max(0, ...known.places.map(([, at, length]) => at + length))
    if (fstatSync(file).size < end) throw new Error('It is not whole')
    // Each is read when somebody first asks for its list.
    const texts = known.places.toSorted(inOrder).map(([name, at, length]) => [name, `${at} ${length}`] as const)
    const memory = readPieces(texts, (place) => {
      const [at = 0, length = 0] = place.split(' ').map(Number)
      const bytes = Buffer.allocUnsafe(length)
      readSync(file, bytes, 0, length, at)
      try {
        return JSON.parse(bytes.toString())
      } catch {
        rmSync(index, { force: true })
        throw new Error(`${pieces} is damaged. Nothing is lost: start again, and the shop is made from its journal`)
      }
    })
    places = new Map(known.places.map((place) => [keyOf(place[0]), place]))
    written = { memory: memory as unknown as Memory, lengths: known.lengths }
    return { memory: written.memory, mark: known.mark }
  }

  function write(memory: Memory, mark: Mark): void {
    const held = [...places.values()].reduce((sum, [, , length]) => sum + length, 0)
    const grown = written && statSync(pieces).size > 2 * held + MOST_LEFTOVERS
    const known = written && !grown ? asWritten(written.memory, written.lengths) : undefined
    // Lists that were not read yet are read from the file that was opened for them.
    const target = known ? pieces : `${pieces}.next`
    const file = openSync(target, known ? 'a' : 'w', 0o600)
    if (!known) places = new Map()
    let end = fstatSync(file).size
    const next = asWritten(memory)
    writePieces(
      {
        put(text, name) {
          const bytes = Buffer.from(`${text}\n`)
          for (let at = 0; at < bytes.length; ) at += writeSync(file, bytes, at)
          places.set(keyOf(name), [[...name], end, bytes.length])
          end += bytes.length
        },
        delete: (name) => void places.delete(keyOf(name)),
      },
      next,
      known,
    )
    fsyncSync(file)
    closeSync(file)
    const told: Index = { program, mark, places: [...places.values()], lengths: lengthsOf(next) }
    writeFileSync(`${index}.next`, JSON.stringify(told), { mode: 0o600 })
    // Between the two the index would name places in another file.
    if (!known) rmSync(index, { force: true })
    if (!known) renameSync(target, pieces)
    renameSync(`${index}.next`, index)
    written = { memory: next }
  }

  return {
    read({ anyVersion = false } = {}) {
      try {
        return load(anyVersion)
      } catch {
        return null
      }
    },
    write(memory, mark) {
      try {
        write(memory, mark)
      } catch (error) {
        // A full disk must not stop the shop for the sake of its next start.
        rmSync(index, { force: true })
        rmSync(pieces, { force: true })
        written = undefined
        console.error('The state of the shop could not be kept beside its journal', error)
      }
    },
  }
}

/** The frozen catalogues, each as what it changed of the one before. */
export function chained(
  catalogues: ReadonlyMap<string, { snapshot: CatalogSnapshot; caps: unknown }>,
  known: Memory['catalogues'] = [],
): Memory['catalogues'] {
  let before: CatalogSnapshot | undefined
  return [...catalogues].map(([version, { snapshot, caps }], place) => {
    const same = known[place]?.version === version ? known[place] : undefined
    const row = same ?? { version, caps, change: changeOf(before ?? {}, snapshot) }
    before = snapshot
    return row
  })
}

export function unchained(rows: Memory['catalogues']): Map<string, { snapshot: CatalogSnapshot; caps: unknown }> {
  let snapshot: CatalogSnapshot = {}
  return new Map(
    rows.map(({ version, caps, change }) => {
      if (change) snapshot = changed(snapshot, change) as CatalogSnapshot
      return [version, { snapshot, caps }]
    }),
  )
}
