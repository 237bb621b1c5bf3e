import { isPlainObject, type PlainObject } from '../core/validate.ts'
import type { RoleBase } from '../schemas/permissions.ts'
import { roleBase, roleProfile } from '../schemas/role-rights.ts'
import type { ApprovedNeed } from '../state/command.ts'
import { accessSpec } from '../state/command-table.ts'
import type { State } from '../state/model.ts'
import { type CatalogSnapshot, pricingState } from '../state/snapshot.ts'
import { ceilingState, type RoleCaps, roleLimits } from './ceilings.ts'
import { commandPermissions } from './command-permissions.ts'

/** Finds what a command needs an approval for: amounts above the operator's limits, and permissions that need a PIN. */

export interface NeedsRequest {
  role: string
  type: string
  entity?: unknown
  data: unknown
  caps?: readonly RoleCaps[] | null
  /** The catalogue that the sale was priced with. Its limits are checked with the same prices. */
  catalog?: CatalogSnapshot | null
  /** The time of the command, which decides its prices. */
  at: string
}

/** The amount that a command pays back: null for none, undefined if it can't be computed. */
export function refundedAmount(
  state: State,
  { type, data, at }: Pick<NeedsRequest, 'type' | 'data' | 'at'>,
): number | null | undefined {
  const { givesBack } = accessSpec(type) ?? {}
  try {
    return givesBack?.(state, data as PlainObject, at) ?? null
  } catch {
    return undefined
  }
}

/** Cashiers need an approval for any refund, and others only above the limit of their role. */
function refundNeeds(state: State, request: NeedsRequest, base: RoleBase): ApprovedNeed[] {
  const amount = refundedAmount(state, request)
  if (amount === null) return []
  const limit = roleLimits(state, request.role).refundAmount
  if (base === 'cashier') return [{ action: 'refund', ...(amount !== undefined && { amount }) }]
  return limit !== undefined && amount !== undefined && amount > limit ? [{ action: 'refund', amount, limit }] : []
}

/** The command's permissions that the role may use only with a manager's PIN. */
function permissionNeeds(state: State, { role, type, entity }: NeedsRequest, data: PlainObject): ApprovedNeed[] {
  if (accessSpec(type)?.unasked) return []
  const pinPermissions = roleProfile(state, role)?.approvals
  const permissions = commandPermissions(type, entity, data, state).filter((id) => pinPermissions?.has(id))
  const { amount } = data
  return permissions.length
    ? [{ action: 'permission', permissions, ...(typeof amount === 'number' && { amount }) }]
    : []
}

export function approvalNeeds(state: State, request: NeedsRequest): ApprovedNeed[] {
  const { data } = request
  if (!roleBase(state, request.role) || !isPlainObject(data)) return []
  const limitState = pricingState(ceilingState(state, request.caps), request.catalog)
  const base = roleBase(limitState, request.role)
  const { role, type, at } = request
  const commandNeeds = base && accessSpec(type)?.approval?.(limitState, { role, base, data, at })
  const refund = base ? refundNeeds(limitState, request, base) : []
  return [...(commandNeeds ?? []), ...refund, ...permissionNeeds(state, request, data)]
}
