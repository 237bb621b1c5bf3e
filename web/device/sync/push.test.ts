/*
 * Checks what the answer to a push does to the queue: accepted and refused sales leave it, but the
 * refusal of a sale that has changed since it was sent is ignored.
 */
import { expect, test } from 'vitest'
import { command, shop } from '../../../shared/testing/shop.ts'
import type { Envelope } from '../envelope.ts'
import { withPushAnswer } from './push.ts'

test('a refused sale keeps its cash amount, and one that got a new grant meanwhile stays queued', () => {
  const payments = [{ methodId: 'cash', amount: 25_000 }]
  const sale = () => command('sale.complete', { lines: [{ itemId: 'coffee', quantity: 1 }], payments })
  const [taken, refused, late] = [sale(), sale(), sale()]
  const batch = [taken, refused, late]
  // The id stays the same, but the queued command's JSON no longer equals that in the batch, so
  // the refusal of `late` is dropped.
  const anew = { ...late, grant: 'fresh' }
  const latest = { state: shop(), deviceId: 'till-1', outbox: [taken, refused, anew] } as unknown as Envelope
  const rejected = [refused, late].map(({ id }) => ({ id, code: 'GRANT_REVOKED' }))
  const answer = { accepted: [taken.id], rejected, errors: [], error: '' }
  const next = withPushAnswer(latest, answer, { batch, remembered: [taken], isReordered: false }, taken.at)
  expect(next.outbox).toEqual([anew])
  expect(next.rejected).toMatchObject([{ id: refused.id, sale: { cash: 25_000 } }])
})
