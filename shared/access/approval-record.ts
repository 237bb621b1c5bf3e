import {
  APPROVAL_ACTIONS,
  type Approval,
  type ApprovalAction,
  type ApprovalRecord,
  type FrozenApproval,
} from '../state/command.ts'

/** An approval of these is also frozen on the rows it let pass; the others stand in the audit trail alone. */
export const CEILING_ACTIONS: readonly ApprovalAction[] = APPROVAL_ACTIONS.filter(
  (action) => action !== 'permission' && action !== 'customer',
)

/** What is kept of an approval: never the approver's grant. */
export function approvalRecord(approval: Approval): ApprovalRecord {
  return {
    staffId: approval.staffId,
    actions: approval.actions.map((entry) => (typeof entry === 'string' ? { action: entry } : { ...entry })),
    offline: approval.offline === true,
    ...(approval.self === true && { self: true as const }),
  }
}

export function entityApproval(approval: Approval, at: string): FrozenApproval {
  return { ...approvalRecord(approval), at }
}

export function freezesApproval(approval: Approval | undefined): boolean {
  if (!Array.isArray(approval?.actions)) return false
  return approval.actions.some((entry) => CEILING_ACTIONS.includes(typeof entry === 'string' ? entry : entry?.action))
}
