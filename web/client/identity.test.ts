/*
 * Checks who acts on a device and what follows from it: the role, the shift for sales, the shops
 * and the pages. Each test builds a page memory and an envelope and hands them to
 * `createIdentity`. The identity keeps no copy of the acting member but reads both again on each
 * call, so a test can change `page` afterwards and ask the same identity again. The kind of
 * principal in the envelope, or `demo`, decides whether `currentStaff` counts.
 */
import { expect, test } from 'vitest'
import type { State } from '../../shared/state/model.ts'
import { command, openShift, run, shop } from '../../shared/testing/shop.ts'
import type { Envelope } from '../device/envelope.ts'
import { attachCustomer, startOrderAt } from './basket.ts'
import { createIdentity } from './identity.ts'
import { createPageMemory } from './page-memory.ts'

// `currentStaff` is `ana` in each row. Only the till and the demo take it at its word: the owner
// key needs a grant for that member first, and an account acts as its own `staffId`.
test.each<[session: string, envelope: Partial<Envelope>, actor: string]>([
  ['the owner key without a PIN', { principal: { kind: 'owner' } }, 'owner'],
  ['an account', { principal: { kind: 'staff', staffId: 'owner' } }, 'owner'],
  ['an enrolled till', { principal: { kind: 'device', deviceId: 'd', storeId: 'main' } }, 'ana'],
  ['the demo', { demo: true }, 'ana'],
])('actor() returns the right staff member for %s', (_session, more, actor) => {
  const page = Object.assign(createPageMemory(), { currentStaff: 'ana' })
  const envelope = () => ({ version: 1, state: shop(), outbox: [], deviceId: 'd', ...more }) as Envelope
  expect(
    createIdentity({
      page,
      envelope,
      ...inApp,
    }).actor(),
  ).toBe(actor)
})

/**
 * The demo has no principal, so `actor()` is simply `currentStaff`, without a grant or an enrolled
 * device.
 */
const identityAt = (deviceId: string, state: State, currentStaff: string) =>
  createIdentity({
    page: Object.assign(createPageMemory(), { currentStaff }),
    // `deviceId` is what ties a shift to this till: `currentShift` passes it on together with the
    // actor.
    envelope: () => ({ version: 1, state, outbox: [], deviceId, demo: true }),
    ...inApp,
  })

test('a manager’s sales go into the shift of this till, also if another till opened one first', () => {
  const openAt = (deviceId: string, staffId: string) =>
    command('shift.open', { id: `at-${deviceId}`, staffId }, { deviceId })
  // The order matters: `till-1` opens first, so a lookup that took the first open shift would give
  // `till-2` the wrong one.
  const state = run(shop(), openAt('till-1', 'ana'), openAt('till-2', 'owner'))
  const shifts = ['till-1', 'till-2', 'office'].map((till) => identityAt(till, state, 'owner').currentShift()?.id)
  // `office` has opened no shift, so the manager gets the first open one there.
  expect(shifts).toEqual(['at-till-1', 'at-till-2', 'at-till-1'])
})

test('a manager’s sales go into the shift that sells at this till, also if a phone opened it', () => {
  // `deviceId` is the device that opens the shift, and `staffId` the member it belongs to. Here
  // the two point to different places.
  const open = (id: string, staffId: string, deviceId: string) =>
    command('shift.open', { id, staffId }, { deviceId, actor: 'owner' })
  const payments = [{ methodId: 'cash', amount: 25_000 }]
  const sale = { lines: [{ itemId: 'coffee', quantity: 1 }], payments, shiftId: 'of-ana' }
  // No shift was opened on `till-2`. Only the sale made there, booked in `of-ana`, links that till
  // to the shift. The owner's own shift is open on `till-1` and must not win.
  const state = run(
    shop(),
    open('of-owner', 'owner', 'till-1'),
    open('of-ana', 'ana', 'phone'),
    ...['phone', 'till-2'].map((deviceId) => command('sale.complete', sale, { deviceId, actor: 'ana' })),
  )
  expect(identityAt('till-2', state, 'owner').currentShift()?.id).toBe('of-ana')
})

/**
 * Defined below its first uses, which works because they are inside functions that run after the
 * module has loaded. A use at the top level above this line would throw.
 */
const inApp = { host: 'app' as const, preferences: undefined, hasScreen: () => true, showsAllSurfaces: () => false }

