import { expect, test } from 'vitest'
import type { ClientCommand } from '../../shared/state/command.ts'
import type { State } from '../../shared/state/model.ts'
import { command, openShift, shop } from '../../shared/testing/shop.ts'
import type { Envelope } from './envelope.ts'
import { withRequeued } from './refused/send-again.ts'

test('a sale refused for its shift is resent in a colleague’s shift, except to a third-party server', () => {
  const sold = command('sale.complete', { shiftId: 'early' }, { actor: 'ana' }) as ClientCommand
  const shifts = [openShift('colleague', { staffId: 'owner' })]
  const rejected = [{ id: sold.id, code: 'UNKNOWN_SHIFT', command: sold }]
  const sentAt = (server: Partial<State> = {}) => {
    const till = { state: shop({ shifts, ...server }), outbox: [], rejected } as unknown as Envelope
    return withRequeued(till, sold.id, {}, (state) => state, sold.at).outbox[0]?.data.shiftId
  }
  expect([sentAt(), sentAt({ thirdParty: true })]).toEqual(['colleague', 'early'])
})
