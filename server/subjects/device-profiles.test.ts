/*
 * Drives the shop's routes as owner, till and phone to check how a device gets its profile, when a
 * change of it takes effect, and what a waiter's phone may read and save. Each test starts with
 * its own `openOffice` call, and its steps build on each other. The clock only moves forward, and
 * a bootstrap call both reads the state and tells the device its profile, which limits the time
 * left for a former one.
 */
import { expect, test } from 'vitest'
import type { PlainObject } from '../../shared/core/validate.ts'
import type { State } from '../../shared/state/model.ts'
import { command } from '../../shared/testing/shop.ts'
import { coffeeSale, openOffice, PIN } from '../testing.ts'

const MINUTE = 60_000

test('a device that joins with a waiter’s code can save orders, but can’t complete sales', async () => {
  const { owner, browser } = await openOffice()
  const [, { code }] = await owner('POST /api/devices/enroll-code', { storeId: 'main' })
  // The profile is changed while the code is shown.
  const [, again] = await owner('POST /api/devices/enroll-code', { storeId: 'main', code, profile: 'waiter' })
  // An unused code that is sent again before it expires stays valid and keeps its first expiry. So
  // the phone joins with the code of the first answer, but gets the profile of the second request.
  expect(again.code).toBe(code)
  const phone = browser()
  const [, { token }] = await phone('POST /api/devices/enroll', { code, deviceId: 'phone', name: 'Phone' })
  await phone('POST /api/session', { token })
  const [, { grant }] = await phone('POST /api/staff/grant', { staffId: 'ana', pin: PIN, deviceId: 'phone' })
  expect((await phone('GET /api/bootstrap'))[1].principal).toMatchObject({ kind: 'device', profile: 'waiter' })
  const more = { actor: 'ana', deviceId: 'phone', grant: String(grant) }
  const order = command('ticket.save', { name: 'Table 1', lines: [{ itemId: 'coffee', quantity: 1 }] }, more)
  const [, { rejected }] = await phone('POST /api/commands', { commands: [order, coffeeSale(more)] })
  // The match also compares the length of the list, so exactly one of the two commands is refused,
  // and the order in the same batch goes through.
  expect(rejected).toMatchObject([{ code: 'DEVICE_PROFILE_FORBIDDEN' }])
})

test('a till that becomes a waiter’s phone can still finish its payment and send earlier sales', async () => {
  const { owner, till, grant, clock, mia } = await openOffice()
  const at = () => new Date(clock.now).toISOString()
  const sell = async () =>
    (await till('POST /api/commands', { commands: [coffeeSale({ grant, at: at() })] }))[1].rejected
  // More than a read: the first call after a change sets the end of the former profile to ten
  // minutes ahead. Calling it earlier would shift every limit below.
  const self = async () => {
    const [, { principal, state }] = await till('GET /api/bootstrap')
    return { ...(principal as PlainObject), sales: (state as State).sales.length }
  }
  const change = { deviceId: 'till-1', profile: 'waiter' }
  // Mia runs the other shop.
  expect((await mia('POST /api/devices/profile', change))[0]).toBe(404)
  expect(await owner('POST /api/devices/profile', { ...change, profile: 'tablet' })).toMatchObject([400, {}])
  expect((await owner('POST /api/devices/profile', change))[0]).toBe(200)

  // Sales of two offline days still count.
  clock.now += 2_880 * MINUTE
  // The till hasn't asked for its state since the change, so its former profile has no end yet,
  // and a sale dated two days later still passes.
  expect(await sell()).toEqual([])
  expect(await self()).toMatchObject({ profile: 'waiter', sales: 0 })
  // A guest may be paying by QR code at the moment.
  const asksProvider = async () => (await till('GET /api/payments/exceptions'))[0]
  clock.now += 5 * MINUTE
  // Five of the ten minutes have passed, so both profiles are active.
  expect([await asksProvider(), await sell()]).toEqual([200, []])
  const late = coffeeSale({ grant, at: at() })
  clock.now += 6 * MINUTE
  // Eleven minutes after the till learned of the change, its open payments are over. The sale
  // `late` still passes, because it is judged by its own date, minute five.
  expect(await asksProvider()).toBe(403)
  expect((await till('POST /api/commands', { commands: [late] }))[1].rejected).toEqual([])
  expect(await sell()).toMatchObject([{ code: 'DEVICE_PROFILE_FORBIDDEN' }])
  // After a week, an earlier date no longer helps.
  clock.now += 8 * 1_440 * MINUTE
  // Has the same date as `late`, which was accepted. Only the time since the former profile ended
  // differs: eight days and a minute, over the limit of seven days.
  const datedBack = coffeeSale({ grant, at: late.at })
  const [, { rejected }] = await till('POST /api/commands', { commands: [datedBack] })
  expect(rejected).toMatchObject([{ code: 'DEVICE_PROFILE_FORBIDDEN' }])
})

