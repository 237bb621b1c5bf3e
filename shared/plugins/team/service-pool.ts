import { shiftDay } from '../../core/business-day.ts'
import { EngineError } from '../../core/errors.ts'
import { compareStrings } from '../../core/groups.ts'
import { createIncrementalSum, runToEnd } from '../../core/incremental-sum.ts'
import { allocate, sum, wholePercentOf } from '../../core/money.ts'
import { findById, isPlainObject } from '../../core/validate.ts'
import { fingerprint } from '../../documents/fingerprint.ts'
import { getOrCreate } from '../../receipts/amounts.ts'
import { isCancelled } from '../../receipts/figures.ts'
import { effectiveSale } from '../../receipts/records.ts'
import type { EffectiveSale, ReceiptRow, RefundRow } from '../../receipts/rows.ts'
import { writtenAt } from '../../receipts/written.ts'
import { poolsTips } from '../../sale/payment-tips.ts'
import { tipMovements } from '../../sale/tip-movements.ts'
import type { State } from '../../state/model.ts'
import { MAIN_STORE } from '../../state/shops.ts'
import { chargedReceipts, saleAccountParts } from '../../value/ledger.ts'
import { createUnpaidLookup } from '../../value/unpaid-charges.ts'
import { dayFormatter } from './commissions.ts'
import { POOL_PRESETS, type PoolInput, type PoolOptions, poolOptions } from './pool-options.ts'
import type { PoolShare, ServicePool } from './rows.ts'
import { isLive, pausedMs } from './time-entries.ts'
import { dayStartMs, MINUTE_MS, witaDay } from './wita.ts'

/** The service money of a period and who gets how much of it, to the rupiah: nothing is lost, the rest is carried on. */

type Base = ServicePool['base']
type Late = ServicePool['late'][number]
interface Period {
  from: string
  to: string
}

export interface PoolPreview
  extends Omit<ServicePool, 'id' | 'from' | 'to' | 'note' | 'status' | 'validatedBy' | 'at' | 'voidedBy'> {
  presetPending: boolean
  empty: boolean
}

const within = (day: string, { from, to }: Period) => day !== '' && day >= from && day <= to

/** What receipts say of service and tips, by store and day. */
type Taken = Map<string, { service: number; refunds: number; tips: number }>

function addReceipt(taken: Taken, row: ReceiptRow, dayOf: ReturnType<typeof dayFormatter>): void {
  const amount = isCancelled(row) ? 0 : Math.round(row.serviceCharge ?? 0)
  const tips = tipMovements([row], [])
  if (!amount && !tips.length) return
  const of = (storeId: string, at: string) =>
    getOrCreate(taken, `${storeId} ${dayOf(at)}`, () => ({ service: 0, refunds: 0, tips: 0 }))
  if (amount) of(row.storeId || MAIN_STORE, writtenAt(row))[row.type === 'REFUND' ? 'refunds' : 'service'] += amount
  for (const tip of tips) of(tip.storeId, tip.at).tips += tip.amount
}

type Read = (sales: readonly ReceiptRow[]) => Generator<void, Taken>
/** By the clock that tells their days. */
const readers = new Map<string, Read>()

/** Years of receipts, some at a time: those that were read before are not read again. */
export function readTaken(state: Pick<State, 'sales' | 'settings'>): Generator<void, Taken> {
  const dayOf = dayFormatter(state)
  const make = (): Read =>
    createIncrementalSum(
      () => new Map(),
      (taken, row) => addReceipt(taken, row, dayOf),
    )
  return getOrCreate(readers, state.settings.timeZone ?? '', make)(state.sales)
}

/** What is read once however many periods are added up. */
interface Books {
  taken: Taken
  /** Sales on account, whose service somebody may still owe. */
  charged: ReadonlyArray<{ day: string; row: ReceiptRow; amount: number }>
  laterTips: ReadonlyArray<{ day: string; amount: number }>
  unpaid: ReturnType<typeof createUnpaidLookup>
}

function booksOf(state: State, storeId: string): Books {
  const dayOf = dayFormatter(state)
  const charged = Array.from(chargedReceipts(state)).flatMap((row) => {
    const amount = Math.round(row.serviceCharge ?? 0)
    const counts = row.type === 'SALE' && amount !== 0 && (row.storeId || MAIN_STORE) === storeId && !isCancelled(row)
    return counts ? [{ day: dayOf(writtenAt(row)), row, amount }] : []
  })
  const later = (state.tips ?? []).filter((row) => row.storeId === storeId)
  const laterTips = later.map(({ at, amount }) => ({ day: dayOf(at), amount }))
  return { taken: runToEnd(readTaken(state)), charged, laterTips, unpaid: createUnpaidLookup(state) }
}

