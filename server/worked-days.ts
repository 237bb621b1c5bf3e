import { endOfDay } from '../shared/core/business-day.ts'
import { partsOf } from '../shared/core/long-list.ts'
import { DAY_MS, localDay } from '../shared/core/time.ts'
import type { AuditRow } from '../shared/state/model.ts'
import type { Shop } from './shop.ts'

/** This computer's clock may be years off. What the shop's tills did last, by their own clocks, tells. */

/** This server's own changes bear its own clock. */
const isOthers = ({ deviceId }: AuditRow) => deviceId !== 'server'

function lastWork({ state: { audit } }: Pick<Shop, 'state'>, isMeant: (row: AuditRow) => boolean): number {
  const recent = (partsOf(audit)?.recent ?? audit) as readonly AuditRow[]
  return Date.parse(recent.findLast(isMeant)?.at ?? '')
}

/** Now, but no day on which no till has worked yet: what runs out by then may be needed again once the clock is put right. */
export function workedNow(shop: Pick<Shop, 'state' | 'devices' | 'now'>): number {
  const { devices, now } = shop
  // Who sits at this computer in the office reads the same clock.
  const last = lastWork(shop, devices.size ? ({ deviceId }) => devices.has(deviceId) : isOthers)
  return Number.isNaN(last) ? now() : Math.min(now(), Date.parse(endOfDay(localDay(last))))
}

/** From when the days are counted that tills hold: years behind, this server would send them all that was ever sold. */
export function heldFrom(shop: Pick<Shop, 'state' | 'historyDays' | 'now'>): number {
  const now = shop.now()
  const last = lastWork(shop, isOthers)
  return last - now > shop.historyDays * DAY_MS ? last : now
}
