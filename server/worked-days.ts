import { dayWindow, endOfDay } from '../shared/core/business-day.ts'
import { recentRows } from '../shared/core/long-list.ts'
import { DAY_MS, localDay } from '../shared/core/time.ts'
import type { ReceiptRow } from '../shared/receipts/rows.ts'
import { HISTORY_DAYS } from '../shared/state/lists.ts'
import type { AuditRow, State } from '../shared/state/model.ts'

/** This computer's clock may be years off. What the shop's tills did last, by their own clocks, tells. */

interface Worked {
  state: Pick<State, 'audit' | 'sales'>
  now(): number
}

/** This server's own changes bear its own clock. */
const isOthers = ({ deviceId }: AuditRow) => deviceId !== 'server'

/** Now, but no day on which no till has worked yet: what runs out by then may be needed again once the clock is put right. */
export function workedNow(shop: Worked & { devices: ReadonlyMap<string, unknown> }): number {
  const { devices, now, state } = shop
  // Who sits at this computer in the office reads the same clock. An owner may sell in a browser, and have one till idle.
  const isTill = ({ deviceId, type }: AuditRow) => devices.has(deviceId) || type === 'sale.complete'
  const last = recentRows(state.audit).findLast(devices.size ? isTill : isOthers)
  return last ? Math.min(now(), Date.parse(endOfDay(localDay(Date.parse(last.at))))) : now()
}

/** Who moves here brings the receipts of years. */
const isSold = ({ archived }: ReceiptRow) => !archived

/** Sales that tell together. */
const SOME = 10

/** Now, or the time of the last sale where this clock lost its date. A single till may be ahead by itself. */
export function soldNow(shop: Worked): number {
  const now = shop.now()
  const times: number[] = []
  recentRows(shop.state.sales).findLast((row) => isSold(row) && times.push(Date.parse(row.at)) === SOME)
  const [last = now] = times
  return Math.min(...times) > now ? last : now
}

/**
 * From when the days are counted that tills hold: the last one on which somebody sold. By a clock that is ahead they would
 * lose the receipts of the last month, and by one that is years behind get all that was ever sold.
 */
export function lastWorked(shop: Worked): number {
  const [now, sold, sales] = [shop.now(), soldNow(shop), recentRows(shop.state.sales)]
  if (sold - now > HISTORY_DAYS * DAY_MS) return sold
  const [today, time] = [dayWindow(localDay(now)).from, new Date(now).toISOString()]
  const isPast = (row: ReceiptRow) => isSold(row) && row.at <= time
  if (sales.findLast((row) => isPast(row) && row.at >= today)) return now
  // A till may tell of its sales days later: the first day never goes back.
  const last = sales.reduce((latest, row) => (isPast(row) && row.at > latest ? row.at : latest), '')
  return last ? Date.parse(last) : now
}
