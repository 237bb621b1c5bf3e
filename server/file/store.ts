import { resolve } from 'node:path'
import { isEqualJson } from '../../shared/core/json.ts'
import { DAY_MS } from '../../shared/core/time.ts'
import { CUT_LISTS, HISTORY_DAYS, type HistoryCut } from '../../shared/state/lists.ts'
import type { OpaqueRow, State } from '../../shared/state/model.ts'
import type { CatalogueRow } from '../catalogues.ts'
import { createFacts } from '../facts.ts'
import { type LongLists, longListOf } from '../long-lists.ts'
import type { Fact, JournalRow } from '../records.ts'
import { startSteps } from '../steps.ts'
import type { Photo, Photos } from '../subjects/media.ts'
import { programVersion } from '../versions.ts'
import { copyUncopiedRows, packCopies } from './copies.ts'
import { addRow, assertCounted, countAll, countedTables, createTriggers, hasCounts, NO_ROWS } from './counts.ts'
import { assertIntegrity, findDamage } from './damage.ts'
import { DamagedRowError, isDamageError, LEAVE_OUT_FLAG, OwnerError, WriteError } from './file-errors.ts'
import { type ListTable, openListTable } from './list-table.ts'
import { type LockedDatabase, openLockedDatabase } from './locked-database.ts'
import { LOOKUPS } from './looked-for.ts'
import {
  FILE_FORMAT,
  isIntact,
  readFileFormat,
  type StoredText,
  selectNames,
  toStoredText,
  verifiedText,
  writeFileFormat,
} from './shop-file.ts'

/**
 * Stores the shop's journal and its current state in one transaction, so that a start reads the state instead of
 * replaying the journal.
 */

/** The shop after the last row of its journal. */
interface Memory {
  state: State
  longLists: LongLists
  catalogues: readonly CatalogueRow[]
  changes: number
  lastCommand: string
}

/** Sums of the receipts that tills no longer hold. Outdated if another version of the program made them. */
export interface SavedFigures {
  past: unknown
  isOutdated: () => boolean
}

// ---------- facts ----------

/** What a fact is about. */
function factSubject(row: JournalRow): string {
  if (row.kind === 'row') return `row ${row.list} ${row.id}`
  if (row.kind === 'secret') return `secret ${row.name}`
  if (row.kind === 'refused') return `refused ${row.row.commandId}`
  if (row.kind === 'device') return `device ${row.device.id}`
  if (row.kind === 'prefix') return `prefix ${row.prefix}`
  return 'staffId' in row ? `${row.kind} ${row.staffId}` : row.kind
}

/**
 * A later fact with the same key replaces it. The database ends a text at a null character, so a till could replace what
 * others were refused.
 */
const factKey = (row: JournalRow): string => factSubject(row).replaceAll('\0', '\\0')

function isRemoval(row: JournalRow): boolean {
  if (row.kind === 'row') return row.row === null
  if (row.kind === 'secret') return row.secret === null
  if (row.kind === 'twoFactor') return row.twoFactor === null
  return row.kind === 'invitation' && row.invitation === null
}

// ---------- growing lists ----------

const GROWING_LISTS = Object.keys(LOOKUPS) as Array<keyof typeof LOOKUPS>

/** Rows that tills hold stay in memory, and a few days more. */
const EXTRA_DAYS = 5
const MIN_UNLOADED_ROWS = 2_000
const cutByList = new Map<string, HistoryCut<OpaqueRow>>(CUT_LISTS)

function daysInMemory(name: string): number {
  // Each answer for a till reads the receipts of all stock movements that it holds.
  const readWith = name === 'sales' ? 'stockMovements' : name
  const { days = HISTORY_DAYS, isHeldLonger } = cutByList.get(readWith) ?? {}
  return EXTRA_DAYS + (isHeldLonger ? Math.max(days, HISTORY_DAYS) : days)
}

// ---------- the database ----------

/** Stored beside the members of the state. */
const CATALOGUES = 'catalogues'
const COUNTERS = 'counted'

const damagedFileError = (path: string, error: unknown) =>
  new OwnerError(
    `${resolve(path)} is damaged: ${(error as Error).message}. The shop has not started, and nothing was changed. ` +
      `Put a copy of this file in its place; or repair it from its own journal: npm start -- ${LEAVE_OUT_FLAG}`,
  )

const MAX_NAMED = 20

