import { DamagedRowError } from './file-errors.ts'
import { type Database, listTableName } from './shop-file.ts'

/**
 * Detects rows that a disk lost without damaging others. Triggers count the rows of each table, add up their checksums,
 * and copy each written row (`copies.ts`).
 */

const TABLES = `
  create table if not exists tallies
    (name text primary key, rows integer, sum integer, old integer, past integer, copied integer);
  create table if not exists copies (id integer primary key, name text, key, row text);
  create table if not exists packs (id integer primary key, rows blob)`

/** Keeps sums within 32 bits. */
const MAX_UINT32 = 4_294_967_295
const uint32Sql = (expression: string) => `(${expression}) & ${MAX_UINT32}`
export const SUM_SQL = uint32Sql('coalesce(sum(sum), 0)')

// ---------- tables ----------

export interface CountedTable {
  table: string
  key: string
  /** The list stored in this table. Its first rows become old. */
  list?: string
}

const FIXED_TABLES: readonly CountedTable[] = [
  { table: 'journal', key: 'line' },
  { table: 'state', key: 'name' },
  { table: 'facts', key: 'subject' },
]
const LIST_PREFIX = listTableName('')
const tableOfList = (list: string): CountedTable => ({ table: listTableName(list), key: 'place', list })

/** Reads the names from the schema and from `tallies`, since either may be damaged. */
export function countedTables(db: Database): CountedTable[] {
  const names = ["sqlite_schema where type = 'table' and", 'tallies where'].flatMap((place) => {
    try {
      return db
        .prepare(`select name from ${place} name glob '${LIST_PREFIX}*'`)
        .all()
        .map(({ name }) => String(name))
    } catch {
      return []
    }
  })
  return [...FIXED_TABLES, ...[...new Set(names)].sort().map((name) => tableOfList(name.slice(LIST_PREFIX.length)))]
}

// ---------- triggers ----------

/**
 * SQL of the triggers that count a table's rows and copy them. Replacing a row fires `_written` alone. Only old rows
 * are updated in place (`_changed`).
 */
function tallyTriggersSql({ table, key, list }: CountedTable): string {
  const updateTallySql = (set: string) => `update tallies set ${set} where name = '${table}';`
  const replacedRow = `from ${table} where ${key} = new.${key}`
  const copyRowSql = (row: string, text = `${row}.row`) =>
    table === 'journal' ? '' : `insert into copies (name, key, row) values ('${table}', ${row}.${key}, ${text});`
  const nextSum = uint32Sql(`sum + new.sum - coalesce((select sum ${replacedRow}), 0)`)
  const rowTriggers = `
    create temp trigger ${table}_written before insert on ${table} begin
      ${updateTallySql(`rows = rows + 1 - (select count(*) ${replacedRow}), sum = ${nextSum}`)} ${copyRowSql('new')}
    end;
    create temp trigger ${table}_dropped after delete on ${table} begin
      ${updateTallySql(`rows = rows - 1, sum = ${uint32Sql('sum - old.sum')}`)} ${copyRowSql('old', 'null')}
    end;`
  if (!list) return rowTriggers
  const agedSum = `(select coalesce(sum(sum), 0) from ${table} where place >= old.old and place < new.old)`
  return `${rowTriggers}
    create temp trigger ${table}_changed after update on ${table} begin
      ${updateTallySql(`past = ${uint32Sql('past + new.sum - old.sum')}`)} ${copyRowSql('new')}
    end;
    create temp trigger ${table}_aged after update of old on lists when new.name = '${list}' begin
      ${updateTallySql(`sum = ${uint32Sql(`sum - ${agedSum}`)}, past = ${uint32Sql(`past + ${agedSum}`)}, old = new.old`)}
    end;`
}

/** Only the rows of these are counted, without checksums. */
const ROW_COUNT_ONLY = ['photos', 'found', 'copies', 'packs']
const rowCountTriggersSql = (table: string) => `
  create temp trigger ${table}_written after insert on ${table} begin
    update tallies set rows = rows + 1 where name = '${table}';
  end;
  create temp trigger ${table}_dropped after delete on ${table} begin
    update tallies set rows = rows - 1 where name = '${table}';
  end`

