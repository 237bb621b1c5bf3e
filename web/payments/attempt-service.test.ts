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
