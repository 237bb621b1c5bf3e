import { shiftDay } from '../core/business-day.ts'
import { rowById, rowsBetween } from '../core/row-index.ts'
import { findById } from '../core/validate.ts'
import type { SaleRow } from '../receipts/rows.ts'
import type { AuditRow, AvailabilityRow, PortionCount, State } from '../state/model.ts'
import { AUDIT_OVERSOLD, AUDIT_SOLD_WHILE_PAUSED } from './availability.ts'
import { countedIn, receiptUnits } from './availability-rows.ts'
import { withinBusinessDay } from './business-clock.ts'

function named(state: State, itemId: string, variantId: string | null) {
  const item = rowById(state.items, itemId)
  const variant = variantId ? findById(item?.variants, variantId)?.name : undefined
  return { itemId, variantId, name: (item?.name || itemId) + (variant ? ` · ${variant}` : '') }
}

/** When the last portion went; a count of 0 was out from the moment it was set. */
function soldOutAt(row: AvailabilityRow, { initial, setAt }: PortionCount, sales: readonly SaleRow[]): string | null {
  if (initial === 0) return setAt
  let total = 0
  for (const sale of sales) {
    if (sale.at < setAt) continue
    total += countedIn(row, receiptUnits(sale.lines))
    if (total >= initial) return sale.at
  }
  return null
}

/** What a store could not sell on one business day, and what it sold all the same, for the owner's digest. */
export function stockoutSummary(state: State, storeId: string, day: string) {
  const inDay = withinBusinessDay(state, storeId, day)
  const rows = (state.availability ?? []).filter((row) => row.storeId === storeId)
  const paused = rows.flatMap(({ itemId, variantId, pausedAt, pausedUntil }) =>
    pausedAt && pausedUntil && inDay(pausedAt)
      ? { ...named(state, itemId, variantId), at: pausedAt, until: pausedUntil }
      : [],
  )

  const out = rows.flatMap((row) => {
    const { portions } = row
    return portions && portions.day === day && portions.sold >= portions.initial ? { row, portions } : []
  })
  const isSaleOfDay = (row: State['sales'][number]): row is SaleRow =>
    row.type === 'SALE' && row.storeId === storeId && inDay(row.at)
  // Wherever its business day begins.
  const near = [shiftDay(day, -1), shiftDay(day, 3)] as const
  const sales = out.length ? rowsBetween(state.sales, 'at', ...near).filter(isSaleOfDay) : []
  const soldOut = out.map(({ row, portions }) => ({
    ...named(state, row.itemId, row.variantId),
    initial: portions.initial,
    sold: portions.sold,
    at: soldOutAt(row, portions, sales),
  }))

  const audit = rowsBetween(state.audit, 'at', ...near)
  const noted = (type: string) =>
    audit.filter((row) => row.type === type && row.data?.storeId === storeId && inDay(row.at))
  const described = ({ data = {}, at }: AuditRow) => ({
    ...named(state, data.itemId as string, data.variantId as string | null),
    at,
  })
  const oversold = noted(AUDIT_OVERSOLD).map((row) => ({
    ...described(row),
    left: row.data?.left as number,
    saleId: row.refId,
  }))
  const whilePaused = noted(AUDIT_SOLD_WHILE_PAUSED).map((row) => ({ ...described(row), saleId: row.refId }))
  const empty = !paused.length && !soldOut.length && !oversold.length && !whilePaused.length
  return { paused, soldOut, oversold, whilePaused, empty }
}