/** The part of a sale's service that nobody paid for yet. */
function unpaidService(sale: EffectiveSale | RefundRow, service: number, unpaid: Books['unpaid']): number {
  if (sale.total <= 0) return 0
  const owed = sum([...saleAccountParts(sale)], ([accountId, amount]) => Math.min(amount, unpaid(accountId, sale.id)))
  return Math.round(service * Math.min(1, owed / sale.total))
}

export function poolBase(
  state: State,
  storeId: string,
  period: Period,
  includeUnsettled = false,
  /** Whether tips count: as the store shares them today, unless a pool was validated another way. */
  tipsPooled = poolsTips(state, storeId),
  books: Books = booksOf(state, storeId),
): Base {
  const base = { serviceCharge: 0, refunds: 0, unsettledExcluded: 0 }
  let tips = 0
  for (let day = period.from; day <= period.to; day = shiftDay(day, 1)) {
    const taken = books.taken.get(`${storeId} ${day}`)
    base.serviceCharge += taken?.service ?? 0
    base.refunds += taken?.refunds ?? 0
    if (tipsPooled) tips += taken?.tips ?? 0
  }
  const isIn = ({ day }: { day: string }) => within(day, period)
  if (tipsPooled) tips += sum(books.laterTips.filter(isIn), ({ amount }) => amount)
  for (const { row, amount } of includeUnsettled ? [] : books.charged.filter(isIn)) {
    base.unsettledExcluded += unpaidService(effectiveSale(state, row), amount, books.unpaid)
  }
  const collected = base.serviceCharge - base.refunds - base.unsettledExcluded + tips
  return { ...base, tips, tipsPooled, collected }
}

interface Presence {
  minutes: number
  days: Set<string>
  name: string
  open: boolean
}

/** Who was at work in a period, and how long. Somebody who is still in counts their day and no minute yet. */
export function poolPresence(state: Pick<State, 'timeEntries'>, storeId: string, { from, to }: Period) {
  const [start, end] = [dayStartMs(from), dayStartMs(shiftDay(to, 1))]
  const members = new Map<string, Presence>()
  for (const entry of (state.timeEntries ?? []).filter(isLive)) {
    const clockIn = Date.parse(entry.clockIn)
    const open = !entry.clockOut
    const arrived = Math.max(clockIn, start)
    const left = entry.clockOut ? Math.min(Date.parse(entry.clockOut), end) : arrived
    const counts = open ? clockIn >= start && clockIn < end : left > arrived
    if ((entry.storeId || MAIN_STORE) !== storeId || !counts) continue
    const worked = left - arrived - pausedMs(entry, arrived, left)
    const minutes = open ? 0 : Math.round(Math.max(0, worked) / MINUTE_MS)
    const make = () => ({ minutes: 0, days: new Set<string>(), name: entry.staffName, open: false })
    const member = getOrCreate(members, entry.staffId, make)
    member.minutes += minutes
    member.open ||= open
    if (open || minutes > 0) member.days.add(witaDay(arrived))
  }
  return members
}

export const standingPools = ({ servicePools }: Pick<State, 'servicePools'>, storeId: string): ServicePool[] =>
  (servicePools ?? [])
    .filter((pool) => pool.storeId === storeId && pool.status !== 'voided')
    .sort((a, b) => compareStrings(a.from, b.from))

/** What earlier periods collected since they were shared, less what other pools already took of it. */
export function lateArrivals(
  state: State,
  storeId: string,
  from: string,
  exceptId?: string,
  books: Books = booksOf(state, storeId),
): Late[] {
  const standing = standingPools(state, storeId).filter(({ id }) => id !== exceptId)
  const earlier = standing.filter((pool) => pool.to < from)
  return earlier.flatMap(({ id: poolId, from: start, to, options, base }) => {
    const period = { from: start, to }
    const now = poolBase(state, storeId, period, options.includeUnsettled, base.tipsPooled, books)
    const taken = sum(
      standing.flatMap(({ late }) => late).filter((row) => row.poolId === poolId),
      (row) => row.amount,
    )
    const amount = now.collected - base.collected - taken
    return amount === 0 ? [] : [{ poolId, from: start, to, amount }]
  })
}

interface Weights {
  points?: number
  coefficient?: number
}

