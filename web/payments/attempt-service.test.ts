import { expect, test } from 'vitest'
import { createAttemptStore } from '../device/store/attempt-store.ts'
import { createPaymentStatus } from './attempt-service.ts'

test('money that a provider refused to return is asked for anew, and never twice while it is under way', async () => {
  const states: Record<string, string> = {}
  let answer = 'failed'
  const status = createPaymentStatus({
    request: async (method, path, body) => {
      if (path.endsWith('/exceptions')) return { exceptions: [] }
      const id = method === 'GET' ? (path.split('/').at(-1) ?? '') : String((body as { id: string }).id)
      if (method === 'GET' && !states[id]) throw Object.assign(new Error('No such payment'), { status: 404 })
      states[id] ??= answer
      return { attempt: { id, state: states[id] } }
    },
    store: createAttemptStore(undefined),
    auth: () => ({}),
    onChange() {},
    onNews() {},
  })
  const sendBack = () => status.sendBack({ id: 'p', methodId: 'qris', amount: 25_000 })
  await expect(sendBack()).rejects.toThrow()
  answer = 'pending'
  await expect(sendBack()).rejects.toThrow()
  await expect(sendBack()).rejects.toThrow()
  expect(states).toEqual({ 'p-back': 'failed', 'p-back2': 'pending' })
  states['p-back2'] = 'succeeded'
  await sendBack()
  expect(Object.keys(states)).toHaveLength(2)
})

test('a terminal that was asked in an outage asks nobody for money once the order was paid in cash', async () => {
  const asked: string[] = []
  let isDown = true
  const store = createAttemptStore(undefined)
  const status = createPaymentStatus({
    request: async (method, path) => {
      if (isDown) throw new Error('No answer')
      if (path.endsWith('/exceptions')) return { exceptions: [] }
      if (method === 'GET') throw Object.assign(new Error('No such payment'), { status: 404 })
      asked.push(method)
      return { attempt: { id: 'p', state: 'awaiting_customer' } }
    },
    store,
    auth: () => ({}),
    onChange() {},
    onNews() {},
  })
  await status.start({ id: 'p', methodId: 'terminal', amount: 25_000, saleId: 's' })
  expect(status.unclear()).toHaveLength(1)
  isDown = false
  await status.recover(({ body }) => body.saleId === 's')
  expect([asked, store.all()]).toEqual([[], []])
})
