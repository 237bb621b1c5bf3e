/*
 * Checks refunds and the recovery after an outage against a faked server. In both tests, states
 * holds the server's records by payment id, so the expectations show which ids reached it and how
 * each one ended.
 */
import { expect, test } from 'vitest'
import { createAttemptStore } from '../device/store/attempt-store.ts'
import { createPaymentStatus } from './attempt-service.ts'

test('a refund that the provider refused is requested again, but not while another one is pending', async () => {
  const states: Record<string, string> = {}
  let answer = 'failed'
  const status = createPaymentStatus({
    request: async (method, path, body) => {
      if (path.endsWith('/exceptions')) return { exceptions: [] }
      const id = method === 'GET' ? (path.split('/').at(-1) ?? '') : String((body as { id: string }).id)
      // refundId takes a 404 as a free id; another error would end the refund.
      if (method === 'GET' && !states[id]) throw Object.assign(new Error('No such payment'), { status: 404 })
      // A repeated start keeps the state of the first one, so answer counts for new ids only.
      states[id] ??= answer
      return { attempt: { id, state: states[id] } }
    },
    store: createAttemptStore(undefined),
    auth: () => ({}),
    toServer: (body) => body,
    exceptionsPath: () => '/api/payments/exceptions',
    onChange() {},
    onNews() {},
    onRefusals() {},
  })
  const sendBack = () => status.sendBack({ id: 'p', methodId: 'qris', amount: 25_000 })
  await expect(sendBack()).rejects.toThrow()
  answer = 'pending'
  await expect(sendBack()).rejects.toThrow()
  // The call before found p-back failed and moved on to p-back2. That one is pending, so this call
  // reuses it and adds no third id.
  await expect(sendBack()).rejects.toThrow()
  expect(states).toEqual({ 'p-back': 'failed', 'p-back2': 'pending' })
  states['p-back2'] = 'succeeded'
  await sendBack()
  expect(Object.keys(states)).toHaveLength(2)
})

test('card payments requested in an outage are cancelled once their sale was paid otherwise', async () => {
  // Only the answer of the second one was lost.
  const states: Record<string, string> = { arrived: 'awaiting_customer' }
  let isDown = true
  const store = createAttemptStore(undefined)
  const status = createPaymentStatus({
    request: async (method, path, body) => {
      if (isDown) throw new Error('No answer')
      if (path.endsWith('/exceptions')) return { exceptions: [] }
      const id = path.split('/')[4] ?? String((body as { id: string }).id)
      if (method === 'GET' && !states[id]) throw Object.assign(new Error('No such payment'), { status: 404 })
      states[id] = path.endsWith('/cancel') ? 'cancelled' : (states[id] ?? 'awaiting_customer')
      return { attempt: { id, state: states[id] } }
    },
    store,
    auth: () => ({}),
    toServer: (body) => body,
    exceptionsPath: () => '/api/payments/exceptions',
    onChange() {},
    onNews() {},
    onRefusals() {},
  })
  for (const id of ['lost', 'arrived']) await status.start({ id, methodId: 'terminal', amount: 25_000, saleId: 's' })
  expect(status.unclearAttempts()).toHaveLength(2)
  isDown = false
  // The first pass cancels the payment that arrived, but still judges it by the state read before,
  // awaiting_customer. The second reads cancelled, which is a state that recover forgets.
  for (const _time of [1, 2]) await status.recover(({ body }) => body.saleId === 's')
  // A start or a cancel of the lost payment would have added its id to states.
  expect([states, store.all()]).toEqual([{ arrived: 'cancelled' }, []])
})
