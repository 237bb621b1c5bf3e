import { expect, test } from 'vitest'
import { buildCatalogSnapshot, pricingState } from '../../shared/catalogue/snapshot.ts'
import type { PaymentMethod } from '../../shared/schemas/payment-methods.ts'
import { NOON, shop } from '../../shared/testing/shop.ts'
import type { Client } from '../app/client.ts'
import { createPageMemory } from '../app/page-memory.ts'
import { openSession } from './open-session.ts'

test('a fee changed while the basket is open holds for the next one, and a new method waits for it', () => {
  const card: PaymentMethod = { id: 'card', name: 'Card', type: 'card', active: true, surchargePercent: 2 }
  const snapshot = buildCatalogSnapshot(shop({ paymentMethods: [card] }))
  const state = shop({
    paymentMethods: [
      { ...card, surchargePercent: 0 },
      { ...card, id: 'wallet' },
    ],
  })
  const client = { state, page: createPageMemory('2026-03-02'), uid: () => 's1', now: () => NOON } as Client
  const payload = { lines: [{ itemId: 'coffee', quantity: 1 }] }
  const { methods } = openSession(client, {
    payload,
    catalog: pricingState(state, snapshot),
    extras: [],
  })
  expect(methods).toEqual([card])
})
