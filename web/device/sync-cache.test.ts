/*
 * Checks that a change of device id alone empties the cache: the path and the last sync stay the
 * same, so the old answer would otherwise still count as current.
 */
import { expect, test, vi } from 'vitest'
import { createSyncCache } from './sync-cache.ts'

test('cached answers of the server aren’t shown after another workspace was opened', async () => {
  const client = {
    envelope: { deviceId: 'one', lastSync: '1' },
    request: vi.fn(async () => ({ sold: 5 })),
    errorText: String,
    render: vi.fn(),
  }
  const { ask } = createSyncCache(client as unknown as Parameters<typeof createSyncCache>[0])
  ask('/api/reports')
  await vi.waitFor(() => expect(ask('/api/reports').value).toEqual({ sold: 5 }))
  client.envelope = { deviceId: 'other', lastSync: '1' }
  expect(ask('/api/reports')).toMatchObject({ value: undefined, pending: true })
})
