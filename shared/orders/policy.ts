import type { Outcome } from '../schemas/features.ts'
import type { Cancellation, Engagement } from './rows.ts'
import { DEFAULT_POLICY } from './settings.ts'

/** Applies the terms of an order to its deposit when it is cancelled. */

const HOUR_MS = 3_600_000

type OrderWithTerms = Pick<Engagement, 'status' | 'dueAt'> & { policy?: Engagement['policy'] }

export function cancelPhase({ status, dueAt, policy }: OrderWithTerms, at: string): Cancellation['phase'] {
  if (status === 'no_show') return 'noShow'
  const hours = policy?.refundWindowHours ?? 0
  return Date.parse(at) < Date.parse(dueAt) - hours * HOUR_MS ? 'before' : 'after'
}

export interface Proposal {
  phase: Cancellation['phase']
  outcome: Outcome
  /** Percentage of the deposit that the shop keeps. */
  percent: number
}

/** Proposes what the terms say about the deposit, if the order is cancelled at this time. */
export function policyOutcome(engagement: OrderWithTerms, at: string): Proposal {
  const policy = engagement.policy ?? DEFAULT_POLICY
  const phase = cancelPhase({ ...engagement, policy }, at)
  if (phase === 'before') return { phase, outcome: policy.beforeWindow, percent: 0 }
  const { outcome, percent } = phase === 'noShow' ? policy.noShow : policy.afterWindow
  return { phase, outcome, percent: outcome === 'keep' ? percent : 0 }
}

/** The customer may choose between money and credit, unless the terms let the shop keep the deposit. */
export function allowedOutcomes({ phase, outcome }: Pick<Proposal, 'phase' | 'outcome'>): readonly Outcome[] {
  return phase !== 'before' && outcome === 'keep' ? ['keep'] : ['refund', 'credit']
}
