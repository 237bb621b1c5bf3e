import { compareStrings, groupBy } from '../core/groups.ts'
import { sum } from '../core/money.ts'
import { rowsWith } from '../core/row-index.ts'
import { DAY_MS } from '../core/time.ts'
import type { PaymentRow } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import { deposits, type HeldDeposit } from '../value/deposits.ts'
import { findEngagement, isClosed } from '../value/orders.ts'
import type { Deposit, DepositRefund } from '../value/rows.ts'
import { KEPT_SYSTEM } from './kept-deposit.ts'

/** The money that a shop holds for its customers, and what a shift did with it. */

export const OLD_DEPOSIT_DAYS = 30

function heldRow(state: State, all: [HeldDeposit, ...HeldDeposit[]], at: string) {
  const [first] = all
  const since = all.map((row) => row.at).sort()[0] ?? first.at
  const engagement = first.engagementId ? findEngagement(state, first.engagementId) : null
  const { kind = null, status = null, dueAt = null } = engagement ?? {}
  return {
    /** Null for a deposit of no order, which has a row of its own. */
    engagementId: first.engagementId ?? null,
    depositIds: all.map(({ id }) => id),
    customerId: first.customerId,
    customerName: first.customerName,
    storeId: first.storeId,
    held: sum(all, ({ remaining }) => remaining),
    since,
    kind,
    status,
    dueAt,
    ageDays: Math.floor((Date.parse(at) - Date.parse(since)) / DAY_MS),
    /** The order is still open, and its hour has passed. */
    overdue: engagement !== null && !isClosed(engagement) && Date.parse(engagement.dueAt) < Date.parse(at),
  }
}

export type HeldRow = ReturnType<typeof heldRow>

export function depositsHeldReport(
  state: State,
  { at = new Date().toISOString(), storeId = null }: { at?: string; storeId?: string | null } = {},
) {
  const held = deposits(state).filter((row) => row.remaining > 0 && (!storeId || row.storeId === storeId))
  const groups = groupBy(held, ({ id, engagementId }) => (engagementId ? `order ${engagementId}` : id))
  const rows = [...groups.values()]
    .map((group) => heldRow(state, group, at))
    .sort((a, b) => compareStrings(a.since, b.since))
  return {
    at,
    rows,
    total: sum(rows, ({ held }) => held),
    overdue: rows.filter(({ overdue }) => overdue).length,
    over30: rows.filter(({ ageDays }) => ageDays > OLD_DEPOSIT_DAYS).length,
  }
}

function byMethod(pieces: ReadonlyArray<{ payments: ReadonlyArray<Partial<PaymentRow>> }>) {
  const payments = pieces.flatMap((piece) => piece.payments)
  return [...groupBy(payments, ({ methodId = '' }) => methodId)].map(([methodId, rows]) => {
    const [{ name, type }] = rows
    return { methodId, name: name || methodId, type: type || 'other', amount: sum(rows, ({ amount }) => amount) }
  })
}

const countOf = (rows: ReadonlyArray<{ amount: number }>) => ({
  count: rows.length,
  amount: sum(rows, ({ amount }) => amount),
})

/** What a shift took, gave back and kept; null for a shop without orders, whose report stays as it was. */
export function engagementShiftSummary(state: State, shift: { id: string }) {
  if (!state.engagements && !state.engagementArchive) return null
  const pieces = rowsWith(state.valueReceipts, 'shiftId', shift.id)
  const taken = pieces.filter((row): row is Deposit => row.type === 'DEPOSIT')
  const returned = pieces.filter((row): row is DepositRefund => row.type === 'DEPOSIT_REFUND')
  const kept = rowsWith(state.sales, 'shiftId', shift.id).flatMap((sale) =>
    sale.type === 'SALE' && sale.system === KEPT_SYSTEM ? [{ amount: sale.total }] : [],
  )
  if (!taken.length && !returned.length && !kept.length) return null
  return {
    received: { ...countOf(taken), methods: byMethod(taken) },
    returned: { ...countOf(returned), credit: sum(returned, ({ credit }) => credit), methods: byMethod(returned) },
    kept: countOf(kept),
  }
}
