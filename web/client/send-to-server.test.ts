/*
 * Runs `sendToServer` against a hand-made client whose envelope starts with two queued commands,
 * one of them sent by the call. `after` merges one server answer into that envelope and sums up
 * the outcome, so each expectation reads as error, own command left, refusals left, other command
 * kept, syncs.
 */
import { expect, test } from 'vitest'
import { command } from '../../shared/testing/shop.ts'
import type { Envelope } from '../device/envelope.ts'
import type { Client } from './client.ts'
import { sendToServer } from './send-to-server.ts'

const VOID = { id: 's', reason: 'Wrong month' }

/** The error after this answer of the server, the commands left on the device, and the number of syncs. */
async function after(answer: (record: Envelope['outbox'][number]) => Partial<Envelope>) {
  const record = command('team.pool.void', VOID)
  const other = command('ticket.save')
  let envelope = { outbox: [other, record], serverApplied: [record.id] } as unknown as Envelope
  let syncs = 0
  const client = {
    // A getter, since `sync` and `persist` replace the envelope and the code under test must read
    // the new one.
    get envelope() {
      return envelope
    },
    command: async () => record,
    async sync() {
      // Only the first sync brings the answer. The one that follows a refusal must not bring the
      // refusal back.
      if (!syncs++) envelope = { ...envelope, ...answer(record) }
    },
    async persist(next: (envelope: Envelope) => Envelope) {
      envelope = next(envelope)
    },
  }
  const told = await sendToServer(client as unknown as Client, 'team.pool.void', VOID).then(
    () => 'done',
    (error: Error & { code?: string }) => error.code ?? error.message,
  )
  const { outbox, rejected = [] } = envelope
  return [told, outbox.filter(({ id }) => id === record.id).length, rejected.length, outbox.includes(other), syncs]
}

test('sendToServer reports a refusal or a missing connection, and removes its command from the queue', async () => {
  // The emptied outbox stands for acceptance, so the other command is gone too.
  expect(await after(() => ({ outbox: [] }))).toEqual(['done', 0, 0, false, 1])
  const refused = (record: object) => ({ rejected: [{ ...record, code: 'TEAM_POOL_VOIDED', message: '' }] })
  expect(await after((record) => refused(record) as unknown as Partial<Envelope>)).toEqual([
    ...['TEAM_POOL_VOIDED', 0, 0, true, 2],
  ])
  expect(await after(() => ({}))).toEqual(['This decision needs a connection to the server.', 0, 0, true, 1])
})
