/*
 * Works out how the service money and pooled tips of a period are split among the staff of a
 * store. Receipts are summed per store and day, and these sums give what the period collected. To
 * that come amounts that earlier pools missed and the remainder of the latest one; retentions go
 * off, and the rest is divided by presence and weight. The sources are read once per computation
 * and passed along, while the receipt readers outlive a call in a module-level map. The result is
 * a preview with a fingerprint: storing or validating a pool isn't done here.
 */
import { shiftDay } from '../../core/business-day.ts'
import { EngineError } from '../../core/errors.ts'
import { compareStrings, getOrCreate } from '../../core/groups.ts'
import { createIncrementalSum, runToEnd } from '../../core/incremental-sum.ts'
import { allocate, sum, wholePercentOf } from '../../core/money.ts'
import { findById, isPlainObject } from '../../core/validate.ts'
import { fingerprint } from '../../documents/fingerprint.ts'
import { isCancelled } from '../../receipts/figures.ts'
import { effectiveSale } from '../../receipts/records.ts'
import type { EffectiveSale, ReceiptRow, RefundRow } from '../../receipts/rows.ts'
import { writtenAt } from '../../receipts/written.ts'
import { hasPooledTips } from '../../sale/payment-tips.ts'
import { tipMovements } from '../../sale/tip-movements.ts'
import type { State } from '../../state/model.ts'
import { MAIN_STORE, storeIdOf } from '../../state/shops.ts'
import { chargedReceipts, saleAccountParts } from '../../value/ledger.ts'
import { createUnpaidLookup } from '../../value/unpaid-charges.ts'
import { dayFormatter } from './commissions.ts'
import { POOL_PRESETS, type PoolInput, type PoolOptions, poolOptions } from './pool-options.ts'
import type { PoolShare, ServicePool } from './rows.ts'
import { isNotVoided, pausedMs } from './time-entries.ts'
import { dayStartMs, MINUTE_MS, witaDay } from './wita.ts'

/** Shares the service money of a period, to the rupiah: a remainder is carried into the next pool. */

type Base = ServicePool['base']
type LateArrival = ServicePool['late'][number]
/**
 * Both days are included. They are compared as text, which needs the zero-padded year-month-day
 * form.
 */
interface Period {
  from: string
  to: string
}

export interface PoolPreview
  extends Omit<ServicePool, 'id' | 'from' | 'to' | 'note' | 'status' | 'validatedBy' | 'at' | 'voidedBy'> {
  /**
   * The preset isn't enabled. The figures are computed all the same.
   */
  presetPending: boolean
  /**
   * No positive amount to share, or nobody eligible. Nothing is paid out then, and the whole
   * amount, even a negative one, becomes `carriedOut`.
   */
  empty: boolean
}

const isWithin = (day: string, { from, to }: Period) => day !== '' && day >= from && day <= to

/** Service and tips on receipts. Keys are store and day, as `main 2026-03-02`. */
type DailyAmounts = Map<string, { service: number; refunds: number; tips: number }>

/**
 * Adds one receipt to the sums in place. Service of a refund is kept apart from that of sales, so
 * that a pool can show both; `poolBase` subtracts it.
 */
function addReceipt(dailyAmounts: DailyAmounts, row: ReceiptRow, toLocalDay: ReturnType<typeof dayFormatter>): void {
  const amount = isCancelled(row) ? 0 : Math.round(row.serviceCharge ?? 0)
  // The second list stays empty because `poolBase` adds the rows of `state.tips` itself. Passing
  // them here would count them twice.
  const tips = tipMovements([row], [])
  if (!amount && !tips.length) return
  const dayAmounts = (storeId: string, at: string) =>
    getOrCreate(dailyAmounts, `${storeId} ${toLocalDay(at)}`, () => ({ service: 0, refunds: 0, tips: 0 }))
  if (amount) dayAmounts(storeIdOf(row), writtenAt(row))[row.type === 'REFUND' ? 'refunds' : 'service'] += amount
  // A tip brings its own store and time, so it can land on another key than the service of its
  // receipt.
  for (const tip of tips) dayAmounts(tip.storeId, tip.at).tips += tip.amount
}

