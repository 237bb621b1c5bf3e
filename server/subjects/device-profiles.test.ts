import { expect, test } from 'vitest'
import type { PlainObject } from '../../shared/core/validate.ts'
import type { State } from '../../shared/state/model.ts'
import { command } from '../../shared/testing/shop.ts'
import { coffee, office, PIN } from '../testing.ts'

const MINUTE = 60_000

test('a device joins as what its code says, and sells nothing there', async () => {
  const { owner, browser } = await office()
  const [, { code }] = await owner('POST /api/devices/enroll-code', { storeId: 'main' })
  // Chosen once the code was on the screen.
  const [, again] = await owner('POST /api/devices/enroll-code', { storeId: 'main', code, profile: 'waiter' })
  expect(again.code).toBe(code)
  const phone = browser()
  const [, { token }] = await phone('POST /api/devices/enroll', { code, deviceId: 'phone', name: 'Phone' })
  await phone('POST /api/session', { token })
  const [, { grant }] = await phone('POST /api/staff/grant', { staffId: 'ana', pin: PIN, deviceId: 'phone' })
  expect((await phone('GET /api/bootstrap'))[1].principal).toMatchObject({ kind: 'device', profile: 'waiter' })
  const more = { actor: 'ana', deviceId: 'phone', grant: String(grant) }
  const order = command('ticket.save', { name: 'Table 1', lines: [{ itemId: 'coffee', quantity: 1 }] }, more)
  const [, { rejected }] = await phone('POST /api/commands', { commands: [order, coffee(more)] })
  expect(rejected).toMatchObject([{ code: 'DEVICE_PROFILE_FORBIDDEN' }])
})

test('a till that becomes a waiter’s phone first ends what is under way on it', async () => {
  const { owner, till, grant, clock, mia } = await office()
  const at = () => new Date(clock.now).toISOString()
  const sell = async () => (await till('POST /api/commands', { commands: [coffee({ grant, at: at() })] }))[1].rejected
  const self = async () => {
    const [, { principal, state }] = await till('GET /api/bootstrap')
    return { ...(principal as PlainObject), sales: (state as State).sales.length }
  }
  const change = { deviceId: 'till-1', profile: 'waiter' }
  // Mia runs the other shop.
  expect((await mia('POST /api/devices/profile', change))[0]).toBe(404)
  expect(await owner('POST /api/devices/profile', { ...change, profile: 'tablet' })).toMatchObject([400, {}])
  expect((await owner('POST /api/devices/profile', change))[0]).toBe(200)

  // Two days without a network: what was sold there counts.
  clock.now += 2_880 * MINUTE
  expect(await sell()).toEqual([])
  expect(await self()).toMatchObject({ nextProfile: 'waiter', sales: 1 })
  const late = coffee({ grant, at: at() })
  clock.now += MINUTE
  await till('POST /api/devices/profile/ready')
  expect(await self()).toMatchObject({ profile: 'waiter', sales: 0 })
  clock.now += MINUTE
  expect((await till('POST /api/commands', { commands: [late] }))[1].rejected).toEqual([])
  expect(await sell()).toMatchObject([{ code: 'DEVICE_PROFILE_FORBIDDEN' }])
})
