import { expect, test } from 'vitest'
import type { State } from '../shared/state/model.ts'
import { coffee, openTill, PIN } from './testing.ts'

const YEAR = 365 * 86_400_000

test('a till signs its people in by a server that lost its date, and again once that is right', async () => {
  const { till, push, grant, clock } = await openTill()
  const today = clock.now
  const signIn = (pin = PIN) => till('POST /api/staff/grant', { staffId: 'ana', pin, deviceId: 'till-1' })
  await push(coffee({ grant }))

  for (const behind of [6 * YEAR, YEAR / 30]) {
    clock.now = today - behind
    expect((await signIn())[1].expiresAt).toBeGreaterThan(today)
  }

  clock.now = today + YEAR
  for (let turn = 0; turn < 12; turn++) await signIn('0000')
  expect(await signIn()).toMatchObject([429, {}])
  clock.now = today
  expect(await signIn()).toMatchObject([200, {}])
  for (let turn = 0; turn < 12; turn++) await signIn('0000')
  expect(await signIn()).toMatchObject([429, {}])
})

test('a sale of a till that is a year ahead takes no receipts from the others, and gives nobody a year of access', async () => {
  const { till, owner, push, grant, clock } = await openTill()
  await push(coffee({ grant }))
  const ahead = new Date(clock.now + YEAR).toISOString()
  await owner('POST /api/commands', { commands: [coffee({ at: ahead, actor: 'owner', deviceId: 'laptop' })] })
  const [, { expiresAt }] = await till('POST /api/staff/grant', { staffId: 'ana', pin: PIN, deviceId: 'till-1' })
  expect(expiresAt).toBeLessThan(clock.now + YEAR / 12)
  const [, { state }] = await till('GET /api/bootstrap')
  expect((state as State).sales).toHaveLength(2)
})
