/*
 * Pins down when a promotion runs, which items it reaches, how much it takes off a line and which
 * records are refused on saving. Timing, targeting, reduction and labels are tested by direct
 * calls with small literal records, while matchingPromotions reads its rows from a test shop. The
 * last table sends entity.upsert commands through run and compares the exact refusal text.
 */
import { expect, test } from 'vitest'
import type { Promotion } from '../schemas/promotions.ts'
import { command, item, refusal, run, shop } from '../testing/shop.ts'
import {
  matchingPromotions,
  promotionActive,
  promotionLabel,
  promotionReduction,
  promotionTargets,
  type Schedule,
  unitPromotions,
} from './promotions.ts'

/**
 * Weekdays count from 0 for Sunday, and 2024-05-10, the date in most cases below, is a Friday.
 */
const FRIDAY = 5
/** An instant written in the shop's own time, eight hours ahead. */
const local = (text: string) => `${text}:00+08:00`

/**
 * Starts later than it ends, so promotionActive lets it run past midnight. At 01:30 on Saturday
 * the 11th, minute 90 is before the end at minute 120, and the day and date limits are then tested
 * against Friday the 10th.
 */
const night: Schedule = { days: [FRIDAY], startTime: '22:00', endTime: '02:00' }

// Equal start and end times need a rule of their own, since a range from 09:00 up to but not
// including 09:00 would be empty. The end time 'late' becomes NaN, which stops the promotion even
// at 23:00, after its valid start.
test.each<[string, Schedule | null, string, boolean]>([
  ['for Friday night runs on Friday evening', night, '2024-05-10T23:00', true],
  ['for Friday night runs after midnight', night, '2024-05-11T01:30', true],
  ['for Friday night has stopped at its end time', night, '2024-05-11T02:00', false],
  ['for Friday night doesn’t run on Saturday night', night, '2024-05-11T22:30', false],
  ['for Friday night doesn’t run in the night before', night, '2024-05-10T01:30', false],
  [
    'for Friday night runs after midnight of its last day',
    { ...night, endDate: '2024-05-10' },
    '2024-05-11T01:00',
    true,
  ],
  [
    'for Friday night doesn’t run after midnight if Saturday is its first day',
    { ...night, startDate: '2024-05-11' },
    '2024-05-11T01:00',
    false,
  ],
  [
    'with equal start and end times runs all day',
    { days: [FRIDAY], startTime: '09:00', endTime: '09:00' },
    '2024-05-10T03:00',
    true,
  ],
  ['for Fridays doesn’t run on Saturday', { days: [FRIDAY] }, '2024-05-11T03:00', false],
  ['runs from its start time', { startTime: '09:00', endTime: '11:00' }, '2024-05-10T09:00', true],
  ['has stopped at its end time', { startTime: '09:00', endTime: '11:00' }, '2024-05-10T11:00', false],
  ['with an unreadable end time doesn’t run', { startTime: '22:00', endTime: 'late' }, '2024-05-10T23:00', false],
  ['of another store doesn’t run', { storeIds: ['north'] }, '2024-05-10T09:00', false],
  ['that is switched off doesn’t run', { active: false }, '2024-05-10T09:00', false],
  ['that doesn’t exist doesn’t run', null, '2024-05-10T09:00', false],
])('a promotion %s', (_name, record, at, runs) => {
  // No storeId is passed, so the main store is assumed and a record limited to 'north' doesn't
  // run.
  expect(promotionActive(record, { at: local(at) })).toBe(runs)
})

test('no promotion runs if the time is unknown', () => {
  // An empty schedule sets no limits, so the false can only come from the missing time.
  expect(promotionActive({}, { at: undefined })).toBe(false)
})

/**
 * `more` is spread last, so a case can add targets or stores and can also replace the fields
 * before it.
 */
const promotion = (id: string, type: Promotion['type'], value: number, more: Partial<Promotion> = {}): Promotion => ({
  id,
  name: id,
  type,
  value,
  ...more,
})

test('a promotion applies to items by id, category, or tag in upper or lower case', () => {
  const latte = item('latte', 30_000, { categoryId: 'drinks', tags: ['coffee'] })
  expect(promotionTargets({ itemIds: ['latte'] }, latte)).toBe(true)
  expect(promotionTargets({ categoryIds: ['drinks'] }, latte)).toBe(true)
  // Tags are compared in lower case on both sides; item and category ids must match exactly.
  expect(promotionTargets({ tags: ['Coffee'] }, latte)).toBe(true)
  expect(promotionTargets({ itemIds: ['tea'], categoryIds: ['food'], tags: ['tea'] }, latte)).toBe(false)
})

