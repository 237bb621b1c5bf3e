import { resolve } from 'node:path'
import { isEqualJson } from '../../shared/core/json.ts'
import { DAY_MS } from '../../shared/core/time.ts'
import { CUT_LISTS, type Cut, HISTORY_DAYS } from '../../shared/state/lists.ts'
import type { OpaqueRow, State } from '../../shared/state/model.ts'
import type { CatalogueRow } from '../catalogues.ts'
import type { Fact, JournalRow } from '../records.ts'
import { startSteps } from '../steps.ts'
import type { Photo, Photos } from '../subjects/media.ts'
import { programVersion } from '../versions.ts'
import { copyOlder, packCopies } from './copies.ts'
import { addRow, assertCounted, countAll, countedTables, createTriggers, hasCounts, NO_ROWS } from './counts.ts'
import { assertSound, damageIn } from './damage.ts'
import { DamagedRow, isDamage, LEAVE_OUT, OwnerError } from './file-fault.ts'
import { type ListTable, listTable } from './list-table.ts'
import { LISTS } from './looked-for.ts'
import { type ServedFile, serveFile } from './open-file.ts'
import { FORM, formOf, isWhole, namesIn, type Sealed, sealed, setForm, textIn } from './shop-file.ts'

/**
 * The shop in one database: its journal, and what the shop is after the last row of it. Both change together or not at all,
 * so that a start reads how the shop stands and never what made it so.
 */

/** What a shop is after its last row. */
interface Memory {
  state: State
  catalogues: readonly CatalogueRow[]
  changes: number
  lastCommand: string
}

/** The sums of what left the tills, and whether other rules than today's added them up. */
export interface KeptFigures {
  past: unknown
  isOlder: () => boolean
}

// ---------- facts ----------

/** What a row tells of, to forget what an earlier one did. Commands are told by the state. */
function subjectOf(row: JournalRow): string {
  if (row.kind === 'row') return `row ${row.list} ${row.id}`
  if (row.kind === 'secret') return `secret ${row.name}`
  if (row.kind === 'refused') return `refused ${row.row.commandId}`
  if (row.kind === 'device') return `device ${row.device.id}`
  if (row.kind === 'prefix') return `prefix ${row.prefix}`
  return 'staffId' in row ? `${row.kind} ${row.staffId}` : row.kind
}

/** Whether a row tells that something is no more. */
function isGone(row: JournalRow): boolean {
  if (row.kind === 'row') return row.row === null
  if (row.kind === 'secret') return row.secret === null
  if (row.kind === 'twoFactor') return row.twoFactor === null
  return row.kind === 'invitation' && row.invitation === null
}

// ---------- lists that grow old ----------

const LONG_LISTS = Object.keys(LISTS) as Array<keyof typeof LISTS>

/** Tills ask again and again for what they hold of a list: that stays in the memory, and some days more. */
const MORE_DAYS = 5
/** Fewer rows than this aren't worth putting away. */
const FEWEST = 2_000
const cuts = new Map<string, Cut<OpaqueRow>>(CUT_LISTS)

function daysAtHand(name: string): number {
  const { days = HISTORY_DAYS, longer } = cuts.get(name) ?? {}
  return MORE_DAYS + (longer ? Math.max(days, HISTORY_DAYS) : days)
}

// ---------- the database ----------

/** Members of the shop's memory that stand beside those of its state. */
const CATALOGUES = 'catalogues'
const COUNTED = 'counted'

/** Only its owner knows whether there is a copy. */
const damagedFile = (path: string, error: unknown) =>
  new OwnerError(
    `${resolve(path)} is damaged: ${(error as Error).message}. The shop has not started, and nothing was changed. ` +
      `Put a copy of this file in its place; or repair it from its own journal: npm start -- ${LEAVE_OUT}`,
  )

const MOST_NAMED = 20

export function openStore(path: string) {
  const file = serveFile(path)
  try {
    return storeIn(path, file)
  } catch (error) {
    file.close()
    throw error
  }
}

