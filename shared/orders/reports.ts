/*
 * Sums up deposits from the state without changing it. One report gathers what is still held into
 * a row per order and runs as a generator, so a caller can spread the work or run it to its end in
 * one call. The other reads the receipts and sales of one shift and splits the money by payment
 * method.
 */
import { compareStrings, groupBy } from '../core/groups.ts'
import { runToEnd } from '../core/incremental-sum.ts'
import { sum } from '../core/money.ts'
import { rowsWith } from '../core/row-index.ts'
import { DAY_MS } from '../core/time.ts'
import type { PaymentRow } from '../sale/rows.ts'
import type { State } from '../state/model.ts'
import { depositSteps, type HeldDeposit } from '../value/deposits.ts'
import { findEngagement, isClosed } from '../value/orders.ts'
import type { Deposit, DepositRefund } from '../value/rows.ts'
import { KEPT_SYSTEM } from './kept-deposit.ts'

/** Reports of deposits: all that a shop holds, and the movements of a shift. */

export const OLD_DEPOSIT_DAYS = 30

/**
 * The group must belong to one order or be a single loose deposit, since customer, shop and order
 * are read from its first member.
 */
function heldRow(state: State, group: [HeldDeposit, ...HeldDeposit[]], at: string) {
  const [first] = group
  // `map` makes a new array, so sorting it leaves the group in its order. Times in one ISO format
  // sort as text, which puts the oldest first.
  const heldSince = group.map((row) => row.at).sort()[0] ?? first.at
  const engagement = first.engagementId ? findEngagement(state, first.engagementId) : null
  const { kind = null, status = null, dueAt = null } = engagement ?? {}
  return {
    /** Null for a deposit without an order. Each of those has a row of its own. */
    engagementId: first.engagementId ?? null,
    depositIds: group.map(({ id }) => id),
    customerId: first.customerId,
    customerName: first.customerName,
    storeId: first.storeId,
    held: sum(group, ({ remaining }) => remaining),
    since: heldSince,
    kind,
    status,
    dueAt,
    ageDays: Math.floor((Date.parse(at) - Date.parse(heldSince)) / DAY_MS),
    /** The order is still open, and its hour has passed. */
    overdue: engagement !== null && !isClosed(engagement) && Date.parse(engagement.dueAt) < Date.parse(at),
  }
}

export type HeldRow = ReturnType<typeof heldRow>

/** Yields after each deposit. */
export function* depositsHeldSteps(
  state: State,
  { at = new Date().toISOString(), storeId = null }: { at?: string; storeId?: string | null } = {},
) {
  const allDeposits = yield* depositSteps(state)
  // Without a shop, the deposits of all shops count.
  const heldDeposits = allDeposits.filter((row) => row.remaining > 0 && (!storeId || row.storeId === storeId))
  // Two deposits of one order with 30 and 20 remaining become one row that holds 50.
  const groups = groupBy(heldDeposits, ({ id, engagementId }) => (engagementId ? `order ${engagementId}` : id))
  const rows = [...groups.values()]
    .map((group) => heldRow(state, group, at))
    .sort((a, b) => compareStrings(a.since, b.since))
  // `overdue` and `over30` count rows, not deposits. Ages are whole days rounded down, so 30 days
  // and 23 hours is still 30 and stays out of `over30`.
  return {
    at,
    rows,
    total: sum(rows, ({ held }) => held),
    overdue: rows.filter(({ overdue }) => overdue).length,
    over30: rows.filter(({ ageDays }) => ageDays > OLD_DEPOSIT_DAYS).length,
  }
}

export const depositsHeldReport = (...scope: Parameters<typeof depositsHeldSteps>) =>
  runToEnd(depositsHeldSteps(...scope))

/**
 * Payments without a method id share one group. The first payment of a group gives its name and
 * type.
 */
function amountsByMethod(pieces: ReadonlyArray<{ payments: ReadonlyArray<Partial<PaymentRow>> }>) {
  const payments = pieces.flatMap((piece) => piece.payments)
  return [...groupBy(payments, ({ methodId = '' }) => methodId)].map(([methodId, rows]) => {
    const [{ name, type }] = rows
    return { methodId, name: name || methodId, type: type || 'other', amount: sum(rows, ({ amount }) => amount) }
  })
}

const countAndAmount = (rows: ReadonlyArray<{ amount: number }>) => ({
  count: rows.length,
  amount: sum(rows, ({ amount }) => amount),
})

/**
 * Deposits that a shift took, gave back and kept. Null if there are none, so that the shift's report has no such part.
 */
export function engagementShiftSummary(state: State, shift: { id: string }) {
  if (!state.engagements && !state.engagementArchive) return null
  const pieces = rowsWith(state.valueReceipts, 'shiftId', shift.id)
  const received = pieces.filter((row): row is Deposit => row.type === 'DEPOSIT')
  const refunds = pieces.filter((row): row is DepositRefund => row.type === 'DEPOSIT_REFUND')
  // A kept deposit is booked as a sale, so its total is renamed to `amount` to be counted like the
  // receipts.
  const keptDeposits = rowsWith(state.sales, 'shiftId', shift.id).flatMap((sale) =>
    sale.type === 'SALE' && sale.system === KEPT_SYSTEM ? [{ amount: sale.total }] : [],
  )
  if (!received.length && !refunds.length && !keptDeposits.length) return null
  return {
    received: { ...countAndAmount(received), methods: amountsByMethod(received) },
    returned: {
      ...countAndAmount(refunds),
      credit: sum(refunds, ({ credit }) => credit),
      methods: amountsByMethod(refunds),
    },
    kept: countAndAmount(keptDeposits),
  }
}
