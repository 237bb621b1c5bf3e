/*
 * Splits sales turnover by service for each shop and business day. `serviceBreakdown` builds one
 * scope from the filters, feeds its documents to `createServiceSums` and returns the finished
 * rows. The same scope supplies both the documents and the minute that places a receipt in a
 * service, so the two must not come from different scopes. Rows appear only where a receipt was
 * added, so a service without sales has none.
 */
import { clockMinutes } from '../core/business-day.ts'
import { getOrCreate } from '../core/groups.ts'
import { storedAmount, zeroSums } from '../receipts/amounts.ts'
import { isValueOnly } from '../receipts/figures.ts'
import type { ReportFilters } from '../receipts/filters.ts'
import { type ReportDocument, type ReportScope, reportScope } from '../receipts/scope.ts'
import type { Service, Store } from '../schemas/stores.ts'
import type { State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { addTurnover, COUNTED_TURNOVER, type CountedTurnover } from './turnover.ts'

/** Sales of one service, such as lunch, in one shop on one day. */
export interface ServiceRow extends CountedTurnover {
  storeId: string
  day: string
  /** Empty for sales outside every service. */
  serviceId: string
  name: string
}

/** A service may run past midnight. */
function isInService({ from, to }: Service, minute: number): boolean {
  // The end is exclusive. From 22:00 to 02:00 the start is above the end, so a sale at 01:00
  // matches by being before the end. Equal times cover the whole day.
  const [start, end] = [clockMinutes(from), clockMinutes(to)]
  return start < end ? minute >= start && minute < end : minute >= start || minute < end
}

export const hasServices = (state: Pick<State, 'stores'>) => state.stores.some((store: Store) => store.services?.length)

/** Adds up the sales of each service. */
export function createServiceSums(state: State, scope: ReportScope) {
  const services = new Map(state.stores.map((store) => [store.id, store.services ?? []]))
  const rows = new Map<string, ServiceRow>()

  function addReceipt({ sale, day, stamp }: ReportDocument): void {
    if (isValueOnly(sale)) return
    const storeId = sale.storeId ?? MAIN_STORE
    const minute = scope.minuteOf(stamp)
    // The first match in the shop's own order wins where services overlap.
    const service = services.get(storeId)?.find((candidate) => isInService(candidate, minute))
    const { id: serviceId = '', name = '' } = service ?? {}
    const createRow = () => ({ storeId, day, serviceId, name, ...zeroSums(COUNTED_TURNOVER) })
    const row = getOrCreate(rows, [storeId, day, serviceId].join('|'), createRow)
    // A refund lowers the turnover but leaves `transactions` alone, so a row made by a refund
    // alone has 0 of them.
    const sign = sale.type === 'REFUND' ? -1 : 1
    if (sign > 0) row.transactions += 1
    addTurnover(row, storedAmount(sale.total, 'sale.total'), sign)
  }

  const sortKey = ({ day, storeId, serviceId }: ServiceRow) => [day, storeId, serviceId].join('\n')
  // Within a day and shop, the empty `serviceId` sorts first.
  return { addReceipt, rows: () => [...rows.values()].sort((a, b) => (sortKey(a) < sortKey(b) ? -1 : 1)) }
}

/** @public */
export function serviceBreakdown(state: State, filters: ReportFilters = {}): ServiceRow[] {
  const scope = reportScope(state, filters)
  const services = createServiceSums(state, scope)
  for (const document of scope.documents()) if (document) services.addReceipt(document)
  return services.rows()
}
