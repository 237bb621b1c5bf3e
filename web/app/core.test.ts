import { expect, test, vi } from 'vitest'
import { shop } from '../../shared/testing/shop.ts'
import type { Envelope } from '../device/envelope.ts'
import { createMemoryStorage } from '../device/memory-storage.ts'
import type { WindowChannel } from '../device/writes.ts'
import { createCore, type LateParts, type Platform } from './core.ts'

const workspace = (more: Partial<Envelope> = {}): Envelope => ({
  version: 1,
  state: shop(),
  outbox: [],
  deviceId: 'till-1',
  principal: { kind: 'device', deviceId: 'till-1', storeId: 'main' },
  ...more,
})

/** Two windows of one device, both opened by Ana with coffee in the basket. */
async function twoWindows() {
  const storage = createMemoryStorage(workspace())
  const listeners: Array<(event: { data: unknown }) => void> = []
  const channel = {
    addEventListener: (_type: string, listener: (event: { data: unknown }) => void) => listeners.push(listener),
    postMessage: (data: unknown) => {
      for (const listener of listeners) listener({ data })
    },
  } as unknown as WindowChannel
  const open = async () => {
    const late = { synced: vi.fn(), render: vi.fn() }
    const transport = { setReportGrant: () => undefined }
    const platform = { page: { getElementById: () => null }, host: 'app', storage, channel, transport, bridge: {} }
    const core = createCore(platform as unknown as Platform, late as unknown as LateParts)
    core.open(await storage.load())
    const { page } = core.client
    page.currentStaff = 'ana'
    page.currentGrant = { staffId: 'ana', grant: 'signed', expiresAt: 9e15, rightsVersion: '' }
    page.basket = [{ id: 'l1', itemId: 'coffee', quantity: 1 }]
    return { ...core, late }
  }
  return [await open(), await open()] as const
}

test('whoever is taken off the team in one window has no rights in the other', async () => {
  const [one, other] = await twoWindows()
  expect(other.identity.role()).toBe('cashier')
  const { state } = workspace()
  await one.client.persist((envelope) => ({ ...envelope, state: { ...state, staff: state.staff.slice(0, 1) } }))
  await vi.waitFor(() => expect(other.late.synced).toHaveBeenCalled())
  expect(other.identity.role()).toBe('')
  expect(other.client.page.basket).toHaveLength(1)
})

test('a workspace opened in one window finds nothing of the last one in the other', async () => {
  const [one, other] = await twoWindows()
  await one.client.persist(workspace({ deviceId: 'new', demo: true }))
  await vi.waitFor(() => expect(other.client.envelope?.deviceId).toBe('new'))
  expect(other.client.page).toMatchObject({ basket: [], currentGrant: null, currentStaff: 'owner' })
})
