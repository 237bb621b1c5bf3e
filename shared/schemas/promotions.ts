/*
 * Validates promotions and supplies the time window that price lists share. Single fields are
 * checked by the table, while `finalizePromotion` checks what depends on several fields together:
 * that there is a target, and that the season does not end before it starts. A change to
 * `WINDOW_FIELDS` or `assertSeason` affects price lists as well.
 */
import { fail } from '../core/errors.ts'
import { assertMoney, type PlainObject } from '../core/validate.ts'
import { DISCOUNT_KINDS, discountKind } from './discount-kinds.ts'
import { bool, custom, oneOf, type SeededRow, str } from './fields.ts'
import { ALL_DAYS, validateDay, validateDays, validateRefs, validateTags, validateTime } from './validators.ts'

export const PROMOTION_TYPES = ['percent', 'fixed', 'price'] as const
export type PromotionType = (typeof PROMOTION_TYPES)[number]

/**
 * What `value` may be depends on `type` in the same record: an amount of money for "price",
 * otherwise the rule of that discount kind. A type that `discountKind` does not know is measured
 * as a percentage.
 */
const validatePromotionValue = (value: unknown, path: string, { type }: PlainObject): number =>
  type === 'price'
    ? assertMoney(value, path)
    : (discountKind(type) ?? DISCOUNT_KINDS.percent).assertSavedValue(value, path)

/** Weekly hours and season of promotions and price lists, on the business clock. */
export const WINDOW_FIELDS = {
  days: custom(validateDays, { default: [...ALL_DAYS] }),
  startTime: custom(validateTime, { default: '00:00' }),
  endTime: custom(validateTime, { default: '00:00' }),
  startDate: custom(validateDay, { default: '' }),
  endDate: custom(validateDay, { default: '' }),
}

export const PROMOTION_FIELDS = {
  name: str(80, { min: 1, required: true }),
  type: custom(oneOf(PROMOTION_TYPES), { required: true }),
  value: custom(validatePromotionValue, { required: true }),
  itemIds: custom(validateRefs('items'), { default: [] }),
  categoryIds: custom(validateRefs('categories'), { default: [] }),
  tags: custom(validateTags, { default: [] }),
  storeIds: custom(validateRefs('stores'), { default: [] }),
  ...WINDOW_FIELDS,
  active: bool(true),
}

export type Promotion = SeededRow<typeof PROMOTION_FIELDS, 'name' | 'type' | 'value'>

export function assertSeason(record: { startDate?: string; endDate?: string }, path: string): void {
  // Dates are compared as text, which is right only for a form such as 2025-01-31. Equal dates
  // pass as a season of one day, and a season open at either end is not compared.
  if (record.startDate && record.endDate && record.endDate < record.startDate) {
    fail('INVALID_DATE', `${path}.endDate is before startDate`)
  }
}

export function finalizePromotion(promotion: Promotion, { path }: { path: string }): Promotion {
  // One filled list of the three is enough. `storeIds` does not count, as it names no goods.
  if (!promotion.itemIds?.length && !promotion.categoryIds?.length && !promotion.tags?.length) {
    fail('PROMOTION_TARGET_REQUIRED', `${path}: choose at least one item, category or tag`)
  }
  assertSeason(promotion, path)
  return promotion
}
