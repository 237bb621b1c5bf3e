import { execFileSync } from 'node:child_process'
import { fiscalRecap } from '../../shared/plugins/l10n_id/recap.ts'
import type { ReceiptRow } from '../../shared/receipts/rows.ts'
import { salesBreakdown } from '../../shared/reports/breakdown.ts'
import { report } from '../../shared/reports/summary.ts'
import type { State } from '../../shared/state/model.ts'
import { busyShop, dice, nextCommand } from '../../shared/testing/random-day.ts'
import { run } from '../../shared/testing/shop.ts'
import { median, printFigure } from './figures.ts'

/** Measures reports on the receipts of a month and of a year, and whether older receipts make them slower. */

const DAY_MS = 86_400_000
const START = Date.parse('2026-01-01T00:00:00.000Z')
const SAMPLE_COMMANDS = 400

/** Creates a shop whose receipts are copies of some that the engine made, spread over the days. */
function createShop(sales: number, days: number): State {
  const draw = dice(7)
  let shop = busyShop('average')
  for (let step = 0; step < SAMPLE_COMMANDS; step++) {
    shop = run(shop, nextCommand(shop, draw, new Date(START + step * 60_000).toISOString()))
  }
  const samples = shop.sales.filter((row) => row.type === 'SALE' || !row.void)
  const copies = Array.from({ length: sales }, (_, index): ReceiptRow => {
    const at = new Date(START + Math.floor((index / sales) * days * DAY_MS)).toISOString()
    const row = samples[index % samples.length] as ReceiptRow
    const copyNumber = Math.floor(index / samples.length)
    const original = row.type === 'REFUND' && { originalSaleId: `${row.originalSaleId}-${copyNumber}` }
    return { ...row, id: `${row.id}-${copyNumber}`, ...original, at }
  })
  return { ...shop, sales: JSON.parse(JSON.stringify(copies)), paymentCorrections: [], tips: [] }
}

/** Not repeated, since owners wait for the first run. */
function timeFirstRun(createReport: () => unknown): number {
  const start = performance.now()
  createReport()
  return performance.now() - start
}

const LIMITS: ReadonlyArray<readonly [name: string, limit: string]> = [
  ['the summary of a month of 10,000 receipts', 'at most 150 ms'],
  ['the same after 110,000 others', 'the same'],
  ['the summary of a year of 120,000 receipts', 'at most 2000 ms'],
  ['the tax of the month', 'at most 1000 ms'],
  ['the breakdown of the month', 'at most 500 ms'],
]

/** Prints the times of one process, in the order of their limits. */
export function timeReports(): void {
  const month = (number: string) => ({ from: `2026-${number}-01`, to: `2026-${number}-31` })
  const device = createShop(10_000, 31)
  // Clears what the creation of the receipts left, which would otherwise slow down the report.
  globalThis.gc?.()
  const first = timeFirstRun(() => report(device, month('01')))
  const shop = createShop(120_000, 365)
  const times = [
    first,
    timeFirstRun(() => report(shop, month('12'))),
    timeFirstRun(() => report(shop, { from: '2026-01-01', to: '2026-12-31' })),
    timeFirstRun(() => fiscalRecap(shop, { storeId: 'main', month: '2026-12' })),
    timeFirstRun(() => salesBreakdown(shop, month('12'))),
  ]
  console.log(JSON.stringify(times))
}

/** A process has only one first run, so the median of several processes counts. */
const PROCESSES = 5

export function benchReports(): void {
  const runs = Array.from({ length: PROCESSES }, (): number[] =>
    JSON.parse(
      execFileSync(process.execPath, ['--expose-gc', 'scripts/bench.mjs', 'report-times'], { encoding: 'utf8' }),
    ),
  )
  for (const [index, [name, limit]] of LIMITS.entries()) {
    printFigure(name, `${median(runs.map((times) => times[index] ?? Number.NaN)).toFixed(0)} ms`, limit)
  }
}
