/*
 * Asks `isKnownReceipt` about one id in two states that differ only in `thirdParty`, and compares
 * both answers as a pair.
 */
import { expect, test } from 'vitest'
import type { State } from '../../shared/state/model.ts'
import { isKnownReceipt } from './known-receipt.ts'

test.each([
  ['a sale', 'sale', [true, true]],
  ['a customer’s payment', 'tab', [true, true]],
  ['a company’s payment, but not with a third-party server', 'company', [true, false]],
])('photos and messages can be added to %s', (_, id, taken) => {
  const rows = (...ids: string[]) => ids.map((rowId) => ({ id: rowId }))
  // 'tab' is in both payment lists, 'company' only in `valueReceipts`: that alone gets it refused.
  const lists = { sales: rows('sale'), accountPayments: rows('tab'), valueReceipts: rows('tab', 'company') }
  const states = [lists, { ...lists, thirdParty: true }] as unknown as State[]
  expect(states.map((state) => isKnownReceipt(state, id))).toEqual(taken)
})
