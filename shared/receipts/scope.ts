import { clockMinutes, shiftDay } from '../core/business-day.ts'
import { fail } from '../core/errors.ts'
import { getOrCreate } from '../core/groups.ts'
import { placesWhere } from '../core/row-index.ts'
import { DAY_MS, dayInUtc, parseInstant, previousDayInUtc, zoneOffset } from '../core/time.ts'
import type { Selection } from '../reports/groups.ts'
import type { State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { isCancelled, isVoid, voidedSaleIds } from './figures.ts'
import { type CheckedFilters, checkedFilters, type ReportFilters } from './filters.ts'
import type { ReceiptRow } from './rows.ts'
import { RECEIPT_TYPES, UNKNOWN_DAY, utcDay, writtenAt } from './written.ts'

/** All reports select their receipts by store and business day in the same way. */

export interface ReportDocument {
  sale: ReceiptRow
  day: string
  at: string
  stamp: number
}

/** Present only if a store in scope doesn't start its day at midnight. */
interface DayStart {
  /** Null if the report covers all stores. */
  dayStartsAt?: string | null
  dayStartsMixed?: boolean
}

const MINUTE = 60_000
/** Every time zone is a multiple of 15 minutes from UTC, so that no midnight falls inside one. */
const QUARTER_HOUR = 900_000
const MINUTES_PER_DAY = 1440

function parseStamp(at: string): number {
  const stamp = Date.parse(at)
  return Number.isNaN(stamp) ? fail('INVALID_REPORT_DATE', 'Sale has an invalid date') : stamp
}

/**
 * Returns a function that converts instants to local time, as if it were UTC. Offsets are slow to look up, and
 * therefore cached per quarter of an hour.
 */
function localClock(timeZone: string): (instant: number) => number {
  const offsets = new Map<number, number>()
  return (instant) =>
    instant + getOrCreate(offsets, Math.floor(instant / QUARTER_HOUR), () => zoneOffset(instant, timeZone))
}

const dayTexts = new Map<number, string>()
const dayText = (day: number) => getOrCreate(dayTexts, day, () => new Date(day * DAY_MS).toISOString().slice(0, 10))

const formatClock = (minutes: number) =>
  [Math.floor(minutes / 60), minutes % 60].map((part) => String(part).padStart(2, '0')).join(':')

function dayStartLookup(state: State, filters: ReportFilters) {
  const override = filters.dayStartsAt ?? null
  const starts = new Map(state.stores.map((store) => [store.id, clockMinutes(override ?? store.dayStartsAt)]))
  return (storeId: string | null | undefined) => starts.get(storeId || MAIN_STORE) ?? 0
}

function dayStartFields(state: State, storeId: string | null, startOf: (storeId: string) => number): DayStart {
  if (storeId !== null) {
    const start = startOf(storeId)
    return start ? { dayStartsAt: formatClock(start) } : {}
  }
  const starts = new Set(state.stores.map((store) => startOf(store.id)))
  if (![...starts].some(Boolean)) return {}
  return { dayStartsAt: null, dayStartsMixed: starts.size > 1 }
}

/** Indexes in `sales` of the receipts that may lie between two instants. */
export function placesNear({ sales }: Pick<State, 'sales'>, from: string, to: string): number[] {
  const [first, last] = [dayInUtc(Date.parse(from)), dayInUtc(Date.parse(to))]
  return placesWhere(sales, utcDay, (day) => day === UNKNOWN_DAY || (day >= first && day <= last))
}

/**
 * Receipts from `from` up to, but not including, `to`, and those without a valid time. Each is read when it is reached, so
 * that years of them are never in memory at once.
 */
export function* eachReceiptBetween(state: Pick<State, 'sales'>, from: string, to: string): Generator<ReceiptRow> {
  const [start, end] = [Date.parse(from), Date.parse(to)]
  for (const place of placesNear(state, from, to)) {
    const row = state.sales[place] as ReceiptRow
    const at = parseInstant(writtenAt(row))
    if (Number.isNaN(at) || (at >= start && at < end)) yield row
  }
}

/** Bounds in UTC that include these days in every time zone. Unlimited where a day is empty. */
export const utcDaysAround = (from: string, to: string) =>
  [previousDayInUtc(Date.parse(from) || -Infinity), dayInUtc((Date.parse(to) || Infinity) + 2 * DAY_MS)] as const

/** Returns a test for days in UTC that a business day of the window may touch, or null if the window is unlimited. */
function nearbyDayTest({ from, to }: CheckedFilters, latestStart: number): ((day: string) => boolean) | null {
  const dayOf = (instant: number | null) => (instant === null ? null : new Date(instant).toISOString().slice(0, 10))
  const first = from.day ? shiftDay(from.day, -1) : dayOf(from.instant)
  const last = to.day ? shiftDay(to.day, 2 + Math.floor(latestStart / MINUTES_PER_DAY)) : dayOf(to.instant)
  if (first === null && last === null) return null
  return (day) => (first === null || day >= first) && (last === null || day <= last)
}

export function reportScope(state: State, filters: ReportFilters = {}) {
  const checked = checkedFilters(state, filters)
  const { storeId, timeZone, from, to } = checked
  const startOf = dayStartLookup(state, filters)
  const latestStart = Math.max(0, ...state.stores.map((store) => startOf(store.id)))
  const toLocal = localClock(timeZone)
  const businessDay = (stamp: number, store: string | null | undefined) =>
    dayText(Math.floor(toLocal(stamp - startOf(storeId ?? store) * MINUTE) / DAY_MS))
  const voided = voidedSaleIds(state)
  const isNear = nearbyDayTest(checked, latestStart)
  const places = placesWhere(state.sales, utcDay, (day) => !isNear || day === UNKNOWN_DAY || isNear(day))

  const isOfStore = (row: { storeId?: string | null }) => storeId === null || row.storeId === storeId
  const isWithin = (day: string, stamp: number) =>
    (from.day === null || day >= from.day) &&
    (to.day === null || day <= to.day) &&
    (from.instant === null || stamp >= from.instant) &&
    (to.instant === null || stamp <= to.instant)

  /** True if the report covers this time and store. For rows of any kind, not only receipts. */
  function isInWindow(at: string, store: string | null | undefined): boolean {
    if (storeId !== null && store !== storeId) return false
    // Most rows are older, and local time is slow to compute.
    if (isNear && at.endsWith('Z') && !isNear(at.slice(0, 10))) return false
    const stamp = parseStamp(at)
    return isWithin(businessDay(stamp, store), stamp)
  }

  /** Returns null for receipts that count in no figure: those of other shops or days, and voided or cancelled ones. */
  function toDocument(sale: ReceiptRow): ReportDocument | null {
    if (isCancelled(sale) || isVoid(sale) || voided.has(sale.id) || !isOfStore(sale)) return null
    // A receipt of an unknown type would be missing from every figure.
    if (!RECEIPT_TYPES.includes(sale.type)) fail('INVALID_REPORT_TYPE', 'Unknown financial document type')
    const at = writtenAt(sale)
    const stamp = parseStamp(at)
    const day = businessDay(stamp, sale.storeId)
    return isWithin(day, stamp) ? { sale, day, at, stamp } : null
  }

  /**
   * Sales and refunds, and null for each other receipt near the window: a new shop has few among those of years, and the
   * caller pauses in between. Each is read when it is reached, so that years of them are never in memory at once.
   * `onReceipt` is called with all receipts near the window.
   */
  function* documents(onReceipt?: (row: ReceiptRow) => void): Generator<ReportDocument | null> {
    for (const place of places) {
      const sale = state.sales[place] as ReceiptRow
      onReceipt?.(sale)
      yield toDocument(sale)
    }
  }

  return {
    storeId,
    timeZone,
    dayStart: dayStartFields(state, storeId, startOf),
    documents,
    isInWindow,
    isNearbyDay: isNear ?? (() => true),
    isSelected: (row: Parameters<Selection['isSelected']>[0]) => isInWindow(writtenAt(row), row.storeId),
    dayOf: (at: string, store: string | null | undefined) => businessDay(parseStamp(at), store),
    /** Minutes since midnight in local time, regardless of when business days start. */
    minuteOf: (stamp: number) => Math.floor((((toLocal(stamp) % DAY_MS) + DAY_MS) % DAY_MS) / MINUTE),
    voided,
  }
}

export type ReportScope = ReturnType<typeof reportScope>
