import {
  APPROVAL_ACTIONS,
  type Approval,
  type ApprovalAction,
  type ApprovalRecord,
  type FrozenApproval,
} from '../state/command.ts'

/** Approvals of these actions are also stored on the approved rows; others only in the audit log. */
export const CEILING_ACTIONS: readonly ApprovalAction[] = APPROVAL_ACTIONS.filter(
  (action) => action !== 'permission' && action !== 'customer',
)

/** The stored form of an approval, without the approver's grant. */
export function approvalRecord(approval: Approval): ApprovalRecord {
  return {
    staffId: approval.staffId,
    actions: approval.actions.map((entry) => (typeof entry === 'string' ? { action: entry } : { ...entry })),
    offline: approval.offline === true,
    ...(approval.self === true && { self: true as const }),
  }
}

/** The form in which an approval is stored on the rows that its command wrote. */
export function entityApproval(approval: Approval, at: string): FrozenApproval {
  return { ...approvalRecord(approval), at }
}

/** True if the approval is also stored on the rows that its command wrote. */
export function freezesApproval(approval: Approval | undefined): boolean {
  if (!Array.isArray(approval?.actions)) return false
  return approval.actions.some((entry) => CEILING_ACTIONS.includes(typeof entry === 'string' ? entry : entry?.action))
}