type ReceiptReader = (sales: readonly ReceiptRow[]) => Generator<void, DailyAmounts>
/** By time zone, which decides the day of a receipt. */
const readers = new Map<string, ReceiptReader>()

/** Sums years of receipts in steps. Receipts that were summed before aren't read again. */
export function readDailyAmounts(state: Pick<State, 'sales' | 'settings'>): Generator<void, DailyAmounts> {
  // A reader keeps the formatter it was created with, and later calls with the same time zone
  // reuse it. Anything else that changed the day of a receipt would have to be part of the key in
  // `readers`.
  const toLocalDay = dayFormatter(state)
  const createReader = (): ReceiptReader =>
    createIncrementalSum(
      () => new Map(),
      (dailyAmounts, row) => addReceipt(dailyAmounts, row, toLocalDay),
    )
  return getOrCreate(readers, state.settings.timeZone ?? '', createReader)(state.sales)
}

/** Data of one store that is read once for all periods. */
interface PoolSources {
  /**
   * Covers all stores, as the store is in the key. The other sources hold one store only, so they
   * must be read for the same store that is passed to `poolBase`.
   */
  dailyAmounts: DailyAmounts
  /** Sales on account, whose service may still be owed. */
  accountSales: ReadonlyArray<{ day: string; row: ReceiptRow; amount: number }>
  laterTips: ReadonlyArray<{ day: string; amount: number }>
  findUnpaid: ReturnType<typeof createUnpaidLookup>
}

function readPoolSources(state: State, storeId: string): PoolSources {
  const toLocalDay = dayFormatter(state)
  const accountSales = Array.from(chargedReceipts(state)).flatMap((row) => {
    const amount = Math.round(row.serviceCharge ?? 0)
    // Refunds are left out: their service is already subtracted through the daily sums.
    const isCounted = row.type === 'SALE' && amount !== 0 && storeIdOf(row) === storeId && !isCancelled(row)
    return isCounted ? [{ day: toLocalDay(writtenAt(row)), row, amount }] : []
  })
  const tipsOfStore = (state.tips ?? []).filter((row) => row.storeId === storeId)
  const laterTips = tipsOfStore.map(({ at, amount }) => ({ day: toLocalDay(at), amount }))
  return {
    dailyAmounts: runToEnd(readDailyAmounts(state)),
    accountSales,
    laterTips,
    findUnpaid: createUnpaidLookup(state),
  }
}

/** Part of a sale's service that is still owed on accounts. */
function unpaidService(
  sale: EffectiveSale | RefundRow,
  service: number,
  findUnpaid: PoolSources['findUnpaid'],
): number {
  // Also keeps the division below from running with a zero total.
  if (sale.total <= 0) return 0
  // What is owed on an account counts up to the part of this sale charged to it. Example: a sale
  // of 110,000 with 10,000 service has 55,000 on account, of which 33,000 is unpaid. The share
  // owed is 0.3, so 3,000 of the service is left out.
  const owed = sum([...saleAccountParts(sale)], ([accountId, amount]) =>
    Math.min(amount, findUnpaid(accountId, sale.id)),
  )
  return Math.round(service * Math.min(1, owed / sale.total))
}

