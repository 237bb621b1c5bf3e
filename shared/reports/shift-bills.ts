import type { Shift } from '../cash/rows.ts'
import { findById } from '../core/validate.ts'
import { rowsOf } from '../schemas/fields.ts'
import type { State } from '../state/model.ts'

/** A printed bill. Its copies have the same version and a `copyIndex` above 0. */
interface BillRow {
  id: string
  ticketId: string
  storeId?: string
  deviceId?: string
  version?: number
  copyIndex?: number
  total?: number
  actor?: string
  at: string
}

/**
 * Counts the bills that the shift's till printed while the shift was open, and lists the copies among them. Null if
 * there are none.
 */
export function billSummary(state: State, shift: Shift) {
  const bills = rowsOf<BillRow>(state, 'bills').filter(
    ({ storeId = shift.storeId, deviceId, at }) =>
      storeId === shift.storeId &&
      (!deviceId || !shift.deviceId || deviceId === shift.deviceId) &&
      at >= shift.openedAt &&
      (!shift.closedAt || at <= shift.closedAt),
  )
  if (!bills.length) return null
  const copies = bills.filter((row) => (row.copyIndex ?? 0) > 0)
  return {
    count: bills.length - copies.length,
    copies: copies.length,
    rows: copies.map(({ id, ticketId, version = 1, copyIndex = 1, total = null, actor = null, at }) => ({
      id,
      ticketId,
      ticketName: findById(state.tickets, ticketId)?.name ?? '',
      version,
      copyIndex,
      total,
      actor,
      at,
    })),
  }
}
