import { closeSync, fstatSync, openSync, readSync } from 'node:fs'
import { rowOf } from '../journal.ts'
import type { JournalRow } from '../records.ts'

const CHUNK = 4_194_304
const NEWLINE = 10

/**
 * The journal of a shop as earlier versions kept it, a row a line: years of photos never stand in memory at once. What stands
 * behind the last end of a line was never safe.
 */
export function* earlierJournal(path: string, onRead: (share: number) => void): Generator<JournalRow> {
  const file = openSync(path, 'r')
  try {
    const { size } = fstatSync(file)
    let rest = Buffer.alloc(0)
    for (let at = 0; at < size; ) {
      const chunk = Buffer.allocUnsafe(CHUNK)
      const read = readSync(file, chunk, 0, CHUNK, at)
      at += read
      const bytes = Buffer.concat([rest, chunk.subarray(0, read)])
      let start = 0
      for (let end = bytes.indexOf(NEWLINE); end >= 0; end = bytes.indexOf(NEWLINE, start)) {
        onRead((at - bytes.length + end) / size)
        yield rowOf(bytes.toString('utf8', start, end))
        start = end + 1
      }
      rest = bytes.subarray(start)
    }
  } finally {
    closeSync(file)
  }
}
