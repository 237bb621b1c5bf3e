/*
 * Holds a shop in a SQLite file and writes only what differs from the last write. Rows and photos
 * wait in memory until flush, which puts them down in one transaction together with the state told
 * by the function given to follow; that function has to be set before the first flush with
 * something to write. The maps of members and lists remember what the file holds, and read fills
 * them, so an existing file is read before it is written. Long lists are split by a count into old
 * rows, looked up in the database, and recent ones in memory; putAway moves that border.
 */
import { mkdirSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import type { DatabaseSyncInstance } from '@photostructure/sqlite'
import { same } from '../../shared/core/changes.ts'
import { longList, partsOf } from '../../shared/core/long-list.ts'
import { DAY_MS } from '../../shared/core/time.ts'
import { HELD_LISTS, type Held, HISTORY_DAYS } from '../../shared/state/lists.ts'
import type { OpaqueRow, State } from '../../shared/state/model.ts'
import type { CatalogueRow } from './catalogues.ts'
import { type Journal, LEAVE_OUT, NotWritten, rowOf } from './journal.ts'
import { LISTS } from './looked-for.ts'
import type { Photo, Photos } from './media.ts'
import { type OldRows, oldRows } from './old-rows.ts'
import type { JournalRow } from './records.ts'
import { closeFile, damageIn, lockOf, openFile } from './shop-file.ts'
import { inSteps } from './steps.ts'
import { programVersion, readingVersions } from './versions.ts'

/**
 * The shop in one database: its journal, and what the shop is after the last row of it. Both change together or not at all,
 * so that a start reads how the shop stands and never what made it so.
 */

/** What a shop is after its last row. */
export interface Memory {
  state: State
  catalogues: readonly CatalogueRow[]
  changes: number
  lastCommand: string
}

/** The sums of what left the tills, and whether other rules than today's added them up. */
export interface Figures {
  past: unknown
  /**
   * Figures count as older when the program named beside them isn't the running one. keepFigures
   * names the running program only for figures that aren't older.
   */
  isOlder: boolean
}

export interface Store extends Journal {
  readonly name: string
  readonly photos: Photos
  /** Nothing where the shop is new. */
  read(): { memory: Memory; facts: Iterable<JournalRow>; figures: Figures | undefined } | undefined
  /** Whose changes are written with the journal's rows from now on. */
  follow(memory: () => Memory): void
  /** The same state, without the rows in memory that are months old. */
  putAway(state: State, now: number, fewest?: number): State
  keepFigures(figures: Figures): void
  /** Reads some at a time what the first questions would have to wait for. */
  readAhead(): Promise<void>
  /** What a disk has damaged, table by table. */
  damaged(): Promise<string[]>
  /** Tills that somebody shuts out from another program, while the shop is open. */
  answerAsked(shutOut: (till: string) => string): void
  close(): void
}

/** What a row tells of, to forget what an earlier one did. Commands are told by the state. */
function subjectOf(row: JournalRow): string {
  if (row.kind === 'row') return `row ${row.list} ${row.id}`
  if (row.kind === 'secret') return `secret ${row.name}`
  if (row.kind === 'refused') return `refused ${row.row.commandId}`
  if (row.kind === 'device') return `device ${row.device.id}`
  if (row.kind === 'prefix') return `prefix ${row.prefix}`
  // One subject for each kind and member, such as `password` and a staffId. A row without a
  // staffId goes by its kind alone, so there is one shop and one policy.
  return 'staffId' in row ? `${row.kind} ${row.staffId}` : row.kind
}

/** Whether a row tells that something is no more. */
function isGone(row: JournalRow): boolean {
  if (row.kind === 'row') return row.row === null
  if (row.kind === 'secret') return row.secret === null
  if (row.kind === 'twoFactor') return row.twoFactor === null
  // Rows of the remaining kinds are never gone, only replaced by a later row about the same
  // subject.
  return row.kind === 'invitation' && row.invitation === null
}

// ---------- rows of long ago ----------

type LongName = keyof typeof LISTS
const isLong = (name: string): name is LongName => name in LISTS

/** Tills ask again and again for what they hold of a list: that stays in the memory, and some days more. */
const MORE_DAYS = 5
const held = new Map<string, Held<OpaqueRow>>(HELD_LISTS)

function daysAtHand(name: LongName): number {
  const { days = HISTORY_DAYS, longer } = held.get(name) ?? {}
  // A list held for 2 days stays for 7; marked `longer`, it stays for at least HISTORY_DAYS and 5.
  return MORE_DAYS + (longer ? Math.max(days, HISTORY_DAYS) : days)
}
/** Fewer rows aren't worth it. */
const FEWEST = 2_000

/** How many of the first rows are older than a day. Where some came late, it may be a few more or less. */
function olderThan(rows: readonly OpaqueRow[], at: string, day: string): number {
  // A binary search, so the rows must be in order of time; ISO dates compare as text. With days
  // 01, 03, 05, 07 and a border of 04 it looks at 05, then at 03, and answers 2.
  let [from, to] = [0, rows.length]
  while (from < to) {
    const middle = (from + to) >>> 1
    if (String(rows[middle]?.[at]) < day) from = middle + 1
    else to = middle
  }
  return from
}

/** What was written of a list. */
interface Written {
  /**
   * The very objects last written, by their index after the old rows. writeList compares them by
   * identity.
   */
  recent: unknown[]
  /**
   * How many rows lie before `recent`, which is also the place of its first row in the table.
   */
  old: number
  changed: ReadonlyMap<number, object>
}

export function openStore(path: string): Store {
  mkdirSync(dirname(path), { recursive: true })
  // Taken before the database opens and let go after it closes, so that it covers the whole time
  // between.
  const lock = lockOf(path)
  const db = openFile(path)
  const versions = readingVersions()
  const program = programVersion()
  const [addLine, tell, forget, setMember, addPhoto] = [
    'insert into journal (row) values (?)',
    'insert into facts values (?, ?) on conflict do update set row = excluded.row',
    'delete from facts where subject = ?',
    'replace into state values (?, ?)',
    'insert or ignore into photos values (?, ?, ?)',
  ].map((text) => db.prepare(text)) as [Query, Query, Query, Query, Query]

  let rows: JournalRow[] = []
  let photos = new Map<string, Photo>()
  let memory: () => Memory = () => {
    throw new Error('Nobody tells what the shop is')
  }
  const members = new Map<string, unknown>()
  const lists = new Map<string, Written>()
  const old = new Map<string, OldRows>()

  function inOne(work: () => void): void {
    try {
      // Takes the write lock at once instead of at the first write. Transactions don't nest, so
      // work must not call inOne or flush.
      db.exec('begin immediate')
      work()
      db.exec('commit')
    } catch (error) {
      // SQLite ends a transaction by itself after some failures, and a rollback without one would
      // raise an error that hides the first.
      if (db.isOpen && db.isTransaction) db.exec('rollback')
      throw new NotWritten(error)
    }
  }

  function oldOf(name: LongName): OldRows {
    // Made at the first use of a list and then shared by reading, writing and putting away.
    // readAhead goes through these only.
    const known = old.get(name) ?? oldRows(db, name, LISTS[name], versions)
    old.set(name, known)
    return known
  }

  const writers = new Map<string, readonly [put: Query, cut: Query]>()
  function writerOf(name: string): readonly [put: Query, cut: Query] {
    const known = writers.get(name)
    if (known) return known
    // The name is part of the statement because SQL can't bind a table's name as a value.
    // writeList comes here for an empty list as well, so that it is read back as an empty list and
    // not as a missing member.
    db.exec(`create table if not exists "${name}" (place integer primary key, row text)`)
    db.prepare('insert or ignore into lists (name) values (?)').run(name)
    const writer = [
      db.prepare(`replace into "${name}" values (?, ?)`),
      db.prepare(`delete from "${name}" where place >= ?`),
    ] as const
    writers.set(name, writer)
    return writer
  }

  /** Rows are replaced, never edited: the same row holds what is written. */
  function writeList(name: string, list: readonly unknown[]): void {
    const [put, cut] = writerOf(name)
    const written = lists.get(name) ?? { recent: [], old: 0, changed: new Map() }
    // A list that isn't split has no parts: all of it counts as recent, and there is no past.
    const { past, recent = list } = partsOf(list) ?? {}
    if (past && isLong(name)) {
      for (const [place, row] of past.changed) {
        // Old rows aren't compared one by one. Only places in `changed` that hold another object
        // than last time are replaced.
        if (written.changed.get(place) !== row) oldOf(name).replace(place, row)
      }
      written.changed = past.changed
    }
    for (let at = 0; at < recent.length; at++) {
      if (written.recent[at] === recent[at]) continue
      // With 5,000 old rows, a new row at index 3 goes to place 5,003.
      put.run(written.old + at, JSON.stringify(recent[at]))
      written.recent[at] = recent[at]
    }
    // Cuts what a shorter list no longer has: with 5,000 old rows and 10 recent ones shrunk to 8,
    // places from 5,008 on are deleted.
    if (written.recent.length > recent.length) {
      cut.run(written.old + recent.length)
      written.recent.length = recent.length
    }
    lists.set(name, written)
  }

  function writeState({ state, catalogues, changes, lastCommand }: Memory): void {
    writeList('catalogues', catalogues)
    // `counted` is written like a member of the state, in the same transaction. readAll takes its
    // absence as the sign of a new shop.
    for (const [name, value] of Object.entries({ ...state, counted: { changes, lastCommand } })) {
      if (Array.isArray(value)) writeList(name, value)
      else if (!same(value, members.get(name))) {
        // An undefined member has no JSON, so null is stored, and it is read back as null.
        setMember.run(name, JSON.stringify(value) ?? null)
        members.set(name, value)
      }
    }
  }

  function flush(): void {
    // Without waiting rows or photos nothing is written, even if the state differs.
    if (!rows.length && !photos.size) return
    inOne(() => {
      for (const row of rows) {
        const text = JSON.stringify(row)
        addLine.run(text)
        if (row.kind === 'command') continue
        if (isGone(row)) forget.run(subjectOf(row))
        else tell.run(subjectOf(row), text)
      }
      for (const [id, { type, bytes }] of photos) addPhoto.run(id, type, bytes)
      // The state told here must already include what the waiting rows did, for a start reads this
      // state and doesn't replay the journal.
      writeState(memory())
    })
    // Reached only after the commit, since inOne throws otherwise: rows and photos that failed to
    // be written go on waiting.
    rows = []
    photos = new Map()
  }

  function readList(name: string, from: number): OpaqueRow[] {
    const found = db.prepare(`select row from "${name}" where place >= ? order by place`).all(from)
    return found.map(({ row }) => JSON.parse(row))
  }

  function read(): ReturnType<Store['read']> {
    try {
      return readAll()
    } catch (error) {
      const how = `Put back a copy of this file; or make the shop anew from the journal in it: npm start -- ${LEAVE_OUT}`
      throw new Error(`${path} is damaged (${(error as Error).message}). Nothing was changed. ${how}`)
    }
  }

  function readAll(): ReturnType<Store['read']> {
    const state: Record<string, unknown> = {}
    for (const { name, value } of db.prepare('select * from state').all()) {
      state[name] = JSON.parse(value)
      // Remembered as written, so that the first flush leaves unchanged members alone.
      members.set(name, state[name])
    }
    // Both lie in the table of the state but are no part of it.
    const { counted, figures, ...rest } = state
    if (!counted) return undefined
    for (const { name, old: count } of db.prepare('select * from lists').all()) {
      const recent = readList(name, count)
      const past = isLong(name) && count ? oldOf(name).first(count) : undefined
      rest[name] = past ? longList(past, () => recent) : recent
      // A copy, because writeList edits its own array in place. Shared with the state, it would
      // change along with it, and a new row would look written already.
      lists.set(name, { recent: recent.slice(), old: count, changed: past?.changed ?? new Map() })
    }
    const { catalogues, ...own } = rest
    const { past, by } = (figures ?? {}) as { past?: unknown; by?: string }
    return {
      memory: { state: own as unknown as State, catalogues, ...counted } as Memory,
      facts: db
        .prepare('select row from facts order by rowid')
        .all()
        .map(({ row }) => JSON.parse(row)),
      figures: past ? { past, isOlder: by !== program } : undefined,
    }
  }

  function putAway(state: State, now: number, fewest = FEWEST): State {
    // Settles what is waiting before places are counted, and in a transaction of its own, ahead of
    // those below.
    flush()
    let next = state
    for (const name of Object.keys(LISTS) as LongName[]) {
      const written = lists.get(name)
      const list = state[name] as OpaqueRow[] | undefined
      if (!written || !list) continue
      const recent = (partsOf(list)?.recent ?? list) as OpaqueRow[]
      const day = new Date(now - daysAtHand(name) * DAY_MS).toISOString()
      const count = olderThan(recent, LISTS[name].at, day)
      // At least a third of the recent rows must be old as well. Of 9,000, 2,500 old ones stay,
      // for 7,500 is less than 9,000; 3,000 are put away.
      if (count < fewest || count * 3 < recent.length) continue
      const length = written.old + count
      // The old rows and the count that marks them change together, or a start could take rows for
      // old that were never added. The rows keep their places in the list's table.
      inOne(() => {
        oldOf(name).add(written.old, recent.slice(0, count))
        db.prepare('update lists set old = ? where name = ?').run(length, name)
      })
      const later = recent.slice(count)
      lists.set(name, { recent: later.slice(), old: length, changed: new Map() })
      next = { ...next, [name]: longList(oldOf(name).first(length), () => later) }
    }
    // The same object as came in where no list moved, so a caller can tell by identity whether
    // anything was put away.
    return next
  }

  return {
    name: resolve(path),
    get rows() {
      // Asks anew at each use and reads row by row, so a long journal needn't fit in memory. Rows
      // still waiting for a flush aren't among them.
      const all = db.prepare('select row from journal order by line')
      return (function* () {
        for (const { row } of all.iterate()) yield rowOf(row)
      })()
    },
    // Only puts the row in the queue: it is lost with the process until flush has written it.
    append: (row) => void rows.push(row),
    flush,
    photos: {
      has: (id) => photos.has(id) || db.prepare('select 1 from photos where id = ?').get(id) !== undefined,
      get: (id) =>
        photos.get(id) ?? (db.prepare('select type, bytes from photos where id = ?').get(id) as Photo | undefined),
      // Can be read at once, from the waiting map. At the flush, an id that the table has already
      // keeps its first photo.
      set: (id, photo) => photos.set(id, photo),
    },
    read,
    follow: (from) => {
      memory = from
    },
    putAway,
    // Written at once in its own transaction, without waiting for a flush.
    keepFigures: ({ past, isOlder }) =>
      inOne(() => void setMember.run('figures', JSON.stringify({ past, by: isOlder ? '' : program }))),
    async readAhead() {
      const due = inSteps()
      for (const [name, rows] of old) for (const _step of rows.renew(lists.get(name)?.old ?? 0)) await due()
    },
    async damaged() {
      const due = inSteps()
      const found: string[] = []
      for (const told of damageIn(db)) {
        found.push(...told)
        await due()
        // The store may have been closed during the wait, and the next step would then read a
        // closed database. What was found so far is still returned.
        if (!db.isOpen) break
      }
      return found
    },
    answerAsked(shutOut) {
      for (const { id, till } of db
        .prepare('select id, till from asked where answer is null and refused is null')
        .all()) {
        // The column is put into the text of the statement; it is one of the two names given
        // below, never something read from a row.
        const answer = (column: string, text: string) =>
          db.prepare(`update asked set ${column} = ? where id = ?`).run(text, id)
        try {
          answer('answer', shutOut(till))
        } catch (error) {
          // An error from shutOut becomes the reply to that one request, and the loop goes on with
          // the others. A row with either column filled isn't picked again.
          answer('refused', (error as Error).message)
        }
      }
    },
    close() {
      // A second call does nothing. Rows still waiting aren't written here, so flush has to come
      // first.
      if (!db.isOpen) return
      closeFile(db)
      lock.close()
    },
  }
}

type Query = ReturnType<DatabaseSyncInstance['prepare']>
