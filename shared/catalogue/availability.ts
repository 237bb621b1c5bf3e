import { fail } from '../core/errors.ts'
import { editRow, rowsBetween } from '../core/row-index.ts'
import { allowKeys, assertFiniteNumber, assertId, findById, type PlainObject, roundQuantity } from '../core/validate.ts'
import { refundedSoFar } from '../receipts/refund-status.ts'
import type { SaleRow } from '../receipts/rows.ts'
import type { Command } from '../state/command.ts'
import type { AuditRow, AvailabilityRow, PortionCount, State } from '../state/model.ts'
import {
  availabilityRow,
  type CountedRow,
  countedIn,
  receiptUnits,
  rowId,
  rulingRows,
  type Target,
} from './availability-rows.ts'
import { businessDay, endOfBusinessDay, withinBusinessDay } from './business-clock.ts'
import { pauseEnd, ticketQuantity } from './portions.ts'

/** The longest pause: 7 days. */
export const MAX_PAUSE_MS = 604_800_000
/** A row outlives its last change by a day more than the longest pause that a late command could still bring. */
export const STAMP_KEEP_MS = 691_200_000
export const MAX_PORTIONS = 100_000
export const AUDIT_OVERSOLD = 'availability.oversold'
export const AUDIT_SOLD_WHILE_PAUSED = 'availability.soldWhilePaused'

const HOUR_MS = 3_600_000
/** An instant names its zone: without one, the till and the server could read two different times. */
const INSTANT = /^\d{4}-\d{2}-\d{2}T.*(Z|[+-]\d{2}:?\d{2})$/
const TARGET_KEYS = ['storeId', 'itemId', 'variantId'] as const

/** What is sold, and where. */
interface SoldAt {
  storeId?: string
  itemId: string
  variantId?: string | null
}

/** Tills work offline and their commands arrive in any order: the later one, by time and then by id, always wins. */
function isNewer({ at, id }: Command, stampAt: string | null | undefined, stampBy: string | null | undefined): boolean {
  return !stampAt || at > stampAt || (at === stampAt && id > (stampBy ?? ''))
}

function targetOf(state: State, data: PlainObject): Target {
  const storeId = assertId(data.storeId, 'data.storeId')
  if (!findById(state.stores, storeId)) fail('UNKNOWN_STORE', 'data.storeId names an unknown store')
  const itemId = assertId(data.itemId, 'data.itemId')
  const item = findById(state.items, itemId)
  if (!item) fail('UNKNOWN_ITEM', 'data.itemId names an unknown item')
  if (data.variantId === undefined || data.variantId === null) return { storeId, itemId, variantId: null }
  const variantId = assertId(data.variantId, 'data.variantId')
  if (!findById(item.variants, variantId)) fail('UNKNOWN_VARIANT', 'data.variantId names an unknown variant')
  return { storeId, itemId, variantId }
}

/** The row to write to. */
function findOrAddRow(state: State, { storeId, itemId, variantId }: Target): CountedRow {
  const existing = availabilityRow(state, storeId, itemId, variantId)
  if (existing) return editRow<CountedRow>(state.availability ?? [], existing)
  const row: AvailabilityRow = {
    id: rowId(storeId, itemId, variantId),
    storeId,
    itemId,
    variantId,
    pausedUntil: null,
    pausedAt: null,
    pausedBy: null,
    portions: null,
    updatedAt: null,
    updatedBy: null,
    actor: null,
  }
  state.availability ??= []
  state.availability.push(row)
  return row
}

function stamp(row: AvailabilityRow, command: Command): void {
  if (!isNewer(command, row.updatedAt, row.updatedBy)) return
  row.updatedAt = command.at
  row.updatedBy = command.id
  row.actor = command.actor
}

