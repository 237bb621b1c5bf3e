/*
 * Pins down the state that `createState` builds: its members and their order, the default rows,
 * and independence between two calls. The demo variant has to keep the same members while taking
 * its names from labels. The last test runs one series of commands on a complete shop and on one
 * that lacks several members, and expects equal results.
 */
import { expect, test } from 'vitest'
import type { State } from '../state/model.ts'
import { command, run, shop } from '../testing/shop.ts'
import { demoSeedLabels } from './demo.ts'
import { createState } from './new-shop.ts'

/**
 * The order counts too, as the joined keys are compared as one string. A new member of
 * `createState` has to be added here in its place.
 */
const MEMBERS =
  'version settings stores categories items customers staff suppliers taxes discounts promotions modifierGroups ' +
  'paymentMethods reasons voids tickets sales shifts cashMovements stockMovements documents tasks audit kitchenOrders ' +
  'receiptRequests staffDocuments staffTransfers staffSessions staffExpectedDeliveries staffConfig'

test('a new business has the basic lists with their default rows, and no lists of unused features', () => {
  const state = createState()
  expect(Object.keys(state).join(' ')).toBe(MEMBERS)
  expect(state.stores).toEqual([{ id: 'main', name: 'Main store', active: true }])
  // Comparing the JSON text also fixes the order of the fields, which `toEqual` would ignore.
  expect(JSON.stringify(state.paymentMethods[0])).toBe(
    '{"id":"cash","name":"Cash","type":"cash","active":true,"surchargePercent":0,"qrImage":""}',
  )
  expect(state.reasons).toHaveLength(26)
  expect(state.reasons[0]).toEqual({ id: 'void-entry-error', type: 'void', key: 'entry_error', name: '', active: true })
  // The position matters here: inserting a default reason before this one breaks the test, as does
  // any change to the total of 26.
  expect(state.reasons[21]?.id).toBe('cash_out-tip-payout')
  expect(createState({ labels: { 'store.defaultName': 'Toko utama', footer: 'x' } }).stores[0]?.name).toBe('Toko utama')
})

test('two new businesses share no row', () => {
  const [a, b] = [createState(), createState()]
  Object.assign(a.paymentMethods[0]!, { name: 'Tunai' })
  // `pop` changes the array in place, so a list shared between both states would have 9 entries in
  // `b` as well.
  a.settings.cashDenominations.pop()
  expect(b.paymentMethods[0]?.name).toBe('Cash')
  expect(b.settings.cashDenominations).toHaveLength(10)
})

test('the demo shop has names in the device’s language, with defaults for missing ones', () => {
  // An empty label counts as missing, so the cake gets its default name below, while the stores
  // show the upper-cased label keys.
  const labels = { ...demoSeedLabels((key) => key.toUpperCase()), 'item.cake': '' }
  const state = createState({ demo: true, labels })
  expect(state.stores.map((store) => store.name)).toEqual(['DEMO.SEED.STORE.MAIN', 'DEMO.SEED.STORE.WAREHOUSE'])
  expect(state.items.find((item) => item.id === 'cake')?.name).toBe('Gâteau maison')
  expect(Object.keys(state)).toEqual(Object.keys(createState()))
  expect(state.staff.map((member) => member.pin)).toEqual(['8062', '8062', '8062'])
})

test('an old shop gets a missing list together with the first row in it', () => {
  const line = { id: 'l', itemId: 'coffee', quantity: 2 }
  const day = [
    command('ticket.save', { id: 'table', lines: [line] }),
    command('kitchen.send', { ticketId: 'table' }),
    command('ticket.delete', { id: 'table', voidReason: { reason: 'Left' } }),
    command('sale.complete', { id: 'paid', lines: [line], payments: [{ methodId: 'cash', amount: 50_000 }] }),
    command('receipt.email', { saleId: 'paid', to: 'ana@example.com' }),
    command(
      'entity.upsert',
      { id: 'p', name: 'Noon', type: 'percent', value: 10, itemIds: ['tea'] },
      { entity: 'promotions' },
    ),
    command(
      'entity.upsert',
      { id: 'milk', name: 'Milk', options: [{ id: 'oat', name: 'Oat', price: 0 }] },
      { entity: 'modifierGroups' },
    ),
    command('entity.delete', { id: 'bar' }, { entity: 'stations' }),
  ]
  // Takes six members out of a full shop, so `older` resembles a state written before they
  // existed.
  const { kitchenOrders, voids, receiptRequests, promotions, modifierGroups, staffConfig, ...older } = shop()
  // `toEqual` ignores the order of keys, so a list that is added late, at the end of the state,
  // still matches.
  expect(run(older as State, ...day)).toEqual(run(shop(), ...day))
})
