import { salesBreakdown } from '../../shared/reports/breakdown.ts'
import { report } from '../../shared/reports/summary.ts'
import type { ReceiptRow } from '../../shared/sale/receipt-rows.ts'
import type { State } from '../../shared/state/model.ts'
import { busyShop, dice, nextCommand } from '../../shared/testing/random-day.ts'
import { run } from '../../shared/testing/shop.ts'
import { figure } from './figures.ts'

/** What a report costs on the receipts of a month and of a year, and whether older receipts make it slower. */

const DAY = 86_400_000
const START = Date.parse('2026-01-01T00:00:00.000Z')
const KINDS_OF_RECEIPT = 400

/** A year of receipts, each a copy of one that the engine made. */
function yearOf(sales: number): State {
  const draw = dice(7)
  let shop = busyShop('average')
  for (let step = 0; step < KINDS_OF_RECEIPT; step++) {
    shop = run(shop, nextCommand(shop, draw, new Date(START + step * 60_000).toISOString()))
  }
  const made = shop.sales.filter((row) => row.type === 'SALE' || !row.void)
  const copies = Array.from({ length: sales }, (_, index): ReceiptRow => {
    const at = new Date(START + Math.floor((index / sales) * 365 * DAY)).toISOString()
    const row = made[index % made.length] as ReceiptRow
    const turn = Math.floor(index / made.length)
    const original = row.type === 'REFUND' && { originalSaleId: `${row.originalSaleId}-${turn}` }
    return { ...row, id: `${row.id}-${turn}`, ...original, at }
  })
  return { ...shop, sales: JSON.parse(JSON.stringify(copies)), paymentCorrections: [], tips: [] }
}

/** Once, as an owner who opens the page feels it. */
function timeOf(read: () => unknown): string {
  const start = performance.now()
  read()
  return `${Math.round(performance.now() - start)} ms`
}

export function benchReports(): void {
  const shop = yearOf(120_000)
  const [month, year] = [
    { from: '2026-12-01', to: '2026-12-31' },
    { from: '2026-01-01', to: '2026-12-31' },
  ]
  const alone = { ...shop, sales: shop.sales.filter((row) => row.at > '2026-11-30T16') }
  const times: ReadonlyArray<[name: string, read: () => unknown, limit: string]> = [
    ['the summary of a month of 10,000 receipts', () => report(alone, month), 'at most 150 ms'],
    ['the same after 110,000 others', () => report(shop, month), 'the same'],
    ['the summary of a year of 120,000 receipts', () => report(shop, year), 'at most 2000 ms'],
    ['the breakdown of the month', () => salesBreakdown(shop, month), 'at most 500 ms'],
  ]
  for (const [name, read, limit] of times) figure(name, timeOf(read), limit)
}
