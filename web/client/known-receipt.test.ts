import { expect, test } from 'vitest'
import type { State } from '../../shared/state/model.ts'
import { isKnownReceipt } from './known-receipt.ts'

test.each([
  ['a sale', 'sale', [true, true]],
  ['a payment of a customer, also after the server copied it', 'tab', [true, true]],
  ['a payment of a company', 'company', [true, false]],
])('%s takes photos and messages at our own server, and at a third-party one', (_, id, taken) => {
  const rows = (...ids: string[]) => ids.map((rowId) => ({ id: rowId }))
  const lists = { sales: rows('sale'), accountPayments: rows('tab'), valueReceipts: rows('tab', 'company') }
  const states = [lists, { ...lists, thirdParty: true }] as unknown as State[]
  expect(states.map((state) => isKnownReceipt(state, id))).toEqual(taken)
})
