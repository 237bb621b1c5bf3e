/*
 * Checks which shift `resolveShift` picks for a payment from `till-1` at store `main`, or the code
 * it refuses with. The table covers a shop that requires shifts, the last test one that doesn't.
 */
import { expect, it } from 'vitest'
import type { Shift } from '../cash/rows.ts'
import { refusal, shop } from '../testing/shop.ts'
import { resolveShift } from './shift.ts'

/**
 * `more` is spread last, so a case can close the shift or move it to another store.
 */
const shift = (id: string, deviceId: string, more: Partial<Shift> = {}) =>
  ({ id, deviceId, storeId: 'main', status: 'open', ...more }) as Shift

// Null and undefined both lead to the search among open shifts here, since null ends it early only
// where `requireShift` is false.
it.each([
  ['a payment goes into the shift that it names', [shift('a', 'till-1'), shift('b', 'till-2')], 'b', 'b'],
  [
    'a payment goes into the only open shift, also of another device',
    [shift('a', 'till-2'), shift('b', 'till-1', { status: 'closed' })],
    null,
    'a',
  ],
  [
    'a payment goes into the shift of its device if several are open',
    [shift('a', 'till-1'), shift('b', 'till-2')],
    undefined,
    'a',
  ],
  [
    'a payment is refused if its device has several open shifts',
    [shift('a', 'till-1'), shift('b', 'till-1')],
    undefined,
    'SHIFT_AMBIGUOUS',
  ],
  ['a payment is refused if no shift is open', [], undefined, 'SHIFT_REQUIRED'],
  ['a payment into a closed shift is refused', [shift('a', 'till-1', { status: 'closed' })], 'a', 'SHIFT_CLOSED'],
  [
    'a payment into the shift of another store is refused',
    [shift('a', 'till-1', { storeId: 'beach' })],
    'a',
    'SHIFT_STORE_MISMATCH',
  ],
  ['a payment into an unknown shift is refused', [], 'a', 'UNKNOWN_SHIFT'],
])('%s', (_name, shifts, named, result) => {
  const state = shop({ shifts })
  // Without this, the case with no shifts could return null instead of `SHIFT_REQUIRED`.
  state.settings.requireShift = true
  expect(refusal(() => resolveShift(state, named, 'main', 'till-1'))).toContain(result)
})

it('a payment needs no shift if the shop doesn’t require shifts', () => {
  expect(resolveShift(shop(), null, 'main', 'till-1')).toBeNull()
})
