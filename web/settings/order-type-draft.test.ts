/*
 * Checks how form values become an order type, and what a sale costs with it. Drafts start from
 * the first default type, so a case names only the fields it is about. The price test runs against
 * a state built by a real command.
 */
import { expect, test } from 'vitest'
import { DEFAULT_ORDER_TYPES, type OrderType } from '../../shared/schemas/order-types.ts'
import { command, run, shop } from '../../shared/testing/shop.ts'
import { draftRecord, previewTotal } from './order-type-draft.ts'

const [dineIn] = DEFAULT_ORDER_TYPES as [OrderType]

test.each([
  ['drops a fee without an amount', { feeName: 'Box', feeAmount: '' }, { fee: null }],
  [
    'reads a fee in whole rupiah',
    { feeName: ' Box ', feeAmount: '2000' },
    { fee: { name: 'Box', amount: 2000, pb1: true } },
  ],
  ['keeps a service charge of 0 %', { serviceChargeRate: '0' }, { serviceChargeRate: 0 }],
  ['drops the commission of a type that is no platform', { commissionPercent: '20' }, { commission: null }],
  [
    'keeps the commission of a platform, and drops its payment methods',
    { kind: 'platform', commissionPercent: '20', paymentMethodIds: ['cash'], requires: ['externalRef', 'phone'] },
    { commission: { percent: 20, fixed: 0 }, paymentMethodIds: [], requires: ['phone', 'externalRef'] },
  ],
])('draftRecord %s', (_name, values, expected) => {
  // Compares only the fields that a case lists; the others may have any value.
  expect(draftRecord(values, dineIn)).toMatchObject(expected)
})

test('a new order type needs no platform order number if it is no longer a platform', () => {
  const platform = draftRecord({ kind: 'platform', requires: ['phone', 'externalRef'] }, dineIn)
  // The platform draft has to be the base here, since externalRef is dropped only when a platform
  // becomes another kind.
  const { requires } = draftRecord({ kind: 'takeaway', requires: platform.requires }, platform)
  expect(requires).toEqual(['phone'])
})

test('the preview of an order type includes its service charge and its fee', () => {
  const state = run(shop(), command('entity.upsert', { id: 'main', serviceChargeRate: 10 }, { entity: 'stores' }))
  const totalOf = (values: object) => previewTotal(state, draftRecord({ ...values }, dineIn), 'main').total
  // The item costs 100,000, and the store's 10 % adds 10,000. Without the service charge, only the
  // fee of 2,000 is added.
  expect(totalOf({})).toBe(110_000)
  expect(totalOf({ serviceCharge: false, feeAmount: '2000' })).toBe(102_000)
})
