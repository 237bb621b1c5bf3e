import { mulMoney, percentOf } from '../core/money.ts'
import { DAY_MS } from '../core/time.ts'
import type { FrozenPromotion } from '../sale/rows.ts'
import { rowsOf } from '../schemas/fields.ts'
import type { Item } from '../schemas/items.ts'
import type { Promotion, PromotionType } from '../schemas/promotions.ts'
import type { State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { epochMs, type LocalClock, localClock, offsetOrDefault } from './business-clock.ts'

/** NaN if the time is invalid: then nothing runs. */
const minutesOfDay = (time = '00:00') => Number(time.slice(0, 2)) * 60 + Number(time.slice(3, 5))

/** When and in which stores something applies: a promotion, a price list, or the sale hours of an item. */
export interface Schedule {
  active?: boolean
  storeIds?: readonly string[]
  days?: readonly number[]
  startTime?: string
  endTime?: string
  startDate?: string
  endDate?: string
}

function runsOnDate({ days, startDate, endDate }: Schedule, clock: LocalClock | null): boolean {
  if (!clock || (days && !days.includes(clock.day))) return false
  return !(startDate && clock.date < startDate) && !(endDate && clock.date > endDate)
}

/**
 * True if a promotion, price list or sale window applies at this time in this store. Hours past midnight belong to the
 * day on which they start: Friday night ends on Saturday.
 */
export function promotionActive(
  record: Schedule | null | undefined,
  { at, offsetMinutes, storeId = MAIN_STORE }: { at: unknown; offsetMinutes?: number; storeId?: string },
): boolean {
  if (!record || record.active === false) return false
  if (record.storeIds?.length && !record.storeIds.includes(storeId)) return false
  const clock = localClock(at, offsetMinutes)
  const start = minutesOfDay(record.startTime)
  const end = minutesOfDay(record.endTime)
  if (!clock || Number.isNaN(start + end)) return false
  if (start <= end)
    return (start === end || (clock.minutes >= start && clock.minutes < end)) && runsOnDate(record, clock)
  if (clock.minutes >= start) return runsOnDate(record, clock)
  return clock.minutes < end && runsOnDate(record, localClock(epochMs(at) - DAY_MS, offsetMinutes))
}

interface Targets {
  itemIds?: readonly string[]
  categoryIds?: readonly string[]
  tags?: readonly string[]
}

/** True if the promotion is for this item, or for its category or one of its tags. */
export function promotionTargets({ itemIds, categoryIds, tags }: Targets, item: Item | null | undefined): boolean {
  if (!item) return false
  if (itemIds?.includes(item.id)) return true
  if (item.categoryId && categoryIds?.includes(item.categoryId)) return true
  if (!tags?.length || !item.tags?.length) return false
  const itemTags = item.tags.map((tag) => tag.toLowerCase())
  return tags.some((tag) => itemTags.includes(tag.toLowerCase()))
}

const APPLICATION_ORDER: Readonly<Record<PromotionType, number>> = { price: 0, fixed: 1, percent: 2 }

/** Sorted in the order in which they apply. A screen of many items should call this once. */
export function runningPromotions(
  state: State,
  { at, storeId }: { at: unknown; storeId?: string },
  promotions: readonly Promotion[] = rowsOf<Promotion>(state, 'promotions'),
): Promotion[] {
  const offsetMinutes = offsetOrDefault(state.settings?.utcOffsetMinutes)
  return promotions
    .filter((promotion) => promotionActive(promotion, { at, offsetMinutes, ...(storeId && { storeId }) }))
    .sort((a, b) => APPLICATION_ORDER[a.type] - APPLICATION_ORDER[b.type])
}

/** @public */
export function matchingPromotions(state: State, item: Item, options: { at: unknown; storeId?: string }): Promotion[] {
  const targeting = rowsOf<Promotion>(state, 'promotions').filter((promotion) => promotionTargets(promotion, item))
  return targeting.length ? runningPromotions(state, options, targeting) : []
}

/** Applies the lowest special price, then amounts per unit, then percentages of what remains. */
export function promotionReduction(
  promotions: readonly Promotion[],
  { basePrice, quantity, subtotal }: { basePrice: number; quantity: number; subtotal: number },
): { amount: number; details: FrozenPromotion[] } {
  const specialPrice = promotions.reduce<Promotion | null>(
    (best, promotion) => (promotion.type === 'price' && !(best && best.value <= promotion.value) ? promotion : best),
    null,
  )
  const details: FrozenPromotion[] = []
  let remaining = subtotal
  const addReduction = ({ id, name, type, value }: Promotion, reduction: number) => {
    const amount = Math.min(reduction, remaining)
    if (amount <= 0) return
    remaining -= amount
    details.push({ id, name, type, value, amount })
  }
  if (specialPrice) addReduction(specialPrice, mulMoney(basePrice - specialPrice.value, quantity))
  for (const promotion of promotions) {
    if (promotion.type === 'fixed') addReduction(promotion, mulMoney(promotion.value, quantity))
  }
  for (const promotion of promotions) {
    if (promotion.type === 'percent') addReduction(promotion, percentOf(remaining, promotion.value))
  }
  return { amount: subtotal - remaining, details }
}

/** Only percentages apply to units such as a carton, which have a price of their own. */
export function unitPromotions(promotions: readonly Promotion[], unit: unknown): readonly Promotion[] {
  return unit ? promotions.filter((promotion) => promotion.type === 'percent') : promotions
}

/** For badges and receipts, such as "-10%". */
export function promotionLabel(
  { type, value }: Pick<Promotion, 'type' | 'value'>,
  formatMoney: (amount: number) => string = String,
): string {
  if (type === 'percent') return `-${value}%`
  return type === 'fixed' ? `-${formatMoney(value)}` : formatMoney(value)
}
