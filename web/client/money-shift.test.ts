/*
 * Checks which shift money and receipt changes are booked to, using clients reduced to what the
 * tested functions read.
 */
import { expect, test } from 'vitest'
import { openShift, shop } from '../../shared/testing/shop.ts'
import type { Client } from './client.ts'
import { receiptShift, requireSyncedShift } from './money-shift.ts'

test('taking money is refused if the shift was closed at another till meanwhile', async () => {
  const shifts = [openShift('shift-1')]
  const client = {
    state: shop({ settings: { requireShift: true } as never }),
    page: {},
    currentShift: () => shifts[0],
    networkDown: () => false,
    // Empties `shifts` during the sync: the check before it still finds 'shift-1', and only the
    // one after it throws.
    sync: async () => shifts.splice(0),
  } as unknown as Client
  await expect(requireSyncedShift(client)).rejects.toThrow('SHIFT_REQUIRED')
})

test('a receipt of another store is never changed in the shift of the active store', () => {
  const client = { state: shop(), page: { activeStore: 'main' }, currentShift: () => openShift('shift-1') } as Client
  expect(receiptShift(client, { storeId: 'main' })).toEqual({ shiftId: 'shift-1' })
  // The stores differ, so the open shift isn't read and no `shiftId` is sent, not even null.
  expect(receiptShift(client, { storeId: 'ubud' })).toEqual({})
})
