/*
 * Connects the team features to the host through one engine object. The command table pairs each
 * command name with a handler and with access settings spread from a few shared presets. Two hooks
 * extend other parts: one adds a commission or service-pool section to a report on request, the
 * other removes pay data from what devices receive.
 */
import { type PlainObject, textOrEmpty } from '../../core/validate.ts'
import type { SummaryReport } from '../../reports/summary.ts'
import { FIELD } from '../../schemas/fields.ts'
import type { CommandTable, Handler } from '../../state/command-table.ts'
import type { State } from '../../state/model.ts'
import { anyShop, shopInData } from '../../state/shops.ts'
import type { PluginEngine } from '../bundle.ts'
import type { RuleSaving } from './commission-rules.ts'
import {
  commissionCommand,
  type StatementPayment,
  type StatementValidation,
  type Void,
} from './commission-statements.ts'
import { computeCommissions } from './commissions.ts'
import type { ClockSetup, EntryCorrection } from './corrections.ts'
import { hideFromDevices, hidePoolsFromDevices } from './device-projection.ts'
import { type PoolValidation, poolCommand } from './pool-commands.ts'
import type { ClockingIn, ClockingOut, Pausing } from './punch.ts'
import { poolFromFilters } from './service-pool.ts'
import { timeclockCommand } from './timeclock.ts'

/**
 * Open to everyone, because members punch for themselves; the presets below are for managers.
 */
const punch = { needs: null, only: 'everyone', shops: anyShop, audit: 'staff' } as const
/** For owners and managers, whatever rights their role has. */
const office = { needs: null, only: 'managers', shops: anyShop } as const
/**
 * The wildcard entry for the clock uses this preset too, so clock commands without an entry of
 * their own need a manager.
 */
const clock = { ...office, audit: 'staff' } as const
/**
 * Replaces anyShop, so pool commands take their shop from the data they carry.
 */
const pool = { ...office, shops: shopInData } as const

/** Handlers run several commands; each cast names the data of its command. */
export const commands = {
  'staff.clock.in': { ...punch, run: timeclockCommand as Handler<ClockingIn> },
  'staff.clock.breakStart': { ...punch, run: timeclockCommand as Handler<Pausing> },
  'staff.clock.breakEnd': { ...punch, run: timeclockCommand as Handler<Pausing> },
  'staff.clock.out': { ...punch, run: timeclockCommand as Handler<ClockingOut> },
  'staff.clock.correct': { ...clock, run: timeclockCommand as Handler<EntryCorrection> },
  'staff.clock.config': { ...clock, run: timeclockCommand as Handler<ClockSetup> },
  'staff.clock.*': { ...clock, run: timeclockCommand },
  'team.commission.rule': { ...office, run: commissionCommand as Handler<RuleSaving>, only: 'owner' },
  'team.commission.validate': { ...office, run: commissionCommand as Handler<StatementValidation> },
  'team.commission.void': { ...office, run: commissionCommand as Handler<Void> },
  'team.commission.pay': { ...office, run: commissionCommand as Handler<StatementPayment> },
  'team.pool.validate': { ...pool, run: poolCommand as Handler<PoolValidation> },
  'team.pool.void': { ...pool, run: poolCommand as Handler<Void> },
} satisfies CommandTable

interface ReportContext {
  state: State
  kind: string
  filters?: Readonly<Record<string, unknown>>
}

/** Adds commissions or the service pool if the filters of the report ask for them. */
function addReportSection(report: SummaryReport, { state, kind, filters = {} }: ReportContext): PlainObject {
  // Missing filters become empty texts, which the conditions below treat as not given.
  const [storeId, from, to] = [textOrEmpty(filters.storeId), textOrEmpty(filters.from), textOrEmpty(filters.to)]
  const result = report as unknown as PlainObject
  // Both sections are figures of one store, so a report without a store stays as it is.
  if (kind !== 'report' || !storeId) return result
  // Commissions need both dates; if one is missing, the report comes back without the section and
  // without an error.
  if (filters.kind === 'commissions' && from && to) {
    return { ...result, commissions: computeCommissions(state, storeId, from, to) }
  }
  return filters.kind === 'service-pool' ? { ...result, servicePool: poolFromFilters(state, filters) } : result
}

/**
 * The device hook chains both removals; they touch different keys, so their order does not matter.
 */
export const engine = {
  commands,
  /** A member's weights in the service-charge pool. Members with 0 points get no share. */
  ext: { staff: { points: FIELD.int(0, 10, 1), coefficient: FIELD.num(0, 10, 1) } },
  hooks: {
    'report.section': addReportSection,
    'projection.device': (state: PlainObject) => hidePoolsFromDevices(hideFromDevices(state)),
  },
  // Stored state needs no conversion here and passes through unchanged.
  migrate: (state) => state,
} satisfies PluginEngine
