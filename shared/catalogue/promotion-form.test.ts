/*
 * Checks the logic behind the promotion form: splitting typed tags, reporting the first problem of
 * an entry, building the record to save, and showing targets and status. The tests vary one valid
 * entry, a Friday promotion that runs past midnight.
 */
import { expect, test } from 'vitest'
import type { Promotion } from '../schemas/promotions.ts'
import { savedRow, upsert } from '../testing/entities.ts'
import { run, shop } from '../testing/shop.ts'
import {
  type PromotionEntry,
  parseTags,
  promotionProblem,
  promotionRecord,
  promotionStatus,
  promotionTargetNames,
} from './promotion-form.ts'

const entry: PromotionEntry = {
  name: ' Happy hour ',
  type: 'percent',
  value: 20,
  categoryIds: [],
  itemIds: ['tea'],
  tags: ['Manis'],
  days: [5],
  startTime: '22:00',
  endTime: '02:00',
  startDate: '',
  endDate: '',
  storeIds: [],
  active: true,
}

test('a tag that is typed twice is stored once, in its first spelling', () => {
  expect(parseTags('Happy Hour, happy hour, ,Sarapan')).toEqual(['Happy Hour', 'Sarapan'])
  expect(parseTags(undefined)).toEqual([])
})

// A percentage must be above 0 and at most 100, whereas a fixed price may be 0. The last case
// clears both `itemIds` and `tags`, since one target of any kind is enough.
test.each<[change: Partial<PromotionEntry>, problem: string | null]>([
  [{}, null],
  [{ days: [] }, 'promo.daysRequired'],
  [{ value: 0 }, 'promo.valueInvalid'],
  [{ value: 100.5 }, 'promo.valueInvalid'],
  [{ value: Number.NaN }, 'promo.valueInvalid'],
  [{ type: 'price', value: 0 }, null],
  [{ itemIds: [], tags: [] }, 'error.PROMOTION_TARGET_REQUIRED'],
])('the promotion form with %j reports %s', (change, problem) => {
  expect(promotionProblem({ ...entry, ...change })).toBe(problem)
})

test('renaming a promotion of a closed store doesn’t start it in other stores', () => {
  const state = run(
    shop(),
    upsert('stores', { id: 'beach', name: 'Beach', active: false }),
    upsert('promotions', { ...entry, id: 'night', storeIds: ['beach'] }),
  )
  const [stored] = state.promotions
  // The form offers only `main`, and the entry has no stores. `beach` must be carried over from
  // the stored row, as an empty `storeIds` would mean every store.
  const record = promotionRecord(stored, entry, { id: 'night', offeredStores: ['main'] })
  expect(savedRow(state, 'promotions', record)).toMatchObject({ name: 'Happy hour', storeIds: ['beach'] })
})

test('the list of promotions shows their targets, and their status in the shop’s time zone', () => {
  const promotion: Promotion = { ...entry, id: 'night', itemIds: ['tea', 'gone'] }
  expect(promotionTargetNames(shop(), promotion)).toEqual(['tea', 'gone', '#Manis'])
  const status = (at: string, row = promotion) => promotionStatus(shop(), row, at, 'main')
  // Friday 23:00 and Saturday 01:00 in Bali.
  expect(status('2026-03-06T15:00:00.000Z')).toBe('live')
  // Already Saturday in the shop, but still within the window that opened on Friday at 22:00. Two
  // hours later, at 03:00, it has closed.
  expect(status('2026-03-06T17:00:00.000Z')).toBe('live')
  expect(status('2026-03-06T19:00:00.000Z')).toBe('scheduled')
  expect(status('2026-03-06T15:00:00.000Z', { ...promotion, active: false })).toBe('off')
})