export function openStore(path: string) {
  const file = openLockedDatabase(path)
  try {
    return createStore(path, file)
  } catch (error) {
    file.close()
    throw error
  }
}

function createStore(path: string, { db, inTransaction, startReading, checkpoint, close }: LockedDatabase) {
  try {
    assertIntegrity(db)
    if (!hasCounts(db)) inTransaction(() => countAll(db))
    createTriggers(db)
  } catch (error) {
    const { cause = error } = error as Error
    throw isDamageError(cause) ? damagedFileError(path, cause) : error
  }

  const addLine = db.prepare('insert into journal (row, sum) values (?, ?)')
  const upsertFact = db.prepare(
    'insert into facts values (?, ?, ?) on conflict do update set row = excluded.row, sum = excluded.sum',
  )
  const deleteFact = db.prepare('delete from facts where subject = ?')
  const setFigures = db.prepare('replace into figures values (1, ?, ?)')
  const setMember = db.prepare('replace into state values (?, ?, ?)')
  const addPhoto = db.prepare('insert or ignore into photos values (?, ?, ?)')
  const selectPhoto = db.prepare('select type, bytes from photos where id = ?')

  /** Rows and photos to be written before the next answer is sent. */
  let pendingRows: JournalRow[] = []
  let pendingPhotos = new Map<string, Photo>()
  let readMemory: () => Memory = () => {
    throw new Error('Nobody tells what the shop is')
  }
  /** The state as last written: its lists, and its other members. */
  const lists = new Map<string, ListTable>()
  const savedMembers = new Map<string, unknown>()

  function getListTable(name: string): ListTable {
    const lookup = name in LOOKUPS ? LOOKUPS[name as keyof typeof LOOKUPS] : undefined
    const list = lists.get(name) ?? openListTable(db, { name, lookup, inTransaction, startReading })
    lists.set(name, list)
    return list
  }

  // ---------- writing ----------

  function writeMember(name: string, value: unknown): void {
    if (isEqualJson(value, savedMembers.get(name))) return
    setMember.run(name, ...toStoredText(value ?? null))
    savedMembers.set(name, value)
  }

  function writeMemory({ state, longLists, catalogues, changes, lastCommand }: Memory): void {
    getListTable(CATALOGUES).write(catalogues)
    for (const [name, rows] of Object.entries(longLists)) getListTable(name).write(rows)
    writeMember(COUNTERS, { changes, lastCommand })
    for (const [name, value] of Object.entries(state)) {
      if (Array.isArray(value)) getListTable(name).write(value)
      else writeMember(name, value)
    }
  }

  function writeRow(row: JournalRow): void {
    const text: StoredText = toStoredText(row)
    addLine.run(...text)
    if (row.kind === 'command' || longListOf(row)) return
    if (isRemoval(row)) deleteFact.run(factKey(row))
    else upsertFact.run(factKey(row), ...text)
  }

  function flush(): void {
    if (!pendingRows.length && !pendingPhotos.size) return
    inTransaction(() => {
      for (const row of pendingRows) writeRow(row)
      for (const [id, { type, bytes }] of pendingPhotos) addPhoto.run(id, type, bytes)
      writeMemory(readMemory())
    })
    pendingRows = []
    pendingPhotos = new Map()
  }

  /** Returns the state, or the long lists beside it, without old rows in memory. */
  function unloadOldRows<Lists extends State | LongLists>(
    lists: Lists,
    now: number,
    minRows = MIN_UNLOADED_ROWS,
  ): Lists {
    flush()
    // Runs first, since it fails at a damaged page. Rows that were already moved would then be written again.
    packCopies(db, inTransaction)
    let next = lists
    for (const name of GROWING_LISTS) {
      const day = new Date(now - daysInMemory(name) * DAY_MS).toISOString()
      const rows = (lists as unknown as Partial<Record<string, unknown[]>>)[name]
      const list = rows && getListTable(name).unloadOldRows(rows, day, minRows)
      if (list) next = { ...next, [name]: list }
    }
    return next
  }

  // ---------- reading ----------

  /** Throws if rows are missing. */
  function readTable(table: string) {
    const rows = db.prepare(`select * from ${table} order by rowid`).all()
    assertCounted(db, table, rows.reduce(addRow, NO_ROWS))
    return rows
  }

  /** Reads the latest fact of each subject. Earlier versions of this program kept the long lists among them. */
  function readFacts(): Fact[] {
    const facts = readTable('facts').map((stored): Fact => JSON.parse(verifiedText(stored, 'facts')))
    const moved = facts.filter(longListOf)
    if (!moved.length) return facts
    const { current, apply } = createFacts()
    for (const row of moved) apply(row)
    inTransaction(() => {
      // Not before: if the disk is full, the earlier version can still open the file.
      writeFileFormat(db)
      for (const [name, rows] of Object.entries(current.longLists)) getListTable(name).write(rows)
      for (const row of moved) deleteFact.run(factKey(row))
    })
    return facts.filter((row) => !longListOf(row))
  }

  function readShop() {
    for (const stored of readTable('state')) savedMembers.set(stored.name, JSON.parse(verifiedText(stored, 'state')))
    const last = db.prepare('select row, sum from journal order by line desc limit 1').get()
    const { [COUNTERS]: counters, ...state } = Object.fromEntries(savedMembers)
    if (!counters && last) throw new Error('it has a journal, and no shop')
    if (!counters) return undefined
    const facts = readFacts()
    const names = selectNames(db, 'lists')
    if (countedTables(db).some(({ list }) => list && !names.includes(list)))
      throw new DamagedRowError('lists lacks one of them')
    for (const name of names) state[name] = getListTable(name).read()
    const { [CATALOGUES]: catalogues, paymentAttempts = [], paymentExceptions = [], ...ownState } = state
    const { changes, lastCommand } = counters as Memory
    return {
      memory: {
        state: ownState as unknown as State,
        longLists: { paymentAttempts, paymentExceptions },
        catalogues,
        changes,
        lastCommand,
      } as Memory,
      facts,
    }
  }

  return {
    append: (row: JournalRow) => void pendingRows.push(row),
    flush,
    photos: {
      has: (id) => pendingPhotos.has(id) || selectPhoto.get(id) !== undefined,
      get: (id) => pendingPhotos.get(id) ?? (selectPhoto.get(id) as Photo | undefined),
      set: (id, photo) => pendingPhotos.set(id, photo),
    } satisfies Photos,
    /** Undefined for a new shop. */
    read() {
      try {
        const shop = readShop()
        if (readFileFormat(db) < FILE_FORMAT) inTransaction(() => writeFileFormat(db))
        return shop
      } catch (error) {
        throw error instanceof WriteError ? error : damagedFileError(path, error)
      }
    },
    /** Sets where `flush` reads the current shop from. */
    setMemorySource(source: () => Memory) {
      readMemory = source
    },
    unloadOldRows,
    savedFigures(): SavedFigures | undefined {
      const saved = db.prepare('select row, sum from figures').get()
      const { past, by } = saved && isIntact(saved) ? JSON.parse(saved.row) : {}
      return past && { past, isOutdated: () => by !== programVersion() }
    },
    saveFigures({ past, isOutdated }: SavedFigures) {
      inTransaction(() => void setFigures.run(...toStoredText({ past, by: isOutdated() ? '' : programVersion() })))
    },
    /** Prepares indexes and copies in small steps, before a request needs them. */
    async readAhead() {
      const pause = startSteps()
      for (const list of lists.values()) for (const _step of list.updateIndex()) await pause()
      for (const _step of copyUncopiedRows(db, inTransaction)) await pause()
    },
    /** Returns a message for the owner. */
    async findDamage() {
      const pause = startSteps()
      const problems: string[] = []
      for (const damage of findDamage(db)) {
        if (damage) problems.push(damage.what)
        await pause()
        if (!db.isOpen) break
      }
      if (!problems.length) return undefined
      return (
        `${resolve(path)} is damaged: ${problems.slice(0, MAX_NAMED).join('; ')}. Its disk may be failing: stop this server, ` +
        `copy the folder of that file elsewhere, and repair it: npm start -- ${LEAVE_OUT_FLAG}`
      )
    },
    /** Revokes the tills that the command line asked for while this server runs. */
    answerRevocations(revoke: (till: string) => string) {
      const requests = db.prepare('select id, till from asked where answer is null and refused is null').all()
      for (const { id, till } of requests) {
        const saveAnswer = (column: string, text: string) =>
          db.prepare(`update asked set ${column} = ? where id = ?`).run(text, id)
        try {
          saveAnswer('answer', revoke(till))
        } catch (error) {
          saveAnswer('refused', (error as Error).message)
        }
      }
    },
    checkpoint,
    close,
  }
}

export type FileStore = ReturnType<typeof openStore>
