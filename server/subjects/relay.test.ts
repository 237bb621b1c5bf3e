/*
 * Tests how one till passes on signed commands of another, and who may name the hub of the local
 * network. A shared setup enrolls a second till, logs it in and registers its public key, then
 * returns a function that signs commands with that identity. The first test posts such commands
 * through the first till and compares refusal codes and tickets. The second compares the roster
 * before and after a till is revoked.
 */
import { expect, test } from 'vitest'
import { command } from '../../shared/testing/shop.ts'
import { commandText } from '../../shared/wire/relay-texts.ts'
import { createIdentity } from '../../web/device/relay/protocol.ts'
import { openTill, PIN } from '../testing.ts'

async function twoTills() {
  const testShop = await openTill()
  const other = testShop.browser()
  const [, { token }] = await testShop.owner('POST /api/devices/enroll', {
    deviceId: 'till-2',
    name: 'Floor',
    storeId: 'main',
  })
  await other('POST /api/session', { token })
  const [, { grant }] = await other('POST /api/staff/grant', { staffId: 'ana', pin: PIN, deviceId: 'till-2' })
  const identity = await createIdentity()
  await other('POST /api/relay/register', { publicKey: identity.publicKey })
  // Fields in `more` replace the defaults before signing, so the signature also covers a changed
  // `grant` or `at`.
  const signed = async (type: string, data: object, more = {}) => {
    const cmd = { ...command(type, { ...data }, { actor: 'ana', deviceId: 'till-2' }), grant: String(grant), ...more }
    return { command: cmd, signature: await identity.sign(commandText(cmd)), lseq: 1 }
  }
  return { ...testShop, other, signed }
}

const order = { id: 't1', name: 'Table 1', storeId: 'main', lines: [{ id: 'a', itemId: 'coffee', quantity: 1 }] }

test('a till can send the signed orders of another till, but not its sales', async () => {
  const { till, shop, signed, clock, revoke } = await twoTills()
  // `commands` stays empty, so the codes concern the carried row alone. An empty result means that
  // nothing was refused.
  const bring = async (row: object) => {
    const [, { rejected }] = await till('POST /api/commands', { commands: [], deviceId: 'till-1', carried: [row] })
    return (rejected as Array<{ code: string }>).map(({ code }) => code)
  }
  const opened = await signed('ticket.save', order)
  // Keeps the signature made for "Table 1" while the data says "Table 9", so the two no longer
  // match.
  const moved = { ...opened, command: { ...opened.command, data: { ...order, name: 'Table 9' } } }
  expect(await bring(moved)).toEqual(['CARRIED_GRANT_INVALID'])
  expect(await bring(await signed('ticket.save', order, { grant: 'x.y' }))).toEqual(['CARRIED_GRANT_INVALID'])
  expect(await bring(await signed('sale.complete', order))).toEqual(['CARRIED_TYPE_FORBIDDEN'])
  // Carrying the same order twice is no error, and the next check still finds a single ticket,
  // credited to till-2 although till-1 posted it.
  expect([await bring(opened), await bring(opened)]).toEqual([[], []])
  expect(shop().state.tickets).toMatchObject([{ id: 't1', name: 'Table 1', updatedDeviceId: 'till-2' }])
  const ids = [opened.command.id, 'unheard']
  expect(await till('POST /api/relay/known', { ids })).toMatchObject([200, { known: [opened.command.id] }])

  // The other till is lost before it has sent an order.
  const late = await signed('ticket.save', { ...order, id: 't2' })
  clock.now += 60_000
  revoke('Floor')
  const at = new Date(clock.now).toISOString()
  // Dated after the revocation, t3 is refused. The order signed before it still gets in, although
  // it arrives later.
  expect(await bring(await signed('ticket.save', { ...order, id: 't3' }, { at }))).toEqual(['CARRIED_GRANT_INVALID'])
  expect([await bring(late), shop().state.tickets.map(({ id }) => id)]).toEqual([[], ['t1', 't2']])
})

test('a cashier can’t choose the hub, and revoking a till changes the key of the local network', async () => {
  const { owner, till, other, revoke, grant } = await twoTills()
  expect(await till('POST /api/relay/register', { publicKey: 'nonsense' })).toMatchObject([
    400,
    { code: 'RELAY_KEY_INVALID' },
  ])
  const name = (body: object) => ({ hubDeviceId: 'till-1', ...body })
  expect((await till('POST /api/relay/designate', name({})))[0]).toBe(403)
  // Even a cashier's valid grant isn't enough: the same request succeeds below when the owner
  // sends it.
  expect((await till('POST /api/relay/designate', name({ staffId: 'ana', grant })))[0]).toBe(403)
  expect(await owner('POST /api/relay/designate', name({ hubDeviceId: 'gone' }))).toMatchObject([
    409,
    { code: 'RELAY_DEVICE_INVALID' },
  ])
  await owner('POST /api/relay/designate', name({}))
  const [, before] = await till('GET /api/relay/roster')
  expect(before).toMatchObject({ storeId: 'main', hubDeviceId: 'till-1', devices: [{ deviceId: 'till-2' }] })
  expect((await other('GET /api/relay/roster'))[1].key).toEqual(before.key)
  revoke('Floor')
  const [, after] = await till('GET /api/relay/roster')
  expect(after).toMatchObject({ devices: [] })
  expect(after.key).not.toEqual(before.key)
})
