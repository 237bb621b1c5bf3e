import { execFileSync } from 'node:child_process'
import { fiscalRecap } from '../../shared/plugins/l10n_id/recap.ts'
import type { ReceiptRow } from '../../shared/receipts/rows.ts'
import { salesBreakdown } from '../../shared/reports/breakdown.ts'
import { report } from '../../shared/reports/summary.ts'
import type { State } from '../../shared/state/model.ts'
import { busyShop, dice, nextCommand } from '../../shared/testing/random-day.ts'
import { run } from '../../shared/testing/shop.ts'
import { figure, median } from './figures.ts'

/** What a report costs on the receipts of a month and of a year, and whether older receipts make it slower. */

const DAY = 86_400_000
const START = Date.parse('2026-01-01T00:00:00.000Z')
const KINDS_OF_RECEIPT = 400

/** The receipts of some days, each a copy of one that the engine made. */
function shopWith(sales: number, days: number): State {
  const draw = dice(7)
  let shop = busyShop('average')
  for (let step = 0; step < KINDS_OF_RECEIPT; step++) {
    shop = run(shop, nextCommand(shop, draw, new Date(START + step * 60_000).toISOString()))
  }
  const made = shop.sales.filter((row) => row.type === 'SALE' || !row.void)
  const copies = Array.from({ length: sales }, (_, index): ReceiptRow => {
    const at = new Date(START + Math.floor((index / sales) * days * DAY)).toISOString()
    const row = made[index % made.length] as ReceiptRow
    const turn = Math.floor(index / made.length)
    const original = row.type === 'REFUND' && { originalSaleId: `${row.originalSaleId}-${turn}` }
    return { ...row, id: `${row.id}-${turn}`, ...original, at }
  })
  return { ...shop, sales: JSON.parse(JSON.stringify(copies)), paymentCorrections: [], tips: [] }
}

/** Once, as an owner who opens the page feels it. */
function timeOf(read: () => unknown): number {
  const start = performance.now()
  read()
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
  const device = shopWith(10_000, 31)
  // No owner's device has just made a month of receipts: what that left is not cleared away at the cost of the report.
  globalThis.gc?.()
  const first = timeOf(() => report(device, month('01')))
  const shop = shopWith(120_000, 365)
  const times = [
    first,
    timeOf(() => report(shop, month('12'))),
    timeOf(() => report(shop, { from: '2026-01-01', to: '2026-12-31' })),
    timeOf(() => fiscalRecap(shop, { storeId: 'main', month: '2026-12' })),
    timeOf(() => salesBreakdown(shop, month('12'))),
  ]
  console.log(JSON.stringify(times))
}

/** Each process reads its first report once only, so several do. */
const PROCESSES = 5

export function benchReports(): void {
  const runs = Array.from({ length: PROCESSES }, (): number[] =>
    JSON.parse(
      execFileSync(process.execPath, ['--expose-gc', 'scripts/bench.mjs', 'report-times'], { encoding: 'utf8' }),
    ),
  )
  for (const [at, [name, limit]] of LIMITS.entries()) {
    figure(name, `${median(runs.map((times) => times[at] ?? Number.NaN)).toFixed(0)} ms`, limit)
  }
}
