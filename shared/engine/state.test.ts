/*
 * Pins the shape of a new state and what copies of it may share. Several checks compare joined
 * keys or JSON text instead of objects, because there the order of members counts as well. The
 * last test runs one day of commands on a full state and on one with members removed, and expects
 * equal results.
 */
import { expect, test } from 'vitest'
import { cloneState, HISTORY_COLLECTIONS } from '../state/copies.ts'
import type { State } from '../state/model.ts'
import { command, deepFreeze, run, shop } from '../testing/shop.ts'
import { createState } from './state.ts'

/**
 * Compared as one string, so an added, missing or moved member fails the test.
 */
const MEMBERS =
  'version settings stores categories items customers staff suppliers taxes discounts promotions modifierGroups ' +
  'paymentMethods reasons voids tickets sales shifts cashMovements stockMovements documents tasks audit kitchenOrders ' +
  'receiptRequests staffDocuments staffTransfers staffSessions staffExpectedDeliveries staffConfig'

test('a new business holds what every reader expects, and nothing of a feature it never used', () => {
  const state = createState()
  expect(Object.keys(state).join(' ')).toBe(MEMBERS)
  expect(state.stores).toEqual([{ id: 'main', name: 'Main store', active: true }])
  // As text, this also fixes the order of the fields, which `toEqual` would ignore.
  expect(JSON.stringify(state.paymentMethods[0])).toBe(
    '{"id":"cash","name":"Cash","type":"cash","active":true,"surchargePercent":0,"qrImage":""}',
  )
  expect(state.reasons).toHaveLength(26)
  // The id joins type and key with a hyphen, and the underscore of the key becomes a hyphen too.
  // The type keeps its own, as 'cash_out-tip-payout' shows.
  expect(state.reasons[0]).toEqual({ id: 'void-entry-error', type: 'void', key: 'entry_error', name: '', active: true })
  expect(state.reasons[21]?.id).toBe('cash_out-tip-payout')
  expect(createState({ labels: { 'store.defaultName': 'Toko utama', footer: 'x' } }).stores[0]?.name).toBe('Toko utama')
})

test('two new businesses share no row', () => {
  const [one, other] = [createState(), createState()]
  // Changes a row and a nested list in place; defaults shared between calls would show the new
  // name and nine denominations in the other state.
  Object.assign(one.paymentMethods[0]!, { name: 'Tunai' })
  one.settings.cashDenominations.pop()
  expect(other.paymentMethods[0]?.name).toBe('Cash')
  expect(other.settings.cashDenominations).toHaveLength(10)
})

test('a copy shares the history and nothing else, in the order of the state', () => {
  expect(HISTORY_COLLECTIONS.join(' ')).toBe(
    'sales stockMovements audit ticketPayments paymentCorrections tips paymentProofs saleCustomers',
  )
  const sale = { lines: [{ itemId: 'tea', quantity: 1 }], payments: [{ methodId: 'cash', amount: 15_000 }] }
  const { version, ...rest } = run(shop(), command('sale.complete', sale))
  // An unknown member goes first and `version` last, so the copy must follow the order of the
  // given state and keep members it does not know. Freezing makes a write to the source throw.
  const state = deepFreeze({ plugin: { kept: true }, ...rest, version } as State)
  const copy = cloneState(state)
  expect(JSON.stringify(copy)).toBe(JSON.stringify(state))
  // The list is new but its rows are the same objects: a row appended to the copy does not reach
  // the original. Rows of `items` are copied, since they can change.
  expect(copy.sales).not.toBe(state.sales)
  expect(copy.sales[0]).toBe(state.sales[0])
  expect(copy.items[0]).not.toBe(state.items[0])
  // Copying must not create a history list that the state does not have yet.
  expect(copy).not.toHaveProperty('tips')
})

test('a shop from before a list was kept works on, and gets the list with its first row', () => {
  const line = { id: 'l', itemId: 'coffee', quantity: 2 }
  // These steps send to the kitchen, void, request a receipt and save a promotion and a modifier
  // group, which calls on lists that `older` lacks.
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
  // The named members are picked out only to leave them off `older`. `toEqual` ignores member
  // order, so a list created late may stand at the end.
  const { kitchenOrders, voids, receiptRequests, promotions, modifierGroups, staffConfig, ...older } = shop()
  expect(run(older as State, ...day)).toEqual(run(shop(), ...day))
})
