/*
 * Checks what happens to a sale that was refused because the server doesn't know its shift. One
 * test sends it again by hand and looks at the shift it ends up in; the other asks whether it may
 * move to another open shift by itself. Both build a till envelope with only the fields they need.
 */
import { expect, test } from 'vitest'
import type { ClientCommand } from '../../shared/state/command.ts'
import type { State } from '../../shared/state/model.ts'
import { command, openShift, shop } from '../../shared/testing/shop.ts'
import type { Envelope, RejectedRow } from './envelope.ts'
import { canChangeShift } from './refused/next-shift.ts'
import { withRequeued } from './refused/send-again.ts'

test('a sale refused for its shift is resent in a colleague’s shift, except to a third-party server', () => {
  const sold = command('sale.complete', { shiftId: 'early' }, { actor: 'ana' }) as ClientCommand
  const shifts = [openShift('colleague', { staffId: 'owner' })]
  const rejected = [{ id: sold.id, code: 'UNKNOWN_SHIFT', command: sold }]
  const sentAt = (server: Partial<State> = {}) => {
    // The sale was made in `early`, which isn't among the open shifts, so an unchanged `early`
    // means that it wasn't moved.
    const till = { state: shop({ shifts, ...server }), outbox: [], rejected } as unknown as Envelope
    return withRequeued(till, sold.id, {}, (state) => state, sold.at).outbox[0]?.data.shiftId
  }
  expect([sentAt(), sentAt({ thirdParty: true })]).toEqual(['colleague', 'early'])
})

test.each([
  ['the sale was made after it was opened', 300_000, -1, 'owner', true],
  ['both have the same opening cash', 100_000, 1, 'owner', true],
  ['its opening cash may include the sale', 300_000, 1, 'owner', false],
  ['it is a colleague’s', 100_000, -1, 'ana', false],
])('a sale moves by itself to a shift that its keeper opened on a second phone: %s', (...example) => {
  const [_name, startingCash, minutes, keeper, moves] = example
  const opened = command('shift.open', { id: 'early', staffId: 'owner', startingCash: 100_000 })
  const sold = command('sale.complete', { shiftId: 'early' }) as ClientCommand
  // -1 opens the new shift a minute before the sale, 1 a minute after it.
  const openedAt = new Date(Date.parse(sold.at) + minutes * 60_000).toISOString()
  const state = shop({ shifts: [openShift('late', { staffId: keeper, startingCash, openedAt })] })
  const row = { id: sold.id, code: 'UNKNOWN_SHIFT', command: sold } as RejectedRow
  // The refused opening is the only place in this envelope that holds the keeper and opening cash
  // of `early`, to compare with `late`.
  const rejected = [{ id: opened.id, code: 'SHIFT_ALREADY_OPEN', command: opened }, row]
  expect(canChangeShift({ state, outbox: [], rejected } as unknown as Envelope, row)).toBe(moves)
})
