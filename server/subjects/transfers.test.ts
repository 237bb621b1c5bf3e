/*
 * Checks who may ask for, approve, cancel, ship and receive stock that moves between stores, and
 * who may read the quantities asked for. One test signs managers in with accounts in browsers, and
 * the other two use a till, where a grant proves which member is acting. Requests and shipments
 * are set up first, since the later steps refer to them by id.
 */
import { expect, test } from 'vitest'
import { command } from '../../shared/testing/shop.ts'
import { staffCommand, stockRoom } from '../../shared/testing/stock-room.ts'
import { openTill, PASSWORD, PIN } from '../testing.ts'

test('only a manager with a valid grant can read the requested quantities of a transfer', async () => {
  const { stores, staff, items } = stockRoom()
  const { till, owner, browser, push, grant } = await openTill({ stores, staff, items })
  const lines = [{ itemId: 'beer', quantity: 12 }]
  const asked = staffCommand('ana', 'staff.transfer.request', {
    id: 't',
    storeId: 'main',
    sourceStoreId: 'ubud',
    lines,
  })
  expect(await push({ ...asked, grant, deviceId: 'till-1' })).toEqual([200])

  const [, mia] = await till('POST /api/staff/grant', { staffId: 'mia', pin: PIN, deviceId: 'till-1' })
  const review = (more: object, ask = till) =>
    ask('POST /api/staff/transfer-review', { id: 't', deviceId: 'till-1', ...more })
  // The request named no variant, and the answer says so with null.
  expect(await review({ staffId: 'mia', grant: mia.grant })).toEqual([
    200,
    { requestedLines: [{ itemId: 'beer', variantId: null, quantity: 12 }] },
  ])
  // Three near misses: Ana's own valid grant without a manager's role, Mia's id with Ana's grant,
  // and Mia's id without a grant.
  for (const more of [{ staffId: 'ana', grant }, { staffId: 'mia', grant }, { staffId: 'mia' }]) {
    expect(await review(more)).toMatchObject([403, { code: 'STAFF_MANAGER_REQUIRED' }])
  }
  // A browser without a session is stopped with 401 before the manager check, which would answer
  // 403.
  expect((await review({ staffId: 'mia', grant: mia.grant }, browser()))[0]).toBe(401)
  // The grant ends when the PIN changes.
  const pin = command('entity.upsert', { id: 'mia', pinHash: 'a'.repeat(64) }, { entity: 'staff' })
  await owner('POST /api/commands', { commands: [pin] })
  expect((await review({ staffId: 'mia', grant: mia.grant }))[0]).toBe(403)
})

test.each(['approve', 'cancel'])(
  'both stores of a transfer request can %s it, but no other store can',
  async (step) => {
    const { stores, items } = stockRoom()
    // Each store has one manager, and Canggu takes no part in the transfers.
    const members = { main: 'mia', ubud: 'noa', canggu: 'eka' }
    const staff = Object.entries(members).map(([storeId, id]) => ({
      id,
      name: id,
      role: 'manager',
      active: true,
      storeIds: [storeId],
    }))
    const { owner, browser } = await openTill({ stores: [...stores, { id: 'canggu', name: 'Canggu' }], staff, items })
    const as = async (id: string) => {
      await owner('POST /api/accounts/password', { staffId: id, password: PASSWORD })
      const office = browser()
      await office('POST /api/session/account', { account: id, password: PASSWORD, deviceId: id })
      return async (type: string, data: object) => {
        const commands = [{ ...staffCommand(id, type, { ...data }), deviceId: id }]
        // An accepted command has no code, so undefined means success in the checks below.
        return (await office('POST /api/commands', { commands }))[1].code
      }
    }
    const [main, ubud, canggu] = [await as('mia'), await as('noa'), await as('eka')]
    const lines = [{ itemId: 'beer', quantity: 2 }]
    // A request can't be decided twice, so the sending and the receiving store get one each.
    for (const id of ['one', 'two']) {
      const wish = { id, storeId: 'main', sourceStoreId: 'ubud', lines }
      expect(await main('staff.transfer.request', wish)).toBeUndefined()
    }
    // The refusal leaves the request as it was, so Ubud can decide on the same one next.
    expect(await canggu(`staff.transfer.${step}`, { id: 'one' })).toBe('STAFF_STORE_DENIED')
    expect(await ubud(`staff.transfer.${step}`, { id: 'one' })).toBeUndefined()
    expect(await main(`staff.transfer.${step}`, { id: 'two' })).toBeUndefined()
    // A cancelled transfer has nothing left to ship.
    if (step === 'cancel') return
    // Main is the receiving store. Naming Ubud as storeId doesn't help, because the store of the
    // signed-in manager counts. Ubud's manager gets past that check and fails only on stock.
    expect(await main('staff.transfer.ship', { id: 'one', storeId: 'ubud', lines })).toBe('STAFF_STORE_DENIED')
    // The shop has no stock.
    expect(await ubud('staff.transfer.ship', { id: 'one', storeId: 'ubud', lines })).toBe('INSUFFICIENT_STOCK')
  },
)

test('a manager can request a transfer to another store, and receive one, at a till', async () => {
  const { stores, items } = stockRoom()
  const mia = { id: 'mia', name: 'Mia', role: 'manager', active: true, storeIds: ['main'] }
  const { till, owner, push } = await openTill({ stores, staff: [mia], items })
  const [, { grant }] = await till('POST /api/staff/grant', { staffId: 'mia', pin: PIN, deviceId: 'till-1' })
  const signed = { actor: 'mia', grant: String(grant) }
  const lines = [{ itemId: 'beer', quantity: 2 }]
  // Mia's store is the source here, and the goods go to Ubud, which isn't one of her stores.
  const restocking = { id: 't', storeId: 'ubud', sourceStoreId: 'main', lines, origin: 'replenish' }
  expect(await push(command('staff.transfer.request', restocking, signed))).toEqual([200])

  const shipment = { id: 's', type: 'transfer_shipment', storeId: 'depot', toStoreId: 'main', lines }
  const stock = { itemId: 'beer', storeId: 'depot', quantity: 2, reason: 'Delivery' }
  // The depot gets its 2 beers first, so that the shipment of 2 has stock to take.
  const sent = [command('stock.adjust', stock), command('document.save', { ...shipment, status: 'sent' })]
  expect(await owner('POST /api/commands', { commands: sent })).toMatchObject([200, { rejected: [] }])
  // Mia may receive this shipment because it goes to main, her own store.
  expect(await push(command('document.update', { ...shipment, status: 'received' }, signed))).toEqual([200])
})
