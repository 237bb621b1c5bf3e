import { createHash } from 'node:crypto'
import {
  closeSync,
  fstatSync,
  fsyncSync,
  ftruncateSync,
  openSync,
  readdirSync,
  readFileSync,
  readSync,
  rmSync,
  writeSync,
} from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { partsOf } from '../../shared/core/long-list.ts'
import type { State } from '../../shared/state/model.ts'
import { type Path, readAhead, readPieces, writePieces } from '../../web/device/pieces.ts'
import type { CatalogueRow } from './catalogues.ts'
import type { Mark } from './journal.ts'
import { readingVersions } from './looked-for.ts'
import { type Photos, photoFolder } from './media.ts'
import { divided, type KeptRows, oldRows, type Recent } from './old-rows.ts'
import type { JournalRow, Secret } from './records.ts'
import { replaceFile } from './replace-file.ts'
import { DamagedCopy } from './row-file.ts'

/**
 * The shop as it stood after a line of its journal, kept beside it: a start reads only what came since, also after a change
 * of the program. The journal alone counts: this copy may be deleted at any time, and is made anew from it.
 */

/** What the rows of the journal made. */
export interface Memory {
  state: State
  /** All rows but the commands, which the state tells. */
  rows: readonly JournalRow[]
  catalogues: readonly CatalogueRow[]
  grants?: ReadonlyArray<readonly [name: string, grant: Secret]>
  /** As older versions kept them. */
  photos?: ReadonlyArray<{ id: string; type: string; data: string }>
  changes: number
  lastCommand: string
  /** What tills hold of it: the first of the morning needn't wait until the years before were read. */
  held?: State
  past?: unknown
  /** Another version of the program added that up. */
  isOlder?: boolean
}

/** Proofs that somebody typed their PIN, by their names. */
export interface Grants {
  get(name: string): Secret | undefined
  set(name: string, grant: Secret): unknown
}

export interface KeptState {
  readonly photos: Photos
  readonly grants: Grants
  /** Null where there is none. A backup that was copied while the shop worked may lack its last photos. */
  read(): { memory: Memory; mark: Mark; lacksPhotos: boolean } | null
  write(memory: Memory, mark: Mark): void
  /** The next start makes the shop from its journal. */
  forget(): void
  /** The same state, whose rows of long ago stand in files from now on. */
  close(state: State, now: number): State
  /** Reads in short steps what the first requests would have to wait for. */
  readAhead(): Promise<void>
}

/** Where each piece stands in the file of pieces. */
type Place = readonly [path: Path, at: number, length: number]
type Lengths = Readonly<Record<string, number>>

interface Index {
  program: string
  mark: Mark
  /** The name of the file of pieces. */
  pieces: string
  places: Place[]
  lengths: Lengths
  old: KeptRows
  /** How many there were. */
  photos?: number
}

/** A file with more of what is out of date than this is written anew. */
const MOST_LEFTOVERS = 20_000_000

const keyOf = (path: Path) => JSON.stringify(path)
const endOf = (places: Iterable<Place>) => Math.max(0, ...Array.from(places, ([, at, length]) => at + length))

/** Pieces of a list in their order, behind the names that lead there. */
function inOrder([one]: Place, [other]: Place): number {
  const [first, second] = [one, other].map((path) => path.filter((name) => typeof name === 'string').join('\n'))
  if (first !== second) return (first ?? '') < (second ?? '') ? -1 : 1
  return Number(one.at(-1)) - Number(other.at(-1)) || 0
}

/** As it is stored: of the lists of years only what is new. */
type Stored = Omit<Memory, 'state'> & { state: Partial<State>; recent: Recent }

const listsIn = ({ state, recent, ...rest }: Stored) => Object.entries({ ...rest, ...state, ...recent })

/** Lists grow in place on the server: what was written is remembered by lists of its own, as long as they were then. */
function asWritten(stored: Stored, lengths: Lengths = {}): Stored {
  const lists = <T extends object>(record: T): T =>
    Object.fromEntries(
      Object.entries(record).flatMap(([name, value]) => {
        if (!Array.isArray(value)) return [[name, value]]
        // What is new in a list of years stands in a list of its own.
        return partsOf(value) ? [] : [[name, value.slice(0, lengths[name])]]
      }),
    ) as T
  const { state, recent, held } = stored
  return { ...lists(stored), state: lists(state), recent: lists(recent), ...(held && { held: { ...held } }) }
}

const lengthsOf = (stored: Stored): Lengths =>
  Object.fromEntries(listsIn(stored).flatMap(([name, value]) => (Array.isArray(value) ? [[name, value.length]] : [])))