/** Drops the rows that have nothing in effect and that no late command can still concern. */
function purge(state: State, at: string): void {
  const keepFrom = new Date(Date.parse(at) - STAMP_KEEP_MS).toISOString()
  state.availability = (state.availability ?? []).filter(
    (row) =>
      (row.pausedUntil && row.pausedUntil > at) ||
      (row.portions && row.portions.day === businessDay(state, row.storeId, at)) ||
      (row.updatedAt && row.updatedAt > keepFrom),
  )
}

/** The end of a pause, reckoned from the command's own time so that every device finds the same. */
function resolveUntil(state: State, storeId: string, until: unknown, at: string): string {
  const from = Date.parse(at)
  let end = Number.NaN
  if (until === 'plusHour') end = from + HOUR_MS
  else if (until === 'endOfDay') end = Date.parse(endOfBusinessDay(state, storeId, at) ?? '')
  else if (typeof until === 'string' && INSTANT.test(until)) end = Date.parse(until)
  if (!(end > from && end <= from + MAX_PAUSE_MS)) {
    fail('AVAILABILITY_INVALID_UNTIL', 'data.until must be plusHour, endOfDay or an instant within the next 7 days')
  }
  return new Date(end).toISOString()
}

function setPause(state: State, command: Command, target: Target, until: string | null): void {
  const row = findOrAddRow(state, target)
  if (isNewer(command, row.pausedAt, row.pausedBy)) {
    row.pausedUntil = until
    row.ordered = until ? ticketQuantity(state, target.storeId, target.itemId, target.variantId) : 0
    row.pausedAt = command.at
    row.pausedBy = command.id
    stamp(row, command)
  }
  purge(state, command.at)
}

interface Pausing extends SoldAt {
  /** `plusHour`, `endOfDay` or an instant. */
  until: string
}

export function pauseItem(state: State, command: Command<Pausing>): void {
  const data = allowKeys(command.data, [...TARGET_KEYS, 'until'], 'data')
  const target = targetOf(state, data)
  setPause(state, command, target, resolveUntil(state, target.storeId, data.until, command.at))
}

export function resumeItem(state: State, command: Command<SoldAt>): void {
  setPause(state, command, targetOf(state, allowKeys(command.data, TARGET_KEYS, 'data')), null)
}

/**
 * The day's sales since a count, also those that reached this state before the count did: a till without its network may
 * have seen guests eat who have paid meanwhile. `eaten` is what it saw on the tables.
 */
function countSince(state: State, row: AvailabilityRow, day: string, since: string, eaten: number | undefined) {
  const inDay = withinBusinessDay(state, row.storeId, day)
  const count = { sold: 0, ordered: eaten ?? ticketQuantity(state, row.storeId, row.itemId, row.variantId) }
  const isTable = (sale: SaleRow) => state.audit.some(({ refId, data }) => refId === sale.id && data?.tables)
  for (const sale of rowsBetween(state.sales, 'at', since)) {
    if (sale.type !== 'SALE' || sale.storeId !== row.storeId || !inDay(sale.at)) continue
    const voided = refundedSoFar(state, sale.id).some((refund) => refund.void && inDay(refund.at))
    if (voided) continue
    const quantity = countedIn(row, receiptUnits(sale.lines))
    const seen = quantity > 0 && eaten !== undefined && isTable(sale)
    count.sold = roundQuantity(count.sold + (seen ? orderedSince(count, quantity) : quantity))
  }
  return { sold: count.sold, ...(count.ordered && { ordered: count.ordered }) }
}

function assertCount(value: unknown): number | null {
  if (value === null) return null
  if (!Number.isInteger(value) || (value as number) < 0 || (value as number) > MAX_PORTIONS) {
    fail('PORTIONS_INVALID', `data.count must be a whole number from 0 to ${MAX_PORTIONS}, or null (unlimited)`)
  }
  return value as number
}

interface PortionsLeft extends SoldAt {
  /** Null for as many as there are. */
  count: number | null
  /** What its guests had of it on the tables, as the till knew them. */
  ordered?: number
}

