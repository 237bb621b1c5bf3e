/*
 * Tests the till's side of the customer display against a simulated window, storage and server.
 * Each test opens one or more tills, changes what they show or asks for a signature, moves the
 * fake clock on, and then looks at the snapshots that were sent. Tills given the same storage act
 * as windows of one till.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { SignRequest } from './ask.ts'
import { createDisplayLink, type DisplayLinkDeps } from './link.ts'
import type { DisplaySnapshot } from './snapshot.ts'

// Fake timers also move `Date.now()`, which the link compares with the time of its last sending.
// Each link starts an interval that it never stops, so every test gets a clock of its own.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const IDLE = { phase: 'idle', lang: 'id', currency: 'IDR', store: { name: 'Senja' } } as const
const PNG = 'data:image/png;base64,AAAA'

/** Opens a window of a till, and records its requests. */
function till({ paired = true, store = new Map<string, string>(), enabled = true } = {}) {
  // Without this mark the link counts as unpaired, and neither updates nor heartbeats send
  // anything.
  if (paired) store.set('tobrena-display-link', '1')
  // `querySelector` finds nothing, so the pairing panel counts as closed.
  const page = Object.assign(new EventTarget(), { defaultView: new EventTarget(), querySelector: () => null })
  const answers: Record<string, unknown> = { '/api/display/publish': { displays: true, pending: false } }
  const sent: DisplaySnapshot[] = []
  let shown: DisplaySnapshot = IDLE
  const link = createDisplayLink({
    async request(_method: string, path: string, body?: { snapshot: DisplaySnapshot }) {
      if (body?.snapshot) sent.push(body.snapshot)
      // Answers are found by the path without its query, and read at each request, so a test can
      // change them midway. A path without an answer gives undefined.
      return answers[path.split('?')[0] ?? '']
    },
    store: {
      getItem: (key: string) => store.get(key) ?? null,
      setItem: (key: string, value: string) => void store.set(key, value),
      removeItem: (key: string) => void store.delete(key),
    },
    page,
    sells: true,
    enabled: () => enabled,
    tillId: () => 'till-1',
    storeId: () => 'main',
    snapshot: () => shown,
    render: () => undefined,
    showError: () => undefined,
    displayUrl: (code: string) => code,
  } as unknown as DisplayLinkDeps)
  async function show(next: DisplaySnapshot) {
    shown = next
    link.update()
    // Just longer than the 120 ms for which the link collects changes.
    await vi.advanceTimersByTimeAsync(130)
  }
  const ask = (detail: object) => page.defaultView.dispatchEvent(new CustomEvent('tobrena:display-sign', { detail }))
  return { link, answers, sent, show, ask, store }
}

test('the customer display gets one snapshot for many updates, and an unchanged one every 15 s', async () => {
  const { link, sent, show } = till()
  // The first call starts the timer, and the other nine return because it is running.
  for (let tap = 0; tap < 10; tap++) link.update()
  await vi.advanceTimersByTimeAsync(130)
  expect(sent).toHaveLength(1)
  await show(IDLE)
  expect(sent).toHaveLength(1)
  // The unchanged snapshot was held back so far. The heartbeat at 15 s is forced, and sends it
  // regardless.
  await vi.advanceTimersByTimeAsync(15_000)
  expect(sent).toHaveLength(2)
})

test('a till stops sending snapshots if no customer display is connected, also after a restart', async () => {
  const { answers, sent, show, store } = till()
  // With neither a display nor a pending code, the answer to the first snapshot removes the stored
  // mark. The second `show` then stops at `update`, and a restarted till would read the same
  // storage.
  answers['/api/display/publish'] = { displays: false, pending: false }
  await show(IDLE)
  await show({ ...IDLE, phase: 'basket' })
  expect([sent.length, store.get('tobrena-display-link')]).toEqual([1, undefined])
})

test('of several windows of a till, only the one that changed last keeps sending to the customer display', async () => {
  const store = new Map<string, string>()
  const [idle, busy] = [till({ store }), till({ store })]
  await idle.show(IDLE)
  await busy.show({ ...IDLE, phase: 'basket' })
  // `busy` claimed the display last. It sends once for its change and again at the heartbeats of
  // 15 s and 30 s, which makes 3. The text of `idle` hasn't changed, so it doesn't claim the
  // display back and stays at 1.
  await vi.advanceTimersByTimeAsync(31_000)
  expect([idle.sent.length, busy.sent.length]).toEqual([1, 3])
})

test('the customer display shows a payment until the next basket, or for 45 s', async () => {
  const { link, show } = till()
  // Negative change is shown as 0.
  link.paid({ paid: 40_000, change: -5 })
  expect(link.paidInfo()).toEqual({ paid: 40_000, change: 0 })
  // The payment is dropped while the basket's snapshot is built, so `show` has to wait for the
  // publishing.
  await show({ ...IDLE, phase: 'basket' })
  expect(link.paidInfo()).toBeNull()
  link.paid({ paid: 40_000, change: 0 })
  await vi.advanceTimersByTimeAsync(45_000)
  expect(link.paidInfo()).toBeNull()
})

test('the payment of a practice sale is not kept for the customer display', () => {
  const { link } = till({ enabled: false })
  // `paid` returns before it keeps anything, so the payment can't appear once the training ends.
  link.paid({ paid: 12_000, change: 0 })
  expect(link.paidInfo()).toBeNull()
})

test('a till asks for one signature at a time, and accepts only an inline image', async () => {
  const { answers, sent, ask } = till()
  const signed = vi.fn()
  const request = (id: string): SignRequest => ({ id, title: 'Sign', text: 'I agree', onImage: signed, onEnd: vi.fn() })
  const [first, second] = [request('a'), request('b')]
  ask(first)
  ask(second)
  // Events are dispatched synchronously, so `accepted` is already set here.
  expect([first.accepted, second.accepted]).toEqual([true, false])
  // Cancelling the request that was turned down must leave the accepted one open.
  ask({ id: 'b', cancel: true })
  // The status alone isn't enough: an image at a web address isn't passed on, and the request
  // stays open, so that the inline image can still complete it below.
  answers['/api/display/signature'] = { status: 'signed', image: 'https://example.com/a.png' }
  await vi.advanceTimersByTimeAsync(1_500)
  expect(sent.at(-1)).toMatchObject({ phase: 'sign', sign: { id: 'a', text: 'I agree' } })
  expect(signed).not.toHaveBeenCalled()
  answers['/api/display/signature'] = { status: 'signed', image: PNG }
  await vi.advanceTimersByTimeAsync(6_000)
  expect(signed.mock.calls).toEqual([[PNG]])
  expect(first.onEnd).toHaveBeenCalledTimes(1)
  // Once signed, the display goes back to what the till itself shows.
  expect(sent.at(-1)?.phase).toBe('idle')
})
