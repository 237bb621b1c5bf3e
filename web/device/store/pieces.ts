import { isEqualJson } from '../../../shared/core/json.ts'
import { startSteps } from '../steps.ts'

/** Stores a workspace in pieces, so that a sale only writes its own rows, and not months of receipts. */

/** The names that lead to a member. A piece of a list also has the index of its first row. */
export type Path = Array<string | number>

/** Pieces are JSON text, which browsers read much faster than objects. */
export interface PieceStore {
  put(text: string, path: Path): unknown
  delete(path: Path): unknown
}

/** Pieces are small only at the end of a list, where new rows are added. */
const SETTLED_PIECE_ROWS = 256
const RECENT_PIECE_ROWS = 16

/** Paths of records whose members are separate pieces. */
const SPLIT_RECORDS: readonly string[] = ['[]', '["state"]', '["recent"]', '["held"]', '["catalogSnapshots"]']

type List = readonly unknown[] | undefined

/** The end of each piece by its start. An empty list also has one. */
function spans(list: List): Map<number, number> {
  const ends = new Map<number, number>()
  if (!list) return ends
  const settled = list.length - (list.length % SETTLED_PIECE_ROWS)
  for (let start = 0; start < settled; start += SETTLED_PIECE_ROWS) ends.set(start, start + SETTLED_PIECE_ROWS)
  for (let start = settled; start < list.length || start === 0; start += RECENT_PIECE_ROWS)
    ends.set(start, Math.min(start + RECENT_PIECE_ROWS, list.length))
  return ends
}

function writeList(store: PieceStore, path: Path, next: List, stored: List): void {
  const [previousEnds, nextEnds] = [spans(stored), spans(next)]
  for (const start of previousEnds.keys()) if (!nextEnds.has(start)) store.delete([...path, start])
  for (const [start, end] of nextEnds) {
    const rows = next?.slice(start, end) ?? []
    // Rows are never edited, so an identical object is stored already.
    if (previousEnds.get(start) === end && rows.every((row, index) => row === stored?.[start + index])) continue
    store.put(JSON.stringify(rows), [...path, start])
  }
}

/**
 * Writes the differences between `next` and `previous`, which must be what is stored. Undefined stands for a missing
 * value.
 */
export function writePieces(store: PieceStore, next: unknown, previous?: unknown, path: Path = []): void {
  if (next === previous) return
  const [list, storedList] = [next, previous].map((value) => (Array.isArray(value) ? value : undefined))
  writeList(store, path, list, storedList)
  const [value, stored] = [list ? undefined : next, storedList ? undefined : previous]
  if (SPLIT_RECORDS.includes(JSON.stringify(path))) {
    const [members, storedMembers] = [value, stored].map((record) => (record ?? {}) as Record<string, unknown>)
    for (const name of Object.keys({ ...storedMembers, ...members })) {
      writePieces(store, members?.[name], storedMembers?.[name], [...path, name])
    }
  } else if (!isEqualJson(value, stored)) {
    if (value === undefined) store.delete(path)
    else store.put(JSON.stringify(value), path)
  }
}

type Row = readonly unknown[]
/** Returns undefined if the piece can't be read. */
type ReadPiece = (text: string, path: Path) => unknown

interface StoredList {
  texts: readonly string[]
  read: (text: string) => Row
}

/** Pieces of lists that weren't read yet, by record and name. */
const unreadLists = new WeakMap<object, Map<string, StoredList>>()

/** Parses a list on its first use, so that the till opens sooner. */
function defineLazyList(record: Record<string, unknown>, name: string, { texts, read }: StoredList): void {
  const setValue = (value: unknown) => {
    unreadLists.get(record)?.delete(name)
    Object.defineProperty(record, name, { value, writable: true })
  }
  unreadLists.set(record, (unreadLists.get(record) ?? new Map()).set(name, { texts, read }))
  Object.defineProperty(record, name, {
    configurable: true,
    enumerable: true,
    get() {
      const rows = texts.flatMap(read)
      setValue(rows)
      return rows
    },
    set: setValue,
  })
}

/** Parses these lists in short steps ahead of their use: months of receipts at once would block typing. */
export async function readAhead(record: object): Promise<void> {
  const pauseIfDue = startSteps()
  for (const [name, stored] of [...(unreadLists.get(record) ?? [])]) {
    const rows: unknown[] = []
    for (const text of stored.texts) {
      for (const row of stored.read(text)) rows.push(row)
      await pauseIfDue()
    }
    // The list may have been read or replaced meanwhile.
    if (unreadLists.get(record)?.get(name) === stored) (record as Record<string, unknown>)[name] = rows
  }
}

/** Expects the pieces in the order of their paths. */
export function readPieces(
  pieces: Iterable<readonly [Path, string]>,
  read: ReadPiece = (text) => JSON.parse(text),
): Record<string, unknown> {
  const result: Record<string, unknown> = {}
  let texts: string[] = []
  for (const [path, text] of pieces) {
    const names = path.filter((name) => typeof name === 'string')
    const memberName = names.pop() ?? ''
    let record = result
    for (const name of names) {
      record[name] ??= {}
      record = record[name] as Record<string, unknown>
    }
    const end = path.at(-1)
    if (typeof end === 'string') {
      const value = read(text, path)
      if (value !== undefined) record[memberName] = value
    } else if (end) texts.push(text)
    else {
      texts = [text]
      defineLazyList(record, memberName, { texts, read: (piece) => (read(piece, path) ?? []) as Row })
    }
  }
  return result
}
