import type { Outcome } from '../schemas/features.ts'
import type { Cancellation, Engagement } from './rows.ts'
import { DEFAULT_POLICY } from './settings.ts'

/** What the terms of an order say of its deposit once it is cancelled. */

const HOUR = 3_600_000

type Ordered = Pick<Engagement, 'status' | 'dueAt'> & { policy?: Engagement['policy'] }

export function cancelPhase({ status, dueAt, policy }: Ordered, at: string): Cancellation['phase'] {
  if (status === 'no_show') return 'noShow'
  const hours = policy?.refundWindowHours ?? 0
  return Date.parse(at) < Date.parse(dueAt) - hours * HOUR ? 'before' : 'after'
}

export interface Proposal {
  phase: Cancellation['phase']
  outcome: Outcome
  /** The share that is kept. */
  percent: number
}

export function policyOutcome(engagement: Ordered, at: string): Proposal {
  const policy = engagement.policy ?? DEFAULT_POLICY
  const phase = cancelPhase({ ...engagement, policy }, at)
  if (phase === 'before') return { phase, outcome: policy.beforeWindow, percent: 0 }
  const { outcome, percent } = phase === 'noShow' ? policy.noShow : policy.afterWindow
  return { phase, outcome, percent: outcome === 'keep' ? percent : 0 }
}

/** Between money and credit the customer may choose; what the terms keep is kept. */
export function allowedOutcomes({ phase, outcome }: Pick<Proposal, 'phase' | 'outcome'>): readonly Outcome[] {
  return phase !== 'before' && outcome === 'keep' ? ['keep'] : ['refund', 'credit']
}
