import { mulMoney, percentOf } from '../core/money.ts'
import { DAY_MS } from '../core/time.ts'
import type { FrozenPromotion } from '../sale/rows.ts'
import { rowsOf } from '../schemas/fields.ts'
import type { Item } from '../schemas/items.ts'
import type { Promotion, PromotionType } from '../schemas/promotions.ts'
import type { State } from '../state/model.ts'
import { MAIN_STORE } from '../state/shops.ts'
import { epochMs, type LocalClock, localClock, offsetOf } from './business-clock.ts'

/** A time that can't be read is within no window. */
const minutesOfDay = (time = '00:00') => Number(time.slice(0, 2)) * 60 + Number(time.slice(3, 5))

/** Anything that runs in a weekly window and a season: a promotion, a price list, the sale hours of an item. */
export interface Windowed {
  active?: boolean
  storeIds?: readonly string[]
  days?: readonly number[]
  startTime?: string
  endTime?: string
  startDate?: string
  endDate?: string
}

function inSeason({ days, startDate, endDate }: Windowed, clock: LocalClock | null): boolean {
  if (!clock || (days && !days.includes(clock.day))) return false
  return !(startDate && clock.date < startDate) && !(endDate && clock.date > endDate)
}

/** Whether the record runs now. A window over midnight belongs to the day it starts: Friday night ends on Saturday. */
export function promotionActive(
  record: Windowed | null | undefined,
  { at, offsetMinutes, storeId = MAIN_STORE }: { at: unknown; offsetMinutes?: number; storeId?: string },
): boolean {
  if (!record || record.active === false) return false
  if (record.storeIds?.length && !record.storeIds.includes(storeId)) return false
  const now = localClock(at, offsetMinutes)
  const start = minutesOfDay(record.startTime)
  const end = minutesOfDay(record.endTime)
  if (!now || Number.isNaN(start + end)) return false
  if (start <= end) return (start === end || (now.minutes >= start && now.minutes < end)) && inSeason(record, now)
  if (now.minutes >= start) return inSeason(record, now)
  return now.minutes < end && inSeason(record, localClock(epochMs(at) - DAY_MS, offsetMinutes))
}

interface Targets {
  itemIds?: readonly string[]
  categoryIds?: readonly string[]
  tags?: readonly string[]
}

export function promotionTargets({ itemIds, categoryIds, tags }: Targets, item: Item | null | undefined): boolean {
  if (!item) return false
  if (itemIds?.includes(item.id)) return true
  if (item.categoryId && categoryIds?.includes(item.categoryId)) return true
  if (!tags?.length || !item.tags?.length) return false
  const own = item.tags.map((tag) => tag.toLowerCase())
  return tags.some((tag) => own.includes(tag.toLowerCase()))
}

const APPLICATION_ORDER: Readonly<Record<PromotionType, number>> = { price: 0, fixed: 1, percent: 2 }

/** The promotions running now, in the order in which they apply; a screen of many items asks for them once. */
export function runningPromotions(
  state: State,
  { at, storeId }: { at: unknown; storeId?: string },
  promotions: readonly Promotion[] = rowsOf<Promotion>(state, 'promotions'),
): Promotion[] {
  const offsetMinutes = offsetOf(state.settings?.utcOffsetMinutes)
  return promotions
    .filter((promotion) => promotionActive(promotion, { at, offsetMinutes, ...(storeId && { storeId }) }))
    .sort((a, b) => APPLICATION_ORDER[a.type] - APPLICATION_ORDER[b.type])
}

/** @public */
export function matchingPromotions(state: State, item: Item, options: { at: unknown; storeId?: string }): Promotion[] {
  const targeting = rowsOf<Promotion>(state, 'promotions').filter((promotion) => promotionTargets(promotion, item))
  return targeting.length ? runningPromotions(state, options, targeting) : []
}

/** What the promotions take off one line: a special price, then amounts off each unit, then percents of what remains. */
export function promotionReduction(
  promotions: readonly Promotion[],
  { basePrice, quantity, subtotal }: { basePrice: number; quantity: number; subtotal: number },
): { amount: number; details: FrozenPromotion[] } {
  const special = promotions.reduce<Promotion | null>(
    (best, promotion) => (promotion.type === 'price' && !(best && best.value <= promotion.value) ? promotion : best),
    null,
  )
  const details: FrozenPromotion[] = []
  let remaining = subtotal
  const take = ({ id, name, type, value }: Promotion, wanted: number) => {
    const amount = Math.min(wanted, remaining)
    if (amount <= 0) return
    remaining -= amount
    details.push({ id, name, type, value, amount })
  }
  if (special) take(special, mulMoney(basePrice - special.value, quantity))
  for (const promotion of promotions) {
    if (promotion.type === 'fixed') take(promotion, mulMoney(promotion.value, quantity))
  }
  for (const promotion of promotions) {
    if (promotion.type === 'percent') take(promotion, percentOf(remaining, promotion.value))
  }
  return { amount: subtotal - remaining, details }
}

/** A carton has a price of its own: only a percent means the same on it as on a piece. */
export function unitPromotions(promotions: readonly Promotion[], unit: unknown): readonly Promotion[] {
  return unit ? promotions.filter((promotion) => promotion.type === 'percent') : promotions
}

/** The short text of a badge or of a receipt row. */
export function promotionLabel(
  { type, value }: Pick<Promotion, 'type' | 'value'>,
  formatMoney: (amount: number) => string = String,
): string {
  if (type === 'percent') return `-${value}%`
  return type === 'fixed' ? `-${formatMoney(value)}` : formatMoney(value)
}
