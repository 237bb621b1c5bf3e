import { isDay, shiftDay } from '../../shared/core/business-day.ts'
import { findById } from '../../shared/core/validate.ts'
import { commissionSteps } from '../../shared/plugins/team/commissions.ts'
import { hideFromDevices, hidePoolsFromDevices } from '../../shared/plugins/team/device-projection.ts'
import { hideLaborCosts } from '../../shared/plugins/team/labor.ts'
import { payrollCsv } from '../../shared/plugins/team/pool-files.ts'
import { poolFromFilters, readDailyAmounts } from '../../shared/plugins/team/service-pool.ts'
import { dayStartMs } from '../../shared/plugins/team/wita.ts'
import { pluginActive } from '../../shared/schemas/hooks.ts'
import type { State } from '../../shared/state/model.ts'
import type { Principal } from '../../shared/wire/principal.ts'
import { type Call, type Routes, refuse, STAFF_DEVICES } from '../call.ts'
import type { Shop } from '../shop.ts'
import { runInSteps } from '../steps.ts'
import { inStores, readableStoreIds } from '../views.ts'
import { isOwner } from './access/sessions.ts'
import { type ReportQuery, type Reports, reportInSteps } from './reports.ts'

/** Reports on the team's work and pay over the whole history, and who may see them. */

/** The figures come from the plugin, if it is on. They need years of receipts, which devices don't hold. */
export function teamReports(shop: Pick<Shop, 'state'>): Reports {
  const isOn = (storeId: string | undefined) => Boolean(storeId) && pluginActive(shop.state, 'team', storeId)

  async function commissions({ storeId = '', from = '', to = '' }: ReportQuery) {
    if (!isOn(storeId) || !from || !to) return {}
    return { commissions: await reportInSteps(shop, (state) => commissionSteps(state, storeId, from, to)) }
  }
  async function servicePool(query: ReportQuery) {
    if (!isOn(query.storeId)) return {}
    // Reads the history once, in steps between other requests.
    await runInSteps(readDailyAmounts(shop.state))
    return { servicePool: poolFromFilters(shop.state, query) }
  }
  /** Shares come from the pool, tips from the receipts of its period. */
  function payroll({ id, storeId }: ReportQuery) {
    const { state } = shop
    const pool = findById(state.servicePools, id)
    if (!pool || pool.storeId !== storeId) return refuse(404, 'TEAM_POOL_UNKNOWN', 'Unknown pool')
    return { text: payrollCsv(state, pool) }
  }

  return {
    commissions,
    'service-pool': servicePool,
    'pool-payroll': payroll,
  }
}

const WEEK = 7

/** Timesheets that devices no longer hold. */
export function teamRoutes(shop: Shop): Routes {
  function timesheet({ query, principal }: Call) {
    const week = query.get('week')
    if (!isDay(week)) return refuse(400, 'INVALID_FILTER', 'week must be a day')
    const [from, to] = [dayStartMs(week), dayStartMs(shiftDay(week, WEEK))]
    const isOwn = inStores(shop.state, readableStoreIds(shop, principal))
    const entries = (shop.state.timeEntries ?? []).filter((entry) => {
      const at = Date.parse(entry.clockIn)
      return at >= from && at < to && isOwn(entry)
    })
    return { entries }
  }
  return { 'GET /api/timesheet': [['owner', 'staff', ...STAFF_DEVICES], timesheet] }
}

/** Tills never get earnings, even if the plugin is off. Only owners see labour costs. */
export function withoutEarnings(shop: Pick<Shop, 'state'>, principal: Principal, view: State): State {
  const shown = isOwner(shop, principal) ? view : hideLaborCosts(view)
  return principal.kind === 'device' ? (hidePoolsFromDevices(hideFromDevices({ ...shown })) as unknown as State) : shown
}
