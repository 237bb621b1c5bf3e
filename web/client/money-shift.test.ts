import { expect, test } from 'vitest'
import { openShift, shop } from '../../shared/testing/shop.ts'
import type { Client } from './client.ts'
import { requireSyncedShift } from './money-shift.ts'

test('taking money is refused if the shift was closed at another till meanwhile', async () => {
  const shifts = [openShift('shift-1')]
  const client = {
    state: shop({ settings: { requireShift: true } as never }),
    page: {},
    currentShift: () => shifts[0],
    networkDown: () => false,
    sync: async () => shifts.splice(0),
  } as unknown as Client
  await expect(requireSyncedShift(client)).rejects.toThrow('SHIFT_REQUIRED')
})