/** Counts the present rows. An empty table counts as copied, since all later rows will be. */
function countTable(db: Database, { table, key, list }: CountedTable): void {
  const { old: oldRowCount = 0 } = db.prepare('select old from lists where name = ?').get(list ?? null) ?? {}
  const sumWhereSql = (rows: string) => uint32Sql(`coalesce(sum(sum) filter (where ${rows}), 0)`)
  const isOldSql = list ? `${key} < ${oldRowCount}` : 'false'
  db.exec(`insert into tallies
    select '${table}', count(*), ${sumWhereSql(`not ${isOldSql}`)}, ${oldRowCount}, ${sumWhereSql(isOldSql)}, count(*) = 0 from ${table}`)
}

/** False for a file that was copied row by row, until its first start. */
export const hasCounts = (db: Database): boolean =>
  db.prepare("select 1 from sqlite_schema where type = 'table' and name = 'tallies'").get() !== undefined

/**
 * Starts counting with the present rows, and drops their second copies: `copyUncopiedRows` writes them again. Must run
 * in a transaction.
 */
export function countAll(db: Database): void {
  db.exec(`${TABLES}; delete from copies; delete from packs`)
  for (const table of ROW_COUNT_ONLY)
    db.exec(`insert into tallies select '${table}', count(*), 0, 0, 0, 1 from ${table}`)
  for (const counted of countedTables(db)) countTable(db, counted)
}

/** The triggers are temporary, so each connection creates them. Lists have their own. */
export function createTriggers(db: Database): void {
  for (const table of ROW_COUNT_ONLY) db.exec(rowCountTriggersSql(table))
  for (const counted of FIXED_TABLES) db.exec(tallyTriggersSql(counted))
}

export const countNewList = (db: Database, list: string): void => countTable(db, tableOfList(list))

/** Called before the first write to a list: most lists don't change before the first sale. */
export const createListTriggers = (db: Database, list: string): void => db.exec(tallyTriggersSql(tableOfList(list)))

// ---------- comparing ----------

interface Count {
  rows: number
  sum: number
}
export const NO_ROWS: Count = { rows: 0, sum: 0 }
export const addSums = (a: number, b: number) => (a + b) % (MAX_UINT32 + 1)
export const addRow = ({ rows, sum }: Count, row: Record<string, unknown>): Count => ({
  rows: rows + 1,
  sum: addSums(sum, Number(row.sum)),
})

/** `past` is the checksum of the first `old` rows, `sum` that of the others. */
interface Tally extends Count {
  old: number
  past: number
  /** 1 if all of its rows have a second copy. */
  copied: number
}

/** Undefined if the file was never opened by a server, or the counts are damaged. */
export function storedTally(db: Database, table: string): Tally | undefined {
  try {
    return db.prepare('select * from tallies where name = ?').get(table) as Tally | undefined
  } catch {
    return undefined
  }
}

const formatCount = ({ rows, sum }: Count) => `${rows} rows, ${sum}`

/** The rows that the table has now, as text to compare with `storedTotal`. Undefined if the table can't be read. */
export function currentTotal(db: Database, table: string): string | undefined {
  try {
    return formatCount(db.prepare(`select count(*) rows, ${SUM_SQL} sum from ${table}`).get())
  } catch {
    return undefined
  }
}
export const storedTotal = ({ rows, sum, past }: Tally): string => formatCount({ rows, sum: addSums(sum, past) })

/** Throws if rows are missing or outdated. The first `skippedRows` are old and weren't read. */
export function assertCounted(db: Database, table: string, found: Count, skippedRows = 0): void {
  const { rows, sum, old } = storedTally(db, table) ?? { ...NO_ROWS, old: 0 }
  if (found.rows + skippedRows !== rows || found.sum !== sum || skippedRows !== old) {
    throw new DamagedRowError(`${table} lacks something that was written`)
  }
}
