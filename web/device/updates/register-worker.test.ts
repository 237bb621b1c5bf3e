/*
 * Checks when a page reports that it can't open offline, when it tries again, and when it reloads
 * for a newer release. Stubs replace the browser's globals and must be in place before
 * createOffline runs, since it reads the current controller at once. In the reload tests, fake
 * time drives the idle timer.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { createOffline } from './register-worker.ts'

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.unstubAllEnvs()
})

const named = (name: string) => Object.assign(new Error(name), { name })

test.each([
  ['untrusted address', named('SecurityError'), undefined, 1, 1],
  ['untrusted address with an earlier worker, which isn’t reported', named('SecurityError'), { active: {} }, 0, 1],
  ['network error', named('TypeError'), undefined, 0, 2],
])(
  'registerWorker reports an untrusted address, and tries again after a network error: %s',
  async (_where, error, known, refusals, tries) => {
    const events = new EventTarget()
    // Only the first attempt fails. The second resolves without an active worker, so it ends
    // before reporting anything.
    const register = vi.fn().mockRejectedValueOnce(error).mockResolvedValue({})
    vi.stubEnv('PROD', true)
    vi.stubGlobal('document', { baseURI: 'https://shop.example/' })
    vi.stubGlobal('location', new URL('https://shop.example/'))
    vi.stubGlobal('addEventListener', events.addEventListener.bind(events))
    vi.stubGlobal('navigator', {
      locks: { request: async () => undefined },
      serviceWorker: { register, getRegistration: async () => known, addEventListener: () => undefined },
    })
    const refused = vi.fn()
    createOffline().registerWorker(refused)
    // Lets the rejected attempt finish, since only then does it listen for the online event.
    await new Promise((resolve) => setTimeout(resolve))
    events.dispatchEvent(new Event('online'))
    expect([refused.mock.calls.length, register.mock.calls.length]).toEqual([refusals, tries])
  },
)

/** Opens a page whose worker takes control later, or never. */
function openPage(active?: object) {
  vi.useFakeTimers()
  const [update, reload] = [vi.fn(async () => undefined), vi.fn()]
  const pin = { value: '', defaultValue: '', type: 'password' }
  const serviceWorker = Object.assign(new EventTarget(), {
    controller: null as object | null,
    getRegistration: async () => ({ update }),
    register: async () => ({ active }),
  })
  const takesOver = (release: string) => {
    // Set before the event, because the listener reads it. Workers are compared by identity, so
    // each call counts as another release.
    serviceWorker.controller = { release }
    serviceWorker.dispatchEvent(new Event('controllerchange'))
  }
  vi.stubGlobal('navigator', { serviceWorker, locks: { request: async () => undefined } })
  vi.stubGlobal('document', { baseURI: 'https://shop.example/', querySelectorAll: () => [pin] })
  vi.stubGlobal('location', { reload })
  return { ...createOffline(), pin, reload, takesOver, update }
}

test('a page reloads for a new release only while nobody works on it', async () => {
  const { afterRender, pin, reload, takesOver, update } = openPage()
  let isAtRest = true
  const pass = (minutes: number) => vi.advanceTimersByTimeAsync(minutes * 60_000)
  // A locked till isn't rendered any more.
  afterRender(() => isAtRest)
  // On the first visit, the worker starts after the page.
  await pass(1)
  takesOver('old')
  await pass(70)
  // The checks come at 0:10, 30:20 and 60:30, since the gap must exceed 30 minutes and the timer
  // ticks every 10 seconds.
  expect([update.mock.calls.length, reload.mock.calls.length]).toEqual([3, 0])

  afterRender(false)
  // The page adopts a controller only once, so the old one stays its own. No timer runs now, so
  // nothing reloads.
  takesOver('new')
  await pass(5)
  isAtRest = false
  afterRender(() => isAtRest)
  await pass(5)
  isAtRest = true
  pin.value = '12'
  await pass(1)
  expect(reload).not.toHaveBeenCalled()
  pin.value = ''
  await pass(1)
  expect(reload).toHaveBeenCalledOnce()
})

test('a page still reloads for a new release after a forced reload', async () => {
  vi.stubEnv('PROD', true)
  const { afterRender, registerWorker, reload, takesOver } = openPage({ postMessage: () => undefined })
  registerWorker(() => undefined)
  await vi.advanceTimersByTimeAsync(1_000)
  // Without a controller, the page has adopted the active worker of its registration. Otherwise it
  // would adopt this one and see nothing newer.
  takesOver('new')
  afterRender(() => true)
  await vi.advanceTimersByTimeAsync(30_000)
  expect(reload).toHaveBeenCalledOnce()
})
