/*
 * Moves the server's clock by hand through clock.now, and checks what a till may still do at that
 * time. Each test opens its own shop, so neither clock nor failed PINs carry over from one test to
 * the next.
 */
import { expect, test } from 'vitest'
import type { State } from '../shared/state/model.ts'
import { command } from '../shared/testing/shop.ts'
import { coffeeSale, openTill, PIN } from './testing.ts'

const DAY = 86_400_000
const YEAR = 365 * DAY

test('staff can sign in while the server’s clock is wrong, and after it was corrected', async () => {
  const { till, push, grant, clock } = await openTill()
  const today = clock.now
  const signIn = (pin = PIN) => till('POST /api/staff/grant', { staffId: 'ana', pin, deviceId: 'till-1' })
  // Puts a receipt into the shop while its clock is still right.
  await push(coffeeSale({ grant }))

  // Six years behind, then about 12 days (365 / 30).
  for (const behind of [6 * YEAR, YEAR / 30]) {
    clock.now = today - behind
    expect((await signIn())[1].expiresAt).toBeGreaterThan(today)
  }

  clock.now = today + YEAR
  for (let turn = 0; turn < 12; turn++) await signIn('0000')
  expect(await signIn()).toMatchObject([429, {}])
  // The lock was set a year ahead of this time. It must not outlast the correction, yet new wrong
  // PINs must lock again.
  clock.now = today
  expect(await signIn()).toMatchObject([200, {}])
  for (let turn = 0; turn < 12; turn++) await signIn('0000')
  expect(await signIn()).toMatchObject([429, {}])
})

test('a sale dated a year ahead removes no receipts from other tills, and doesn’t extend sign-ins', async () => {
  const { till, owner, push, grant, clock } = await openTill()
  await push(coffeeSale({ grant }))
  const ahead = new Date(clock.now + YEAR).toISOString()
  await owner('POST /api/commands', { commands: [coffeeSale({ at: ahead, actor: 'owner', deviceId: 'laptop' })] })
  const [, { expiresAt }] = await till('POST /api/staff/grant', { staffId: 'ana', pin: PIN, deviceId: 'till-1' })
  // Had the sale's date counted, the sign-in would run for about a year. The bound is roughly 30
  // days.
  expect(expiresAt).toBeLessThan(clock.now + YEAR / 12)
  const [, { state }] = await till('GET /api/bootstrap')
  expect((state as State).sales).toHaveLength(2)
})

test('sales from before a store was deactivated are accepted for a week', async () => {
  const { clock, grant, owner, push } = await openTill()
  const sell = () => push(coffeeSale({ grant }))
  clock.now += DAY / 24
  const at = new Date(clock.now).toISOString()
  const off = command('entity.upsert', { id: 'main', name: 'Main', active: false }, { entity: 'stores', at })
  await owner('POST /api/commands', { commands: [off] })
  // Sales from offline days before the shop was switched off.
  clock.now += 6 * DAY
  // Six days after the switch-off, a sale still passes. Two days later, on day eight, both a sale
  // and a new ticket are refused.
  expect(await sell()).toEqual([200])
  clock.now += 2 * DAY
  const order = { name: 'Table 1', lines: [{ itemId: 'coffee', quantity: 1 }] }
  const opens = command('ticket.save', order, { actor: 'ana', grant })
  expect([await sell(), await push(opens)]).toEqual(Array(2).fill([409, 'STORE_INACTIVE']))
})