/** Service and tips that a store collected in a period. */
export function poolBase(
  state: State,
  storeId: string,
  period: Period,
  includeUnsettled = false,
  /** Tips are shared too: by default if the store pools them today, while a validated pool keeps its own setting. */
  tipsPooled = hasPooledTips(state, storeId),
  sources: PoolSources = readPoolSources(state, storeId),
): Base {
  const base = { serviceCharge: 0, refunds: 0, unsettledExcluded: 0 }
  let tips = 0
  for (let day = period.from; day <= period.to; day = shiftDay(day, 1)) {
    const dayAmounts = sources.dailyAmounts.get(`${storeId} ${day}`)
    base.serviceCharge += dayAmounts?.service ?? 0
    base.refunds += dayAmounts?.refunds ?? 0
    if (tipsPooled) tips += dayAmounts?.tips ?? 0
  }
  const isInPeriod = ({ day }: { day: string }) => isWithin(day, period)
  if (tipsPooled) tips += sum(sources.laterTips.filter(isInPeriod), ({ amount }) => amount)
  // Once an account is paid, the same period yields more on the next computation. `lateArrivals`
  // relies on this to find the difference.
  for (const { row, amount } of includeUnsettled ? [] : sources.accountSales.filter(isInPeriod)) {
    base.unsettledExcluded += unpaidService(effectiveSale(state, row), amount, sources.findUnpaid)
  }
  // Example: 1,000,000 service, 50,000 refunds, 100,000 unpaid and 30,000 tips give 880,000.
  const collected = base.serviceCharge - base.refunds - base.unsettledExcluded + tips
  return { ...base, tips, tipsPooled, collected }
}

interface Presence {
  minutes: number
  /**
   * A set, so two shifts that start on one day count as one day.
   */
  days: Set<string>
  name: string
  open: boolean
}

/** Time that each member worked in a period. Open entries count their day, but no minutes yet. */
export function poolPresence(state: Pick<State, 'timeEntries'>, storeId: string, { from, to }: Period) {
  // The end is the start of the day after `to`, and is itself excluded.
  const [start, end] = [dayStartMs(from), dayStartMs(shiftDay(to, 1))]
  const members = new Map<string, Presence>()
  for (const entry of (state.timeEntries ?? []).filter(isNotVoided)) {
    const clockIn = Date.parse(entry.clockIn)
    const open = !entry.clockOut
    const workedFrom = Math.max(clockIn, start)
    const workedUntil = entry.clockOut ? Math.min(Date.parse(entry.clockOut), end) : workedFrom
    // A closed entry counts for the part that overlaps the period, even if it began earlier. An
    // open one counts only if its clock-in lies within the period.
    const isCounted = open ? clockIn >= start && clockIn < end : workedUntil > workedFrom
    if (storeIdOf(entry) !== storeId || !isCounted) continue
    const workedMs = workedUntil - workedFrom - pausedMs(entry, workedFrom, workedUntil)
    // Rounded per entry, not per member.
    const minutes = open ? 0 : Math.round(Math.max(0, workedMs) / MINUTE_MS)
    const createPresence = () => ({ minutes: 0, days: new Set<string>(), name: entry.staffName, open: false })
    const member = getOrCreate(members, entry.staffId, createPresence)
    member.minutes += minutes
    member.open ||= open
    // A shift past midnight counts one day, the one it starts on within the period: 22:00 to 06:00
    // gives 8 hours and 1 day. A closed entry that rounds to 0 minutes adds no day.
    if (open || minutes > 0) member.days.add(witaDay(workedFrom))
  }
  return members
}

/** Pools of a store that weren't voided, oldest first. */
export const standingPools = ({ servicePools }: Pick<State, 'servicePools'>, storeId: string): ServicePool[] =>
  (servicePools ?? [])
    .filter((pool) => pool.storeId === storeId && pool.status !== 'voided')
    .sort((a, b) => compareStrings(a.from, b.from))

/**
 * Money that earlier periods collected after their pools were validated, less the part that other pools already
 * included.
 */
export function lateArrivals(
  state: State,
  storeId: string,
  from: string,
  exceptId?: string,
  sources: PoolSources = readPoolSources(state, storeId),
): LateArrival[] {
  // `exceptId` leaves out a pool, so that its own late rows and amounts don't influence the
  // result.
  const pools = standingPools(state, storeId).filter(({ id }) => id !== exceptId)
  const earlierPools = pools.filter((pool) => pool.to < from)
  return earlierPools.flatMap(({ id: poolId, from: start, to, options, base }) => {
    const period = { from: start, to }
    // Recomputed with the settings the pool was made with. With today's settings, a changed option
    // would look like new money.
    const current = poolBase(state, storeId, period, options.includeUnsettled, base.tipsPooled, sources)
    const alreadyShared = sum(
      pools.flatMap(({ late }) => late).filter((row) => row.poolId === poolId),
      (row) => row.amount,
    )
    // Example: a pool was validated at 500,000, its period now yields 560,000, and another pool
    // already took 40,000 of that, so 20,000 is left. The amount can be negative and then lowers
    // the new pool.
    const amount = current.collected - base.collected - alreadyShared
    return amount === 0 ? [] : [{ poolId, from: start, to, amount }]
  })
}

