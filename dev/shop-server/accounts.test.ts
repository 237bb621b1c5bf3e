/*
 * Checks what sign-ins by password or owner's key may do, and when they end. The tests about Mia
 * start with `office`, where the owner sets her password before she signs in from a browser of her
 * own. Its `push` then sends one command as her and returns the error code, or `accepted` where
 * there is none.
 */
import { expect, test } from 'vitest'
import { command } from '../../shared/testing/shop.ts'
import { coffee, opened, openTill } from './testing.ts'

const PASSWORD = 'correct horse'

/** Mia reads the figures of both shops, and works as a cashier in the main one. */
async function office() {
  // `storeRoles` makes Mia a cashier in `main` although her general role is manager; the refund
  // test needs this difference.
  const staff = [
    { id: 'owner', name: 'Owner', role: 'owner', active: true },
    { id: 'ana', name: 'Ana', role: 'cashier', active: true },
    { id: 'mia', name: 'Mia', role: 'manager', active: true, storeRoles: { main: 'cashier' } },
  ]
  const stores = ['main', 'beach'].map((id) => ({ id, name: id }))
  const made = await openTill({ staff, stores })
  await made.owner('POST /api/accounts/password', { staffId: 'mia', password: PASSWORD })
  const mia = made.browser()
  await mia('POST /api/session/account', { account: 'mia', password: PASSWORD, deviceId: 'desk' })
  // `more` is spread last, so a test can replace the actor or device named by default.
  const push = async (type: string, data: object, more = {}) => {
    const commands = [command(type, { ...data }, { actor: 'mia', deviceId: 'desk', ...more })]
    const [, { code }] = await mia('POST /api/commands', { commands })
    return code ?? 'accepted'
  }
  return { ...made, mia, push }
}

test('an account’s sign-in ends with the rights it was opened with', async () => {
  const { mia, owner } = await office()
  expect(await mia('GET /api/bootstrap')).toMatchObject([200, { principal: { kind: 'staff', staffId: 'mia' } }])
  // The session is not adjusted to the new rights: the request that gave 200 before gives 401
  // after.
  const moved = command('entity.upsert', { id: 'mia', storeIds: ['beach'], storeRoles: null }, { entity: 'staff' })
  expect(await owner('POST /api/commands', { commands: [moved] })).toMatchObject([200, {}])
  expect(await mia('GET /api/bootstrap')).toMatchObject([401, { code: 'SESSION_REVOKED' }])
})

test('a refund is judged with the role that its member has in the shop of the sale', async () => {
  const { push, grant, ...made } = await office()
  const sold = coffee({ grant })
  await made.till('POST /api/commands', { commands: [sold] })
  const [sale] = made.shop().state.sales
  const refund = { saleId: sale?.id, lines: [{ lineId: 1, quantity: 1 }], reason: 'Returned' }
  expect(await push('sale.refund', refund)).toBe('APPROVAL_REQUIRED')
})

test('an account never speaks for a till', async () => {
  const { push } = await office()
  expect(await push('entity.upsert', { id: 'c', name: 'Budi' }, { entity: 'customers' })).toBe('accepted')
  // Mia signed in with the device `desk`, so a command that names `till-1` is refused.
  expect(await push('entity.upsert', { id: 'c' }, { entity: 'customers', deviceId: 'till-1' })).toBe('FORBIDDEN')
})

test('a new owner’s key ends every sign-in made with the one before', async () => {
  const { browser, key, newKey } = opened()
  const owner = browser()
  await owner('POST /api/session', { token: key })
  expect((await owner('GET /api/bootstrap'))[0]).toBe(200)
  // Nothing but the key changes between the two equal requests.
  newKey()
  expect((await owner('GET /api/bootstrap'))[0]).toBe(401)
})
