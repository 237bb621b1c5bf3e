import { assertArchiveOpen } from '../../../shared/checkout/archive.ts'
import { assertMonth, monthEnded, monthRange, nextMonth, shiftMonth } from '../../../shared/plugins/l10n_id/months.ts'
import {
  type Closure,
  type FiscalRecap,
  hasTaxClass,
  recapSteps,
  requireFiscalStore,
} from '../../../shared/plugins/l10n_id/recap.ts'
import { PLUGIN } from '../../../shared/plugins/l10n_id/rules.ts'
import { fiscalMonth, fiscalTimeZone } from '../../../shared/receipts/fiscal-month.ts'
import { eachReceiptBetween } from '../../../shared/receipts/scope.ts'
import { pluginActive } from '../../../shared/schemas/hooks.ts'
import type { Command } from '../../../shared/state/command.ts'
import { frozenState } from '../../../shared/state/copies.ts'
import type { State } from '../../../shared/state/model.ts'
import { refuse } from '../../call.ts'
import { defineList } from '../../lists.ts'
import type { Shop } from '../../shop.ts'
import { runInSteps } from '../../steps.ts'

/** Closed months. Declared figures never change, whatever is sold or refunded later. */

interface Closing extends Required<Closure> {
  storeId: string
  closedAt: string
  /** Number of receipts in the chain when the month was closed. */
  seq: number
  recap: Omit<FiscalRecap, 'saleIds'>
}

const storedClosings = defineList<Closing>('tax-closings')

/** Newest first. */
export function closingsOfStore(shop: Shop, storeId: string): Closing[] {
  return storedClosings(shop)
    .all()
    .filter((closing) => closing.storeId === storeId)
    .sort((a, b) => (a.month < b.month ? 1 : -1))
}

/** The tax page offers this many months, so older ones can't be closed. */
const MONTHS_OFFERED = 14

/** True if an earlier month has taxed receipts. Asked only before a shop closes its first month. */
function* findOlderTaxedMonth(state: State, storeId: string, month: string, now: number): Generator<void, boolean> {
  const timeZone = fiscalTimeZone(state, storeId)
  const oldest = shiftMonth(fiscalMonth(new Date(now).toISOString(), timeZone), 1 - MONTHS_OFFERED)
  const { from } = monthRange(oldest, timeZone)
  for (const sale of eachReceiptBetween(state, from, monthRange(month, timeZone).from)) {
    if (sale.storeId === storeId && hasTaxClass(sale)) return true
    yield
  }
  return false
}

/** Closes a month for good, with the first `seq` receipts of the history. Idempotent. */
export async function closeMonth(shop: Shop, storeId: string, value: unknown, seq: number): Promise<Closing> {
  // Receipts that arrive meanwhile are late.
  const state = frozenState(shop.state)
  const month = assertMonth(value)
  requireFiscalStore(state, storeId)
  const closings = closingsOfStore(shop, storeId)
  const existing = closings.find((closing) => closing.month === month)
  if (existing) return existing
  if (!monthEnded(month, shop.now(), fiscalTimeZone(state, storeId))) {
    refuse(409, 'FISCAL_PERIOD_OPEN', 'This month is not over')
  }
  const last = closings[0]
  const isEarlierOpen = last
    ? nextMonth(last.month) !== month
    : await runInSteps(findOlderTaxedMonth(state, storeId, month, shop.now()))
  if (isEarlierOpen) {
    refuse(409, 'FISCAL_PERIOD_ORDER', 'Close the previous month first')
  }
  const { saleIds, ...recap } = await runInSteps(recapSteps(state, { storeId, month, closures: closings }))
  const closedMeanwhile = storedClosings(shop).get(`${storeId} ${month}`)
  if (closedMeanwhile) return closedMeanwhile
  const { base, pbjt } = recap.declared
  const closedAt = new Date(shop.now()).toISOString()
  const closing = { storeId, month, closedAt, seq, saleIds, totals: { base, pbjt }, recap }
  storedClosings(shop).put(`${storeId} ${month}`, closing)
  shop.journal.flush()
  return closing
}

/** Imported receipts must not change a declared month. */
export function assertArchiveMonthOpen(shop: Shop, { type, data }: Pick<Command, 'type' | 'data'>): void {
  const { storeId } = data
  if (type !== 'sale.archive' || typeof storeId !== 'string' || !pluginActive(shop.state, PLUGIN, storeId)) return
  const closings = storedClosings(shop)
  assertArchiveOpen(shop.state, data, (store, month) => closings.get(`${store} ${month}`) !== undefined)
}
