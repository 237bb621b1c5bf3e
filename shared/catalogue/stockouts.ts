import { shiftDay } from '../core/business-day.ts'
import { rowById, rowsBetween } from '../core/row-index.ts'
import { findById } from '../core/validate.ts'
import type { SaleRow } from '../receipts/rows.ts'
import type { AuditRow, AvailabilityRow, PortionCount, State } from '../state/model.ts'
import { AUDIT_OVERSOLD, AUDIT_SOLD_WHILE_PAUSED } from './availability.ts'
import { countedQuantity, soldQuantities } from './availability-rows.ts'
import { withinBusinessDay } from './business-clock.ts'

function describeGoods(state: State, itemId: string, variantId: string | null) {
  const item = rowById(state.items, itemId)
  const variant = variantId ? findById(item?.variants, variantId)?.name : undefined
  return { itemId, variantId, name: (item?.name || itemId) + (variant ? ` · ${variant}` : '') }
}

/** The time when the last portion was sold. A count of 0 is sold out from the start. */
function soldOutAt(row: AvailabilityRow, { initial, setAt }: PortionCount, sales: readonly SaleRow[]): string | null {
  if (initial === 0) return setAt
  let total = 0
  for (const sale of sales) {
    if (sale.at < setAt) continue
    total += countedQuantity(row, soldQuantities(sale.lines))
    if (total >= initial) return sale.at
  }
  return null
}

/**
 * Lists what was paused or sold out in a store on a business day, and what it sold all the same. For the owner's daily
 * digest.
 */
export function stockoutSummary(state: State, storeId: string, day: string) {
  const isInDay = withinBusinessDay(state, storeId, day)
  /** Goods that were deleted since have no name any more, and nobody can offer them again. */
  const isKnown = (itemId: unknown) => rowById(state.items, itemId as string) !== undefined
  const rows = (state.availability ?? []).filter((row) => row.storeId === storeId && isKnown(row.itemId))
  const paused = rows.flatMap(({ itemId, variantId, pausedAt, pausedUntil }) =>
    pausedAt && pausedUntil && isInDay(pausedAt)
      ? { ...describeGoods(state, itemId, variantId), at: pausedAt, until: pausedUntil }
      : [],
  )

  const soldOutRows = rows.flatMap((row) => {
    const { portions } = row
    return portions && portions.day === day && portions.sold >= portions.initial ? { row, portions } : []
  })
  const isSaleOfDay = (row: State['sales'][number]): row is SaleRow =>
    row.type === 'SALE' && row.storeId === storeId && isInDay(row.at)
  // Wide enough for any start of the business day.
  const searchRange = [shiftDay(day, -1), shiftDay(day, 3)] as const
  const sales = soldOutRows.length ? rowsBetween(state.sales, 'at', ...searchRange).filter(isSaleOfDay) : []
  const soldOut = soldOutRows.map(({ row, portions }) => ({
    ...describeGoods(state, row.itemId, row.variantId),
    initial: portions.initial,
    sold: portions.sold,
    at: soldOutAt(row, portions, sales),
  }))

  const audit = rowsBetween(state.audit, 'at', ...searchRange)
  const auditRowsOf = (type: string) =>
    audit.filter(
      (row) => row.type === type && row.data?.storeId === storeId && isInDay(row.at) && isKnown(row.data.itemId),
    )
  const describeAuditRow = ({ data = {}, at }: AuditRow) => ({
    ...describeGoods(state, data.itemId as string, data.variantId as string | null),
    at,
  })
  const oversold = auditRowsOf(AUDIT_OVERSOLD).map((row) => ({
    ...describeAuditRow(row),
    left: row.data?.left as number,
    saleId: row.refId,
  }))
  const whilePaused = auditRowsOf(AUDIT_SOLD_WHILE_PAUSED).map((row) => ({
    ...describeAuditRow(row),
    saleId: row.refId,
  }))
  const empty = !paused.length && !soldOut.length && !oversold.length && !whilePaused.length
  return { paused, soldOut, oversold, whilePaused, empty }
}
