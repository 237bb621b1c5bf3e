/*
 * Checks that a till still gets a receipt prefix when the short ones run out, and that the time of
 * its last use outlasts a restart. The second test restarts before it reads the fleet, so that the
 * answer must come from stored records.
 */
import { expect, test } from 'vitest'
import { DAY_MS } from '../../shared/core/time.ts'
import { NOON } from '../../shared/testing/shop.ts'
import { RECEIPT_PREFIX } from '../../shared/wire/receipt-prefix.ts'
import { coffeeSale, openTill } from '../testing.ts'
import { ensurePrefix } from './devices.ts'

test('a new till gets a longer receipt prefix if all short ones are taken', () => {
  // The map is empty, so the till has no prefix yet, but `has` reports every one under four
  // characters as taken. The search ends only once it tries longer ones.
  const prefixes = Object.assign(new Map<string, string>(), { has: (prefix: string) => prefix.length < 4 })
  expect(ensurePrefix({ prefixes, record: () => undefined }, 'till-9')).toMatch(RECEIPT_PREFIX)
})

test('the owner sees when a till was last used, also if the server has restarted since', async () => {
  const { clock, grant, owner, push, restart, till } = await openTill()
  const fleet = async () => (await owner('GET /api/fleet'))[1].devices
  restart()
  expect(await fleet()).toMatchObject([{ lastSeenAt: NOON, stale: false }])
  clock.now += DAY_MS
  const at = new Date(clock.now).toISOString()
  expect(await push(coffeeSale({ deviceId: 'till-1', grant, at }))).toEqual([200])
  restart()
  expect(await fleet()).toMatchObject([{ lastSeenAt: at, stale: false }])
  clock.now += 4 * DAY_MS
  // Four days without use exceed the limit of three.
  expect(await fleet()).toMatchObject([{ lastSeenAt: at, stale: true }])
  // A kitchen screen only asks for news.
  await till('GET /api/bootstrap')
  restart()
  expect(await fleet()).toMatchObject([{ lastSeenAt: new Date(clock.now).toISOString(), stale: false }])
})
