import { isEqualJson } from '../../../shared/core/json.ts'
import { startSteps } from '../steps.ts'

/** A workspace stored in pieces, so that a sale writes the few rows it made, and not the months before them. */

/** Names down to a member, and for a piece of a list the place of its first row. */
export type Path = Array<string | number>

/** What the pieces are written to. Each is JSON text, which a browser reads back much faster than records. */
export interface PieceStore {
  put(text: string, path: Path): unknown
  delete(path: Path): unknown
}

/** Rows of one piece: many where nothing changes any more, few at the end of a list, where the next ones come. */
const SETTLED = 256
const RECENT = 16

/** Records of which each member is a piece of its own. */
const SPLIT: readonly string[] = ['[]', '["state"]', '["recent"]', '["held"]', '["catalogSnapshots"]']

type List = readonly unknown[] | undefined

/** Where each piece of a list begins and ends; an empty list has one too. */
function spans(list: List): Map<number, number> {
  const ends = new Map<number, number>()
  if (!list) return ends
  const settled = list.length - (list.length % SETTLED)
  for (let at = 0; at < settled; at += SETTLED) ends.set(at, at + SETTLED)
  for (let at = settled; at < list.length || at === 0; at += RECENT) ends.set(at, Math.min(at + RECENT, list.length))
  return ends
}

function writeList(store: PieceStore, path: Path, next: List, known: List): void {
  const [before, after] = [spans(known), spans(next)]
  for (const at of before.keys()) if (!after.has(at)) store.delete([...path, at])
  for (const [at, end] of after) {
    const rows = next?.slice(at, end) ?? []
    // Rows are replaced, never edited, so the same row holds what is stored.
    if (before.get(at) === end && rows.every((row, index) => row === known?.[at + index])) continue
    store.put(JSON.stringify(rows), [...path, at])
  }
}

/** Writes what differs from what is stored; `undefined` is what isn't there. */
export function writePieces(store: PieceStore, next: unknown, known?: unknown, path: Path = []): void {
  if (next === known) return
  const [list, storedList] = [next, known].map((value) => (Array.isArray(value) ? value : undefined))
  writeList(store, path, list, storedList)
  const [value, stored] = [list ? undefined : next, storedList ? undefined : known]
  if (SPLIT.includes(JSON.stringify(path))) {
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
/** Reads one piece, whatever became of it. */
type ReadPiece = (text: string, path: Path) => unknown

interface Stored {
  texts: readonly string[]
  read: (text: string) => Row
}

/** The stored pieces of lists that nobody has asked for yet. */
const unread = new WeakMap<object, Map<string, Stored>>()

/** A list that is read when somebody first asks for it: the till opens before. */
function setLater(record: Record<string, unknown>, name: string, { texts, read }: Stored): void {
  const become = (value: unknown) => {
    unread.get(record)?.delete(name)
    Object.defineProperty(record, name, { value, writable: true })
  }
  unread.set(record, (unread.get(record) ?? new Map()).set(name, { texts, read }))
  Object.defineProperty(record, name, {
    configurable: true,
    enumerable: true,
    get() {
      const rows = texts.flatMap(read)
      become(rows)
      return rows
    },
    set: become,
  })
}

/** Reads such lists before they are asked for, in short steps: months of receipts at once would hold up whoever types. */
export async function readAhead(record: object): Promise<void> {
  const due = startSteps()
  for (const [name, stored] of [...(unread.get(record) ?? [])]) {
    const rows: unknown[] = []
    for (const text of stored.texts) {
      for (const row of stored.read(text)) rows.push(row)
      await due()
    }
    // Somebody may have asked for it, or replaced it, meanwhile.
    if (unread.get(record)?.get(name) === stored) (record as Record<string, unknown>)[name] = rows
  }
}

/** What the pieces hold, given in the order of their paths. */
export function readPieces(
  pieces: Iterable<readonly [Path, string]>,
  read: ReadPiece = (text) => JSON.parse(text),
): Record<string, unknown> {
  const whole: Record<string, unknown> = {}
  let texts: string[] = []
  for (const [path, text] of pieces) {
    const names = path.filter((name) => typeof name === 'string')
    const last = names.pop() ?? ''
    let record = whole
    for (const name of names) {
      record[name] ??= {}
      record = record[name] as Record<string, unknown>
    }
    const from = path.at(-1)
    if (typeof from === 'string') {
      const value = read(text, path)
      if (value !== undefined) record[last] = value
    } else if (from) texts.push(text)
    else {
      texts = [text]
      setLater(record, last, { texts, read: (piece) => (read(piece, path) ?? []) as Row })
    }
  }
  return whole
}
