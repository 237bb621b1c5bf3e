import { clockMinutes } from '../core/business-day.ts'
import type { Service, Store } from '../schemas/stores.ts'
import type { State } from '../state/model.ts'
import { amountOf, plus, rowOf } from './amounts.ts'
import type { ReportFilters } from './filters.ts'
import { isValueOnly } from './receipts.ts'
import { type ReportScope, reportScope } from './scope.ts'

/** What was sold at lunch, at dinner and in between. */
export interface ServiceRow {
  storeId: string
  day: string
  /** Empty outside every service. */
  serviceId: string
  name: string
  transactions: number
  sales: number
  refunds: number
  net: number
}

/** A service may run past midnight. */
function holds({ from, to }: Service, minute: number): boolean {
  const [start, end] = [clockMinutes(from), clockMinutes(to)]
  return start < end ? minute >= start && minute < end : minute >= start || minute < end
}

export const hasServices = (state: Pick<State, 'stores'>) => state.stores.some((store: Store) => store.services?.length)

export function serviceRows(state: State, scope: ReportScope): ServiceRow[] {
  const services = new Map(state.stores.map((store) => [store.id, store.services ?? []]))
  const rows = new Map<string, ServiceRow>()
  for (const { sale, day, stamp } of scope.documents()) {
    if (isValueOnly(sale)) continue
    const storeId = sale.storeId ?? 'main'
    const minute = scope.minuteOf(stamp)
    const service = services.get(storeId)?.find((other) => holds(other, minute))
    const { id: serviceId = '', name = '' } = service ?? {}
    const row = rowOf(rows, [storeId, day, serviceId].join('|'), () => ({
      storeId,
      day,
      serviceId,
      name,
      transactions: 0,
      sales: 0,
      refunds: 0,
      net: 0,
    }))
    const total = amountOf(sale.total, 'sale.total')
    if (sale.type === 'REFUND') row.refunds = plus(row.refunds, total)
    else {
      row.transactions += 1
      row.sales = plus(row.sales, total)
    }
    row.net = row.sales - row.refunds
  }
  const key = ({ day, storeId, serviceId }: ServiceRow) => [day, storeId, serviceId].join('\n')
  return [...rows.values()].sort((one, other) => (key(one) < key(other) ? -1 : 1))
}

/** @public */
export function serviceBreakdown(state: State, filters: ReportFilters = {}): ServiceRow[] {
  return serviceRows(state, reportScope(state, filters))
}
