import { endOfDay } from '../shared/core/business-day.ts'
import { partsOf } from '../shared/core/long-list.ts'
import { DAY_MS, localDay } from '../shared/core/time.ts'
import type { ReceiptRow } from '../shared/sale/receipt-rows.ts'
import type { AuditRow, State } from '../shared/state/model.ts'

/** This computer's clock may be years off. What the shop's tills did last, by their own clocks, tells. */

interface Worked {
  state: Pick<State, 'audit' | 'sales'>
  now(): number
}

/** This server's own changes bear its own clock. */
const isOthers = ({ deviceId }: AuditRow) => deviceId !== 'server'

function lastWork({ state: { audit } }: Worked, isMeant: (row: AuditRow) => boolean): number {
  const recent = (partsOf(audit)?.recent ?? audit) as readonly AuditRow[]
  return Date.parse(recent.findLast(isMeant)?.at ?? '')
}

/** Now, but no day on which no till has worked yet: what runs out by then may be needed again once the clock is put right. */
export function workedNow(shop: Worked & { devices: ReadonlyMap<string, unknown> }): number {
  const { devices, now } = shop
  // Who sits at this computer in the office reads the same clock. An owner may sell in a browser, and have one till idle.
  const isTill = ({ deviceId, type }: AuditRow) => devices.has(deviceId) || type === 'sale.complete'
  const last = lastWork(shop, devices.size ? isTill : isOthers)
  return Number.isNaN(last) ? now() : Math.min(now(), Date.parse(endOfDay(localDay(last))))
}

/** A shop may be closed for some days. */
const CLOSED_MS = 7 * DAY_MS

/**
 * From when the days are counted that tills hold. By a clock that is ahead they would lose the receipts of the last month,
 * and by one that is years behind get all that was ever sold: where nobody sold by it for days, the last sale tells.
 */
export function heldFrom({ state: { sales }, now }: Worked): number {
  // Who moves here brings the receipts of years.
  const isSold = ({ archived }: ReceiptRow) => !archived
  const recent = (partsOf(sales)?.recent ?? sales) as readonly ReceiptRow[]
  const [from, to] = [-CLOSED_MS, CLOSED_MS].map((ms) => new Date(now() + ms).toISOString()) as [string, string]
  if (recent.findLast((row) => isSold(row) && row.at >= from && row.at <= to)) return now()
  const last = recent.findLast(isSold)
  return last ? Date.parse(last.at) : now()
}
