/*
 * Runs the training switch against a small fake client, and checks that the real workspace is set
 * aside once, completely, and comes back.
 */
import { expect, test } from 'vitest'
import { command, run, shop } from '../../shared/testing/shop.ts'
import type { Client } from '../client/client.ts'
import { createPageMemory } from '../client/page-memory.ts'
import type { Envelope } from '../device/envelope.ts'
import { createTrainingUI } from './training.ts'

const tea = { id: 'l1', itemId: 'tea', quantity: 1 }

function openTill() {
  const allowed = command('training.configure', { storeId: 'main', enabled: true })
  // Training is allowed by a real command on the shop's state, as `start` refuses otherwise.
  const real = { version: 1, state: run(shop(), allowed), outbox: [], deviceId: 'till' } as unknown as Envelope
  const sent: string[] = []
  const client = {
    envelope: real,
    // A getter, so that the state follows when `persist` swaps the envelope.
    get state() {
      return client.envelope.state
    },
    page: { ...createPageMemory(), activeStore: 'main', basket: [tea] },
    t: (key: string) => key,
    // Only records the type. The state stays as it is.
    async command(type: string) {
      sent.push(type)
    },
    async persist(change: (envelope: Envelope) => Envelope) {
      client.envelope = change(client.envelope)
    },
    uid: () => 'session',
    now: () => '2026-03-02T04:00:00.000Z',
    actor: () => 'ana',
    render() {},
    toast() {},
    closeModal() {},
  }
  const { actions } = createTrainingUI(client as unknown as Client, {
    page: {} as Document,
    // Offline, so `start` doesn't try to send the queue and goes straight to waiting for payments.
    online: () => false,
    locked: () => false,
    restoreBasket() {},
  })
  const press = (trainingAction: string) => actions.training({ dataset: { trainingAction } } as unknown as HTMLElement)
  return { client, real, sent, press }
}

test('pressing start and stop twice runs one training, and restores the real data at the end', async () => {
  const { client, real, sent, press } = openTill()
  // Both presses happen before either is awaited, so the second finds the switch in progress and
  // is ignored.
  const pressTwice = (action: string) => Promise.all([press(action), press(action)])
  await pressTwice('start')
  // With what was rung up a moment before, and isn't stored yet.
  expect(client.envelope.trainingOf).toMatchObject({ ...real, cart: { basket: [tea] } })
  expect(client.page.basket).toEqual([])
  await pressTwice('stop')
  // The same state object returns. The envelope itself is a new one, as the note about the ended
  // session is added to it.
  expect(client.envelope.state).toBe(real.state)
  // The second press sent nothing. The end is missing because it's reported by `apply`, which
  // isn't called here.
  expect(sent).toEqual(['training.start'])
})

test('a training starts only after a payment in progress was stored', async () => {
  const { client, real, press } = openTill()
  client.page.busy = true
  const begun = press('start')
  // The wait checks every 100 ms, so after 150 ms it has looked again at least once and still
  // found the payment.
  await new Promise((resolve) => setTimeout(resolve, 150))
  expect(client.envelope).toBe(real)
  // Noticed at the next check, which lets `begun` finish.
  client.page.busy = false
  await begun
  expect(client.envelope.trainingOf).toMatchObject({ ...real, cart: { basket: [tea] } })
})