interface Weights {
  points?: number
  coefficient?: number
}

/** Everybody who was at work or was added by hand, with no amounts yet. */
function initialShares(state: State, storeId: string, options: PoolOptions): PoolShare[] {
  const presenceByStaff = poolPresence(state, storeId, options)
  const overrides = new Map(options.participants.map((row) => [row.staffId, row]))
  // Only typed days or hours add somebody who has no time entries. An override with just points or
  // an exclusion changes those who are already listed.
  const manualRows = options.participants.filter(({ days, hours }) => days !== undefined || hours !== undefined)
  // The fixed order keeps the allocation and the fingerprint the same for the same data.
  const ids = [...new Set([...presenceByStaff.keys(), ...manualRows.map(({ staffId }) => staffId)])].sort()
  return ids.map((staffId): PoolShare => {
    const presence = presenceByStaff.get(staffId)
    const member = findById(state.staff, staffId)
    // Typed values win over the staff record, which wins over the default of 1. Days and hours are
    // replaced separately: typing only days leaves the clocked minutes as they are. An excluded
    // member stays listed with 0 points.
    const { points, coefficient, days, hours, exclude } = overrides.get(staffId) ?? {}
    const weights: Weights = isPlainObject(member?.ext?.team) ? member.ext.team : {}
    return {
      staffId,
      name: member?.name || presence?.name || staffId,
      days: days ?? presence?.days.size ?? 0,
      minutes: hours === undefined ? (presence?.minutes ?? 0) : Math.round(hours * 60),
      points: exclude ? 0 : (points ?? weights.points ?? 1),
      coefficient: coefficient ?? weights.coefficient ?? 1,
      ...((days !== undefined || hours !== undefined) && { manual: true }),
      ...(presence?.open && { open: true }),
      equal: 0,
      weighted: 0,
      total: 0,
    }
  })
}

/**
 * Points of 0 bar a member under the hotel preset too, although its weights don't use points.
 */
function isEligible({ preset, basis }: PoolOptions, { points, days, minutes }: PoolShare): boolean {
  return points > 0 && (preset === 'hotel' || basis === 'days' ? days > 0 : minutes > 0)
}

/** Sets the members' amounts. Each total is rounded down to a multiple of `rounding`: the next pool gets the rest. */
function distribute(members: PoolShare[], distributable: number, options: PoolOptions): void {
  const { preset, basis, rounding, equalShare } = options
  const equalPot = preset === 'hotel' ? wholePercentOf(distributable, equalShare) : 0
  const equal = allocate(
    equalPot,
    members.map(() => 1),
  )
  // The coefficient is taken in hundredths to get whole weights: 1.25 over 20 days weighs 125 × 20
  // = 2,500.
  const getWeight = ({ coefficient, points, days, minutes }: PoolShare) =>
    preset === 'hotel' ? Math.round(coefficient * 100) * days : points * (basis === 'days' ? days : minutes)
  const weighted = allocate(distributable - equalPot, members.map(getWeight))
  for (const [index, member] of members.entries()) {
    member.equal = equal[index] ?? 0
    member.weighted = weighted[index] ?? 0
    const amount = member.equal + member.weighted
    // With a rounding of 1,000, an amount of 123,456 gives a total of 123,000. `equal` and
    // `weighted` keep their unrounded values, so together they can exceed the total.
    member.total = Math.max(0, amount - (amount % rounding))
  }
}

