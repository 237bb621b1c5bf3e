import type { PlainObject } from '../../core/validate.ts'
import { FIELD } from '../../schemas/fields.ts'
import type { CommandTable } from '../../state/command-table.ts'
import { later } from '../../state/later.ts'
import { anyShop, ofData } from '../../state/shops.ts'
import type { PluginEngine } from '../bundle.ts'
import { hideFromDevices, hidePoolsFromDevices } from './device-projection.ts'

const punch = { run: later, needs: null, only: 'everyone', shops: anyShop, audit: 'staff' } as const
/** For owners and managers, whatever their role holds. */
const office = { run: later, needs: null, shops: anyShop } as const
const clock = { ...office, audit: 'staff' } as const
const pool = { ...office, shops: ofData } as const

export const commands = {
  'staff.clock.in': punch,
  'staff.clock.breakStart': punch,
  'staff.clock.breakEnd': punch,
  'staff.clock.out': punch,
  'staff.clock.correct': clock,
  'staff.clock.config': clock,
  'staff.clock.*': clock,
  'team.commission.rule': { run: later, needs: null, only: 'owner', shops: anyShop },
  'team.commission.validate': office,
  'team.commission.void': office,
  'team.commission.pay': office,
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
