import type { PlainObject } from '../../core/validate.ts'
import { FIELD } from '../../schemas/fields.ts'
import type { CommandTable } from '../../state/command-table.ts'
import { later } from '../../state/later.ts'
import { ofData } from '../../state/shops.ts'
import type { PluginEngine } from '../bundle.ts'
import { hideFromDevices, hidePoolsFromDevices } from './device-projection.ts'

const punch = { run: later, only: 'everyone', audit: 'staff' } as const
const clock = { run: later, audit: 'staff' } as const
const pool = { run: later, shops: ofData } as const

export const commands = {
  'staff.clock.in': punch,
  'staff.clock.breakStart': punch,
  'staff.clock.breakEnd': punch,
  'staff.clock.out': punch,
  'staff.clock.correct': clock,
  'staff.clock.config': clock,
  'staff.clock.*': clock,
  'team.commission.rule': { run: later, only: 'owner' },
  'team.commission.validate': { run: later },
  'team.commission.void': { run: later },
  'team.commission.pay': { run: later },
  'team.pool.validate': pool,
  'team.pool.void': pool,
} satisfies CommandTable

export const engine = {
  commands,
  /** A member's weights in the service-charge pool; no points, no share. */
  ext: { staff: { points: FIELD.int(0, 10, 1), coefficient: FIELD.num(0, 10, 1) } },
  hooks: { 'projection.device': (state: PlainObject) => hidePoolsFromDevices(hideFromDevices(state)) },
  migrate: (state) => state,
} satisfies PluginEngine