function storeIn(path: string, { db, inOne, emptyLog, close }: ServedFile) {
  try {
    assertSound(db)
    if (!hasCounts(db)) inOne(() => countAll(db))
    createTriggers(db)
    if (formOf(db) < FORM) inOne(() => setForm(db))
  } catch (error) {
    const { cause = error } = error as Error
    throw isDamage(cause) ? damagedFile(path, cause) : error
  }

  const addLine = db.prepare('insert into journal (row, sum) values (?, ?)')
  const tell = db.prepare(
    'insert into facts values (?, ?, ?) on conflict do update set row = excluded.row, sum = excluded.sum',
  )
  const forget = db.prepare('delete from facts where subject = ?')
  const setFigures = db.prepare('replace into figures values (1, ?, ?)')
  const setMember = db.prepare('replace into state values (?, ?, ?)')
  const addPhoto = db.prepare('insert or ignore into photos values (?, ?, ?)')
  const photoOf = db.prepare('select type, bytes from photos where id = ?')

  /** What no answer has told yet. */
  let rows: JournalRow[] = []
  let photos = new Map<string, Photo>()
  let memory: () => Memory = () => {
    throw new Error('Nobody tells what the shop is')
  }
  /** The state as it was written: its lists, and what is none. */
  const lists = new Map<string, ListTable>()
  const members = new Map<string, unknown>()

  function listOf(name: string): ListTable {
    const looked = name in LISTS ? LISTS[name as keyof typeof LISTS] : undefined
    const list = lists.get(name) ?? listTable(db, { name, looked, inOne })
    lists.set(name, list)
    return list
  }

  // ---------- writing ----------

  function setValue(name: string, value: unknown): void {
    if (isEqualJson(value, members.get(name))) return
    setMember.run(name, ...sealed(value ?? null))
    members.set(name, value)
  }

  function writeMemory({ state, catalogues, changes, lastCommand }: Memory): void {
    listOf(CATALOGUES).write(catalogues)
    setValue(COUNTED, { changes, lastCommand })
    for (const [name, value] of Object.entries(state)) {
      if (Array.isArray(value)) listOf(name).write(value)
      else setValue(name, value)
    }
  }

  function writeRow(row: JournalRow): void {
    const text: Sealed = sealed(row)
    addLine.run(...text)
    if (row.kind === 'command') return
    if (isGone(row)) forget.run(subjectOf(row))
    else tell.run(subjectOf(row), ...text)
  }

  function flush(): void {
    if (!rows.length && !photos.size) return
    inOne(() => {
      for (const row of rows) writeRow(row)
      for (const [id, { type, bytes }] of photos) addPhoto.run(id, type, bytes)
      writeMemory(memory())
    })
    rows = []
    photos = new Map()
  }

  /** The same state, without the rows in memory that are months old. */
  function putAway(state: State, now: number, fewest = FEWEST): State {
    flush()
    let next = state
    for (const name of LONG_LISTS) {
      const day = new Date(now - daysAtHand(name) * DAY_MS).toISOString()
      const list = state[name] && listOf(name).putAway(state[name], day, fewest)
      if (list) next = { ...next, [name]: list }
    }
    packCopies(db, inOne)
    return next
  }

  // ---------- reading ----------

  /** All rows of a table, none of which is missing. */
  function allOf(table: string) {
    const rows = db.prepare(`select * from ${table} order by rowid`).all()
    assertCounted(db, table, rows.reduce(addRow, NO_ROWS))
    return rows
  }

  /** What a start reads. */
  function readAll() {
    for (const stored of allOf('state')) members.set(stored.name, JSON.parse(textIn(stored, 'state')))
    const last = db.prepare('select row, sum from journal order by line desc limit 1').get()
    const { [COUNTED]: counted, ...state } = Object.fromEntries(members)
    if (!counted && last) throw new Error('it has a journal, and no shop')
    if (!counted) return undefined
    const names = namesIn(db, 'lists')
    if (countedTables(db).some(({ list }) => list && !names.includes(list)))
      throw new DamagedRow('lists lacks one of them')
    for (const name of names) state[name] = listOf(name).read()
    const { [CATALOGUES]: catalogues, ...own } = state
    const { changes, lastCommand } = counted as Memory
    return {
      memory: { state: own as unknown as State, catalogues, changes, lastCommand } as Memory,
      /** The last row about each thing that the state doesn't tell. */
      facts: allOf('facts').map((stored): Fact => JSON.parse(textIn(stored, 'facts'))),
    }
  }

  return {
    append: (row: JournalRow) => void rows.push(row),
    flush,
    photos: {
      has: (id) => photos.has(id) || photoOf.get(id) !== undefined,
      get: (id) => photos.get(id) ?? (photoOf.get(id) as Photo | undefined),
      set: (id, photo) => photos.set(id, photo),
    } satisfies Photos,
    /** Nothing where the shop is new. */
    read() {
      try {
        return readAll()
      } catch (error) {
        throw damagedFile(path, error)
      }
    },
    /** Whose changes are written with the journal's rows from now on. */
    follow(from: () => Memory) {
      memory = from
    },
    putAway,
    /** The figures that were kept last. */
    figures(): KeptFigures | undefined {
      const kept = db.prepare('select row, sum from figures').get()
      const { past, by } = kept && isWhole(kept) ? JSON.parse(kept.row) : {}
      return past && { past, isOlder: () => by !== programVersion() }
    },
    keepFigures({ past, isOlder }: KeptFigures) {
      inOne(() => void setFigures.run(...sealed({ past, by: isOlder() ? '' : programVersion() })))
    },
    /** Reads some at a time what the first questions would have to wait for. */
    async readAhead() {
      const due = startSteps()
      for (const list of lists.values()) for (const _step of list.renew()) await due()
      for (const _step of copyOlder(db, inOne)) await due()
    },
    /** What a disk has damaged, as its owner is told before somebody meets it. */
    async damage() {
      const due = startSteps()
      const found: string[] = []
      for (const damage of damageIn(db)) {
        if (damage) found.push(damage.what)
        await due()
        if (!db.isOpen) break
      }
      if (!found.length) return undefined
      return (
        `${resolve(path)} is damaged: ${found.slice(0, MOST_NAMED).join('; ')}. Its disk may be failing: stop this server, ` +
        `copy the folder of that file elsewhere, and repair it: npm start -- ${LEAVE_OUT}`
      )
    },
    /** Tills that somebody shuts out from another program, while the shop is open. */
    answerAsked(shutOut: (till: string) => string) {
      const asked = db.prepare('select id, till from asked where answer is null and refused is null').all()
      for (const { id, till } of asked) {
        const tellAsker = (column: string, text: string) =>
          db.prepare(`update asked set ${column} = ? where id = ?`).run(text, id)
        try {
          tellAsker('answer', shutOut(till))
        } catch (error) {
          tellAsker('refused', (error as Error).message)
        }
      }
    },
    emptyLog,
    close,
  }
}

export type FileStore = ReturnType<typeof openStore>