export function computeServicePool(state: State, input: PoolInput): PoolPreview {
  const storeId = typeof input.storeId === 'string' && input.storeId ? input.storeId : MAIN_STORE
  const exceptId = typeof input.exceptId === 'string' ? input.exceptId : undefined
  const options = poolOptions(input)
  const { from, to, preset, basis, rounding, includeUnsettled, equalShare, participants: overrides } = options
  const sources = readPoolSources(state, storeId)
  // `undefined` selects the default, so a new pool follows the store's current tip setting.
  const base = poolBase(state, storeId, options, includeUnsettled, undefined, sources)
  const late = lateArrivals(state, storeId, from, exceptId, sources)
  const earlierPools = standingPools(state, storeId).filter((pool) => pool.id !== exceptId && pool.to < from)
  // The latest earlier pool is enough, since its remainder already includes what it was carried
  // itself.
  const carriedIn = earlierPools.at(-1)?.carriedOut ?? 0

  const pot = base.collected + sum(late, ({ amount }) => amount)
  // Taken before `carriedIn` is added, because that money already went through the retentions of
  // its own pool. A negative pot has no retention.
  const retentions = options.retentions.map(({ key, percent }) => ({
    key,
    percent,
    amount: pot > 0 ? wholePercentOf(pot, percent) : 0,
  }))
  const distributable = pot - sum(retentions, ({ amount }) => amount) + carriedIn
  const participants = initialShares(state, storeId, options)
  const eligible = participants.filter((member) => isEligible(options, member))
  if (distributable > 0 && eligible.length) distribute(eligible, distributable, options)
  const shared = sum(participants, ({ total }) => total)
  // Example: 970,450 for three equal members, rounded to 1,000, pays 323,000 each. `shared` is
  // 969,000 and 1,450 is carried out.
  const preview = {
    storeId,
    period: { from, to },
    preset,
    presetPending: !POOL_PRESETS[preset].enabled,
    options: { basis, rounding, includeUnsettled, equalShare, participants: overrides },
    base,
    late,
    carriedIn,
    retentions,
    distributable,
    participants,
    shared,
    carriedOut: distributable - shared,
    empty: distributable <= 0 || !eligible.length,
  }
  // The hash covers the text of the whole preview, so a changed figure, name or property order
  // changes it.
  return { ...preview, fingerprint: fingerprint(JSON.stringify(preview)) }
}

// ---------- reports ----------

type Filters = Readonly<Record<string, unknown>>

/**
 * Text that isn't a number becomes NaN and is passed on as such.
 */
const parseNumber = (value: unknown) => (value === undefined || value === '' ? undefined : Number(value))
const emptyToUndefined = (value: unknown) => (value === '' ? undefined : value)

/**
 * Empty fields become undefined rather than 0 or false, which keeps "not filled in" apart from a
 * chosen value.
 */
function parseFilters(filters: Filters): PoolInput {
  const { participants, includeUnsettled } = filters
  return {
    storeId: filters.storeId,
    from: filters.from,
    to: filters.to,
    preset: emptyToUndefined(filters.preset),
    basis: emptyToUndefined(filters.basis),
    retention: parseNumber(filters.retention),
    rounding: parseNumber(filters.rounding),
    breakage: parseNumber(filters.breakage),
    training: parseNumber(filters.training),
    equalShare: parseNumber(filters.equalShare),
    includeUnsettled: emptyToUndefined(includeUnsettled) && (includeUnsettled === '1' || includeUnsettled === 'true'),
    participants: emptyToUndefined(participants) && JSON.parse(String(participants)),
  }
}

/** Invalid filters don't fail the report: it contains the error instead. */
export function poolFromFilters(state: State, filters: Filters): PoolPreview | { error: string; message: string } {
  // Parsing is inside the `try` as well, because malformed JSON in `participants` throws. Such an
  // error has no engine code and is reported as `INVALID_FIELD`.
  try {
    return computeServicePool(state, parseFilters(filters))
  } catch (error) {
    return {
      error: error instanceof EngineError ? error.code : 'INVALID_FIELD',
      message: error instanceof Error ? error.message : '',
    }
  }
}
