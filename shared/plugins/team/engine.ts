import type { PlainObject } from '../../core/validate.ts'
import { later } from '../../engine/later.ts'
import { FIELD } from '../../schemas/fields.ts'
import type { PluginEngine } from '../bundle.ts'
import { hideFromDevices, hidePoolsFromDevices } from './device-projection.ts'

export const engine: PluginEngine = {
  commands: [
    [
      [
        'staff.clock.in',
        'staff.clock.breakStart',
        'staff.clock.breakEnd',
        'staff.clock.out',
        'staff.clock.correct',
        'staff.clock.config',
        'staff.clock.*',
      ],
      later,
      { audit: 'staff' },
    ],
    [['team.commission.rule', 'team.commission.validate', 'team.commission.void', 'team.commission.pay'], later],
    [['team.pool.validate', 'team.pool.void'], later],
  ],
  /** A member's weights in the service-charge pool; no points, no share. */
  ext: { staff: { points: FIELD.int(0, 10, 1), coefficient: FIELD.num(0, 10, 1) } },
  hooks: { 'projection.device': (state: PlainObject) => hidePoolsFromDevices(hideFromDevices(state)) },
  migrate: (state) => state,
}
