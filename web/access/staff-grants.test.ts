/*
 * Tests PIN sign-in on a till, online and offline, together with the lock after wrong PINs and the
 * renewal and removal of grants. `till` joins the real grant, lockout and hashing code to a fake
 * client, clock, storage and server. Tests steer it through `world`: `now` and `online` set the
 * conditions, `answer` is the server's reply, and `asked` and `notices` record what happened.
 * `outcome` turns an attempt into one string, so that grants and error messages can be compared
 * alike. State lives in one till, so the order of steps within a test matters.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { rightsVersion } from '../../shared/schemas/role-rights.ts'
import { shop } from '../../shared/testing/shop.ts'
import type { Client, SubmitHandler } from '../client/client.ts'
import type { PageMemory } from '../client/page-memory.ts'
import { type StaffGrant, setActiveStore } from '../client/signed-in.ts'
import { clockBanner } from '../device/clock.ts'
import type { Envelope } from '../device/envelope.ts'
import { codeOf } from '../device/failure.ts'
import { hashPin, openGrant, type PinHash, sealGrant, verifyPin } from '../device/pin-crypto.ts'
import { fakeForm } from '../ui/fake-form.ts'
import { createPinLockout } from './pin-lockout.ts'
import { createStaffGrants } from './staff-grants.ts'
import { createStaffLogin } from './staff-login.ts'

const PIN = '1234'
const HOUR = 3_600_000
/**
 * Filled before the first test, since hashing is asynchronous. `till` must be called inside a
 * test, because it copies the hash into its staff rows.
 */
let hash: PinHash

/** An enrolled till, and a shop server whose answer each test chooses. */
function till(fields: Partial<Envelope> = {}) {
  // Both members have the same PIN. Budi is assigned to `other` alone, which makes him the case
  // for a wrong store.
  const staff = [
    { id: 'ana', name: 'Ana', role: 'cashier', active: true, ...hash },
    { id: 'budi', name: 'Budi', role: 'cashier', active: true, ...hash, storeIds: ['other'] },
  ]
  const rows = new Map<string, string>()
  const world = {
    now: 0,
    online: true,
    asked: 0,
    notices: [] as string[],
    // The version is computed from the till's state at the time of the request, so by default a
    // grant matches the data that the till holds.
    answer: (): unknown => ({ grant: 'signed', expiresAt: HOUR, rightsVersion: rightsVersion(client.state, staff[0]) }),
  }
  const client = {
    envelope: {
      version: 1,
      state: shop({ staff }),
      shop: 'warung',
      outbox: [],
      deviceId: 'till-1',
      ...fields,
    } as Envelope,
    // A getter, so that the state follows when a test or `persist` replaces the envelope.
    get state() {
      return this.envelope.state
    },
    page: { currentGrant: null, currentStaff: '', activeStore: 'main' } as unknown as PageMemory,
    async request() {
      world.asked += 1
      return world.answer()
    },
    // Accepts only the function form of a change, and applies it to the latest envelope at once.
    async persist(change: unknown) {
      client.envelope = (change as (envelope: Envelope) => Envelope)(client.envelope)
    },
    closeModal() {},
    toast: (text: string) => void world.notices.push(text),
    errorText: String,
  }
  const storage = {
    getItem: (key: string) => rows.get(key) ?? null,
    setItem: (key: string, text: string) => void rows.set(key, text),
  }
  // Without a native bridge the lockout keeps its count in `storage`, where `wrongPins` can read
  // it.
  const bridge = { native: () => false, offers: () => false, bridgeCall: () => null }
  const grants = createStaffGrants(client, {
    watchers: () => [],
    lockout: createPinLockout({ now: () => world.now, storage, bridge, locks: undefined }),
    identity: { boundStore: () => (client.envelope.principal?.kind === 'staff' ? null : 'main') },
    online: () => world.online,
    now: () => world.now,
    clockError: () => 0,
    cancelApproval: () => void world.notices.push('approval ended'),
  })
  // Before the first wrong PIN nothing is stored, which counts as 0.
  const wrongPins = () => JSON.parse(rows.get('tobrena-pin-lockout-v1') ?? '{"failCount":0}').failCount
  return { client, world, grants, wrongPins }
}

/**
 * A sign-in that succeeds without a grant, as in the demo, gives "no grant". A failure gives its
 * message, so a test needs no separate check for rejections.
 */
