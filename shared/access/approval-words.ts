import type { ApprovalAction, ApprovedNeed } from '../state/command.ts'

/** Texts for approved actions, in the approval sheet and in reports. */

export type ActionKey = `approval.action.${ApprovalAction}` | 'approval.unknownDifference' | 'approval.readyOrder'
export type Translate<Key> = (key: Key, params?: Record<string, string | number>) => string
export type Money = (amount: number) => string

/** The texts of these actions contain the amount. */
const ACTIONS_WITH_AMOUNT: readonly ApprovalAction[] = ['comp', 'void', 'cash.difference']

/** Describes an approved need with its amount. */
export function approvalActionText(t: Translate<ActionKey>, money: Money, need: ApprovedNeed): string {
  const { action, percent, limit, amount } = need
  if (action === 'cash.difference' && amount === undefined) return t('approval.unknownDifference')
  const toParam = (value: unknown) => (typeof value === 'number' || typeof value === 'string' ? value : '')
  const amountText = typeof amount === 'number' ? money(amount) : ''
  if (need.isReady) return t('approval.readyOrder', { amount: amountText })
  const label = t(`approval.action.${action}`, { percent: toParam(percent), limit: toParam(limit), amount: amountText })
  return amountText && !ACTIONS_WITH_AMOUNT.includes(action) ? `${label} · ${amountText}` : label
}
