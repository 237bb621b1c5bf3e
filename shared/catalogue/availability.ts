import { fail } from '../core/errors.ts'
import { editRow, rowsBetween, rowsWith } from '../core/row-index.ts'
import { allowKeys, assertFiniteNumber, assertId, findById, type PlainObject, roundQuantity } from '../core/validate.ts'
import { refundedSoFar } from '../receipts/refund-status.ts'
import type { SaleRow } from '../receipts/rows.ts'
import type { Command } from '../state/command.ts'
import type { AuditRow, AvailabilityRow, PortionCount, State } from '../state/model.ts'
import {
  availabilityRow,
  availabilityRowsFor,
  type CountedRow,
  countedQuantity,
  rowId,
  soldQuantities,
  type Target,
} from './availability-rows.ts'
import { businessDay, endOfBusinessDay, withinBusinessDay } from './business-clock.ts'
import { pauseEnd, ticketQuantity } from './portions.ts'

/** 7 days. */
export const MAX_PAUSE_MS = 604_800_000
/** 8 days. Rows are kept for a day longer than the longest pause that a late command could bring. */
export const STAMP_KEEP_MS = 691_200_000
export const MAX_PORTIONS = 100_000
export const AUDIT_OVERSOLD = 'availability.oversold'
export const AUDIT_SOLD_WHILE_PAUSED = 'availability.soldWhilePaused'

const HOUR_MS = 3_600_000
/** Requires a time zone: without one, the till and the server could read different times. */
const INSTANT_PATTERN = /^\d{4}-\d{2}-\d{2}T.*(Z|[+-]\d{2}:?\d{2})$/
const TARGET_KEYS = ['storeId', 'itemId', 'variantId'] as const

interface TargetData {
  storeId?: string
  itemId: string
  variantId?: string | null
}

/** Commands of offline tills arrive in any order: the latest wins, by time and then by id. */
function isNewer({ at, id }: Command, stampAt: string | null | undefined, stampBy: string | null | undefined): boolean {
  return !stampAt || at > stampAt || (at === stampAt && id > (stampBy ?? ''))
}

