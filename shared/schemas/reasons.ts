import { bool, custom, oneOf, type SeededRow, str } from './fields.ts'

export const REASON_TYPES = ['void', 'comp', 'discount', 'refund', 'cash_out', 'adjustment'] as const
export type ReasonType = (typeof REASON_TYPES)[number]

export const REASON_FIELDS = {
  type: custom(oneOf(REASON_TYPES), { required: true }),
  name: str(80),
  key: str(40),
  active: bool(true),
}

export type Reason = SeededRow<typeof REASON_FIELDS, 'type' | 'name'>

const SEEDED_KEYS = {
  void: ['entry_error', 'changed_mind', 'unavailable', 'long_wait'],
  comp: ['staff_meal', 'management', 'marketing', 'unhappy_customer'],
  discount: ['regular', 'staff', 'damaged', 'manager_offer'],
  refund: ['returned', 'defective', 'wrong_order', 'unhappy_customer'],
  cash_out: ['market', 'ice', 'gas', 'transport', 'supplies', 'tip_payout'],
  adjustment: ['breakage', 'expired', 'count_fix', 'staff_use'],
} as const satisfies Record<ReasonType, readonly string[]>

/** Type and key of a seeded reason, such as "void.long_wait": its texts have this name. */
export type SeededReason = { [Type in ReasonType]: `${Type}.${(typeof SEEDED_KEYS)[Type][number]}` }[ReasonType]

/** Seeded reasons have a key and no name, so that each device shows them in its own language. */
export const DEFAULT_REASONS: readonly Reason[] = Object.freeze(
  REASON_TYPES.flatMap((type) =>
    SEEDED_KEYS[type].map(
      (key): Reason => Object.freeze({ id: `${type}-${key.replaceAll('_', '-')}`, type, key, name: '', active: true }),
    ),
  ),
)

export const isSeededReason = (name: string): name is SeededReason =>
  DEFAULT_REASONS.some(({ type, key }) => name === `${type}.${key}`)
