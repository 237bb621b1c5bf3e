import { clockMinutes, shiftDay } from '../core/business-day.ts'
import { fail } from '../core/errors.ts'
import { placesWhere, rowsWhere } from '../core/row-index.ts'
import { DAY_MS, dayInUtc, parseInstant, previousDayInUtc, zoneOffset } from '../core/time.ts'
import type { Selection } from '../reports/groups.ts'
import type { State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { rowOf } from './amounts.ts'
import { isCancelled, isVoid, voidedSales } from './figures.ts'
import { type CheckedFilters, checkedFilters, type ReportFilters } from './filters.ts'
import type { ReceiptRow } from './rows.ts'
import { KNOWN_TYPES, SUSPECT, utcDay, writtenAt } from './written.ts'

/** What every report of a window shares: its stores, its days and the receipts in it. */

/** A receipt in scope, with its business day and its time. */
interface ReportDocument {
  sale: ReceiptRow
  day: string
  at: string
  stamp: number
}

/** On a report only where a store in scope starts its day at another time than midnight. */
interface DayStart {
  /** Null where each store has its own. */
  dayStartsAt?: string | null
  dayStartsMixed?: boolean
}

const MINUTE = 60_000
/** Every zone is a whole number of quarter hours from UTC, so no midnight falls inside one. */
const QUARTER_HOUR = 900_000
const MINUTES_PER_DAY = 1440

function stampOf(at: string): number {
  const stamp = Date.parse(at)
  return Number.isNaN(stamp) ? fail('INVALID_REPORT_DATE', 'Sale has an invalid date') : stamp
}

/** What a zone's clock shows at an instant, as if it were UTC. Asking the zone is slow: once a quarter of an hour does. */
function localClock(timeZone: string): (instant: number) => number {
  const offsets = new Map<number, number>()
  return (instant) => instant + rowOf(offsets, Math.floor(instant / QUARTER_HOUR), () => zoneOffset(instant, timeZone))
}

const dayTexts = new Map<number, string>()
const dayText = (day: number) => rowOf(dayTexts, day, () => new Date(day * DAY_MS).toISOString().slice(0, 10))

const clock = (minutes: number) =>
  [Math.floor(minutes / 60), minutes % 60].map((part) => String(part).padStart(2, '0')).join(':')

function dayStarts(state: State, filters: ReportFilters) {
  const own = filters.dayStartsAt ?? null
  const starts = new Map(state.stores.map((store) => [store.id, clockMinutes(own ?? store.dayStartsAt)]))
  return (storeId: string | null | undefined) => starts.get(storeId || MAIN_STORE) ?? 0
}

function dayStartOf(state: State, storeId: string | null, startOf: (storeId: string) => number): DayStart {
  if (storeId !== null) {
    const start = startOf(storeId)
    return start ? { dayStartsAt: clock(start) } : {}
  }
  const starts = new Set(state.stores.map((store) => startOf(store.id)))
  if (![...starts].some(Boolean)) return {}
  return { dayStartsAt: null, dayStartsMixed: starts.size > 1 }
}

/** Where the receipts stand that may be from between two instants. */
export function placesNear({ sales }: Pick<State, 'sales'>, from: string, to: string): number[] {
  const [first, last] = [dayInUtc(Date.parse(from)), dayInUtc(Date.parse(to))]
  return placesWhere(sales, utcDay, (day) => day === SUSPECT || (day >= first && day <= last))
}

/** Receipts that were written between two instants, the last one not included, and those that don't say when. */
export function receiptsBetween(state: Pick<State, 'sales'>, from: string, to: string): ReceiptRow[] {
  const [start, end] = [Date.parse(from), Date.parse(to)]
  const near = placesNear(state, from, to).map((place) => state.sales[place] as ReceiptRow)
  return near.filter((row) => {
    const at = parseInstant(writtenAt(row))
    return Number.isNaN(at) || (at >= start && at < end)
  })
}

/** Two ends that hold all that was written on some days, whatever the zone; open where no day is named. */
export const aroundDays = (from: string, to: string) =>
  [previousDayInUtc(Date.parse(from) || -Infinity), dayInUtc((Date.parse(to) || Infinity) + 2 * DAY_MS)] as const

/** Tells the days in UTC that a business day of the window may touch; null when all may. */
function nearbyDays({ from, to }: CheckedFilters, latestStart: number): ((day: string) => boolean) | null {
  const dayOf = (instant: number | null) => (instant === null ? null : new Date(instant).toISOString().slice(0, 10))
  const first = from.day ? shiftDay(from.day, -1) : dayOf(from.instant)
  const last = to.day ? shiftDay(to.day, 2 + Math.floor(latestStart / MINUTES_PER_DAY)) : dayOf(to.instant)
  if (first === null && last === null) return null
  return (day) => (first === null || day >= first) && (last === null || day <= last)
}

export function reportScope(state: State, filters: ReportFilters = {}) {
  const checked = checkedFilters(state, filters)
  const { storeId, timeZone, from, to } = checked
  const startOf = dayStarts(state, filters)
  const latestStart = Math.max(0, ...state.stores.map((store) => startOf(store.id)))
  const local = localClock(timeZone)
  const businessDay = (stamp: number, store: string | null | undefined) =>
    dayText(Math.floor(local(stamp - startOf(storeId ?? store) * MINUTE) / DAY_MS))
  const voided = voidedSales(state)
  const isNear = nearbyDays(checked, latestStart)
  const near = isNear ? rowsWhere(state.sales, utcDay, (day) => day === SUSPECT || isNear(day)) : state.sales

  const ofStore = (row: { storeId?: string | null }) => storeId === null || row.storeId === storeId
  const within = (day: string, stamp: number) =>
    (from.day === null || day >= from.day) &&
    (to.day === null || day <= to.day) &&
    (from.instant === null || stamp >= from.instant) &&
    (to.instant === null || stamp <= to.instant)

  /** Whether any row is in the window, and the receipts that may be. */
  function inWindow(at: string, store: string | null | undefined): boolean {
    if (storeId !== null && store !== storeId) return false
    // Most rows are older, and the clock of a zone is slow to read.
    if (isNear && at.endsWith('Z') && !isNear(at.slice(0, 10))) return false
    const stamp = stampOf(at)
    return within(businessDay(stamp, store), stamp)
  }

  /** Sales and refunds, without what was voided or cancelled. */
  function documents(): ReportDocument[] {
    const found: ReportDocument[] = []
    for (const sale of near) {
      if (isCancelled(sale) || isVoid(sale) || voided.has(sale.id) || !ofStore(sale)) continue
      // Money of a kind that nobody counts would be missing from every figure.
      if (!KNOWN_TYPES.includes(sale.type)) fail('INVALID_REPORT_TYPE', 'Unknown financial document type')
      const at = writtenAt(sale)
      const stamp = stampOf(at)
      const day = businessDay(stamp, sale.storeId)
      if (within(day, stamp)) found.push({ sale, day, at, stamp })
    }
    return found
  }

  return {
    storeId,
    timeZone,
    dayStart: dayStartOf(state, storeId, startOf),
    documents,
    /** Those in the window that pass a test, voids and what they took back included. */
    receiptsWith: (test: (row: ReceiptRow) => boolean) =>
      near.filter((row) => test(row) && inWindow(writtenAt(row), row.storeId)),
    inWindow,
    selection: {
      receipts: near,
      nearDay: isNear ?? (() => true),
      keep: (row) => inWindow(writtenAt(row), row.storeId),
    } satisfies Selection,
    dayOf: (at: string, store: string | null | undefined) => businessDay(stampOf(at), store),
    /** The minute of the day on the wall clock, whenever the business day starts. */
    minuteOf: (stamp: number) => Math.floor((((local(stamp) % DAY_MS) + DAY_MS) % DAY_MS) / MINUTE),
    voided,
  }
}

export type ReportScope = ReturnType<typeof reportScope>
