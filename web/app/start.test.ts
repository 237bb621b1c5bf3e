import { expect, test, vi } from 'vitest'
import { createAndroid } from '../../dev/android/bridge.ts'
import { createBridge } from '../device/bridge.ts'
import { createHardware } from '../device/hardware.ts'
import { createMemoryStorage } from '../device/memory-storage.ts'
import type { Core } from './core.ts'
import { createStart } from './start.ts'

test('a device that is made a till after it was switched on hears its built-in scanner at once', async () => {
  const events = new EventTarget()
  const android = createAndroid({ events })
  const page = Object.assign(new EventTarget(), {
    defaultView: events,
    getElementById: () => ({ querySelector: () => null }),
  }) as unknown as Document
  const client = { envelope: null, page: { view: 'pos' }, render: () => undefined, showError: () => undefined }
  const scanned = vi.fn()
  const hardware = createHardware(client as never, {
    bridge: createBridge(android),
    page,
    preferences: undefined,
    changed: () => undefined,
    scanned,
  })
  vi.useFakeTimers()
  const start = createStart({ client, platform: { page, storage: createMemoryStorage() } } as unknown as Core, {
    asked: new URLSearchParams(),
    applyLanguage: () => undefined,
    startPrinting: hardware.start,
    registerWorker: () => undefined,
  })
  await start()
  vi.useRealTimers()
  android.tell('hardware', { event: 'scan', text: '8991234567890' })
  expect(scanned).toHaveBeenCalledOnce()
})
