/*
 * Presses the retry button for a refused sale whose author is no longer active, and checks what is
 * passed on to `requeue`. The patch must name the new sender and their grant, and may carry an
 * approval only if an owner sends it.
 */
import { expect, test } from 'vitest'
import { command, shop } from '../../shared/testing/shop.ts'
import { createPageMemory } from '../client/page-memory.ts'
import type { Envelope } from '../device/envelope.ts'
import { createRefusedSender } from './send-refused.ts'

// The last column is the expected approval. For the owner it keeps the approved actions, but
// replaces the member who approved them.
test.each([
  ['includes the approval of an owner who sends it', 'owner', { staffId: 'owner', self: true, actions: ['comp'] }],
  ['leaves out the approval if a manager sends it', 'mia', undefined],
])('sending the sale of a dismissed cashier again %s', async (_what, staffId, approval) => {
  const start = shop()
  const mia = { id: 'mia', name: 'Mia', role: 'manager', active: true }
  // Deactivates Ana, the author, and adds Mia as a manager who can take over.
  const state = { ...start, staff: [...start.staff.map((row) => ({ ...row, active: row.id !== 'ana' })), mia] }
  // Mia had approved this sale herself, and still that approval must not be reused when she
  // becomes its sender.
  const sale = command('sale.complete', {}, { actor: 'ana', approval: { staffId: 'mia', actions: ['comp'] } })
  const refused = { id: sale.id, code: 'GRANT_REVOKED', command: sale }
  const envelope = { state, outbox: [], rejected: [refused] } as unknown as Envelope
  const sent: unknown[] = []
  const { actions } = createRefusedSender(
    { envelope, state, page: createPageMemory(), sync: async () => {}, networkDown: () => true } as never,
    {
      syncer: { requeue: async (_id: string, patch: object) => void sent.push(patch) },
      askApproval: async () => ({ staffId, actions: [], grant: 'typed' }),
    } as never,
    { show() {}, syncAndShow: async () => {} },
  )
  // The action finds the refusal by the id on the button, so a bare object with a `dataset` will
  // do.
  await actions['sync-retry']?.({ dataset: { id: sale.id } } as never)
  expect(sent).toEqual([{ actor: staffId, grant: 'typed', ...(approval && { approval }) }])
})
