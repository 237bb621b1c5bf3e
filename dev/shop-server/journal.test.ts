/*
 * Tests the journal against real files in a temporary folder of its own: rows are written, the
 * file or its lock is spoilt by hand, and the journal or a whole shop is opened again to see what
 * is left. `write` and `start` do the two ends in this process. `inProgram` runs a script in a
 * child process instead, so that replaced `fs` functions and a limit on file size touch no other
 * test. The helpers read `path` when they are called, since it is set anew before each test.
 */
import { spawnSync } from 'node:child_process'
import { appendFileSync, mkdtempSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { command, item } from '../../shared/testing/shop.ts'
import { fileJournal } from './journal.ts'
import type { JournalRow } from './records.ts'
import { openShop } from './shop.ts'

let folder = ''
let path = ''
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'journal-'))
  path = join(folder, 'shop.jsonl')
})
afterEach(() => rmSync(folder, { recursive: true }))

/**
 * The command's id comes from the item's, `new-tea` for `tea`, so rows for different items never
 * share one.
 */
const change = (id: string): JournalRow => ({
  kind: 'command',
  command: command('entity.upsert', item(id, 1_000), { id: `new-${id}`, entity: 'items' }),
})
const write = (...rows: JournalRow[]) => {
  const journal = fileJournal(path)
  for (const row of rows) journal.append(row)
}
const start = (leaveOutDamaged = false) => {
  const said: unknown[] = []
  const report = (text: unknown) => void said.push(text)
  const shop = openShop({ journal: fileJournal(path), mail: () => undefined, report, leaveOutDamaged })
  return { shop, said, items: shop.state.items.map(({ id }) => id) }
}

test('a line that a crash cut short is dropped, and the next one stands on its own', () => {
  write({ kind: 'shop', id: 'one' })
  // No newline ends this piece, which is what marks the row as unfinished.
  appendFileSync(path, '{"kind":"shop","i')
  const journal = fileJournal(path)
  expect([...journal.rows]).toEqual([{ kind: 'shop', id: 'one' }])
  journal.append({ kind: 'shop', id: 'two' })
  // The exact text matters: had the torn piece only been skipped, the second row would be glued to
  // it and be lost too.
  expect(readFileSync(path, 'utf8')).toBe('{"kind":"shop","id":"one"}\n{"kind":"shop","id":"two"}\n')
})

test('one server at a time writes a journal, and a power cut leaves none behind', () => {
  const lock = `${path}.lock`
  // The parent process surely lives while the test runs, so the lock names a running program.
  writeFileSync(lock, String(process.ppid))
  expect(() => fileJournal(path)).toThrow(`(process ${process.ppid}) uses this journal. If none runs, delete ${lock}`)
  // The machine has been started since.
  utimesSync(lock, 0, 0)
  expect([...fileJournal(path).rows]).toEqual([])
  // The disk was full when it was written.
  writeFileSync(lock, '')
  expect([...fileJournal(path).rows]).toEqual([])

  // Of two that started at the same instant, or on two machines, one goes on.
  const [one, other] = [fileJournal(path), fileJournal(path)]
  // Opening refused neither of them. Whoever appends first keeps the file, and the other's row
  // never reaches it.
  one.append({ kind: 'shop', id: 'one' })
  expect(() => other.append({ kind: 'shop', id: 'two' })).toThrow(`Another shop server writes ${path}`)
  expect([...fileJournal(path).rows]).toEqual([{ kind: 'shop', id: 'one' }])
})

test.runIf(process.platform === 'linux')('a disk that takes nothing is named, with what to do about it', () => {
  expect(() => fileJournal('/sys/shop.jsonl')).toThrow('/sys belongs to somebody else. Let this program write there')
})

