import { createHash } from 'node:crypto'
import {
  closeSync,
  existsSync,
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
import { inSteps } from '../../web/device/steps.ts'
import type { JournalRow } from './records.ts'
import { syncFolder } from './replace-file.ts'

/** A place between two lines of a journal. */
export interface Mark {
  bytes: number
  line: number
  /** The end of what stands before it: it tells this journal from another, and holds what a copy of it may lack. */
  after: string
  /** What was written before it, block by block, to notice what a disk has made of that since. */
  sums?: string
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
  /** Where to go on after a mark whose place it lost: with the last lines that the mark knows, or where some before it are gone. */
  recover(mark: Mark): Mark | undefined
  /** Reads again, in short steps, what stands before the last mark, and names the lines that were damaged since. */
  damaged(): Promise<string[]>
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
function assertFree(lock: string): void {
  try {
    const [pid, boot] = readFileSync(lock, 'utf8').split(' ')
    const holder = Number(pid)
    // On a full disk it names nobody.
    if (holder && holder !== process.pid && isRunning(holder) && !isFromBefore(lock, boot)) {
      throw new Error(`Another shop server (process ${holder}) uses this journal. If none runs, delete ${lock}`)
    }
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
  }
}

/** What people do about a folder that takes nothing. */
const REMEDIES: Readonly<Record<string, string>> = {
  ENOSPC: 'is on a full disk. Make room there',
  EROFS: 'is on a disk that can only be read. Let this program write there',
  EACCES: 'belongs to somebody else. Let this program write there',
}

function claim(lock: string): void {
  assertFree(lock)
  const own = [process.pid, bootId()].join(' ')
  writeFileSync(lock, own)
  if (!locks.size) {
    process.once('exit', () => {
      // One that started at the same instant may have it.
      for (const name of locks) if (existsSync(name) && readFileSync(name, 'utf8') === own) rmSync(name)
    })
  }
  locks.add(lock)
}

function openAlone(path: string): number {
  const folder = dirname(path)
  try {
    mkdirSync(folder, { recursive: true })
    claim(`${path}.lock`)
    return openSync(path, 'a+', 0o600)
  } catch (error) {
    const remedy = REMEDIES[(error as NodeJS.ErrnoException).code ?? '']
    throw remedy ? new Error(`${folder} ${remedy}, and start again: nothing is lost`) : error
  }
}

const CHUNK = 4_194_304
const NEWLINE = 10
/** The last bytes before a mark: with their place they tell one journal from another. */
const COMPARED = 200
/** What a busy shop writes in an hour: a backup of its folder may take that long. */
const MOST_MISSED = 262_144
const BLOCK = 16_384
/** Letters of each sum. */
const SUM = 6

/** Lines that stand one after the other, and where. */
interface Stretch {
  from: number
  to: number
  first: number
  last: number
}

const sumOf = (block: Buffer) => createHash('md5').update(block).digest('base64').slice(0, SUM)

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
  let file = openAlone(path)
  let size = cutOff(file)
  let lines = 0
  /** How much of it a power cut leaves. */
  let safe = -1
  /** What the state beside it covers: no start reads that again. */
  let covered: Pick<Mark, 'bytes' | 'sums'> = { bytes: 0 }
  /** Of whole blocks, from the first one on; nothing until a journal of years was read for them. */
  let sums: string | undefined = ''

  function part(from: number, to: number): Buffer {
    const bytes = Buffer.allocUnsafe(Math.max(0, to - from))
    return bytes.subarray(0, readSync(file, bytes, 0, bytes.length, from))
  }

  /** A server on another machine, or one that started at the same instant, shows by what it writes. */
  function assertAlone(): void {
    if (safe < 0) assertFree(`${path}.lock`)
    const found = fstatSync(file).size
    if (found > size) throw new Error(`Another shop server writes ${path}. Stop one of them`)
    size = found
  }

  function write(bytes: Buffer): void {
    assertAlone()
    try {
      for (let written = 0; written < bytes.length; ) written += writeSync(file, bytes, written)
    } catch (error) {
      // The disk is full: half a line would spoil the next one, and with it the whole journal.
      ftruncateSync(file, size)
      throw error
    }
    size += bytes.length
  }

  function flush(): void {
    assertAlone()
    if (safe === size) return
    try {
      fsyncSync(file)
    } catch (error) {
      // The system forgets what a disk didn't take, and would tell next time that all is well.
      const again = openSync(path, 'r+')
      if (safe >= 0) writeSync(again, part(safe, size), 0, size - safe, safe)
      closeSync(again)
      throw error
    }
    safe = size
  }

  function holds({ bytes, after }: Mark): boolean {
    const end = Buffer.from(after, 'base64').subarray(-COMPARED)
    return bytes <= size && part(bytes - end.length, bytes).equals(end)
  }

  function recover(mark: Mark): Mark | undefined {
    const end = Buffer.from(mark.after, 'base64')
    const known = size - (mark.bytes - end.length)
    if (known >= COMPARED && known < end.length && part(size - known, size).equals(end.subarray(0, known))) {
      write(end.subarray(known))
      return mark
    }
    const last = part(Math.max(0, size - CHUNK), size)
    const place = last.lastIndexOf(end.subarray(-COMPARED))
    if (place < 0 || end.length < COMPARED) return undefined
    const bytes = size - last.length + place + COMPARED
    let [at, line] = [0, 0]
    for (const text of linesOf(file)) {
      if (at >= bytes) break
      at += text.length + 1
      line += 1
    }
    return { ...mark, bytes, line }
  }

  function mark(): Mark {
    const after = part(Math.max(0, size - MOST_MISSED), size).toString('base64')
    if (sums === undefined) return { bytes: size, line: lines, after }
    let at = (sums.length / SUM) * BLOCK
    for (; at + BLOCK <= size; at += BLOCK) sums += sumOf(part(at, at + BLOCK))
    covered = { bytes: size, sums: sums + sumOf(part(at, size)) }
    return { line: lines, after, ...covered }
  }

  /** Of some lines those that can't be read, or all where nobody can tell which of them is another now. */
  function damagedOf({ from, to, first, last }: Stretch): string[] {
    const found: string[] = []
    let [at, line] = [from, first]
    for (const text of to - from < CHUNK ? linesOf(file, from) : []) {
      if (at >= to) break
      if (rowOf(text).kind === 'damaged') found.push(`${line}`)
      at += text.length + 1
      line += 1
    }
    return found.length ? found : [first === last ? `${first}` : `${first} to ${last}`]
  }

  async function damaged(): Promise<string[]> {
    const due = inSteps()
    const { bytes, sums: known } = covered
    const stretches: Stretch[] = []
    let [line, start, made] = [1, 0, '']
    for (let at = 0; at < bytes; at += BLOCK) {
      const block = part(at, Math.min(at + BLOCK, bytes))
      const [from, first, to] = [start, line, at + block.length]
      for (let end = block.indexOf(NEWLINE); end >= 0; end = block.indexOf(NEWLINE, end + 1)) {
        line += 1
        start = at + end + 1
      }
      const last = start < to ? line : line - 1
      const before = stretches.at(-1)
      const sum = sumOf(block)
      if (known && !known.startsWith(sum, made.length)) {
        if (before?.to === at) Object.assign(before, { to, last })
        else stretches.push({ from, to, first, last })
      }
      made += sum
      await due()
    }
    sums ??= made.slice(0, Math.floor(bytes / BLOCK) * SUM)
    return stretches.flatMap(damagedOf)
  }

  function leaveOut(gone: readonly number[]): string {
    const [kept, next] = [`${path}.${new Date().toISOString().replaceAll(':', '-')}`, `${path}.next`]
    const left = new Set(gone)
    try {
      const target = openSync(next, 'w', 0o600)
      let number = 0
      for (const line of linesOf(file)) {
        number += 1
        if (!left.has(number)) writeFileSync(target, Buffer.concat([line, Buffer.from([NEWLINE])]))
      }
      fsyncSync(target)
      closeSync(target)
    } catch (error) {
      // The journal needs what room a full disk still has.
      rmSync(next, { force: true })
      throw error
    }
    linkSync(path, kept)
    closeSync(file)
    renameSync(next, path)
    syncFolder(dirname(path))
    file = openSync(path, 'a+', 0o600)
    size = fstatSync(file).size
    lines -= left.size
    covered = { bytes: 0 }
    sums = ''
    return kept
  }

  function* read(from: Omit<Mark, 'after'> = { bytes: 0, line: 0, sums: '' }): Generator<JournalRow> {
    lines = from.line
    covered = from
    sums = from.sums?.slice(0, Math.floor(from.bytes / BLOCK) * SUM)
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
    mark,
    holds,
    recover,
    damaged,
    append(row) {
      write(Buffer.from(`${JSON.stringify(row)}\n`))
      lines += 1
    },
    flush,
    leaveOut,
  }
}
