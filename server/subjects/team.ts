import { isDay, shiftDay } from '../../shared/core/business-day.ts'
import { findById } from '../../shared/core/validate.ts'
import { hideFromDevices, hidePoolsFromDevices } from '../../shared/plugins/team/device-projection.ts'
import { hideLaborCosts } from '../../shared/plugins/team/labor.ts'
import { payrollCsv } from '../../shared/plugins/team/pool-files.ts'
import { readTaken } from '../../shared/plugins/team/service-pool.ts'
import { dayStartMs } from '../../shared/plugins/team/wita.ts'
import { runHooks } from '../../shared/schemas/hooks.ts'
import type { State } from '../../shared/state/model.ts'
import type { Principal } from '../../shared/wire/principal.ts'
import { type Call, type Routes, refuse, WORKED_ON } from '../call.ts'
import type { Shop } from '../shop.ts'
import { runInSteps } from '../steps.ts'
import { ofShops, readShops } from '../views.ts'
import { isOwner } from './access/sessions.ts'
import type { ReportQuery, Reports } from './reports.ts'

/** What the team worked and earned over the whole history, and who may know it. */

/** The plugin answers, where it is on: it reads years of receipts, which no device holds. */
export function teamReports(shop: Pick<Shop, 'state'>): Reports {
  const section = (kind: string) => (query: ReportQuery) => {
    const context = { storeId: query.storeId ?? null, kind: 'report', filters: { ...query, kind } }
    return runHooks('report.section', shop.state, {}, context)
  }
  /** Years of receipts are read between the requests of the tills, and once. */
  async function pool(query: ReportQuery) {
    await runInSteps(readTaken(shop.state))
    return section('service-pool')(query)
  }
  /** The pool's shares are its own; the tips beside them stand on the receipts of its whole period. */
  function payroll({ id, storeId }: ReportQuery) {
    const { state } = shop
    const pool = findById(state.servicePools, id)
    if (!pool || pool.storeId !== storeId) return refuse(404, 'TEAM_POOL_UNKNOWN', 'Unknown pool')
    return { text: payrollCsv(state, pool) }
  }

  return {
    commissions: section('commissions'),
    'service-pool': pool,
    'pool-payroll': payroll,
  }
}

const WEEK = 7

/** Devices hold the recorded time of the last weeks; older timesheets are read here. */
export function teamRoutes(shop: Shop): Routes {
  function timesheet({ query, principal }: Call) {
    const week = query.get('week')
    if (!isDay(week)) return refuse(400, 'INVALID_FILTER', 'week must be a day')
    const [from, to] = [dayStartMs(week), dayStartMs(shiftDay(week, WEEK))]
    const isOwn = ofShops(shop.state, readShops(shop, principal))
    const entries = (shop.state.timeEntries ?? []).filter((entry) => {
      const at = Date.parse(entry.clockIn)
      return at >= from && at < to && isOwn(entry)
    })
    return { entries }
  }
  return { 'GET /api/timesheet': [['owner', 'staff', ...WORKED_ON], timesheet] }
}

/** A till never learns what colleagues earn, also while the plugin is off; what an hour costs is for owners alone. */
export function withoutEarnings(shop: Pick<Shop, 'state'>, principal: Principal, view: State): State {
  const shown = isOwner(shop, principal) ? view : hideLaborCosts(view)
  return principal.kind === 'device' ? (hidePoolsFromDevices(hideFromDevices({ ...shown })) as unknown as State) : shown
}
