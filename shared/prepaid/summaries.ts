/*
 * Sums the prepaid value sold and used, for a shift and for a shop's day. Both read the sales and
 * count a refund of used value with a minus. The shift skips voided sales with their voids,
 * whereas the day keeps both and lets them cancel out. The day also counts value issued outside a
 * basket, and lists lots that end soon, with the holder's label from the report. Either result is
 * null if there is nothing to show.
 */
import { sum } from '../core/money.ts'
import { eachBetween, rowsBetween, rowsWith } from '../core/row-index.ts'
import { DAY_MS } from '../core/time.ts'
import { effectivePayments } from '../receipts/records.ts'
import type { ReceiptRow } from '../receipts/rows.ts'
import type { State } from '../state/model.ts'
import { prepaidLotSteps } from '../value/lots.ts'
import { accountLabel, expiringLots, type UpcomingLot } from './report.ts'

/** Prepaid value that was sold and used, per shift and per day. */

interface PrepaidShiftSummary {
  sold: { count: number; amount: number; cash: number; methods: Record<string, { name: string; amount: number }> }
  /** Money given back for value that was sold. */
  refunded: number
  used: number
  units: number
  /** Refunds that were left as store credit. */
  credit: number
}

/**
 * A void is known by its own flag, but the sale that it cancels only by its id in the set.
 */
const isVoidOrVoided = (row: ReceiptRow, voided: ReadonlySet<string>) =>
  row.type === 'REFUND' ? row.void === true : voided.has(row.id)

/** Part of a shift's report. Leaves out voided sales with their voids. Null if there was no prepaid value. */
export function prepaidShiftSummary(
  state: State,
  shift: { id: string; voided: ReadonlySet<string> },
): PrepaidShiftSummary | null {
  const summary: PrepaidShiftSummary = {
    sold: { count: 0, amount: 0, cash: 0, methods: {} },
    refunded: 0,
    used: 0,
    units: 0,
    credit: 0,
  }
  const { sold } = summary
  // A flag of its own, because sums that cancel out to zero would hide that there was prepaid
  // value.
  let hasPrepaid = false
  for (const row of rowsWith(state.sales, 'shiftId', shift.id)) {
    if (isVoidOrVoided(row, shift.voided)) continue
    const sign = row.type === 'SALE' ? 1 : -1
    if (row.valueLines?.length) {
      hasPrepaid = true
      // Kept apart, so `sold` isn't reduced by refunds.
      if (row.type === 'REFUND') summary.refunded += row.valueTotal ?? 0
      else {
        sold.count += row.valueLines.length
        sold.amount += row.valueTotal ?? 0
        // Counts the `value` of a payment, not its amount, since one payment may cover goods as
        // well.
        for (const { methodId, name, type, value = 0 } of row.payments) {
          if (!value) continue
          sold.methods[methodId] = { name: name || methodId, amount: (sold.methods[methodId]?.amount ?? 0) + value }
          if (type === 'cash') sold.cash += value
        }
      }
    }
    for (const { type, amount, newLot, lots } of effectivePayments(state, row)) {
      if (type !== 'prepaid') continue
      hasPrepaid = true
      // A refund paid into a new lot is credit, not a use that is undone: 50000 into a new lot
      // adds 50000 to `credit` and 0 to `used`.
      const credit = newLot?.amount ?? 0
      summary.credit += credit
      summary.used += sign * (amount - credit)
      summary.units += sign * sum(lots ?? [], (lot) => lot.units)
    }
  }
  return hasPrepaid ? summary : null
}

export interface PrepaidDay {
  sold: number
  used: number
  /** Lots that expire within a week. */
  expiring: Array<Omit<UpcomingLot, 'lotId'>>
}

const SOON_MS = 7 * DAY_MS

/** Yields after each receipt and lot. */
export function* prepaidDigestSteps(
  state: State,
  { storeId, start, end }: { storeId: string; start: number; end: number },
): Generator<void, PrepaidDay | null> {
  // The rows are looked up by `at`, which is ISO text, so the bounds need the same form.
  const [from, to] = [start, end].map((instant) => new Date(instant).toISOString())
  let [sold, used] = [0, 0]
  for (const row of eachBetween(state.sales, 'at', from ?? '', to)) {
    yield
    if (row.storeId !== storeId || !(row.valueTotal || row.payments?.some(({ type }) => type === 'prepaid'))) continue
    const sign = row.type === 'SALE' ? 1 : -1
    sold += sign * (row.valueTotal ?? 0)
    // Leaves out refunds into a new lot, which would otherwise lower what was used that day.
    const spent = effectivePayments(state, row).filter(({ type, newLot }) => type === 'prepaid' && !newLot)
    used += sign * sum(spent, ({ amount }) => amount)
  }
  for (const row of rowsBetween(state.valueReceipts, 'at', from ?? '', to)) {
    // Basket sales were counted above through `valueTotal`. These rows are the rest.
    if (row.type === 'PREPAID_ISSUE' && row.storeId === storeId) sold += row.amount
  }
  // Taken at the end of the day, so a lot that ended during the day isn't listed as ending soon.
  const allLots = yield* prepaidLotSteps(state, { at: new Date(end).toISOString() })
  const lots = allLots.filter((lot) => lot.storeId === storeId)
  const accountName = (account: string) => accountLabel(state, account)
  const upcomingLots = expiringLots(lots, new Date(end + SOON_MS).toISOString(), accountName)
  // The lot id is dropped, as the digest has no place for it in its type.
  const expiring = upcomingLots.map(({ lotId: _lotId, ...row }) => row)
  return sold || used || expiring.length ? { sold, used, expiring } : null
}
