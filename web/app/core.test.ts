import { expect, test, vi } from 'vitest'
import type { SaleRow } from '../../shared/receipts/rows.ts'
import { shop } from '../../shared/testing/shop.ts'
import { createDrawer } from '../checkout/drawer.ts'
import { applyOnDevice } from '../client/apply-on-device.ts'
import { replaceBasket, spliceLines } from '../client/basket.ts'
import { signInAs } from '../client/signed-in.ts'
import type { Envelope } from '../device/envelope.ts'
import { createMemoryStorage } from '../device/store/memory-storage.ts'
import type { WindowChannel } from '../device/store/writes.ts'
import { createCore, type LateParts, type Platform } from './core.ts'

/**
 * The given fields come last and replace the defaults, so a test can turn this into a demo or
 * another device.
 */
const workspace = (more: Partial<Envelope> = {}): Envelope => ({
  version: 1,
  state: shop(),
  outbox: [],
  deviceId: 'till-1',
  principal: { kind: 'device', deviceId: 'till-1', storeId: 'main' },
  ...more,
})

type Ask = () => Promise<unknown>
/**
 * The error has no `status`, which the core takes to mean that the server can't be reached.
 */
const offline: Ask = () => Promise.reject(new Error('Failed to fetch'))

/** Two windows of one device, both signed in as Ana with coffee and tea in the basket. */
async function twoWindows({ otherAsks = offline, deaf = false }: { otherAsks?: Ask; deaf?: boolean } = {}) {
  // Storage and listeners are created once for both windows. That is what makes them windows of
  // one device and not two devices.
  const storage = createMemoryStorage(workspace())
  const listeners: Array<(event: { data: unknown }) => void> = []
  const channel = {
    addEventListener: (_type: string, listener: (event: { data: unknown }) => void) => listeners.push(listener),
    postMessage: (data: unknown) => {
      // Delivers at once and to the sender's own listeners too. A deaf channel drops the message,
      // but the write is still in the storage.
      for (const listener of deaf ? [] : listeners) listener({ data })
    },
  } as unknown as WindowChannel
  const open = async (request: Ask) => {
    const late = {
      loadShop: async () => undefined,
      apply: applyOnDevice,
      afterSync: vi.fn(),
      queued: vi.fn(),
      render: vi.fn(),
      noteSessionEnd: () => false,
    }
    const platform = {
      page: { getElementById: () => null, documentElement: { dataset: {} } },
      host: 'app',
      storage,
      channel,
      bridge: {},
      transport: { request, setReportGrant: () => undefined, clockError: () => 0, unknownAddress: () => '' },
      apiUrl: () => '',
      online: () => true,
    }
    const core = createCore(platform as unknown as Platform, late as unknown as LateParts)
    // `open` sets the workspace without the steps for a change of workspace, which would clear the
    // basket. Sign-in and basket follow because they belong to the page, not the stored envelope.
    core.open(await storage.load())
    const { page } = core.client
    signInAs(page, 'ana', { staffId: 'ana', grant: 'signed', expiresAt: 9e15, rightsVersion: '' })
    replaceBasket(page, ['coffee', 'tea'].map(line))
    return { ...core, late }
  }
  return [await open(offline), await open(otherAsks)] as const
}
type Window = Awaited<ReturnType<typeof twoWindows>>[number]

/**
 * The id depends only on the item, so both windows hold the same line ids and a line sold in one
 * can be recognised in the other.
 */
const line = (itemId: string) => ({ id: `of ${itemId}`, itemId, quantity: 1 })
const shown = ({ client }: Window) => client.page.basket.map((each) => each.itemId)

async function sell({ client, resetBasket }: Window): Promise<void> {
  // A copy, so the command keeps its lines whatever happens to the basket. The reset comes after
  // the command, so a refused sale doesn't reach it.
  const lines = [...client.page.basket]
  await client.command('sale.complete', { lines, payments: [{ methodId: 'cash', amount: 100_000 }] })
  resetBasket()
}

test('removing a staff member in one window ends their permissions in the other', async () => {
  const [one, other] = await twoWindows()
  expect(other.identity.role()).toBe('cashier')
  const { state } = workspace()
  // Keeps only the first staff member, which drops Ana. The workspace stays the same, so her role
  // goes but the basket remains.
  await one.client.persist((envelope) => ({ ...envelope, state: { ...state, staff: state.staff.slice(0, 1) } }))
  await vi.waitFor(() => expect(other.late.afterSync).toHaveBeenCalled())
  expect(other.identity.role()).toBe('')
  expect(shown(other)).toEqual(['coffee', 'tea'])
})

