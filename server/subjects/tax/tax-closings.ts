import { assertArchiveOpen } from '../../../shared/checkout/archive.ts'
import { assertMonth, monthEnded, monthRange, nextMonth, shiftMonth } from '../../../shared/plugins/l10n_id/months.ts'
import {
  type Closure,
  type FiscalRecap,
  fiscalRecap,
  fiscalStore,
  isTaxed,
} from '../../../shared/plugins/l10n_id/recap.ts'
import { PLUGIN } from '../../../shared/plugins/l10n_id/rules.ts'
import { fiscalMonth, fiscalTimeZone } from '../../../shared/receipts/fiscal-month.ts'
import { receiptsBetween } from '../../../shared/receipts/scope.ts'
import { pluginActive } from '../../../shared/schemas/hooks.ts'
import type { Command } from '../../../shared/state/command.ts'
import { refuse } from '../../call.ts'
import { keptList } from '../../lists.ts'
import type { Shop } from '../../shop.ts'

/** The months that a shop closed. What was declared stays as it was, whatever is sold or given back later. */

interface Closing extends Required<Closure> {
  storeId: string
  closedAt: string
  /** The last receipt that the closing covers, in the order of the history. */
  seq: number
  recap: Omit<FiscalRecap, 'saleIds'>
}

const closingsOf = keptList<Closing>('tax-closings')

/** Those of one store, the newest first. */
export function closingsIn(shop: Shop, storeId: string): Closing[] {
  return closingsOf(shop)
    .all()
    .filter((closing) => closing.storeId === storeId)
    .sort((a, b) => (a.month < b.month ? 1 : -1))
}

/** Months that the tax page offers: nobody could close an older one. */
const MONTHS_OFFERED = 14

/** A month before this one whose receipts were sold under the tax plugin, and that nobody closed. */
function hasOlderDue({ state, now }: Shop, storeId: string, month: string): boolean {
  const timeZone = fiscalTimeZone(state, storeId)
  const oldest = shiftMonth(fiscalMonth(new Date(now()).toISOString(), timeZone), 1 - MONTHS_OFFERED)
  const { from } = monthRange(oldest, timeZone)
  return receiptsBetween(state, from, monthRange(month, timeZone).from).some(
    (sale) => sale.storeId === storeId && isTaxed(sale),
  )
}

/** Closes a month for good. Asked twice, it was closed once. */
export function closeMonth(shop: Shop, storeId: string, asked: unknown, seq: number): Closing {
  const { state } = shop
  const month = assertMonth(asked)
  fiscalStore(state, storeId)
  const closings = closingsIn(shop, storeId)
  const known = closings.find((closing) => closing.month === month)
  if (known) return known
  if (!monthEnded(month, shop.now(), fiscalTimeZone(state, storeId))) {
    refuse(409, 'FISCAL_PERIOD_OPEN', 'This month is not over')
  }
  const last = closings[0]
  if (last ? nextMonth(last.month) !== month : hasOlderDue(shop, storeId, month)) {
    refuse(409, 'FISCAL_PERIOD_ORDER', 'Close the previous month first')
  }
  const { saleIds, ...recap } = fiscalRecap(state, { storeId, month, closures: closings })
  const { base, pbjt } = recap.declared
  const closedAt = new Date(shop.now()).toISOString()
  const closing = { storeId, month, closedAt, seq, saleIds, totals: { base, pbjt }, recap }
  closingsOf(shop).put(`${storeId} ${month}`, closing)
  shop.journal.flush()
  return closing
}

/** A receipt of an earlier system never changes a month that was declared. */
export function assertArchiveMonthOpen(shop: Shop, { type, data }: Pick<Command, 'type' | 'data'>): void {
  const { storeId } = data
  if (type !== 'sale.archive' || typeof storeId !== 'string' || !pluginActive(shop.state, PLUGIN, storeId)) return
  const closings = closingsOf(shop)
  assertArchiveOpen(shop.state, data, (store, month) => closings.get(`${store} ${month}`) !== undefined)
}
