import { unavailable } from '../core/errors.ts'
import type { FinalizeOptions } from '../engine/entity-schemas.ts'
import type { Staff } from '../schemas/people.ts'
import type { Role } from '../schemas/roles.ts'

export function finalizeStaff(_member: Staff, _options: FinalizeOptions<Staff>): Staff {
  return unavailable('finalizeStaff')
}

export function finalizeRole(_role: Role, _options: FinalizeOptions<Role>): Role {
  return unavailable('finalizeRole')
}
