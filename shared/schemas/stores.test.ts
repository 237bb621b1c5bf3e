/*
 * Saves a store through the `savedRow` helper and checks which data is refused and how accepted
 * data is tidied up. In the table of refusals, each row pairs a part of the expected error with
 * the data that causes it.
 */
import { expect, test } from 'vitest'
import { savedRow } from '../testing/entities.ts'
import { refusal, shop } from '../testing/shop.ts'

/**
 * The id comes from the starting hour, such as 's22' for 22:00. Two services that start in the
 * same hour would fail as duplicate ids before the overlap is checked.
 */
const service = (from: string, to: string) => ({ id: `s${from.slice(0, 2)}`, name: 'Service', from, to })
/**
 * The fixed id is what makes `replenishFrom: 'main'` point to the store itself.
 */
const main = (data: object) => savedRow(shop(), 'stores', { id: 'main', ...data })

test.each<[detail: string, data: object]>([
  ['DUPLICATE: data.ticketNames contains duplicate id "room 1"', { ticketNames: ['Room 1', ' room 1 '] }],
  ['INVALID_TIME: Services must not overlap', { services: [service('22:00', '02:00'), service('01:00', '03:00')] }],
  ['INVALID_TIME: A service needs two different HH:MM boundaries', { services: [service('09:00', '09:00')] }],
  ['INVALID_ARRAY: data.digestRecipients may hold at most 5 items', { digestRecipients: Array(6).fill('a@b.co') }],
  ['INVALID_EMAIL: data.digestRecipients[0] is not a valid e-mail', { digestRecipients: 'ana..b@shop.id' }],
  ['INVALID_EMAIL: data.digestRecipients[0] is not a valid e-mail', { digestRecipients: [7] }],
  ['REPLENISH_SAME_STORE: data.replenishFrom', { replenishFrom: 'main' }],
  ['INVALID_CASH_ROUNDING: data.cashRounding must be one of 0, 100, 500, 1000', { cashRounding: 200 }],
  ['INVALID_NUMBER: data.serviceChargeRate allows at most 2 decimals', { serviceChargeRate: 7.125 }],
  ['FAVORITES_TOO_MANY', { favorites: Array(41).fill({ itemId: 'tea' }) }],
  ['UNKNOWN_FAVORITE: data.favorites[1] is listed twice', { favorites: [{ itemId: 'tea' }, { itemId: 'tea' }] }],
])('an invalid store is refused: %s (case %$)', (detail, data) => {
  expect(refusal(() => main(data))).toContain(detail)
})

test('saving a store trims table names, splits email addresses and drops empty tax numbers', () => {
  // The first service ends at the minute when the second starts, which isn't an overlap.
  const services = [service('11:00', '15:00'), service('15:00', '22:00')]
  const row = main({
    ticketNames: [' Room 1', 'Table 2'],
    services,
    digestRecipients: 'Ana@Shop.ID; budi@shop.id, Ana@shop.id',
    taxRegistration: { npwpd: ' ', nitku: '' },
  })
  expect(row).toMatchObject({
    ticketNames: ['Room 1', 'Table 2'],
    services,
    digestRecipients: ['Ana@shop.id', 'budi@shop.id'],
  })
  // Both numbers are blank, so the whole object is left out instead of being saved empty.
  expect(row).not.toHaveProperty('taxRegistration')
})
