/*
 * Each round lets a child process sell into one shop file, stops it with a signal, and checks that
 * the ids it printed are in the file. A copy made halfway and, after a SIGKILL, the file without
 * its log are checked too. Rounds after the first then damage one page and check once more. The
 * file and `confirmed` carry over, so later rounds sell on a file that was damaged before, and
 * look for the sales of all earlier rounds.
 */
import { spawn } from 'node:child_process'
import { copyFileSync, existsSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { expect, onTestFinished, test } from 'vitest'
import { dice } from '../../shared/testing/random-day.ts'
import { openShopFile } from '../opened-shop.ts'
import { backUp } from './backup.ts'

/** Kills a server repeatedly while it sells, on a disk that loses data. */

const KILLS = Number(process.env.KILLS ?? 2)
const SEED = Number(process.env.SEED ?? 1)
const PAGE = 8_192

const SELL = `
  const { runnerImport } = await import('vite')
  const { module } = await runnerImport('./server/file/test-sales.ts')
  await module.sellWithoutEnd(...process.argv.slice(1))`

/** Sells until `count` sales are confirmed, and returns their ids, including those printed while it ends. */
async function soldUntil(path: string, round: number, count: number, signal: NodeJS.Signals, at = () => {}) {
  const child = spawn(process.execPath, ['--input-type=module', '-e', SELL, path, String(round)])
  let failed = ''
  child.stderr.on('data', (text) => {
    failed += text
  })
  const sold: string[] = []
  // Ids that arrive after the signal count too: the loop ends only when the child's output does.
  for await (const id of createInterface({ input: child.stdout })) {
    sold.push(id)
    if (sold.length === Math.ceil(count / 2)) at()
    if (sold.length === count) child.kill(signal)
  }
  expect(sold.length, failed).toBeGreaterThanOrEqual(count)
  return sold
}

test(`confirmed sales survive a killed server and disk faults (from seed ${SEED})`, { timeout: 600_000 }, async () => {
  const folder = mkdtempSync(join(tmpdir(), 'kills-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const [path, copy] = [join(folder, 'shop.db'), join(folder, 'copy.db')]
  const draw = dice(SEED)
  const confirmed: string[] = []

  async function findMissing(file: string, leaveOutDamaged: boolean): Promise<string[]> {
    const server = openShopFile(file, { mail: () => undefined, report: () => undefined, leaveOutDamaged })
    const sold = new Set(server.shop.state.sales.map(({ id }) => id))
    await server.shop.readAhead()
    server.close()
    return confirmed.filter((id) => !sold.has(id))
  }

  /** Resets one page to its earlier content, or clears it. */
  function damage(before: Buffer): void {
    const file = readFileSync(path)
    // Leaves out the first page: a file of 4 pages gives the places 8192, 16384 and 24576.
    const pages = Array.from({ length: file.length / PAGE - 1 }, (_, page) => (page + 1) * PAGE)
    const page = (from: Buffer, at: number) => from.subarray(at, at + PAGE)
    // Only pages that changed since the round began can be drawn. Beyond the end of `before`,
    // `subarray` gives an empty buffer, so new pages differ too.
    const at = draw.pick(pages.filter((place) => !page(before, place).equals(page(file, place))))
    const lost = draw.chance(0.7) && at < before.length ? page(before, at) : Buffer.alloc(PAGE)
    lost.copy(file, at)
    writeFileSync(path, file)
  }

  for (let round = 1; round <= KILLS; round++) {
    const before = existsSync(path) ? readFileSync(path) : Buffer.alloc(0)
    const signal = draw.pick(['SIGKILL', 'SIGKILL', 'SIGTERM', 'SIGHUP'] as const)
    let inCopy: string[] = []
    rmSync(copy, { force: true })
    const sold = await soldUntil(path, round, 10 + draw.below(60), signal, () => backUp(copy, path))
    // At least 10 sales are asked for, and the copy is begun at half of them, so the first 5 were
    // confirmed before it.
    inCopy = [...confirmed, ...sold.slice(0, 5)]
    confirmed.push(...sold)
    const label = `seed ${SEED}, round ${round}, ${signal}`
    const missingInCopy = await findMissing(copy, false)
    expect(
      inCopy.filter((id) => missingInCopy.includes(id)),
      `${label}: the copy lacks`,
    ).toEqual([])
    if (signal === 'SIGKILL') {
      // A copy without the log must be complete, or report that it isn't.
      copyFileSync(path, copy)
      // SQLite looks for a log by the file's name, so under a new name none that lies beside the
      // copy is applied.
      renameSync(copy, `${copy}.alone.db`)
      try {
        expect(await findMissing(`${copy}.alone.db`, false), `${label}: the file alone`).toEqual([])
      } catch (error) {
        // A failed expectation from above lands here too, and fails again since its text lacks
        // this.
        expect(String(error)).toContain('lacks what the shop did last')
      }
    }
    expect(await findMissing(path, false), label).toEqual([])
    if (round === 1) continue
    damage(before)
    expect(await findMissing(path, true), `${label}: after a fault of the disk`).toEqual([])
  }
})