// The shift is open on `till-1` in each row, and `ana` is the one who sells. Its id stays `of-mia`
// even in the row where it belongs to `ana`.
test.each([
  ['a colleague’s shift on the same till', {}, 'till-1', 'of-mia'],
  ['their own shift on another till if this one has none', { staffId: 'ana' }, 'till-2', 'of-mia'],
  ['no colleague’s shift on another till', {}, 'till-2', undefined],
  ['no colleague’s shift if shifts are personal', { personalShifts: true }, 'till-1', undefined],
  ['no colleague’s shift if shifts are required', { requireShift: true }, 'till-1', undefined],
])('a cashier’s sales go into %s', (_, more, deviceId, expected) => {
  // Splits the row: `staffId` says whose shift it is, `mia` by default, and the rest are settings
  // of the shop. `requireShift` is false unless the row sets it, since the row is spread last.
  const { staffId = 'mia', ...settings } = { requireShift: false, ...more } as { staffId?: string }
  const shifts = [openShift('of-mia', { staffId, deviceId: 'till-1' })]
  const state = shop({ settings: { ...shop().settings, ...settings }, shifts })
  expect(identityAt(deviceId, state, 'ana').currentShift()?.id).toBe(expected)
})

test.each(['deleted', 'closed'])('another store is opened if the active one is %s', (how) => {
  const page = Object.assign(createPageMemory(), { activeStore: 'gone' })
  const [main] = shop().stores
  // The closed store comes first, so taking the first store without looking at `active` would fail
  // the test.
  const stores = how === 'closed' ? [{ id: 'gone', name: 'Gone', active: false }, main] : [main]
  const envelope = () => ({ version: 1, state: { ...shop(), stores }, outbox: [], deviceId: 'd' }) as Envelope
  createIdentity({
    page,
    envelope,
    ...inApp,
  }).applyBoundStore()
  // `applyBoundStore` returns nothing; its result is the changed `activeStore` in the page memory.
  expect(page.activeStore).toBe('main')
})

test('a shared device of the owner needs a PIN, and gives members only their own role', () => {
  const page = Object.assign(createPageMemory(), { currentStaff: 'ana' })
  const principal = { kind: 'owner' } as const
  // With `shared`, even the owner's key asks for a PIN. Without it, the device would never be
  // locked.
  const envelope = () => ({ version: 1, state: shop(), outbox: [], deviceId: 'd', principal, shared: true }) as Envelope
  const identity = createIdentity({
    page,
    envelope,
    ...inApp,
  })
  const seen = (staffId: string) => {
    // Both values have to change together: a grant counts only if its `staffId` is the current
    // member. Otherwise `actor()` falls back to the owner.
    Object.assign(page, { currentStaff: staffId, currentGrant: { staffId, grant: 'signed' } })
    return [identity.locked(), identity.role(), identity.mayDisconnect()]
  }
  // Has to come before the first call of `seen`, which leaves a grant in `page` and so unlocks the
  // device.
  expect(identity.locked()).toBe(true)
  expect(seen('ana')).toEqual([false, 'cashier', false])
  expect(seen('owner')).toEqual([false, 'owner', true])
  // Just removed from the team.
  expect(seen('gone')).toEqual([false, '', false])
})

// The till itself is bound to `main`, but the figures follow the member: `mila` manages `main`
// alone, so `ubud` is refused although the workspace has it.
test('in the office of a till, managers are offered the figures of their own stores only', () => {
  const stores = ['main', 'ubud'].map((id) => ({ id, name: id }))
  const state = shop({ stores, staff: [{ id: 'mila', name: 'Mila', role: 'manager', storeIds: ['main'] }] })
  const principal = { kind: 'device', deviceId: 'd', storeId: 'main' } as const
  const { figuresAllowed } = createIdentity({
    page: Object.assign(createPageMemory(), { currentStaff: 'mila' }),
    envelope: () => ({ version: 1, state, outbox: [], deviceId: 'd', principal }),
    ...inApp,
  })
  expect(['main', 'ubud'].map(figuresAllowed)).toEqual([true, false])
})

// In the console the role's home page is used. In the app the default is `pos`, except for the
// role `stock`, which gets its own page.
test.each([
  ['console', 'owner', 'dashboard'],
  ['app', 'owner', 'pos'],
  ['app', 'stock', 'staff-activity'],
] as const)('in the %s, the role “%s” falls back to the page “%s”', (host, role, expected) => {
  const state = shop({ staff: [{ id: 'mila', name: 'Mila', role }] })
  // `host` is given after `inApp` is spread, so the row's value replaces `app`.
  const { fallbackView } = createIdentity({
    page: Object.assign(createPageMemory(), { currentStaff: 'mila' }),
    envelope: () => ({ version: 1, state, outbox: [], deviceId: 'd', demo: true }),
    ...inApp,
    host,
  })
  expect(fallbackView()).toBe(expected)
})

// With no line in the basket and no saved ticket or order, only the place is cleared. A full reset
// would lose the customer too.
test('an order without any dish leaves its table if another store is chosen, and keeps its customer', () => {
  const page = createPageMemory()
  startOrderAt(page, 'Table 3', { tableId: 't3', covers: 2 })
  attachCustomer(page, 'rina')
  // The envelope may be null here, because choosing a store works on the page memory and the
  // stored note alone.
  createIdentity({ page, envelope: () => null, ...inApp }).chooseStore('ubud')
  expect(page).toMatchObject({ activeStore: 'ubud', pendingTicketName: '', basketExt: null, customerId: 'rina' })
})