/** Tells whether figures were made by these rules. */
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
  const index = `${path}.state-index`
  /** What this process still holds of it is not kept again: the next start makes the shop from its journal. */
  let isDamaged = false
  const damaged = () => {
    isDamaged = true
    rmSync(index, { force: true })
  }
  const versions = readingVersions()
  const besides = (name: string) => join(dirname(path), name)
  const photos = photoFolder(`${path}.photos`)
  /** Grants that no file holds yet. */
  const waiting = new Map<string, Secret>()
  let pieces = ''
  let places = new Map<string, Place>()
  let old = oldRows(path, versions, damaged)
  /** What the file holds: as it was written, or as it was read, with the lengths of its lists then. */
  let written: { stored: Stored; lengths?: Lengths } | undefined

  /** The shop is made from its journal: nothing of what was read before may be among it. */
  function forget(): void {
    rmSync(index, { force: true })
    old = oldRows(path, versions, damaged)
    places = new Map()
    waiting.clear()
    written = undefined
    isDamaged = false
  }

  function load(): ReturnType<KeptState['read']> {
    const known: Index = JSON.parse(readFileSync(index, 'utf8'))
    const { pieces: name = `${basename(path)}.state`, old: put } = known
    const file = openSync(besides(name), 'r')
    if (fstatSync(file).size < endOf(known.places)) throw new Error('It is not whole')
    // Each is read when somebody first asks for its list.
    const texts = known.places.toSorted(inOrder).map(([name, at, length]) => [name, `${at} ${length}`] as const)
    const stored = readPieces(texts, (place) => {
      const [at = 0, length = 0] = place.split(' ').map(Number)
      const bytes = Buffer.allocUnsafe(length)
      readSync(file, bytes, 0, length, at)
      try {
        return JSON.parse(bytes.toString())
      } catch {
        damaged()
        throw new DamagedCopy(besides(name))
      }
    }) as unknown as Stored
    stored.recent ??= {}
    old = oldRows(path, versions, damaged, put)
    pieces = name
    places = new Map(known.places.map((place) => [keyOf(place[0]), place]))
    written = { stored, lengths: known.lengths }
    const { recent, held, past, grants = [], ...rest } = stored
    for (const [name, grant] of grants) waiting.set(name, grant)
    // Figures that other rules added up are added up anew.
    const isOlder = known.program !== program
    const state = Object.assign(stored.state, old.lists(recent)) as State
    const figures = { ...(held && !isOlder && { held }), past, isOlder }
    return {
      memory: { ...rest, ...figures, state },
      mark: known.mark,
      lacksPhotos: photos.count() < (known.photos ?? 0),
    }
  }

  function write({ isOlder, ...memory }: Memory, mark: Mark): void {
    const held = Array.from(places.values()).reduce((sum, [, , length]) => sum + length, 0)
    let end = endOf(places.values())
    const isNew = !written || end > 2 * held + MOST_LEFTOVERS
    // The former file is whole as long as the index names it.
    const [usual, other] = [`${basename(path)}.state`, `${basename(path)}.state-2`]
    const target = !isNew ? pieces : pieces === usual ? other : usual
    const next = new Map(isNew ? [] : places)
    if (isNew) end = 0
    const file = openSync(besides(target), isNew ? 'w' : 'r+', 0o600)
    old.closeGrants(waiting)
    const stored = asWritten({ ...memory, grants: [...waiting], ...divided(memory.state) })
    try {
      writePieces(
        {
          put(text, name) {
            const bytes = Buffer.from(`${text}\n`)
            for (let at = 0; at < bytes.length; ) at += writeSync(file, bytes, at, bytes.length - at, end + at)
            next.set(keyOf(name), [[...name], end, bytes.length])
            end += bytes.length
          },
          delete: (name) => void next.delete(keyOf(name)),
        },
        stored,
        written && !isNew ? asWritten(written.stored, written.lengths) : undefined,
      )
      fsyncSync(file)
    } catch (error) {
      // The journal needs what room a full disk still has.
      ftruncateSync(file, isNew ? 0 : endOf(places.values()))
      throw error
    } finally {
      closeSync(file)
    }
    const lengths = lengthsOf(stored)
    const told: Index = {
      program: isOlder ? '' : program,
      mark,
      pieces: target,
      places: [...next.values()],
      lengths,
      old: old.known(memory.state),
      photos: photos.count(),
    }
    replaceFile(index, JSON.stringify(told))
    clearAway(told)
    pieces = target
    places = next
    written = { stored }
  }

  /** Removes what no index names any more. */
  function clearAway({ pieces: used, old: { folder } }: Index): void {
    const own = basename(path)
    for (const name of readdirSync(dirname(path))) {
      const isOurs = name.startsWith(`${own}.state`) || name.startsWith(`${own}.old-`)
      if (isOurs && ![used, folder, basename(index)].includes(name))
        rmSync(besides(name), { recursive: true, force: true })
    }
  }

  return {
    photos,
    grants: { get: (name) => waiting.get(name) ?? old.grant(name), set: (name, grant) => waiting.set(name, grant) },
    read() {
      try {
        return load()
      } catch {
        return null
      }
    },
    write(memory, mark) {
      if (isDamaged) return
      try {
        photos.write()
        write(memory, mark)
      } catch (error) {
        // A full disk must not stop the shop for the sake of its next start.
        console.error('The state of the shop could not be kept beside its journal', error)
      }
    },
    forget,
    async readAhead() {
      if (written) for (const lists of [written.stored.recent, written.stored.state]) await readAhead(lists)
      await old.readAhead()
    },
    close(state, now) {
      try {
        photos.write()
        return old.close(state, now)
      } catch (error) {
        console.error('Rows of long ago could not be put away', error)
        return state
      }
    },
  }
}
