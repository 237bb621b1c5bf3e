import {
  closeSync,
  fstatSync,
  fsyncSync,
  ftruncateSync,
  linkSync,
  mkdirSync,
  openSync,
  readFileSync,
  readSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
  writeSync,
} from 'node:fs'
import { uptime } from 'node:os'
import { dirname, resolve } from 'node:path'
import type { JournalRow } from './records.ts'

/** A place between two lines of a journal. */
export interface Mark {
  bytes: number
  line: number
  /** The end of the line before it, to tell this journal from another. */
  after: string
}

export interface Journal {
  /** Read anew each time: years of them never stand in memory. */
  readonly rows: Iterable<JournalRow>
  /** The row is safe from the end of this program on; `flush` makes it safe from a power cut. */
  append(row: JournalRow): void
  flush(): void
}

export interface FileJournal extends Journal {
  readonly name: string
  after(mark: Mark): Iterable<JournalRow>
  /** The end, once it was read. */
  mark(): Mark
  /** Whether it still holds what it held up to that place. */
  holds(mark: Mark): boolean
  /** Goes on without some lines, and gives the name of the copy that keeps them all. */
  leaveOut(lines: readonly number[]): string
}

export function memoryJournal(rows: JournalRow[] = []): Journal & { readonly rows: readonly JournalRow[] } {
  return { rows, append: (row) => void rows.push(structuredClone(row)), flush: () => undefined }
}

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}

function bootId(): string {
  try {
    return readFileSync('/proc/sys/kernel/random/boot_id', 'utf8').trim()
  } catch {
    return ''
  }
}

/** After a power cut another program may have the number of the server that wrote the lock. */
function isFromBefore(lock: string, boot: string | undefined): boolean {
  const now = bootId()
  return boot && now ? boot !== now : Date.now() - statSync(lock).mtimeMs > 1_000 * (uptime() + A_MINUTE)
}

const A_MINUTE = 60
const locks = new Set<string>()

/** Two servers on one journal would each miss what the other accepts. */
function claim(lock: string): void {
  try {
    const [pid, boot] = readFileSync(lock, 'utf8').split(' ')
    const holder = Number(pid)
    if (holder !== process.pid && isRunning(holder) && !isFromBefore(lock, boot)) {
      throw new Error(`Another shop server (process ${holder}) uses this journal. If none runs, delete ${lock}`)
    }
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
  }
  try {
    writeFileSync(lock, [process.pid, bootId()].join(' '))
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOSPC') throw error
    throw new Error(`The disk that holds ${dirname(lock)} is full. Make room there, and start again: nothing is lost`)
  }
  if (!locks.size) {
    process.once('exit', () => {
      for (const name of locks) rmSync(name, { force: true })
    })
  }
  locks.add(lock)
}

const CHUNK = 4_194_304
const NEWLINE = 10
/** The end of the line before a mark: with its place it tells one journal from another. */
const COMPARED = 200

/** The lines of a file, without those ends; what stands behind the last end is none. */
function* linesOf(file: number, from = 0): Generator<Buffer> {
  let rest = Buffer.alloc(0)
  for (let at = from; ; ) {
    const chunk = Buffer.allocUnsafe(CHUNK)
    const size = readSync(file, chunk, 0, CHUNK, at)
    if (!size) return
    at += size
    const bytes = rest.length ? Buffer.concat([rest, chunk.subarray(0, size)]) : chunk.subarray(0, size)
    let start = 0
    for (let end = bytes.indexOf(NEWLINE); end >= 0; end = bytes.indexOf(NEWLINE, start)) {
      yield bytes.subarray(start, end)
      start = end + 1
    }
    rest = bytes.subarray(start)
  }
}

function rowOf(line: Buffer): JournalRow {
  try {
    const row = JSON.parse(line.toString())
    if (typeof row?.kind === 'string') return row
  } catch {
    // Told to whoever needs this row.
  }
  return { kind: 'damaged' }
}

/** A last line without its end was cut off by a crash, before anybody was told that it is safe. */
function cutOff(file: number): number {
  const { size } = fstatSync(file)
  const chunk = Buffer.allocUnsafe(CHUNK)
  for (let end = size; end > 0; ) {
    const from = Math.max(0, end - CHUNK)
    const last = chunk.subarray(0, readSync(file, chunk, 0, end - from, from)).lastIndexOf(NEWLINE)
    if (last < 0) end = from
    else {
      if (from + last + 1 < size) ftruncateSync(file, from + last + 1)
      return from + last + 1
    }
  }
  ftruncateSync(file, 0)
  return 0
}

export function fileJournal(path: string): FileJournal {
  mkdirSync(dirname(path), { recursive: true })
  claim(`${path}.lock`)
  let file = openSync(path, 'a+', 0o600)
  let size = cutOff(file)
  let lines = 0

  /** The last bytes before a place. */
  function before(place: number): string {
    const bytes = Buffer.allocUnsafe(Math.min(place, COMPARED))
    readSync(file, bytes, 0, bytes.length, place - bytes.length)
    return bytes.toString('base64')
  }

  function leaveOut(gone: readonly number[]): string {
    const [kept, next] = [`${path}.${new Date().toISOString().replaceAll(':', '-')}`, `${path}.next`]
    const target = openSync(next, 'w', 0o600)
    const left = new Set(gone)
    let number = 0
    for (const line of linesOf(file)) {
      number += 1
      if (!left.has(number)) writeFileSync(target, Buffer.concat([line, Buffer.from([NEWLINE])]))
    }
    fsyncSync(target)
    closeSync(target)
    linkSync(path, kept)
    renameSync(next, path)
    closeSync(file)
    file = openSync(path, 'a+', 0o600)
    size = fstatSync(file).size
    lines -= left.size
    return kept
  }

  function* read(from = { bytes: 0, line: 0 }): Generator<JournalRow> {
    lines = from.line
    for (const line of linesOf(file, from.bytes)) {
      lines += 1
      yield rowOf(line)
    }
  }

  return {
    name: resolve(path),
    get rows() {
      return read()
    },
    after: read,
    mark: () => ({ bytes: size, line: lines, after: before(size) }),
    holds: ({ bytes, after }) => bytes <= size && before(bytes) === after,
    append(row) {
      const line = Buffer.from(`${JSON.stringify(row)}\n`)
      try {
        for (let written = 0; written < line.length; ) written += writeSync(file, line, written)
      } catch (error) {
        // The disk is full: half a line would spoil the next one, and with it the whole journal.
        ftruncateSync(file, size)
        throw error
      }
      size += line.length
      lines += 1
    },
    flush: () => fsyncSync(file),
    leaveOut,
  }
}
