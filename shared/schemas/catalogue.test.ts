/*
 * Saves catalogue rows in a test shop and checks what is refused, with which message, and how
 * optional fields are stored. The helpers build an entity name with its data, which is spread into
 * `savedRow`; the last test runs two commands in sequence, because its rule depends on the state
 * left by the first.
 */
import { expect, test } from 'vitest'
import { savedRow, upsert } from '../testing/entities.ts'
import { refusal, run, shop } from '../testing/shop.ts'

const tax = (more: object) => ['taxes', { id: 't', name: 'PB1', rate: 10, ...more }] as const
const discount = (type: string, value: number) => ['discounts', { id: 'd', name: 'Staff', type, value }] as const
/**
 * The windows give no `endTime`, so they also exercise its default.
 */
const category = (windows: number) =>
  ['categories', { id: 'c', name: 'Lunch', availability: Array(windows).fill({ startTime: '11:00' }) }] as const

test.each<[detail: string, row: readonly [entity: string, data: Record<string, unknown>]]>([
  ['PB1_INCLUDED: An order tax is never included on its own', tax({ kind: 'pb1', included: true })],
  ['INVALID_TAX: Only an order tax targets a fiscal class or stores', tax({ storeIds: ['main'] })],
  ['INVALID_NUMBER: data.rate allows at most 3 decimals', tax({ rate: 10.1234 })],
  ['INVALID_NUMBER: data.value must be > 0', discount('percent', 0)],
  ['INVALID_NUMBER: data.value allows at most 2 decimals', discount('percent', 12.345)],
  ['INVALID_MONEY: data.value must be >= 1', discount('fixed', 0)],
  ['REQUIRED_FIELD: data.name', ['reasons', { id: 'r', type: 'void', name: '  ' }]],
  ['AVAILABILITY_WINDOW_INVALID: data.availability holds at most 4 sale windows', category(5)],
])('an invalid row of the catalogue is refused: %s', (detail, [entity, data]) => {
  // Only a part of the message has to match, and that same text names the test case.
  expect(refusal(() => savedRow(shop(), entity, data))).toContain(detail)
})

test('saving an empty list of stores or sale hours removes the limit', () => {
  // The key itself must be gone: `toHaveProperty` would also find a key that holds undefined.
  expect(savedRow(shop(), ...tax({ storeIds: [] }))).not.toHaveProperty('storeIds')
  expect(savedRow(shop(), ...category(0))).not.toHaveProperty('availability')
  expect(savedRow(shop(), ...category(1))?.availability).toEqual([{ startTime: '11:00', endTime: '00:00' }])
})

test('switching off the last active station is refused', () => {
  // With the kitchen off, the bar is the last active station, so the second command must fail.
  const withoutKitchen = run(shop(), upsert('stations', { id: 'kitchen', active: false }))
  expect(refusal(() => run(withoutKitchen, upsert('stations', { id: 'bar', active: false })))).toBe(
    'LAST_STATION: data: at least one active station must remain',
  )
})
