/*
 * Opens a payment for one coffee with an open price, three times with a different price on the
 * basket line, and reads the first gap that keeps it from being paid.
 */
import { expect, test } from 'vitest'
import { shop } from '../../shared/testing/shop.ts'
import type { Client } from '../client/client.ts'
import { createPageMemory } from '../client/page-memory.ts'
import { openSession } from './open-session.ts'
import { createOrderNeeds, type NeedsDeps } from './order-needs.ts'
import { firstGap } from './pay-session.ts'

test('no dish with an open price is paid before somebody has named it', () => {
  const state = shop()
  const [coffee] = state.items
  Object.assign(coffee ?? {}, { variablePrice: true, price: 0 })
  const page = createPageMemory()
  const client = { state, page, uid: () => 's1', now: () => '2026-03-02T04:00:00.000Z', can: () => true } as unknown
  const extras = [createOrderNeeds(client as Client, {} as NeedsDeps)]
  const gapOf = (price?: number) => {
    // Without an argument the line has no price key at all. That is the case that counts as
    // unnamed: a price of 0 was named, so it passes like 35,000.
    page.basket = [{ itemId: 'coffee', quantity: 1, ...(price !== undefined && { price }) }]
    const session = openSession(client as Client, { payload: { lines: page.basket }, catalog: state, extras })
    return firstGap(session)?.why
  }
  expect([gapOf(), gapOf(0), gapOf(35_000)]).toEqual([expect.stringContaining('coffee'), undefined, undefined])
})
