import { statfsSync, statSync } from 'node:fs'
import { deflateSync, inflateSync } from 'node:zlib'
import { type CountedTable, countedTables } from './counts.ts'
import { readBatches } from './damage.ts'
import { DamagedRowError } from './file-errors.ts'
import type { Database } from './shop-file.ts'

/**
 * Keeps a second copy of each row but the journal's, which triggers write (`counts.ts`). Damaged rows are restored from
 * it in seconds. The journal could rebuild the shop too, but that takes minutes, and it may be damaged itself: sales
 * since the last backup would then be lost.
 */

/** `row` is null if the row was deleted. */
type Copy = readonly [table: string, key: string | number, row: string | null]
type RunTransaction = (work: () => void) => void

/** Packs of this size compress to a tenth. */
const MIN_PACKED_ROWS = 500
const MAX_PACKED_ROWS = 2_000

const toCopy = ({ name, key, row }: Record<string, unknown>) => [name, key, row] as Copy

function createPacker(db: Database) {
  const add = db.prepare('insert into packs (rows) values (?)')
  return (rows: readonly Copy[]) => void add.run(deflateSync(JSON.stringify(rows), { level: 3 }))
}

/** Moves single copies into compressed packs. */
export function packCopies(db: Database, inTransaction: RunTransaction): void {
  const addPack = createPacker(db)
  const selectNext = db.prepare(`select * from copies order by id limit ${MAX_PACKED_ROWS}`)
  const deleteCopies = db.prepare('delete from copies where id <= ?')
  for (let rows = selectNext.all(); rows.length >= MIN_PACKED_ROWS; rows = selectNext.all()) {
    // A page that the disk didn't renew may lead to later copies first. They would be packed again and again.
    if (Number(rows[0]?.id) > Number(rows.at(-1)?.id)) return
    const latest = new Map(rows.map((row) => [`${row.name} ${row.key}`, toCopy(row)]))
    inTransaction(() => {
      addPack([...latest.values()])
      deleteCopies.run(rows.at(-1)?.id)
    })
  }
}

/** True if another copy of the file would fit. On a nearly full disk, the space left is for new sales. */
function hasDiskSpace(db: Database): boolean {
  const path = db.location() ?? ''
  const { bavail, bsize } = statfsSync(path)
  return bavail * bsize > statSync(path).size
}

/** Adds the second copies that are missing after a repair, in batches. Does nothing on a nearly full disk. */
export function* copyUncopiedRows(db: Database, inTransaction: RunTransaction): Generator<void> {
  const addPack = createPacker(db)
  const uncopied = db.prepare("select name from tallies where not copied and name <> 'journal'").all()
  if (!uncopied.length || !hasDiskSpace(db)) return
  const isUncopied = ({ table }: CountedTable) => uncopied.some(({ name }) => name === table)
  for (const { table, key } of countedTables(db).filter(isUncopied)) {
    for (const rows of readBatches(db, table, `, ${key} key, row`)) {
      inTransaction(() => addPack(rows.map(({ key, row }) => [table, key, row])))
      yield
    }
    inTransaction(() => void db.prepare('update tallies set copied = 1 where name = ?').run(table))
  }
}

function unpackCopies(packed: Uint8Array): Copy[] {
  try {
    return JSON.parse(String(inflateSync(packed)))
  } catch (error) {
    throw new DamagedRowError(`packs: ${(error as Error).message}`)
  }
}

/** Yields the copies of a table in the order of writing. The last one of each row counts. */
export function* readCopies(db: Database, table: string): Generator<Copy> {
  const selectPack = db.prepare('select rows from packs where id = ?')
  for (const { id } of db.prepare('select id from packs order by id').all()) {
    yield* unpackCopies(selectPack.get(id)?.rows).filter(([name]) => name === table)
  }
  for (const row of db.prepare('select * from copies where name = ? order by id').iterate(table)) yield toCopy(row)
}