test('a damaged line is named, and left out only where somebody says so', () => {
  write({ kind: 'shop', id: 'one' }, change('tea'), change('milk'), change('rice'))
  const whole = readFileSync(path, 'utf8')
  // The line keeps its newline but is no JSON any more, so only this row is lost and the rice
  // behind it still counts.
  writeFileSync(path, whole.replace('"milk"', '"mi\0k'))
  expect(() => start()).toThrow(`Line 3 of ${path} is of no use`)
  expect(() => start()).toThrow('npm start -- --leave-out-damaged')
  expect(readFileSync(path, 'utf8')).toContain('mi\0k')

  const { items, said } = start(true)
  expect(items).toEqual(['tea', 'rice'])
  const copy = /is in (.+)$/.exec(String(said.at(-1)))?.[1] ?? ''
  expect(readFileSync(copy, 'utf8')).toContain('mi\0k')
  // This start needs no leave: the damaged line went out of the journal itself and stands only in
  // the copy.
  expect(start().items).toEqual(['tea', 'rice'])
})

test('what no longer applies leaves nothing behind where the shop goes on without it', () => {
  // A sound row that can't be applied, since nothing in this journal makes an item `gone`.
  const sold = command('sale.complete', { lines: [{ itemId: 'gone', quantity: 1 }], payments: [] }, { id: 'sale' })
  write({ kind: 'shop', id: 'one' }, change('tea'), { kind: 'command', command: sold }, change('rice'))
  expect(() => start()).toThrow(`Line 3 of ${path} (sale.complete sale) is of no use`)
  expect(start(true).items).toEqual(['tea', 'rice'])
  expect(start().shop.accepted.has('sale')).toBe(false)
})

/** Runs a script with the journal in a program of its own. */
function inProgram(script: string, limit = 'unlimited'): string {
  const start = `
    import { runnerImport } from 'vite'
    const { module } = await runnerImport('./dev/shop-server/journal.ts')
    const journal = module.fileJournal(process.argv[1])`
  // The arguments after the command become `$0`, `$1` and `$2`, so the script needs no quoting.
  // `exec` puts Node in the shell's place, under the limit set just before.
  const run = `ulimit -f ${limit} && exec "$0" --input-type=module -e "$1" "$2"`
  return String(spawnSync('sh', ['-c', run, process.execPath, start + script, path]).stdout)
}

test('what a disk failed to take is written again before anybody hears that it is safe', () => {
  // `writeSync` is replaced only after the append, so `written` shows what the flushes wrote.
  // `syncBuiltinESMExports` carries the replacements to modules that import these functions by
  // name.
  const said = inProgram(`
    import fs from 'node:fs'
    import { syncBuiltinESMExports } from 'node:module'
    const { fsyncSync } = fs
    journal.flush()
    journal.append({ kind: 'shop', id: 'one' })
    fs.fsyncSync = () => {
      fs.fsyncSync = fsyncSync
      syncBuiltinESMExports()
      throw new Error('EIO')
    }
    const written = []
    const { writeSync } = fs
    fs.writeSync = (...given) => written.push(String(given[1])) && writeSync(...given)
    syncBuiltinESMExports()
    try { journal.flush() } catch {}
    journal.flush()
    console.log(written.join())`)
  // The row was written once more. Calling fsync again wouldn't do, as it can succeed after the
  // system has given up the data.
  expect(said.trim()).toBe('{"kind":"shop","id":"one"}')
  expect([...fileJournal(path).rows]).toEqual([{ kind: 'shop', id: 'one' }])
})

test('a full disk refuses the row that it has no room for, and keeps those before it whole', () => {
  // Without a handler SIGXFSZ would end the process; with one, the write raises an error as on a
  // full disk. `count` grows only after an append succeeded.
  const script = `
    process.on('SIGXFSZ', () => undefined)
    let count = 0
    try { for (; count < 1e4; count++) journal.append({ kind: 'shop', id: String(count).padStart(99, '0') }) } catch {}
    console.log(count)`
  // A row takes 123 bytes with its newline, so 16 blocks of 512 bytes have room for 66.
  const written = Number(inProgram(script, '16'))
  const rows = [...fileJournal(path).rows]
  expect(rows).toHaveLength(written)
  expect(written).toBeGreaterThan(10)
  expect(written).toBeLessThan(1e4)
  expect(rows.at(-1)).toMatchObject({ kind: 'shop' })
})
