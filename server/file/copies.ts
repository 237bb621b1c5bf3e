import { statfsSync, statSync } from 'node:fs'
import { deflateSync, inflateSync } from 'node:zlib'
import { type CountedTable, countedTables } from './counts.ts'
import type { Database } from './shop-file.ts'

/**
 * The second copy of each row, which the database notes as it is written (`counts.ts`): what a disk damaged is there again in
 * seconds, and exactly as it was. The journal could make the shop anew, but not what a second fault takes from the journal
 * itself: until the next backup, those sales would be gone.
 */

/** A row as it was written; one without a text is no more. */
type Copy = readonly [table: string, key: string | number, row: string | null]
type InOne = (work: () => void) => void

/** So many are worth being put together, where they shrink to a tenth. */
const FEWEST = 500
const MOST = 2_000

const copyOf = ({ name, key, row }: Record<string, unknown>) => [name, key, row] as Copy

function packer(db: Database) {
  const add = db.prepare('insert into packs (rows) values (?)')
  return (rows: readonly Copy[]) => void add.run(deflateSync(JSON.stringify(rows), { level: 3 }))
}

/** Puts together what was noted row by row. */
export function packCopies(db: Database, inOne: InOne): void {
  const add = packer(db)
  const next = db.prepare(`select * from copies order by id limit ${MOST}`)
  const forget = db.prepare('delete from copies where id <= ?')
  for (let rows = next.all(); rows.length >= FEWEST; rows = next.all()) {
    const last = new Map(rows.map((row) => [`${row.name} ${row.key}`, copyOf(row)]))
    inOne(() => {
      add([...last.values()])
      forget.run(rows.at(-1)?.id)
    })
  }
}

/** A disk that is nearly full needs what is left for what the shop sells. */
function hasRoom(db: Database): boolean {
  const path = db.location() ?? ''
  const { bavail, bsize } = statfsSync(path)
  return bavail * bsize > statSync(path).size
}

/** Copies what a repair wrote once only, some rows at a time. */
export function* copyOlder(db: Database, inOne: InOne): Generator<void> {
  const add = packer(db)
  const due = db.prepare("select name from tallies where not copied and name <> 'journal'").all()
  if (!due.length || !hasRoom(db)) return
  const isDue = ({ table }: CountedTable) => due.some(({ name }) => name === table)
  for (const { table, key } of countedTables(db).filter(isDue)) {
    const next = db.prepare(
      `select rowid place, ${key} key, row from ${table} where rowid > ? order by rowid limit ${FEWEST}`,
    )
    for (let rows = next.all(-1); rows.length; rows = next.all(rows.at(-1)?.place)) {
      inOne(() => add(rows.map(({ key, row }) => [table, key, row])))
      yield
    }
    inOne(() => void db.prepare('update tallies set copied = 1 where name = ?').run(table))
  }
}

/** All that was noted of a table, in its order: the last of each row counts. */
export function* copiesOf(db: Database, table: string): Generator<Copy> {
  const packOf = db.prepare('select rows from packs where id = ?')
  for (const { id } of db.prepare('select id from packs order by id').all()) {
    const rows = JSON.parse(String(inflateSync(packOf.get(id)?.rows))) as Copy[]
    yield* rows.filter(([name]) => name === table)
  }
  for (const row of db.prepare('select * from copies where name = ? order by id').iterate(table)) yield copyOf(row)
}