const outcome = (attempt: Promise<StaffGrant | null | undefined>) =>
  attempt.then(
    (grant) => grant?.grant ?? 'no grant',
    (error: Error) => error.message,
  )
/**
 * Makes an answer that throws. With `{}` the error has no status, as if the server were out of
 * reach. With a status and code it is a refusal by the server.
 */
const fails = (facts: object) => () => {
  throw Object.assign(new Error('refused'), facts)
}

beforeEach(async () => {
  hash ??= await hashPin(PIN)
})

test('hashPin gives the known hash of a PIN, and verifyPin accepts no other PIN', async () => {
  // The salt is passed in so that the hash can be compared with a constant.
  const known = await hashPin(PIN, new Uint8Array(16))
  expect(known.pinHash).toBe('2bfa57c7ed9ba6955276bbc58ed73750673a5af2e7abfb3dbd04511b70d17dad')
  expect(await verifyPin(PIN, known)).toBe(true)
  expect(await verifyPin('4321', known)).toBe(false)
})

test('a staff grant that is stored encrypted opens only with its PIN, and only until it expires', async () => {
  // The expiry is exclusive: a grant that ends at 100 opens at 99 and no longer at 100.
  const sealed = await sealGrant(PIN, 'grant', 100)
  expect(await openGrant(PIN, sealed, 99)).toBe('grant')
  await expect(openGrant(PIN, sealed, 100)).rejects.toThrow('Sign in online again')
  await expect(openGrant('4321', sealed, 99)).rejects.toThrow('Wrong PIN or unreadable')
})

test('a staff member who signed in online can sign in offline until the grant expires', async () => {
  const { client, world, grants } = till()
  await grants.authenticateStaff('ana', PIN, () => true)
  expect(client.page.currentGrant?.grant).toBe('signed')
  expect(client.envelope).toMatchObject({ currentStaff: 'ana', sessionLanguageStaff: 'ana' })

  // Two ways of being offline: the request fails without a status although the device believes it
  // is online, and then the device knows that it is offline. The stored grant must serve in both.
  world.answer = fails({})
  expect(await outcome(grants.verifyStaffPin('ana', PIN))).toBe('signed')
  world.online = false
  expect(await outcome(grants.verifyStaffPin('ana', PIN))).toBe('signed')
  // The PIN is also checked offline, and the attempt counts: one of five is used, so 4 are left.
  expect(await outcome(grants.verifyStaffPin('ana', '4321'))).toBe(
    'Wrong PIN. 4 attempts left before a temporary lock.',
  )
  // The grant ends at exactly `HOUR`, so at this moment it has already expired.
  world.now = HOUR
  expect(await outcome(grants.verifyStaffPin('ana', PIN))).toBe('Sign in online again to renew your offline access.')
})

test('a till renews the grant of its signed-in member online, and the new one works offline', async () => {
  const { client, world, grants } = till()
  const DAY = 24 * HOUR
  world.answer = () => ({ grant: 'first.proof', expiresAt: 7 * DAY })
  await grants.authenticateStaff('ana', PIN, () => true)
  // At time 0 the grant still has its full 7 days, so no request is made and `asked` stays at 1
  // from the sign-in.
  await grants.renewGrants()
  expect(world.asked).toBe(1)
  // With 4 of the 7 days left, the grant is renewed. The answer names the old one by the part
  // before the dot, `first`, and sends just a new payload. The till joins that to the proof it
  // has: `second.proof`.
  world.now = 3 * DAY
  world.answer = () => ({ grants: [{ before: 'first', payload: 'second', expiresAt: 10 * DAY }] })
  await grants.renewGrants()
  expect(client.page.currentGrant).toMatchObject({ grant: 'second.proof', expiresAt: 10 * DAY })
  // Day 9 is after the first grant's end on day 7 and before the new one's on day 10. Signing in
  // offline therefore proves that the renewed grant was stored, not just kept on the page.
  world.now = 9 * DAY
  world.online = false
  await grants.renewGrants()
  expect([world.asked, await outcome(grants.verifyStaffPin('ana', PIN))]).toEqual([2, 'second.proof'])
})

test('a known staff member can sign in after 5 s if the server doesn’t answer', async () => {
  const { world, grants } = till()
  // Signs in once normally, so that there is a stored grant to fall back on.
  await grants.verifyStaffPin('ana', PIN)
  // Timers fire at once, so the test needn't wait. The answer below never settles, which leaves
  // the timeout as the only way to finish.
  const waits = vi.spyOn(globalThis, 'setTimeout').mockImplementation((end) => {
    end()
    return 0 as never
  })
  world.answer = () => new Promise(() => undefined)
  expect(await outcome(grants.verifyStaffPin('ana', PIN))).toBe('signed')
  expect(waits).toHaveBeenCalledWith(expect.any(Function), 5_000)
  waits.mockRestore()
})

