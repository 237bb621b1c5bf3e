/*
 * Runs the customer display in a fake page with stubbed browser globals and a scripted `fetch`,
 * then checks what it asks for and which screen is on. The feed tests share a helper that pairs by
 * a link and logs the feed requests with the phase shown at that moment, so one list proves both
 * the order of requests and the drawing between them.
 */
import { expect, test, vi } from 'vitest'
import { fire, pageWith, stubGlobalPage } from '../../ui/fake-page.ts'
import { startCustomerDisplay } from './page.ts'

/** Pairs a display by a link. `fail` decides how a request ends that the server holds until something changes. */
async function openDisplay(fail: () => Error) {
  const page = pageWith()
  stubGlobalPage(page)
  const { location, history, navigator } = page.defaultView as Window
  location.href = 'http://shop/?mode=display#code=ABC2345'
  for (const [name, value] of Object.entries({ location, history, navigator, addEventListener: vi.fn() }))
    vi.stubGlobal(name, value)
  const asked: string[] = []
  const snapshot = { phase: 'idle', lang: 'en', currency: 'IDR', store: { name: 'Warung' } }
  vi.stubGlobal('fetch', async (path: string) => {
    if (path === '/api/display/claim') return Response.json({ token: 'key' })
    // Logged before the answer, so the phase is the one that the previous step left on screen: the
    // first entry is `0 waiting`.
    asked.push(`${path.split('=')[1]} ${page.querySelector('main')?.dataset.phase}`)
    if (path.endsWith('=0')) return Response.json({ seq: 7, online: true, snapshot })
    // The fourth logged request stays open. Otherwise, timeouts would go on without end, since the
    // display repeats those without a pause.
    if (asked.length > 3) return new Promise(() => undefined)
    throw fail()
  })
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  startCustomerDisplay()
  // Longer than the 2,000 ms pause after a first lost request, so its retry is in the log too.
  await vi.advanceTimersByTimeAsync(3_000)
  return asked
}

test('the customer display asks to keep its screen on again after a tap', () => {
  const page = pageWith()
  stubGlobalPage(page)
  const { location, navigator } = page.defaultView as Window
  const request = vi.fn(async () => undefined)
  Object.assign(navigator, { wakeLock: { request } })
  for (const [name, value] of Object.entries({ location, navigator, addEventListener: vi.fn() }))
    vi.stubGlobal(name, value)
  startCustomerDisplay()
  // Starting the display can already request the lock, so only the tap may count below.
  request.mockClear()
  fire(page.body, 'click')
  expect(request).toHaveBeenCalledOnce()
})

test('the customer display asks for the current content, not the next change, after a lost request', async () => {
  const lost = () => new TypeError('Failed to fetch')
  expect(await openDisplay(lost)).toEqual(['0 waiting', '7 idle', '0 waiting', '7 idle'])
})

test.each(['TimeoutError', 'AbortError'])(
  'the customer display keeps its content if a held request ends with %s',
  async (name) => {
    const held = () => new DOMException('Timed out', name)
    expect(await openDisplay(held)).toEqual(['0 waiting', '7 idle', '0 idle', '7 idle'])
  },
)

test('the customer display takes the code of another till while its own is away', async () => {
  const page = pageWith()
  stubGlobalPage(page)
  const { location, localStorage, navigator } = page.defaultView as Window
  localStorage.setItem('tobrena-display-token', 'key')
  for (const [name, value] of Object.entries({ location, localStorage, navigator, addEventListener: vi.fn() }))
    vi.stubGlobal(name, value)
  const held = new Promise(() => undefined)
  vi.stubGlobal('fetch', (path: string) => (path.endsWith('=0') ? Response.json({ seq: 7, online: false }) : held))
  startCustomerDisplay()
  // The button comes with the first answer, whose sequence of 7 is above 0 while the till is
  // offline. Until then, the click is tried again.
  await vi.waitFor(() => fire(page.querySelector('main button') as Element, 'click'))
  expect(page.querySelector('main')?.dataset.phase).toBe('pair')
})
