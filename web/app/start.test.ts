/*
 * Boots `createStart` on hand-made cores with storage in memory and checks what it does by itself:
 * syncing, redrawing, retrying and marking a stored state. `openStored` starts a till from a
 * stored envelope and returns its client, whose mocks the tests then count. Fake timers must be on
 * before the start, or its intervals would run on the real clock. `drawAfterTyping` is shared by
 * the tests, so one that counts its calls clears it first.
 */
import { expect, test, vi } from 'vitest'
import { createAndroid } from '../../dev/android/bridge.ts'
import { command, shop } from '../../shared/testing/shop.ts'
import type { Envelope } from '../device/envelope.ts'
import { createBridge } from '../device/hardware/bridge.ts'
import { createHardware } from '../device/hardware/hardware.ts'
import { createMemoryStorage } from '../device/store/memory-storage.ts'
import type { Core } from './core.ts'
import { createStart } from './start.ts'

const drawAfterTyping = vi.fn()

test('the built-in scanner works as soon as a device was set up as a till', async () => {
  const events = new EventTarget()
  const android = createAndroid({ events })
  // One event target serves both as the fake Android's `events` and as the page's window.
  const page = Object.assign(new EventTarget(), {
    defaultView: events,
    getElementById: () => ({ querySelector: () => null }),
  }) as unknown as Document
  // No workspace is stored, so the envelope stays null and the scan can only arrive if `start`
  // begins printing without one.
  const client = { envelope: null, page: { view: 'pos' }, render: () => undefined, showError: () => undefined }
  const scanned = vi.fn()
  const hardware = createHardware(client as never, {
    bridge: createBridge(android),
    page,
    preferences: undefined,
    onChange: () => undefined,
    scanned,
  })
  vi.useFakeTimers()
  const start = createStart({ client, platform: { page, storage: createMemoryStorage() } } as unknown as Core, {
    query: new URLSearchParams(),
    applyLanguage: () => undefined,
    loadShop: async () => ({ startPrinting: hardware.start, drawAfterTyping }),
    registerWorker: () => undefined,
    opened: () => undefined,
  })
  await start()
  vi.useRealTimers()
  android.emit('hardware', { event: 'scan', text: '8991234567890' })
  expect(scanned).toHaveBeenCalledOnce()
})

async function openStored<C extends object>(
  stored: object,
  own: C,
  root = { querySelector: () => null, innerHTML: '' },
) {
  const page = Object.assign(new EventTarget(), { getElementById: () => root }) as unknown as Document
  const client = Object.assign({ envelope: null as Envelope | null, page: {}, showError() {}, errorText: String }, own)
  const core = {
    client,
    platform: { page, storage: createMemoryStorage({ version: 1, deviceId: 'till-1', ...stored } as never) },
    identity: { savedStore: () => '', applyBoundStore() {}, hasTill: () => true },
    open(envelope: Envelope) {
      client.envelope = envelope
    },
  } as unknown as Core
  await createStart(core, {
    query: new URLSearchParams(),
    applyLanguage: () => undefined,
    loadShop: async () => ({ startPrinting: async () => undefined, drawAfterTyping }),
    registerWorker: () => undefined,
    opened: () => undefined,
  })()
  return client
}

test('a till still syncs while it waits for a manager’s PIN', async () => {
  const sync = vi.fn(async () => undefined)
  vi.useFakeTimers()
  await openStored({ state: shop() }, { sync, render: () => undefined, page: { busy: true, basket: [] } })
  // Opening the till already synced once; only calls made by the timers should count.
  sync.mockClear()
  // The five-second timer also ticks in this time but skips its syncs, because the page is neither
  // the kitchen nor a checkout. The one expected call belongs to the regular period.
  vi.advanceTimersByTime(30_000)
  vi.useRealTimers()
  expect(sync).toHaveBeenCalledOnce()
})

