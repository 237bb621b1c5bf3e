import { findById, isPlainObject } from '../core/validate.ts'
import type { PermissionId } from '../schemas/permissions.ts'
import { DASHBOARD_BASES, roleProfile, runsShop } from '../schemas/role-rights.ts'
import type { Approval, ApprovalAction, ApprovedNeed } from '../state/command.ts'
import type { State } from '../state/model.ts'
import { approvalNeeds, type NeedsRequest, refundedAmount } from './approval-needs.ts'
import { ceilingState, roleLimits } from './ceilings.ts'
import { permissionOf, writtenEntity } from './command-permissions.ts'
import { type Denial, type DenialReason, deny } from './denials.ts'
import { approvesByKey } from './owner-key.ts'

/** @public */
export const APPROVER_BASES = DASHBOARD_BASES

interface ApprovalRequest extends NeedsRequest {
  /** The state as the command's shop sees it, with the role that each member has there. */
  state: State
  actorId: string
  approval?: Approval | null | undefined
}

type ApprovalVerdict = { ok: true; needs: ApprovedNeed[] } | (Denial & { needs: ApprovedNeed[] })

/** Decides if the approver may approve this command for this operator, whatever its amounts. */
export function approverVerdict(state: State, request: ApprovalRequest & { approval: Approval }) {
  const { type, entity, data, actorId, approval } = request
  const approver = findById(state.staff, approval.staffId)
  if (approvesByKey(state, approval.staffId, actorId)) return { ok: true as const }
  const profile = approver && approver.active !== false ? roleProfile(state, approver.role) : null
  if (!profile || !runsShop(profile.base)) return deny('approvalInvalid')
  if (profile.base === 'owner') return { ok: true as const }
  if (approver?.id === actorId) return deny('approvalSelf')
  const permission = permissionOf(type, writtenEntity(entity, data))
  return permission && !profile.permissions.has(permission) ? deny('approvalInvalid') : { ok: true as const }
}

/** True if a need is above the approver's own limits. */
function beyondApprover(state: State, need: ApprovedNeed, approverRole: string | undefined, request: ApprovalRequest) {
  const limits = roleLimits(state, approverRole)
  const exceeds = (value: unknown, limit: number | undefined) =>
    limit !== undefined && typeof value === 'number' && value > limit
  if (need.action === 'comp') return exceeds(need.amount, limits.compAmount)
  if (need.action === 'discount') return exceeds(need.percent, limits.discountPercent)
  if (need.action !== 'refund' || limits.refundAmount === undefined) return false
  return exceeds(need.amount ?? refundedAmount(state, request), limits.refundAmount)
}

/** An approval covers a need only up to these values, which the manager saw. */
const APPROVED_FIELDS = ['amount', 'percent', 'discountIds', 'permissions']
/** These approvals cover any amount, since a drawer or a ticket may change while the manager types their PIN. */
const CHANGING_ACTIONS: readonly ApprovalAction[] = ['void', 'ticket.delete', 'cash.difference']

/** True if the manager approved this action with these values or higher ones. Some approvals cover any amount. */
function coversNeed(approved: unknown, need: ApprovedNeed): boolean {
  if (!isPlainObject(approved)) return approved === need.action
  if (approved.action !== need.action) return false
  return APPROVED_FIELDS.every((field) => {
    const approvedValue = approved[field]
    const neededValue = need[field]
    if (approvedValue === undefined || neededValue === undefined || CHANGING_ACTIONS.includes(need.action)) return true
    if (Array.isArray(neededValue)) {
      return Array.isArray(approvedValue) && neededValue.every((id) => approvedValue.includes(id))
    }
    return Number(neededValue) <= Number(approvedValue)
  })
}

/** Decides if a command may pass with its approval, and lists what needs one. */
export function approvalVerdict(request: ApprovalRequest): ApprovalVerdict {
  const { state, approval, caps } = request
  const needs = approvalNeeds(state, request)
  const refuse = (reason: DenialReason): ApprovalVerdict => ({ ...deny(reason), needs })
  if (!needs.length) return { ok: true, needs }
  if (!approval) return refuse('approvalRequired')
  const approver = approverVerdict(state, { ...request, approval })
  if (!approver.ok) return refuse(approver.reason)

  const role = findById(state.staff, approval.staffId)?.role
  const profile = roleProfile(state, role)
  const permissions = needs.flatMap((need) =>
    need.action === 'permission' ? (need.permissions as PermissionId[]) : [],
  )
  if (profile?.base !== 'owner' && !permissions.every((id) => profile?.permissions.has(id))) {
    return refuse('approvalInvalid')
  }
  const limitState = ceilingState(state, caps)
  if (needs.some((need) => beyondApprover(limitState, need, role, request))) return refuse('approverLimit')
  const approved = Array.isArray(approval.actions) ? approval.actions : []
  const isApproved = needs.every((need) => approved.some((entry) => coversNeed(entry, need)))
  return isApproved ? { ok: true, needs } : refuse('approvalRequired')
}
