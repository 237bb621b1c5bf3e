import { expect, test, vi } from 'vitest'
import { shop } from '../../shared/testing/shop.ts'
import { createMemoryStorage } from '../device/memory-storage.ts'
import { FakeElement } from '../ui/fake-page.ts'
import type { Platform } from './core.ts'
import { createApp } from './wiring.ts'

test('the client can be put together with every screen of the office: no name is given twice', async () => {
  const page = new FakeElement('body')
  vi.stubGlobal('document', page)
  const platform = {
    page,
    host: 'app',
    storage: createMemoryStorage(),
    bridge: { native: () => false, offers: () => false },
    transport: { setReportGrant: () => undefined },
    apiUrl: () => '',
  }
  const start = { asked: new URLSearchParams(), registerWorker: () => undefined }
  const { client, screens } = createApp(platform as unknown as Platform, start)
  await client.persist({ version: 1, state: shop(), outbox: [], deviceId: 'till-1' })
  expect(await screens.loadAll()).toEqual([])
})