test('a till shows new prices as soon as a happy hour begins or ends', async () => {
  // Ten seconds before the full minute: 60,000 - 50,000 leaves a first wait of 10,000 ms, and the
  // next draw follows 60,000 ms later.
  vi.useFakeTimers({ now: Date.parse('2026-03-02T18:59:50+08:00') })
  await openStored({ state: shop() }, { sync: async () => undefined, render: () => undefined, page: { basket: [] } })
  drawAfterTyping.mockClear()
  vi.advanceTimersByTime(10_000)
  expect(drawAfterTyping).toHaveBeenCalledOnce()
  vi.advanceTimersByTime(60_000)
  vi.useRealTimers()
  expect(drawAfterTyping).toHaveBeenCalledTimes(2)
})

test('a till syncs within five seconds after the server is back or a single request was lost', async () => {
  const page = { basket: [], serverUnreachable: true, syncDue: true }
  // Like a sync that succeeds, it clears `syncDue`, so the retry timer rests until a test sets the
  // flag again.
  const sync = vi.fn(async () => {
    page.syncDue = false
  })
  const request = vi.fn(async () => undefined)
  vi.useFakeTimers()
  await openStored({ state: shop() }, { sync, request, render: () => undefined, page })
  sync.mockClear()
  // The sync at the start cleared the flag, so it is set again to stand for a lost request.
  page.syncDue = true
  // The retry timer is set anew only after its request has settled, so the asynchronous variant is
  // needed to let promises run between ticks. Both ticks here, at 5 and 10 seconds, only send the
  // small request.
  await vi.advanceTimersByTimeAsync(10_000)
  expect(sync).not.toHaveBeenCalled()
  // The next tick finds the server reachable again after its request and syncs in that same tick.
  request.mockImplementation(async () => {
    page.serverUnreachable = false
  })
  await vi.advanceTimersByTimeAsync(5_000)
  expect(sync).toHaveBeenCalledOnce()
  request.mockClear()
  await vi.advanceTimersByTimeAsync(5_000)
  expect(sync).toHaveBeenCalledOnce()
  // With the server reachable, a due sync goes out directly, without the small request before it.
  page.syncDue = true
  await vi.advanceTimersByTimeAsync(5_000)
  vi.useRealTimers()
  expect(sync).toHaveBeenCalledTimes(2)
  expect(request).not.toHaveBeenCalled()
})

test('a till that can’t draw its page still sends its queue, and downloads the shop’s data again', async () => {
  const stored = { state: shop(), outbox: [command('shift.open')], pullTag: 'known' }
  const root = { querySelector: () => null, innerHTML: '' }
  const synced: unknown[] = []
  vi.useFakeTimers()
  await openStored(
    stored,
    {
      // `persist` and `sync` use `this` because `openStored` copies them onto the client, where
      // the current envelope is.
      async persist(this: { envelope: Envelope }, change: (latest: Envelope) => Envelope) {
        this.envelope = change(this.envelope)
      },
      async sync(this: { envelope: Envelope }) {
        synced.push([this.envelope.outbox, this.envelope.pullTag])
      },
      render() {
        throw new Error('A row without a name')
      },
    },
    root,
  )
  vi.useRealTimers()
  // One sync carries the whole queue, and the cleared tag shows that `persist` ran before it.
  expect(synced).toEqual([[stored.outbox, null]])
  expect(root.innerHTML).toContain('A row without a name')
})

test('a till that an earlier version connected to a third-party server is marked as thirdParty', async () => {
  vi.useFakeTimers()
  const methods = { sync: async () => undefined, render: () => undefined }
  const open = (stored: object) => openStored({ state: shop(), ...stored }, { ...methods, page: { basket: [] } })
  // Only the first envelope has neither `shop` nor `demo`, which is the condition for the mark;
  // the other two keep their state without it.
  const tills = await Promise.all([{}, { shop: 'ours' }, { demo: true }].map(open))
  vi.useRealTimers()
  expect(tills.map(({ envelope }) => envelope?.state.thirdParty)).toEqual([true, undefined, undefined])
})
