import { findById } from '../core/validate.ts'
import type { PROMOTION_FIELDS, Promotion } from '../schemas/promotions.ts'
import type { State } from '../state/model.ts'
import { offsetOrDefault } from './business-clock.ts'
import { promotionActive } from './promotions.ts'

/** Status, texts and form rules of promotions. */

/** Weekdays in the order of the screens. 0 is Sunday. */
export const WEEK: readonly number[] = [1, 2, 3, 4, 5, 6, 0]

type PromotionStatus = 'off' | 'live' | 'scheduled'

export function promotionStatus(state: State, promotion: Promotion, at: string, storeId: string): PromotionStatus {
  if (promotion.active === false) return 'off'
  const offsetMinutes = offsetOrDefault(state.settings.utcOffsetMinutes)
  return promotionActive(promotion, { at, offsetMinutes, storeId }) ? 'live' : 'scheduled'
}

/** Deleted categories and items are listed by their id. */
export function promotionTargetNames(state: State, { categoryIds = [], itemIds = [], tags = [] }: Promotion): string[] {
  return [
    ...categoryIds.map((id) => findById(state.categories, id)?.name ?? id),
    ...itemIds.map((id) => findById(state.items, id)?.name ?? id),
    ...tags.map((tag) => `#${tag}`),
  ]
}

/** Splits a text at commas, and drops repeated tags. */
export function parseTags(text: string | null | undefined): string[] {
  const tags = new Map<string, string>()
  for (const part of (text ?? '').split(',')) {
    const tag = part.trim()
    if (tag && !tags.has(tag.toLowerCase())) tags.set(tag.toLowerCase(), tag)
  }
  return [...tags.values()]
}

export function tagsInUse(state: State): string[] {
  return [...new Set(state.items.filter((item) => !item.deleted).flatMap((item) => item.tags ?? []))].sort()
}

/** The values of the form. */
export type PromotionEntry = Required<Pick<Promotion, keyof typeof PROMOTION_FIELDS>>

export type PromotionProblem = 'promo.daysRequired' | 'promo.valueInvalid' | 'error.PROMOTION_TARGET_REQUIRED'

/** Returns the key of the error's text, or null if the form is valid. */
export function promotionProblem(entry: PromotionEntry): PromotionProblem | null {
  const { type, value, days, categoryIds, itemIds, tags } = entry
  if (!days.length) return 'promo.daysRequired'
  const isPercent = value > 0 && value <= 100
  if (!Number.isFinite(value) || value < 0 || (type === 'percent' && !isPercent)) return 'promo.valueInvalid'
  return categoryIds.length || itemIds.length || tags.length ? null : 'error.PROMOTION_TARGET_REQUIRED'
}

/**
 * Builds the promotion to save. Keeps its closed stores, which the form doesn't offer: without any store, it would run
 * in all of them.
 */
export function promotionRecord(
  stored: Promotion | undefined,
  entry: PromotionEntry,
  { id, offeredStores }: { id: string; offeredStores: readonly string[] },
): Promotion {
  const closedStores = (stored?.storeIds ?? []).filter((storeId) => !offeredStores.includes(storeId))
  return { ...stored, ...entry, id, name: entry.name.trim(), storeIds: [...closedStores, ...entry.storeIds] }
}