test('the promotions of an item apply in the order special price, fixed amount, percentage', () => {
  const itemIds = ['coffee']
  // 'ten' comes before 'five' in the result because both are percentages and the sort is stable,
  // so stored order decides. 'north' drops out because the options name no store, which means the
  // main one.
  const state = shop({
    promotions: [
      promotion('ten', 'percent', 10, { itemIds }),
      promotion('less', 'fixed', 2000, { itemIds }),
      promotion('north', 'fixed', 2000, { itemIds, storeIds: ['north'] }),
      promotion('special', 'price', 20_000, { itemIds }),
      promotion('five', 'percent', 5, { itemIds }),
    ],
  })
  const found = matchingPromotions(state, item('coffee', 25_000), { at: local('2024-05-10T09:00') })
  expect(found.map(({ id }) => id)).toEqual(['special', 'less', 'ten', 'five'])
})

/**
 * The subtotal is above 2 × 25,000 = 50,000, which shows what a reduction counts from: a special
 * price from basePrice, a percentage from what is left of the subtotal.
 */
const line = { basePrice: 25_000, quantity: 2, subtotal: 60_000 }

// In the first case the special price takes (25,000 - 20,000) × 2 = 10,000, the fixed amount takes
// 2000 × 2 = 4000, and 10% of the remaining 46,000 is 4600. In the last case 40,000 × 2 = 80,000
// is cut to 60,000, and 'ten' gets no row because nothing remains.
test.each<[string, Promotion[], Array<[string, number]>]>([
  [
    'each promotion reduces the amount that the promotions before it left',
    [promotion('special', 'price', 20_000), promotion('less', 'fixed', 2000), promotion('ten', 'percent', 10)],
    [
      ['special', 10_000],
      ['less', 4000],
      ['ten', 4600],
    ],
  ],
  [
    'only the lowest of several special prices applies',
    [promotion('a', 'price', 20_000), promotion('b', 'price', 18_000)],
    [['b', 14_000]],
  ],
  ['a special price applies only if it is below the item’s price', [promotion('a', 'price', 25_000)], []],
  [
    'promotions reduce a line by no more than its subtotal',
    [promotion('all', 'fixed', 40_000), promotion('ten', 'percent', 10)],
    [['all', 60_000]],
  ],
])('%s', (_name, promotions, taken) => {
  const { amount, details } = promotionReduction(promotions, line)
  expect(details.map((row) => [row.id, row.amount])).toEqual(taken)
  // The total must equal the sum of its rows, also when a reduction was cut.
  expect(amount).toBe(taken.reduce((total, [, part]) => total + part, 0))
})

test('only percentage promotions of an item apply to its cartons', () => {
  const promotions = [promotion('less', 'fixed', 2000), promotion('ten', 'percent', 10)]
  expect(unitPromotions(promotions, { id: 'carton' })).toEqual([promotions[1]])
  // toBe compares identity: without a unit the same array comes back, not a copy.
  expect(unitPromotions(promotions, null)).toBe(promotions)
})

test('the label of a promotion shows its percentage, amount or special price', () => {
  const rupiah = (amount: number) => `Rp ${amount}`
  expect(promotionLabel({ type: 'percent', value: 12.5 }, rupiah)).toBe('-12.5%')
  expect(promotionLabel({ type: 'fixed', value: 2000 }, rupiah)).toBe('-Rp 2000')
  // Without a formatter the amount goes through String. A special price has no minus sign, as it
  // is the price to pay and not a reduction.
  expect(promotionLabel({ type: 'price', value: 25_000 })).toBe('25000')
})

const happyHour = { id: 'happy', name: 'Happy hour', type: 'percent', value: 10, itemIds: ['coffee'] }

test.each<[Record<string, unknown>, string]>([
  [{ itemIds: [] }, 'PROMOTION_TARGET_REQUIRED: data: choose at least one item, category or tag'],
  [{ startDate: '2024-05-02', endDate: '2024-05-01' }, 'INVALID_DATE: data.endDate is before startDate'],
  [{ endDate: '2024-02-30' }, 'INVALID_DATE: data.endDate must be a YYYY-MM-DD day'],
  [{ value: 0 }, 'INVALID_NUMBER: data.value must be > 0'],
  [{ value: 12.345 }, 'INVALID_NUMBER: data.value allows at most 2 decimals'],
  [{ type: 'fixed', value: 0 }, 'INVALID_MONEY: data.value must be >= 1'],
  [{ days: [5, 7] }, 'INVALID_DAY: data.days[1] must be a weekday 0 (Sunday) to 6'],
  [{ days: [5, 5] }, 'DUPLICATE: data.days contains duplicate day "5"'],
  [{ startTime: '24:00' }, 'INVALID_TIME: data.startTime must be HH:MM (00:00-23:59)'],
  [{ tags: ['Hot', 'hot '] }, 'DUPLICATE: data.tags contains duplicate tag "hot"'],
  [{ tags: ['  '] }, 'INVALID_STRING: data.tags entries cannot be blank'],
  [{ itemIds: ['cake'] }, 'UNKNOWN_REFERENCE: data.itemIds[0] references unknown items "cake"'],
])('saving a promotion with %j is refused', (change, message) => {
  // `change` replaces whole fields of the record, so `itemIds: []` leaves the promotion without a
  // target.
  const record = command('entity.upsert', { ...happyHour, ...change }, { entity: 'promotions' })
  expect(refusal(() => run(shop(), record))).toBe(message)
})
