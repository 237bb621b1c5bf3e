import { expect, test } from 'vitest'
import { command, run, shop } from '../../shared/testing/shop.ts'
import type { Client } from '../app/client.ts'
import type { Envelope } from '../device/envelope.ts'
import { createTrainingUI } from './training.ts'

test('whoever presses twice practises once, and is back at the real till at the end', async () => {
  const allowed = command('training.configure', { storeId: 'main', enabled: true })
  const real = { version: 1, state: run(shop(), allowed), outbox: [], deviceId: 'till' } as unknown as Envelope
  const sent: string[] = []
  const client = {
    envelope: real,
    get state() {
      return client.envelope.state
    },
    page: { activeStore: 'main' },
    t: (key: string) => key,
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
    online: () => false,
    locked: () => false,
    restoreBasket() {},
  })
  const pressTwice = (trainingAction: string) => {
    const button = { dataset: { trainingAction } } as unknown as HTMLElement
    return Promise.all([actions.training(button), actions.training(button)])
  }
  await pressTwice('start')
  expect(client.envelope.trainingOf).toBe(real)
  await pressTwice('stop')
  expect(client.envelope.state).toBe(real.state)
  expect(sent).toEqual(['training.start'])
})