/** Everybody who was there, or was put there by hand, before anything is shared. */
function sharers(state: State, storeId: string, options: PoolOptions): PoolShare[] {
  const presence = poolPresence(state, storeId, options)
  const overrides = new Map(options.participants.map((row) => [row.staffId, row]))
  const byHand = options.participants.filter(({ days, hours }) => days !== undefined || hours !== undefined)
  const ids = [...new Set([...presence.keys(), ...byHand.map(({ staffId }) => staffId)])].sort()
  return ids.map((staffId): PoolShare => {
    const there = presence.get(staffId)
    const member = findById(state.staff, staffId)
    const { points, coefficient, days, hours, exclude } = overrides.get(staffId) ?? {}
    const weights: Weights = isPlainObject(member?.ext?.team) ? member.ext.team : {}
    return {
      staffId,
      name: member?.name || there?.name || staffId,
      days: days ?? there?.days.size ?? 0,
      minutes: hours === undefined ? (there?.minutes ?? 0) : Math.round(hours * 60),
      points: exclude ? 0 : (points ?? weights.points ?? 1),
      coefficient: coefficient ?? weights.coefficient ?? 1,
      ...((days !== undefined || hours !== undefined) && { manual: true }),
      ...(there?.open && { open: true }),
      equal: 0,
      weighted: 0,
      total: 0,
    }
  })
}

function takesPart({ preset, basis }: PoolOptions, { points, days, minutes }: PoolShare): boolean {
  return points > 0 && (preset === 'hotel' || basis === 'days' ? days > 0 : minutes > 0)
}

function share(present: PoolShare[], distributable: number, options: PoolOptions): void {
  const { preset, basis, rounding, equalShare } = options
  const equalPot = preset === 'hotel' ? wholePercentOf(distributable, equalShare) : 0
  const equal = allocate(
    equalPot,
    present.map(() => 1),
  )
  const weightOf = ({ coefficient, points, days, minutes }: PoolShare) =>
    preset === 'hotel' ? Math.round(coefficient * 100) * days : points * (basis === 'days' ? days : minutes)
  const weighted = allocate(distributable - equalPot, present.map(weightOf))
  for (const [index, member] of present.entries()) {
    member.equal = equal[index] ?? 0
    member.weighted = weighted[index] ?? 0
    const amount = member.equal + member.weighted
    member.total = Math.max(0, amount - (amount % rounding))
  }
}

export function computeServicePool(state: State, input: PoolInput): PoolPreview {
  const storeId = typeof input.storeId === 'string' && input.storeId ? input.storeId : MAIN_STORE
  const exceptId = typeof input.exceptId === 'string' ? input.exceptId : undefined
  const options = poolOptions(input)
  const { from, to, preset, basis, rounding, includeUnsettled, equalShare, participants: overrides } = options
  const books = booksOf(state, storeId)
  const base = poolBase(state, storeId, options, includeUnsettled, undefined, books)
  const late = lateArrivals(state, storeId, from, exceptId, books)
  const before = standingPools(state, storeId).filter((pool) => pool.id !== exceptId && pool.to < from)
  const carriedIn = before.at(-1)?.carriedOut ?? 0

  const pot = base.collected + sum(late, ({ amount }) => amount)
  const retentions = options.retentions.map(({ key, percent }) => ({
    key,
    percent,
    amount: pot > 0 ? wholePercentOf(pot, percent) : 0,
  }))
  const distributable = pot - sum(retentions, ({ amount }) => amount) + carriedIn
  const participants = sharers(state, storeId, options)
  const present = participants.filter((member) => takesPart(options, member))
  if (distributable > 0 && present.length) share(present, distributable, options)
  const shared = sum(participants, ({ total }) => total)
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
    empty: distributable <= 0 || !present.length,
  }
  return { ...preview, fingerprint: fingerprint(JSON.stringify(preview)) }
}

// ---------- asked for by a query ----------

type Filters = Readonly<Record<string, unknown>>

const numberOf = (value: unknown) => (value === undefined || value === '' ? undefined : Number(value))
const filled = (value: unknown) => (value === '' ? undefined : value)

function inputOf(filters: Filters): PoolInput {
  const { participants, includeUnsettled } = filters
  return {
    storeId: filters.storeId,
    from: filters.from,
    to: filters.to,
    preset: filled(filters.preset),
    basis: filled(filters.basis),
    retention: numberOf(filters.retention),
    rounding: numberOf(filters.rounding),
    breakage: numberOf(filters.breakage),
    training: numberOf(filters.training),
    equalShare: numberOf(filters.equalShare),
    includeUnsettled: filled(includeUnsettled) && (includeUnsettled === '1' || includeUnsettled === 'true'),
    participants: filled(participants) && JSON.parse(String(participants)),
  }
}

/** A report never fails for a bad question: its answer says what was wrong with it. */
export function poolFromFilters(state: State, filters: Filters): PoolPreview | { error: string; message: string } {
  try {
    return computeServicePool(state, inputOf(filters))
  } catch (error) {
    return {
      error: error instanceof EngineError ? error.code : 'INVALID_FIELD',
      message: error instanceof Error ? error.message : '',
    }
  }
}
