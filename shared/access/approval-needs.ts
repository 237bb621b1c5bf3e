import { isPlainObject, type PlainObject } from '../core/validate.ts'
import type { RoleBase } from '../schemas/permissions.ts'
import { roleBase, roleProfile } from '../schemas/role-rights.ts'
import type { ApprovedNeed } from '../state/command.ts'
import { accessSpec } from '../state/command-table.ts'
import type { State } from '../state/model.ts'
import { type CatalogSnapshot, pricingState } from '../state/snapshot.ts'
import { ceilingState, type RoleCaps, roleLimits } from './ceilings.ts'
import { commandPermissions } from './command-permissions.ts'

/** What of a command passes the operator's ceilings. */

export interface NeedsRequest {
  role: string
  type: string
  entity?: unknown
  data: unknown
  caps?: readonly RoleCaps[] | null
  /** The catalogue that a sale's basket is priced with: the sale itself is judged on nothing else. */
  catalog?: CatalogSnapshot | null
  /** When the command was made: its prices are those of that moment. */
  at: string
}

/** The money that a command gives back: null for none, undefined where it can't be told. */
export function moneyBack(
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

function refundNeeds(state: State, request: NeedsRequest, base: RoleBase): ApprovedNeed[] {
  const amount = moneyBack(state, request)
  if (amount === null) return []
  const limit = roleLimits(state, request.role).refundAmount
  if (base === 'cashier') return [{ action: 'refund', ...(amount !== undefined && { amount }) }]
  return limit !== undefined && amount !== undefined && amount > limit ? [{ action: 'refund', amount, limit }] : []
}

function permissionNeeds(state: State, { role, type, entity }: NeedsRequest, data: PlainObject): ApprovedNeed[] {
  if (accessSpec(type)?.unasked) return []
  const underPin = roleProfile(state, role)?.approvals
  const permissions = commandPermissions(type, entity, data, state).filter((id) => underPin?.has(id))
  const { amount } = data
  return permissions.length
    ? [{ action: 'permission', permissions, ...(typeof amount === 'number' && { amount }) }]
    : []
}

export function approvalNeeds(state: State, request: NeedsRequest): ApprovedNeed[] {
  const { data } = request
  if (!roleBase(state, request.role) || !isPlainObject(data)) return []
  const measuredOn = pricingState(ceilingState(state, request.caps), request.catalog)
  const base = roleBase(measuredOn, request.role)
  const { role, type, at } = request
  const own = base && accessSpec(type)?.approval?.(measuredOn, { role, base, data, at })
  const refund = base ? refundNeeds(measuredOn, request, base) : []
  return [...(own ?? []), ...refund, ...permissionNeeds(state, request, data)]
}
