import { DamagedRow } from './file-fault.ts'
import { type Database, tableOfList } from './shop-file.ts'

/**
 * What tells of rows that a disk lost, each of whose neighbours reads well. While a server has it open, the database itself
 * counts the rows of its tables, adds up their sums, and notes each row a second time (`copies.ts`).
 */

const TABLES = `
  create table if not exists tallies
    (name text primary key, rows integer, sum integer, old integer, past integer, copied integer);
  create table if not exists copies (id integer primary key, name text, key, row text);
  create table if not exists packs (id integer primary key, rows blob)`

/** Sums of sums stay numbers of 32 bits. */
const BITS = 4_294_967_295
const kept32 = (sum: string) => `(${sum}) & ${BITS}`
export const SUM = kept32('coalesce(sum(sum), 0)')

// ---------- tables ----------

export interface KeptTable {
  table: string
  key: string
  /** The list that it holds, whose first rows grow old. */
  list?: string
}

const FIXED: readonly KeptTable[] = [
  { table: 'journal', key: 'line' },
  { table: 'state', key: 'name' },
  { table: 'facts', key: 'subject' },
]
const LIST = tableOfList('')
const ofList = (list: string): KeptTable => ({ table: tableOfList(list), key: 'place', list })

/** All that the file knows of, whatever became of one of its tables of names. */
export function keptTables(db: Database): KeptTable[] {
  const names = ["sqlite_schema where type = 'table' and", 'tallies where'].flatMap((place) => {
    try {
      return db
        .prepare(`select name from ${place} name glob '${LIST}*'`)
        .all()
        .map(({ name }) => String(name))
    } catch {
      return []
    }
  })
  return [...FIXED, ...[...new Set(names)].sort().map((name) => ofList(name.slice(LIST.length)))]
}

// ---------- what the database does by itself ----------

/** A row that takes the place of another raises the first of these alone, and only old rows the third. */
function triggersOf({ table, key, list }: KeptTable): string {
  const tally = (set: string) => `update tallies set ${set} where name = '${table}';`
  const before = `from ${table} where ${key} = new.${key}`
  const copy = (row: string, text = `${row}.row`) =>
    table === 'journal' ? '' : `insert into copies (name, key, row) values ('${table}', ${row}.${key}, ${text});`
  const sum = kept32(`sum + new.sum - coalesce((select sum ${before}), 0)`)
  const always = `
    create temp trigger ${table}_written before insert on ${table} begin
      ${tally(`rows = rows + 1 - (select count(*) ${before}), sum = ${sum}`)} ${copy('new')}
    end;
    create temp trigger ${table}_dropped after delete on ${table} begin
      ${tally(`rows = rows - 1, sum = ${kept32('sum - old.sum')}`)} ${copy('old', 'null')}
    end;`
  if (!list) return always
  const aged = `(select coalesce(sum(sum), 0) from ${table} where place >= old.old and place < new.old)`
  return `${always}
    create temp trigger ${table}_changed after update on ${table} begin
      ${tally(`past = ${kept32('past + new.sum - old.sum')}`)} ${copy('new')}
    end;
    create temp trigger ${table}_aged after update of old on lists when new.name = '${list}' begin
      ${tally(`sum = ${kept32(`sum - ${aged}`)}, past = ${kept32(`past + ${aged}`)}, old = new.old`)}
    end;`
}

/** Of these it takes no more than how many rows there are. */
const NUMBERED = ['photos', 'found', 'copies', 'packs']
const numberOf = (table: string) => `
  create temp trigger ${table}_written after insert on ${table} begin
    update tallies set rows = rows + 1 where name = '${table}';
  end;
  create temp trigger ${table}_dropped after delete on ${table} begin
    update tallies set rows = rows - 1 where name = '${table}';
  end`

/** Counts a table as it stands; one without rows needs no other copies than those that are noted from now on. */
function count(db: Database, { table, key, list }: KeptTable): void {
  const { old = 0 } = db.prepare('select old from lists where name = ?').get(list ?? null) ?? {}
  const sumWhere = (rows: string) => kept32(`coalesce(sum(sum) filter (where ${rows}), 0)`)
  const isOld = list ? `${key} < ${old}` : 'false'
  db.exec(`insert into tallies
    select '${table}', count(*), ${sumWhere(`not ${isOld}`)}, ${old}, ${sumWhere(isOld)}, count(*) = 0 from ${table}`)
}

/** Whether a server has had this file open: one that was copied row by row is counted at its first start. */
export const hasCounts = (db: Database): boolean =>
  db.prepare("select 1 from sqlite_schema where type = 'table' and name = 'tallies'").get() !== undefined

/** Counts all that the file holds; part of a transaction. */
export function countAll(db: Database): void {
  db.exec(`${TABLES}; delete from copies; delete from packs`)
  for (const table of NUMBERED) db.exec(`insert into tallies select '${table}', count(*), 0, 0, 0, 1 from ${table}`)
  for (const kept of keptTables(db)) count(db, kept)
}

/** From now on the database counts by itself what this program writes to it, but for its lists. */
export function keepCounts(db: Database): void {
  for (const table of NUMBERED) db.exec(numberOf(table))
  for (const kept of FIXED) db.exec(triggersOf(kept))
}

export const countNewList = (db: Database, list: string): void => count(db, ofList(list))

/** The same for a list, before anything is written to it: most lists of a shop don't change before its first sale. */
export const keepCountOf = (db: Database, list: string): void => db.exec(triggersOf(ofList(list)))

// ---------- comparing ----------

interface Count {
  rows: number
  sum: number
}
export const NONE: Count = { rows: 0, sum: 0 }
export const added = (one: number, other: number) => (one + other) % (BITS + 1)
export const withRow = ({ rows, sum }: Count, row: Record<string, unknown>): Count => ({
  rows: rows + 1,
  sum: added(sum, Number(row.sum)),
})

/** What was counted. `past` adds up the first rows, so many of which are `old`, and `sum` the others. */
interface Counted extends Count {
  old: number
  past: number
  /** Whether all of its rows were noted a second time. */
  copied: number
}

/** Nothing where no server has had the file open, or a disk damaged the counts themselves. */
export function countOf(db: Database, table: string): Counted | undefined {
  try {
    return db.prepare('select * from tallies where name = ?').get(table) as Counted | undefined
  } catch {
    return undefined
  }
}

const totalOf = ({ rows, sum }: Count) => `${rows} rows, ${sum}`

/** What stands in a table now, to be compared with what was counted; nothing where it can't be read. */
export function countedNow(db: Database, table: string): string | undefined {
  try {
    return totalOf(db.prepare(`select count(*) rows, ${SUM} sum from ${table}`).get())
  } catch {
    return undefined
  }
}
export const countedThen = ({ rows, sum, past }: Counted): string => totalOf({ rows, sum: added(sum, past) })

/** Raises where rows are missing that were written, or are those of before. So many first ones are old, and weren't read. */
export function assertCounted(db: Database, table: string, found: Count, length = 0): void {
  const { rows, sum, old } = countOf(db, table) ?? { ...NONE, old: 0 }
  if (found.rows + length !== rows || found.sum !== sum || length !== old) {
    throw new DamagedRow(`${table} lacks something that was written`)
  }
}
