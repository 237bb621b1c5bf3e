import { dayWindow, endOfDay } from '../shared/core/business-day.ts'
import { recentRows } from '../shared/core/long-list.ts'
import { DAY_MS, localDay } from '../shared/core/time.ts'
import type { ReceiptRow } from '../shared/receipts/rows.ts'
import { HISTORY_DAYS } from '../shared/state/lists.ts'
import type { AuditRow, State } from '../shared/state/model.ts'

/** Corrects the time of the server's clock, which may be years off, by the latest work of the shop's tills. */

interface ClockSource {
  state: Pick<State, 'audit' | 'sales'>
  now(): number
}

/** The server's own changes have its own clock's time. */
const isFromDevice = ({ deviceId }: AuditRow) => deviceId !== 'server'

/**
 * Now, but no later than the end of the last day on which a till was used: nothing expires because the server's clock
 * is ahead.
 */
export function nowByWork(shop: ClockSource & { devices: ReadonlyMap<string, unknown> }): number {
  const { devices, now, state } = shop
  // Browsers in the office may share the server's clock, so only tills and sales count.
  const isTill = ({ deviceId, type }: AuditRow) => devices.has(deviceId) || type === 'sale.complete'
  const last = recentRows(state.audit).findLast(devices.size ? isTill : isFromDevice)
  return last ? Math.min(now(), Date.parse(endOfDay(localDay(Date.parse(last.at))))) : now()
}

/** Receipts imported from an earlier system have old dates. */
const isOwnSale = ({ archived }: ReceiptRow) => !archived

/** A single till's clock may be ahead, so several sales must agree. */
const SALES_COMPARED = 10

/**
 * Now, or the time of the last sale if the last `SALES_COMPARED` sales are all later: the server's clock is then
 * behind.
 */
export function nowBySales(shop: ClockSource): number {
  const now = shop.now()
  const times: number[] = []
  recentRows(shop.state.sales).findLast((row) => isOwnSale(row) && times.push(Date.parse(row.at)) === SALES_COMPARED)
  const [last = now] = times
  return Math.min(...times) > now ? last : now
}

/**
 * The end of the tills' window: now if there were sales today, and else the last sale. If the clock is ahead, tills
 * would otherwise lose last month's receipts. If it is years behind, they would get all receipts.
 */
export function lastSaleTime(shop: ClockSource): number {
  const [now, trustedNow, sales] = [shop.now(), nowBySales(shop), recentRows(shop.state.sales)]
  if (trustedNow - now > HISTORY_DAYS * DAY_MS) return trustedNow
  const [dayStart, nowText] = [dayWindow(localDay(now)).from, new Date(now).toISOString()]
  const isPast = (row: ReceiptRow) => isOwnSale(row) && row.at <= nowText
  if (sales.findLast((row) => isPast(row) && row.at >= dayStart)) return now
  // Late sales of a till must not move the day back.
  const last = sales.reduce((latest, row) => (isPast(row) && row.at > latest ? row.at : latest), '')
  return last ? Date.parse(last) : now
}
