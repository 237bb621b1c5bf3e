import type { ApprovalAction, ApprovedNeed } from '../state/command.ts'

/** What a manager approves, as their sheet and every report say it. */

export type ActionKey = `approval.action.${ApprovalAction}` | 'approval.unknownDifference' | 'approval.readyOrder'
export type Translate<Key> = (key: Key, params?: Record<string, string | number>) => string
export type Money = (amount: number) => string

/** Their words name the sum. */
const NAMES_SUM: readonly ApprovalAction[] = ['comp', 'void', 'cash.difference']

/** One approved need in words, with what it was worth. */
export function approvalActionText(t: Translate<ActionKey>, money: Money, need: ApprovedNeed): string {
  const { action, percent, limit, amount } = need
  if (action === 'cash.difference' && amount === undefined) return t('approval.unknownDifference')
  const text = (value: unknown) => (typeof value === 'number' || typeof value === 'string' ? value : '')
  const worth = typeof amount === 'number' ? money(amount) : ''
  if (need.isReady) return t('approval.readyOrder', { amount: worth })
  const words = t(`approval.action.${action}`, { percent: text(percent), limit: text(limit), amount: worth })
  return worth && !NAMES_SUM.includes(action) ? `${words} · ${worth}` : words
}
