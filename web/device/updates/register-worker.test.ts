import { afterEach, expect, test, vi } from 'vitest'
import { createOffline } from './register-worker.ts'

afterEach(() => {
  vi.unstubAllGlobals()
  vi.unstubAllEnvs()
})

const named = (name: string) => Object.assign(new Error(name), { name })

test.each([
  ['an address that the browser does not trust', named('SecurityError'), undefined, 1, 1],
  ['one that it trusted before', named('SecurityError'), { active: {} }, 0, 1],
  ['a network that broke off, which is tried again', named('TypeError'), undefined, 0, 2],
])('the offline worker at %s', async (_where, error, known, refusals, tries) => {
  const events = new EventTarget()
  const register = vi.fn().mockRejectedValueOnce(error).mockResolvedValue({})
  vi.stubEnv('PROD', true)
  vi.stubGlobal('document', { baseURI: 'https://shop.example/' })
  vi.stubGlobal('location', new URL('https://shop.example/'))
  vi.stubGlobal('addEventListener', events.addEventListener.bind(events))
  vi.stubGlobal('navigator', {
    locks: { request: async () => undefined },
    serviceWorker: { register, getRegistration: async () => known },
  })
  const refused = vi.fn()
  createOffline().registerWorker(refused)
  await new Promise((resolve) => setTimeout(resolve))
  events.dispatchEvent(new Event('online'))
  expect([refused.mock.calls.length, register.mock.calls.length]).toEqual([refusals, tries])
})
