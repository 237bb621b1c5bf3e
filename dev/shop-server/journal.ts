import {
  closeSync,
  fsyncSync,
  ftruncateSync,
  mkdirSync,
  openSync,
  readFileSync,
  rmSync,
  writeFileSync,
  writeSync,
} from 'node:fs'
import { dirname } from 'node:path'
import type { JournalRow } from './records.ts'

export interface Journal {
  readonly rows: readonly JournalRow[]
  /** The row is safe from the end of this program on; `flush` makes it safe from a power cut. */
  append(row: JournalRow): void
  flush(): void
}

export function memoryJournal(rows: JournalRow[] = []): Journal {
  return { rows, append: (row) => rows.push(structuredClone(row)), flush: () => undefined }
}

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}

/** Two servers on one journal would each miss what the other accepts. */
function claim(lock: string): void {
  try {
    const holder = Number(readFileSync(lock, 'utf8'))
    if (holder !== process.pid && isRunning(holder)) {
      throw new Error(`Another shop server (process ${holder}) uses this journal. If none runs, delete ${lock}`)
    }
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
  }
  writeFileSync(lock, String(process.pid))
  process.once('exit', () => rmSync(lock, { force: true }))
}

export function fileJournal(path: string): Journal {
  mkdirSync(dirname(path), { recursive: true })
  claim(`${path}.lock`)
  const file = openSync(path, 'a+', 0o600)
  const bytes = readFileSync(file)
  // A last line without its end was cut off by a crash, before anybody was told that it is safe.
  const whole = bytes.lastIndexOf('\n') + 1
  if (whole < bytes.length) ftruncateSync(file, whole)
  const lines = bytes.subarray(0, whole).toString().split('\n').filter(Boolean)
  let size = whole
  process.once('exit', () => closeSync(file))
  return {
    rows: lines.map((line) => JSON.parse(line)),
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
    },
    flush: () => fsyncSync(file),
  }
}
