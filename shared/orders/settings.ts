/*
 * Reads the order settings from the shop's state on each call, laid over fixed defaults, with
 * nothing cached or written back. The switches, the list of terms and the guard on order commands
 * depend on that one merge. The deposit calculation stands apart: it works from the terms it is
 * handed, not from the current settings.
 */
import { fail } from '../core/errors.ts'
import { percentOf } from '../core/money.ts'
import { isPlainObject } from '../core/validate.ts'
import type { CancellationPolicy, OrderSettings } from '../schemas/features.ts'
import type { State } from '../state/model.ts'
import type { Engagement, EngagementKind } from './rows.ts'

/** Settings of orders, and the terms for cancelling them. */

type Defaults = Required<Omit<OrderSettings, 'unpaidCancelHours' | 'policies'>>

export const ORDER_DEFAULTS: Defaults = {
  enabled: false,
  layaway: false,
  layawayDays: 30,
  leadDays: 1,
  reserveStock: false,
  defaultPolicyId: 'default',
}

export const DEFAULT_POLICY: CancellationPolicy = {
  id: 'default',
  name: '',
  deposit: { type: 'none', value: 0, min: 0 },
  required: false,
  refundWindowHours: 24,
  beforeWindow: 'refund',
  afterWindow: { outcome: 'refund', percent: 100 },
  noShow: { outcome: 'refund', percent: 100 },
}

/**
 * Spreading `false` adds nothing, so settings that aren't a plain object leave the bare defaults.
 * A stored key replaces its default whatever its value.
 */
export const orderSettings = ({ settings }: State): OrderSettings & Defaults => ({
  ...ORDER_DEFAULTS,
  ...(isPlainObject(settings.orders) && settings.orders),
})

/**
 * Strict: a stored 1 or 'true' leaves orders off.
 */
export const ordersEnabled = (state: State): boolean => orderSettings(state).enabled === true

/** The built-in terms come first; others with their id are ignored. */
export function policyList(state: State): CancellationPolicy[] {
  const customPolicies = orderSettings(state).policies ?? []
  return [DEFAULT_POLICY, ...customPolicies.filter(({ id }) => id !== DEFAULT_POLICY.id)]
}

/** The deposit that the terms ask for. */
export function policyDeposit({ deposit }: Pick<Engagement['policy'], 'deposit'>, total: number): number {
  const { type, value, min } = deposit
  if (type === 'none') return 0
  const amount = type === 'percent' ? percentOf(total, value) : value
  // The cap comes last, so a minimum can't exceed the order. A fixed 20 with a minimum of 30 gives
  // 30 on a total of 100, but 25 on a total of 25.
  return Math.min(total, Math.max(min, amount))
}

/** Orders that were taken before stay open to all changes, but not at third-party servers. */
export function assertOrdersEnabled(state: State, kind: EngagementKind, stored: Engagement | null): void {
  if (stored && !state.thirdParty) return
  if (!ordersEnabled(state)) fail('ORDERS_DISABLED', 'Orders are not enabled in this shop (settings.orders.enabled)')
  if (kind === 'layaway' && !orderSettings(state).layaway) {
    fail('ORDERS_DISABLED', 'Layaway is not enabled in this shop (settings.orders.layaway)')
  }
}
