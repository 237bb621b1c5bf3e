/*
 * Checks the names that tills get on enrolling, and the list shown to an owner who names a till
 * that doesn't exist.
 */
import { expect, test } from 'vitest'
import { coffeeSale, openTill } from '../testing.ts'

test('tills get different names, and revoking an unknown name lists when each till was last used', async () => {
  const { owner, push, grant, revoke, shop } = await openTill({
    staff: [{ id: 'ana', name: 'Ana', role: 'cashier', active: true }],
  })
  expect(await push({ ...coffeeSale(), grant })).toEqual([200])
  // till-2 enrols twice and stays "bar 2", because its own name doesn't count as taken. Letter
  // case is ignored, so "Bar" blocks "bar".
  for (const deviceId of ['till-2', 'till-3', 'till-2']) {
    await owner('POST /api/devices/enroll', { deviceId, name: 'bar', storeId: 'main' })
  }
  expect([...shop().devices.values()].map(({ name }) => name)).toEqual(['Bar', 'bar 2', 'bar 3'])
  expect(() => revoke('Floor')).toThrow('Bar (till-1): last used 2 Mar 2026, 12:00, by Ana')
  expect(() => revoke('Floor')).toThrow('bar 2 (till-2): not used lately')
})
