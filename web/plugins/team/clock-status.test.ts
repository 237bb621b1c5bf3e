/*
 * Checks, at three moments after one evening clock-in, which punches a member is offered and
 * whether clocking out needs a typed time.
 */
import { expect, test } from 'vitest'
import { command, run, shop } from '../../../shared/testing/shop.ts'
import { entryToEnd, memberStatus } from './clock-status.ts'

test.each([
  ['late the same evening', '2026-03-02T15:00:00.000Z', ['breakStart', 'out'], false],
  ['the next morning', '2026-03-02T23:30:00.000Z', ['breakStart', 'out', 'in'], false],
  ['the next afternoon', '2026-03-03T06:00:00.000Z', ['in', 'out'], true],
])(
  'a member who didn’t clock out in the evening can clock in again from the next morning: %s',
  (_when, now, offers, mustSay) => {
    // In Bali, eight hours ahead of UTC, this is 18:00 on 2 March. The three moments are then
    // 23:00 that day, and 07:30 and 14:00 on 3 March, so the last two fall on another day.
    const clockIn = command('staff.clock.in', { storeId: 'main' }, { actor: 'ana', at: '2026-03-02T10:00:00.000Z' })
    const state = run(shop(), clockIn)
    const standing = memberStatus(state, 'ana', Date.parse(now))
    expect(standing.offers).toEqual(offers)
    expect(entryToEnd(standing, 'out') !== null).toBe(mustSay)
    expect(entryToEnd(standing, 'in')).toBe(standing.openEntry)
    // A server that takes no time but that of the punch.
    const plain = memberStatus({ ...state, thirdParty: true }, 'ana', Date.parse(now))
    expect([plain.offers, entryToEnd(plain, 'out')]).toEqual([['breakStart', 'out'], null])
  },
)