test('only wrong PINs count towards the lock, and a locked till doesn’t ask the server', async () => {
  const { client, world, grants, wrongPins } = till()
  // These three are refused before any request: an unknown member, a PIN of 3 digits and a member
  // of another store.
  expect(await outcome(grants.verifyStaffPin('gone', PIN))).toBe('Choose a staff member.')
  expect(await outcome(grants.verifyStaffPin('ana', '123'))).toBe('Enter a PIN of 4 to 8 digits.')
  expect(await outcome(grants.verifyStaffPin('budi', PIN))).toMatch('not assigned')
  expect(world.asked).toBe(0)
  // The next three fail for reasons that say nothing about the PIN: too many requests, no
  // connection with no stored grant, and an answer without a grant. The count must stay at 0.
  world.answer = fails({ status: 429, code: 'RATE_LIMIT' })
  expect(await outcome(grants.verifyStaffPin('ana', PIN))).toBe('refused')
  world.answer = fails({})
  expect(await outcome(grants.verifyStaffPin('ana', PIN))).toMatch('The server cannot be reached.')
  world.answer = () => ({})
  expect(await outcome(grants.verifyStaffPin('ana', PIN))).toBe('The server did not authorise this staff member.')
  expect(wrongPins()).toBe(0)

  world.answer = fails({ status: 403, code: 'INVALID_PIN' })
  // Four wrong PINs are still allowed, and the fifth starts the lock of 30 s.
  for (let wrong = 1; wrong <= 4; wrong++) await outcome(grants.verifyStaffPin('ana', '4321'))
  expect(await outcome(grants.verifyStaffPin('ana', '4321'))).toMatch('try again in 30 s.')
  const { asked } = world
  // Even the right PIN is refused during the lock. Budi still hears that he isn't assigned,
  // because the store is checked before the lock.
  expect(codeOf(await grants.verifyStaffPin('ana', PIN).catch((error) => error))).toBe('PIN_LOCKED')
  expect(await outcome(grants.verifyStaffPin('budi', PIN))).toMatch('not assigned')
  expect(world.asked).toBe(asked)
  expect(client.envelope.grants).toBeUndefined()
})

test('a PIN is refused for staff who don’t work in the open store of an account’s browser', async () => {
  const { client, world, grants } = till({ principal: { kind: 'staff', staffId: 'mia' } })
  expect(await outcome(grants.verifyStaffPin('budi', PIN))).toMatch('not assigned')
  expect(world.asked).toBe(0)
  // Budi works in `other`, so the same PIN is accepted once that store is open.
  setActiveStore(client.page, 'other')
  expect(await outcome(grants.verifyStaffPin('budi', PIN))).toBe('signed')
})

test('a staff member without a PIN is told that there is none, and no wrong PIN is counted', async () => {
  const { client, world, grants, wrongPins } = till()
  const { state } = client.envelope
  const staff = [...state.staff, { id: 'new', name: 'Citra', role: 'cashier', active: true }]
  client.envelope = { ...client.envelope, state: { ...state, staff } }
  // The server gives the same code as for a wrong PIN. The till can tell the difference because
  // the other members' rows have a hash and this one has none.
  world.answer = fails({ status: 403, code: 'INVALID_PIN' })
  expect(await outcome(grants.verifyStaffPin('new', PIN))).toMatch('no PIN yet')
  expect(wrongPins()).toBe(0)
  // A till that is told nobody's PIN can't know, and leaves nobody to guess for ever.
  client.envelope = { ...client.envelope, state: { ...state, staff: staff.slice(-1) } }
  await outcome(grants.verifyStaffPin('new', PIN))
  expect(wrongPins()).toBe(1)
})

