import type { PlainObject } from '../../core/validate.ts'
import type { SummaryReport } from '../../reports/summary.ts'
import { FIELD } from '../../schemas/fields.ts'
import type { CommandTable } from '../../state/command-table.ts'
import type { State } from '../../state/model.ts'
import { anyShop, ofData } from '../../state/shops.ts'
import type { PluginEngine } from '../bundle.ts'
import { commissionCommand } from './commission-statements.ts'
import { computeCommissions } from './commissions.ts'
import { hideFromDevices, hidePoolsFromDevices } from './device-projection.ts'
import { poolCommand } from './pool-commands.ts'
import { poolFromFilters } from './service-pool.ts'
import { timeclockCommand } from './timeclock.ts'

const punch = { run: timeclockCommand, needs: null, only: 'everyone', shops: anyShop, audit: 'staff' } as const
/** For owners and managers, whatever their role holds. */
const office = { needs: null, shops: anyShop } as const
const clock = { ...office, run: timeclockCommand, audit: 'staff' } as const
const commission = { ...office, run: commissionCommand } as const
const pool = { ...office, run: poolCommand, shops: ofData } as const

export const commands = {
  'staff.clock.in': punch,
  'staff.clock.breakStart': punch,
  'staff.clock.breakEnd': punch,
  'staff.clock.out': punch,
  'staff.clock.correct': clock,
  'staff.clock.config': clock,
  'staff.clock.*': clock,
  'team.commission.rule': { ...commission, only: 'owner' },
  'team.commission.validate': commission,
  'team.commission.void': commission,
  'team.commission.pay': commission,
  'team.pool.validate': pool,
  'team.pool.void': pool,
} satisfies CommandTable

interface ReportContext {
  state: State
  kind: string
  filters?: Readonly<Record<string, unknown>>
}

const text = (value: unknown): string => (typeof value === 'string' ? value : '')

/** What was earned in a period, where a report asks for it. */
function reportSection(report: SummaryReport, { state, kind, filters = {} }: ReportContext): PlainObject {
  const [storeId, from, to] = [text(filters.storeId), text(filters.from), text(filters.to)]
  const answer = report as unknown as PlainObject
  if (kind !== 'report' || !storeId) return answer
  if (filters.kind === 'commissions' && from && to) {
    return { ...answer, commissions: computeCommissions(state, storeId, from, to) }
  }
  return filters.kind === 'service-pool' ? { ...answer, servicePool: poolFromFilters(state, filters) } : answer
}

export const engine = {
  commands,
  /** A member's weights in the service-charge pool; no points, no share. */
  ext: { staff: { points: FIELD.int(0, 10, 1), coefficient: FIELD.num(0, 10, 1) } },
  hooks: {
    'report.section': reportSection,
    'projection.device': (state: PlainObject) => hidePoolsFromDevices(hideFromDevices(state)),
  },
  migrate: (state) => state,
} satisfies PluginEngine