function assertTarget(state: State, data: PlainObject): Target {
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

/** Returns a row that may be changed. */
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

/** Notes the latest command that changed the row. */
function stampRow(row: AvailabilityRow, command: Command): void {
  if (!isNewer(command, row.updatedAt, row.updatedBy)) return
  row.updatedAt = command.at
  row.updatedBy = command.id
  row.actor = command.actor
}

/** Removes rows without a current pause or count, once no late command can concern them. */
function purgeRows(state: State, at: string): void {
  const keepFrom = new Date(Date.parse(at) - STAMP_KEEP_MS).toISOString()
  state.availability = (state.availability ?? []).filter(
    (row) =>
      (row.pausedUntil && row.pausedUntil > at) ||
      (row.portions && row.portions.day === businessDay(state, row.storeId, at)) ||
      (row.updatedAt && row.updatedAt > keepFrom),
  )
}

/** Counts from the time of the command, so that every device gets the same end. */
function resolvePauseEnd(state: State, storeId: string, until: unknown, at: string): string {
  const from = Date.parse(at)
  let end = Number.NaN
  if (until === 'plusHour') end = from + HOUR_MS
  else if (until === 'endOfDay') end = Date.parse(endOfBusinessDay(state, storeId, at) ?? '')
  else if (typeof until === 'string' && INSTANT_PATTERN.test(until)) end = Date.parse(until)
  if (!(end > from && end <= from + MAX_PAUSE_MS)) {
    fail('AVAILABILITY_INVALID_UNTIL', 'data.until must be plusHour, endOfDay or an instant within the next 7 days')
  }
  return new Date(end).toISOString()
}

/** Pauses the sale until then, or with null resumes it. An older command changes nothing. */
function setPause(state: State, command: Command, target: Target, until: string | null): void {
  const row = findOrAddRow(state, target)
  if (isNewer(command, row.pausedAt, row.pausedBy)) {
    row.pausedUntil = until
    row.ordered = until ? ticketQuantity(state, target.storeId, target.itemId, target.variantId) : 0
    row.pausedAt = command.at
    row.pausedBy = command.id
    stampRow(row, command)
  }
  purgeRows(state, command.at)
}

interface PauseData extends TargetData {
  /** `plusHour`, `endOfDay` or an instant. */
  until: string
}

export function pauseItem(state: State, command: Command<PauseData>): void {
  const data = allowKeys(command.data, [...TARGET_KEYS, 'until'], 'data')
  const target = assertTarget(state, data)
  setPause(state, command, target, resolvePauseEnd(state, target.storeId, data.until, command.at))
}

export function resumeItem(state: State, command: Command<TargetData>): void {
  setPause(state, command, assertTarget(state, allowKeys(command.data, TARGET_KEYS, 'data')), null)
}

/**
 * Sums the day's sales since a count, including those that arrived before the count did. An offline till may have
 * counted while guests were eating who have paid by now: `quantityOnTables` is what it saw on the tables.
 */
function countSalesSince(
  state: State,
  row: AvailabilityRow,
  day: string,
  since: string,
  quantityOnTables: number | undefined,
) {
  const isInDay = withinBusinessDay(state, row.storeId, day)
  const count = { sold: 0, ordered: quantityOnTables ?? ticketQuantity(state, row.storeId, row.itemId, row.variantId) }
  const isTableSale = (sale: SaleRow) => rowsWith(state.audit, 'refId', sale.id).some(({ data }) => data?.tables)
  for (const sale of rowsBetween(state.sales, 'at', since)) {
    if (sale.type !== 'SALE' || sale.storeId !== row.storeId || !isInDay(sale.at)) continue
    const isVoided = refundedSoFar(state, sale.id).some((refund) => refund.void && isInDay(refund.at))
    if (isVoided) continue
    const quantity = countedQuantity(row, soldQuantities(sale.lines))
    const mayHaveBeenOnTables = quantity > 0 && quantityOnTables !== undefined && isTableSale(sale)
    count.sold = roundQuantity(count.sold + (mayHaveBeenOnTables ? deductEarlierOrders(count, quantity) : quantity))
  }
  // The rest was paid or cancelled before the till that counted knew.
  count.ordered = Math.min(count.ordered, ticketQuantity(state, row.storeId, row.itemId, row.variantId))
  return { sold: count.sold, ...(count.ordered && { ordered: count.ordered }) }
}

function assertPortionCount(value: unknown): number | null {
  if (value === null) return null
  if (!Number.isInteger(value) || (value as number) < 0 || (value as number) > MAX_PORTIONS) {
    fail('PORTIONS_INVALID', `data.count must be a whole number from 0 to ${MAX_PORTIONS}, or null (unlimited)`)
  }
  return value as number
}

interface PortionsData extends TargetData {
  /** Null for unlimited. */
  count: number | null
  /** Quantity on the tables, as the sending till knew it. */
  ordered?: number
}

export function setPortions(state: State, command: Command<PortionsData>): void {
  const data = allowKeys(command.data, [...TARGET_KEYS, 'count', 'ordered'], 'data')
  const target = assertTarget(state, data)
  const count = assertPortionCount(data.count)
  const ordered = data.ordered === undefined ? undefined : assertFiniteNumber(data.ordered, 'data.ordered', { min: 0 })
  const day = businessDay(state, target.storeId, command.at)
  const row = findOrAddRow(state, target)
  const { portions, portionsRemoved: removal } = row
  if (day && isNewer(command, portions?.setAt ?? removal?.at, portions?.setBy ?? removal?.by)) {
    const { at, id } = command
    const portionCount = { day, initial: count ?? 0, ...countSalesSince(state, row, day, at, ordered) }
    row.portions = count === null ? null : { ...portionCount, setAt: at, setBy: id }
    if (count === null) row.portionsRemoved = { at, by: id }
    else delete row.portionsRemoved
    stampRow(row, command)
  }
  purgeRows(state, command.at)
}

/**
 * Returns the row's count, which the caller may change. Null if it doesn't apply to a sale on this day and at this
 * time.
 */
function editCount(state: State, row: AvailabilityRow, day: string | null, saleAt: string): PortionCount | null {
  const isApplicable = row.portions && row.portions.day === day && row.portions.setAt <= saleAt
  return isApplicable ? editRow(state.availability ?? [], row).portions : null
}

/**
 * Subtracts a paid quantity from what was on the tables at the count or pause. Returns the rest, which was ordered
 * since.
 */
function deductEarlierOrders(count: Pick<PortionCount, 'ordered'>, quantity: number): number {
  const earlierQuantity = Math.min(count.ordered ?? 0, quantity)
  if (earlierQuantity > 0) count.ordered = roundQuantity((count.ordered ?? 0) - earlierQuantity)
  return quantity - earlierQuantity
}

/**
 * Counts a sale against the portions of its day, and logs what was oversold or sold while paused. Never refuses the
 * sale.
 */
export function recordSaleAvailability(state: State, sale: SaleRow, command: Command): void {
  if (!state.availability?.length) return
  const day = businessDay(state, sale.storeId, sale.at)
  const engagement = findById(state.engagements, sale.engagementId)
  const auditRows: AuditRow[] = []
  const addAuditRow = (type: string, { id, storeId, itemId, variantId }: AvailabilityRow, details: PlainObject) => {
    const { actor, deviceId, at } = command
    const data = { storeId, itemId, variantId, ...details }
    const auditId = `${command.id}:${type}:${id}:${auditRows.length}`
    auditRows.push({ id: auditId, type, entity: null, actor, deviceId, at, refId: sale.id, data })
  }
  for (const goods of soldQuantities(sale.lines)) {
    for (const row of availabilityRowsFor(state, sale.storeId, goods.itemId, goods.variantId)) {
      const count = editCount(state, row, day, sale.at)
      if (count) {
        count.sold = roundQuantity(
          count.sold + (command.data.ticketId ? deductEarlierOrders(count, goods.quantity) : goods.quantity),
        )
        const remaining = roundQuantity(count.initial - count.sold)
        if (remaining < 0) addAuditRow(AUDIT_OVERSOLD, row, { left: remaining })
      }
      const until = pauseEnd(row, sale.at)
      // Dishes that were ordered or promised before the pause are still served.
      const wasOrderedAfterPause = () =>
        engagement
          ? engagement.createdAt > (row.pausedAt ?? '')
          : !command.data.ticketId || deductEarlierOrders(findOrAddRow(state, row), goods.quantity) > 0
      if (until && wasOrderedAfterPause()) addAuditRow(AUDIT_SOLD_WHILE_PAUSED, row, { until })
    }
  }
  state.audit.push(...auditRows)
}

/** Returns the portions of a voided sale to the count, but only on the same business day: later, they are gone. */
export function creditVoidAvailability(state: State, sale: SaleRow, command: Command): void {
  if (!state.availability?.length) return
  const day = businessDay(state, sale.storeId, sale.at)
  if (businessDay(state, sale.storeId, command.at) !== day) return
  for (const goods of soldQuantities(sale.lines)) {
    for (const row of availabilityRowsFor(state, sale.storeId, goods.itemId, goods.variantId)) {
      const count = editCount(state, row, day, sale.at)
      if (count) count.sold = Math.max(0, roundQuantity(count.sold - goods.quantity))
    }
  }
}
