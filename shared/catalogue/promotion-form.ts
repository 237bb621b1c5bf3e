import { findById } from '../core/validate.ts'
import type { PROMOTION_FIELDS, Promotion } from '../schemas/promotions.ts'
import type { State } from '../state/model.ts'
import { offsetOf } from './business-clock.ts'
import { promotionActive } from './promotions.ts'

/** What the office shows of a promotion, and makes of the form that writes it. */

/** The week as screens show it, Monday first. */
export const WEEK: readonly number[] = [1, 2, 3, 4, 5, 6, 0]

type PromotionStatus = 'off' | 'live' | 'scheduled'

export function promotionStatus(state: State, promotion: Promotion, at: string, storeId: string): PromotionStatus {
  if (promotion.active === false) return 'off'
  const offsetMinutes = offsetOf(state.settings.utcOffsetMinutes)
  return promotionActive(promotion, { at, offsetMinutes, storeId }) ? 'live' : 'scheduled'
}

/** Its categories, items and tags in words; a row that is gone shows its id. */
export function promotionTargetNames(state: State, { categoryIds = [], itemIds = [], tags = [] }: Promotion): string[] {
  return [
    ...categoryIds.map((id) => findById(state.categories, id)?.name ?? id),
    ...itemIds.map((id) => findById(state.items, id)?.name ?? id),
    ...tags.map((tag) => `#${tag}`),
  ]
}

/** Tags typed with commas between them, each once, as it was first written. */
export function parseTags(text: string | null | undefined): string[] {
  const tags = new Map<string, string>()
  for (const part of (text ?? '').split(',')) {
    const tag = part.trim()
    if (tag && !tags.has(tag.toLowerCase())) tags.set(tag.toLowerCase(), tag)
  }
  return [...tags.values()]
}

/** The tags that items carry, to choose from. */
export function tagsInUse(state: State): string[] {
  return [...new Set(state.items.filter((item) => !item.deleted).flatMap((item) => item.tags ?? []))].sort()
}

/** What the form holds, its switches as lists of what is ticked. */
export type PromotionEntry = Required<Pick<Promotion, keyof typeof PROMOTION_FIELDS>>

export type PromotionProblem = 'promo.daysRequired' | 'promo.valueInvalid' | 'error.PROMOTION_TARGET_REQUIRED'

/** What the owner has to mend before the promotion is sent, as the key of its text. */
export function promotionProblem(entry: PromotionEntry): PromotionProblem | null {
  const { type, value, days, categoryIds, itemIds, tags } = entry
  if (!days.length) return 'promo.daysRequired'
  const isPercent = value > 0 && value <= 100
  if (!Number.isFinite(value) || value < 0 || (type === 'percent' && !isPercent)) return 'promo.valueInvalid'
  return categoryIds.length || itemIds.length || tags.length ? null : 'error.PROMOTION_TARGET_REQUIRED'
}

/**
 * The promotion to send. The form offers only open stores: a limit to a closed one stays, since a promotion without any
 * runs in every store.
 */
export function promotionRecord(
  stored: Promotion | undefined,
  entry: PromotionEntry,
  { id, offeredStores }: { id: string; offeredStores: readonly string[] },
): Promotion {
  const closed = (stored?.storeIds ?? []).filter((storeId) => !offeredStores.includes(storeId))
  return { ...stored, ...entry, id, name: entry.name.trim(), storeIds: [...closed, ...entry.storeIds] }
}
