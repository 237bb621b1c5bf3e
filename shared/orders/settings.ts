import { fail } from '../core/errors.ts'
import { percentOf } from '../core/money.ts'
import { isPlainObject } from '../core/validate.ts'
import type { CancellationPolicy, OrderSettings } from '../schemas/features.ts'
import type { State } from '../state/model.ts'
import type { Engagement, EngagementKind } from './rows.ts'

/** How a shop takes orders for later, and on which terms. */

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

export const orderSettings = ({ settings }: State): OrderSettings & Defaults => ({
  ...ORDER_DEFAULTS,
  ...(isPlainObject(settings.orders) && settings.orders),
})

export const ordersEnabled = (state: State): boolean => orderSettings(state).enabled === true

/** The built-in terms stand first, and no others take their id. */
export function policyList(state: State): CancellationPolicy[] {
  const own = orderSettings(state).policies ?? []
  return [DEFAULT_POLICY, ...own.filter(({ id }) => id !== DEFAULT_POLICY.id)]
}

/** What the terms ask to be paid ahead of a total. */
export function policyDeposit({ deposit }: Pick<Engagement['policy'], 'deposit'>, total: number): number {
  const { type, value, min } = deposit
  if (type === 'none') return 0
  const asked = type === 'percent' ? percentOf(total, value) : value
  return Math.min(total, Math.max(min, asked))
}

export function assertOrdersOn(state: State, kind: EngagementKind): void {
  if (!ordersEnabled(state)) fail('ORDERS_DISABLED', 'Orders are not enabled in this shop (settings.orders.enabled)')
  if (kind === 'layaway' && !orderSettings(state).layaway) {
    fail('ORDERS_DISABLED', 'Layaway is not enabled in this shop (settings.orders.layaway)')
  }
}
