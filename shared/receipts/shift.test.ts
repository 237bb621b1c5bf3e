import { expect, it } from 'vitest'
import type { Shift } from '../cash/rows.ts'
import { refusal, shop } from '../testing/shop.ts'
import { resolveShift } from './shift.ts'

const shift = (id: string, deviceId: string, more: Partial<Shift> = {}) =>
  ({ id, deviceId, storeId: 'main', status: 'open', ...more }) as Shift

it.each([
  ['the one named', [shift('a', 'till-1'), shift('b', 'till-2')], 'b', 'b'],
  [
    'the only open one, on whatever device',
    [shift('a', 'till-2'), shift('b', 'till-1', { status: 'closed' })],
    null,
    'a',
  ],
  ['this device’s among several', [shift('a', 'till-1'), shift('b', 'till-2')], undefined, 'a'],
  ['none of several on this device', [shift('a', 'till-1'), shift('b', 'till-1')], undefined, 'SHIFT_AMBIGUOUS'],
  ['none open', [], undefined, 'SHIFT_REQUIRED'],
  ['a closed one', [shift('a', 'till-1', { status: 'closed' })], 'a', 'SHIFT_CLOSED'],
  ['one of another store', [shift('a', 'till-1', { storeId: 'beach' })], 'a', 'SHIFT_STORE_MISMATCH'],
  ['an unknown one', [], 'a', 'UNKNOWN_SHIFT'],
])('money goes into %s', (_name, shifts, named, result) => {
  const state = shop({ shifts })
  state.settings.requireShift = true
  expect(refusal(() => resolveShift(state, named, 'main', 'till-1'))).toContain(result)
})

it('needs no shift in a shop that works without', () => {
  expect(resolveShift(shop(), null, 'main', 'till-1')).toBeNull()
})
