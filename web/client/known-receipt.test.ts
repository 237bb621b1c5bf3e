import { expect, test } from 'vitest'
import type { State } from '../../shared/state/model.ts'
import type { Envelope } from '../device/envelope.ts'
import { isKnownReceipt } from './known-receipt.ts'

test.each([
  ['a sale', 'sale', [true, true]],
  ['a payment of a customer, also after the server copied it', 'tab', [true, true]],
  ['a payment of a company', 'company', [true, false]],
])('%s takes photos and messages at our own server, and at a third-party one', (_, id, taken) => {
  const rows = (...ids: string[]) => ids.map((rowId) => ({ id: rowId }))
  const lists = { sales: rows('sale'), accountPayments: rows('tab'), valueReceipts: rows('tab', 'company') }
  const state = lists as unknown as State
  const envelopes = [{ shop: {} }, {}] as unknown as Envelope[]
  expect(envelopes.map((envelope) => isKnownReceipt({ state, envelope }, id))).toEqual(taken)
})