test('a setup code sets the profile of its device, and can’t replace another device in use', async () => {
  const { owner, till, browser, clock, revoke, shop } = await openOffice()
  const joins = async (deviceId: string, profile: string, device = browser()) => {
    const [, { code }] = await owner('POST /api/devices/enroll-code', { storeId: 'main', profile })
    // The till is used after the code was made.
    clock.now += MINUTE
    await till('GET /api/bootstrap')
    const [, answer] = await device('POST /api/devices/enroll', { code, deviceId, storeId: 'main' })
    // A refusal carries an error code, while a successful answer has none, so the profile is then
    // read from the stored device.
    return answer.code ?? shop().devices.get(deviceId)?.profile
  }
  expect(await joins('phone', 'kitchen')).toBe('kitchen')
  // The first attempt already fails because the profiles differ. The second matches in shop and
  // profile, and is refused only because the till was used after the code was made.
  expect([await joins('till-1', 'kitchen'), await joins('till-1', 'till')]).toEqual(
    Array(2).fill('ENROLL_CODE_DEVICE_TAKEN'),
  )
  // Allowed on that till itself, and after it was revoked.
  expect(await joins('till-1', 'kitchen', till)).toBe('kitchen')
  revoke('till-1')
  expect(await joins('till-1', 'waiter')).toBe('waiter')
})

test('a waiter’s phone gets the customers of open tickets, and others only after a search by name', async () => {
  const customers = ['Budi', 'Rina', 'Sari'].map((name) => ({ id: name.toLowerCase(), name, active: true }))
  const { owner, browser, grant } = await openOffice({ customers } as Partial<State>)
  const lines = [{ id: 'l1', itemId: 'coffee', quantity: 1 }]
  const table = command('ticket.save', { id: 't1', name: 'Table 1', customerId: 'budi', lines }, { actor: 'owner' })
  expect((await owner('POST /api/commands', { commands: [table] }))[0]).toBe(200)
  const [, { code }] = await owner('POST /api/devices/enroll-code', { storeId: 'main', profile: 'waiter' })
  const phone = browser()
  const [, { token }] = await phone('POST /api/devices/enroll', { code, deviceId: 'phone' })
  await phone('POST /api/session', { token })
  const known = async () => ((await phone('GET /api/bootstrap'))[1].state as State).customers.map(({ name }) => name)
  const seek = async (text: string, own: unknown) => (await phone('POST /api/customers/seek', { text, grant: own }))[0]
  // This grant comes from `openOffice` and not from a sign-in on the phone, so the search is
  // refused.
  expect([await known(), await seek('rina', grant)]).toEqual([['Budi'], 403])
  const [, signed] = await phone('POST /api/staff/grant', { staffId: 'ana', pin: PIN, deviceId: 'phone' })
  await seek('r', signed.grant)
  // One letter is too little to reveal anybody, though it occurs in both other names. Three
  // letters add Rina, who then stays in the phone's state, while Sari remains unknown to it.
  expect(await known()).toEqual(['Budi'])
  await seek('rin', signed.grant)
  expect(await known()).toEqual(['Budi', 'Rina'])
})