test('opening another workspace in one window clears the basket and the sign-in of the other', async () => {
  const [one, other] = await twoWindows()
  await one.client.persist(workspace({ deviceId: 'new', demo: true }))
  await vi.waitFor(() => expect(other.client.envelope?.deviceId).toBe('new'))
  expect(other.client.page).toMatchObject({ basket: [], currentGrant: null, currentStaff: 'owner' })
})

test('the demo counts as online without a server', async () => {
  const [{ client }] = await twoWindows()
  expect(client.isServerOnline()).toBe(false)
  await client.persist(workspace({ demo: true }))
  expect([client.isServerOnline(), client.networkDown()]).toEqual([true, false])
})

test('lines that another window has sold leave the basket once a running sync has ended', async () => {
  // Keeps the `reject` of the pending request, so the test decides when the sync ends.
  let fail = (_error: Error) => {}
  const noAnswer = new Promise((_resolve, reject) => {
    fail = reject
  })
  const [one, other] = await twoWindows({ otherAsks: () => noAnswer })
  const syncing = other.client.sync(false)
  // Takes out the tea, so the first window sells only the coffee line that both share. Its second
  // sale uses the id `next`, which the other basket doesn't hold.
  spliceLines(one.client.page, 1, 1)
  await sell(one)
  replaceBasket(one.client.page, [{ ...line('coffee'), id: 'next' }])
  await sell(one)
  // Nothing has changed yet: while a sync runs, the core only notes that another window wrote.
  expect(shown(other)).toEqual(['coffee', 'tea'])
  fail(new Error('Failed to fetch'))
  await syncing
  await vi.waitFor(() => expect(shown(other)).toEqual(['tea']))
  await sell(other)
  // Two sales of the first window and the tea of the second make three.
  expect(other.client.envelope?.outbox).toHaveLength(3)
})

test('selling a basket that another window has sold is refused, even without a message from it', async () => {
  const [one, other] = await twoWindows({ deaf: true })
  await sell(one)
  // Without a message, the other window learns of the sale only through its own command. The
  // refusal then makes it load the stored copy, which empties its basket, and the outbox keeps the
  // one sale.
  await expect(sell(other)).rejects.toThrow('sold or saved in another window')
  await vi.waitFor(() => expect(shown(other)).toEqual([]))
  expect(other.client.envelope?.outbox).toHaveLength(1)
})

test('the opening of the drawer is recorded while the next sale is being saved', async () => {
  const [till] = await twoWindows()
  await sell(till)
  const { client } = till
  const [{ id }] = client.state.sales as [SaleRow]
  replaceBasket(client.page, [{ ...line('coffee'), id: 'next' }])
  const autoDrawer = createDrawer(client, {
    async openDrawerFor({ record }) {
      await record()
      return {}
    },
  })
  // Both writes start together, and neither may overwrite the other: the second sale and the
  // opening for the first must both be there afterwards.
  await Promise.all([sell(till), autoDrawer('sale', id)])
  expect(client.state.sales).toHaveLength(2)
  expect(client.state.drawerOpenings).toMatchObject([{ refId: id }])
})

test('a command with an unknown or a wrong field fails the type check, and is refused', async () => {
  const [{ client }] = await twoWindows()
  // @ts-expect-error: it names no lines
  await expect(client.command('sale.complete', { nonsense: 1 })).rejects.toThrow('UNKNOWN_FIELD')
  // @ts-expect-error: an id is a text
  await expect(client.command('ticket.claim', { id: 7 })).rejects.toThrow('INVALID_ID')
})

test('a device counts as alone once the server has left a sync without an answer for three seconds', async () => {
  const [, till] = await twoWindows({ otherAsks: () => new Promise(() => undefined) })
  // Not awaited, because this request never settles.
  void till.client.sync(false)
  expect(till.alone()).toBe(false)
  // Moves only the date and lets no real time pass. `useRealTimers` puts the clock back for
  // whatever runs next.
  vi.setSystemTime(Date.now() + 3_000)
  expect(till.alone()).toBe(true)
  vi.useRealTimers()
})