test('the demo PIN works in a demo, but not in a training session', async () => {
  const demo = till({ demo: true })
  // A demo accepts its own PIN without a server and gives no grant. The member's usual PIN is
  // wrong there.
  expect(await outcome(demo.grants.verifyStaffPin('ana', '8062'))).toBe('no grant')
  expect(await outcome(demo.grants.verifyStaffPin('ana', PIN))).toMatch('Wrong PIN.')
  expect(demo.world.asked).toBe(0)

  // A training session also has `demo` set, but its PINs are checked by the server, which refuses
  // the demo PIN here.
  const training = till({ demo: true, training: { sessionId: 's1', storeId: 'main' } })
  training.world.answer = fails({ status: 403, code: 'INVALID_PIN' })
  expect(await outcome(training.grants.verifyStaffPin('ana', '8062'))).toMatch('Wrong PIN.')
})

test('a sign-in on a device whose clock is a week ahead reports the wrong date, not expired access', async () => {
  const { world, grants } = till()
  const wrong = 'The date on this device is wrong: it shows 9 January 1970'
  // Day 8 after the epoch is 9 January 1970. A new grant that ends after one hour is already over
  // by this clock, which points to a wrong date and not to old access.
  world.now = 8 * 24 * HOUR
  expect(await outcome(grants.verifyStaffPin('ana', PIN))).toMatch(wrong)
  // Behind, it sells on.
  world.answer = () => ({ grant: 'signed', expiresAt: 22 * 24 * HOUR })
  expect(await outcome(grants.verifyStaffPin('ana', PIN))).toBe('signed')
  // The error is the device's time minus the server's. With -7 days, a device at 9 January is
  // compared with a server at 16 January. An error of 0 gives no banner.
  expect([0, -7 * 24 * HOUR].map((error) => clockBanner(error, world.now, []))).toMatchObject([
    false,
    // Whoever reads both knows which is right.
    { text: expect.stringContaining('this device is 9 January 1970, on the shop’s server 16 January 1970') },
  ])
})

test('a PIN that is confirmed after its sheet was closed signs nobody in', async () => {
  const { client, world, grants } = till()
  const form = fakeForm({ staffId: 'ana', pin: PIN })
  // Stands in for the check whether the form is still on the page. `awaited` is read when the
  // function is called, by which time it has been set.
  Object.assign(form, { ownerDocument: { contains: () => awaited } })
  let awaited = true
  let submit: SubmitHandler | null = null
  const showModal = (_title: string, _body: unknown, handler: SubmitHandler | null) => {
    submit = handler
  }
  const more = { showModal, render: () => void world.notices.push('drawn') }
  // The spread copies the envelope and state as they are now, but `page` is the same object, so a
  // sign-in would show in the checks below.
  createStaffLogin({ ...client, ...more } as unknown as Client, grants).switchStaff()
  const signed = world.answer
  // The sheet disappears while the server is answering, and the answer itself is a valid grant.
  // Nothing may follow from it: no member, no redraw and no message.
  world.answer = () => {
    awaited = false
    return signed()
  }
  await (submit as SubmitHandler | null)?.(form)
  expect([client.page.currentGrant, client.page.currentStaff, world.notices]).toEqual([null, '', []])
})

test('changing the role of the signed-in member signs them out, and deletes their stored grant', async () => {
  const { client, world, grants } = till()
  await grants.authenticateStaff('ana', PIN, () => true)
  // The rights haven't changed yet, so this call must leave the grant alone.
  await grants.revokeStaleGrants()
  expect(client.page.currentGrant).not.toBeNull()

  const { state } = client.envelope
  // The role is part of what the rights version is computed from, so the version stored with Ana's
  // grant no longer matches.
  const staff = state.staff.map((member) => ({ ...member, role: 'waiter' }))
  client.envelope = { ...client.envelope, state: { ...state, staff } }
  await grants.revokeStaleGrants()
  expect(client.page.currentGrant).toBeNull()
  expect(client.envelope.grants).toEqual({})
  // An approval in progress ends before the member is told to sign in again.
  expect(world.notices).toEqual(['approval ended', 'Your rights changed: sign in again with your PIN.'])
})

test('a grant that is newer than the data of the till is kept if the next sync fails', async () => {
  const { client, world, grants } = till()
  // The server already knows of rights that the till hasn't loaded. The version differs from the
  // till's data, but that data hasn't changed since the sign-in, so the difference is no reason to
  // sign Ana out.
  world.answer = () => ({ grant: 'signed', expiresAt: HOUR, rightsVersion: 'newer' })
  await grants.authenticateStaff('ana', PIN, () => true)
  // After a sync that failed.
  await grants.revokeStaleGrants()
  expect([client.page.currentGrant?.grant, Object.keys(client.envelope.grants ?? {})]).toEqual(['signed', ['ana']])
})