export function setPortions(state: State, command: Command<PortionsLeft>): void {
  const data = allowKeys(command.data, [...TARGET_KEYS, 'count', 'ordered'], 'data')
  const target = targetOf(state, data)
  const count = assertCount(data.count)
  const ordered = data.ordered === undefined ? undefined : assertFiniteNumber(data.ordered, 'data.ordered', { min: 0 })
  const day = businessDay(state, target.storeId, command.at)
  const row = findOrAddRow(state, target)
  const { portions, portionsRemoved: removed } = row
  if (day && isNewer(command, portions?.setAt ?? removed?.at, portions?.setBy ?? removed?.by)) {
    const { at, id } = command
    const counted = { day, initial: count ?? 0, ...countSince(state, row, day, at, ordered) }
    row.portions = count === null ? null : { ...counted, setAt: at, setBy: id }
    if (count === null) row.portionsRemoved = { at, by: id }
    else delete row.portionsRemoved
    stamp(row, command)
  }
  purge(state, command.at)
}

/** A row's count to write to, when it rules a sale of this day made at this time. */
function countFor(state: State, row: AvailabilityRow, day: string | null, saleAt: string): PortionCount | null {
  const rules = row.portions && row.portions.day === day && row.portions.setAt <= saleAt
  return rules ? editRow(state.availability ?? [], row).portions : null
}

/** Guests who pay take their order off what stood on the tables at the count, or the pause; gives how much they ordered since. */
function orderedSince(count: Pick<PortionCount, 'ordered'>, quantity: number): number {
  const before = Math.min(count.ordered ?? 0, quantity)
  if (before > 0) count.ordered = roundQuantity((count.ordered ?? 0) - before)
  return quantity - before
}

/** Counts a sale against the portions of its day, and notes what was sold while out; it never refuses. */
export function recordSaleAvailability(state: State, sale: SaleRow, command: Command): void {
  if (!state.availability?.length) return
  const day = businessDay(state, sale.storeId, sale.at)
  const order = findById(state.engagements, sale.engagementId)
  const notes: AuditRow[] = []
  const note = (type: string, { id, storeId, itemId, variantId }: AvailabilityRow, more: PlainObject) => {
    const { actor, deviceId, at } = command
    const data = { storeId, itemId, variantId, ...more }
    const noteId = `${command.id}:${type}:${id}:${notes.length}`
    notes.push({ id: noteId, type, entity: null, actor, deviceId, at, refId: sale.id, data })
  }
  for (const unit of receiptUnits(sale.lines)) {
    for (const row of rulingRows(state, sale.storeId, unit.itemId, unit.variantId)) {
      const count = countFor(state, row, day, sale.at)
      if (count) {
        count.sold = roundQuantity(
          count.sold + (command.data.ticketId ? orderedSince(count, unit.quantity) : unit.quantity),
        )
        const left = roundQuantity(count.initial - count.sold)
        if (left < 0) note(AUDIT_OVERSOLD, row, { left })
      }
      const until = pauseEnd(row, sale.at)
      // What was on the tables or promised before the pause is served all the same.
      const isOrderedSince = () =>
        order
          ? order.createdAt > (row.pausedAt ?? '')
          : !command.data.ticketId || orderedSince(findOrAddRow(state, row), unit.quantity) > 0
      if (until && isOrderedSince()) note(AUDIT_SOLD_WHILE_PAUSED, row, { until })
    }
  }
  state.audit.push(...notes)
}

/** Gives the portions of a voided sale back, on its own business day only: later, they are gone. */
export function creditVoidAvailability(state: State, sale: SaleRow, command: Command): void {
  if (!state.availability?.length) return
  const day = businessDay(state, sale.storeId, sale.at)
  if (businessDay(state, sale.storeId, command.at) !== day) return
  for (const unit of receiptUnits(sale.lines)) {
    for (const row of rulingRows(state, sale.storeId, unit.itemId, unit.variantId)) {
      const count = countFor(state, row, day, sale.at)
      if (count) count.sold = Math.max(0, roundQuantity(count.sold - unit.quantity))
    }
  }
}
