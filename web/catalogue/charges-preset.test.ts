/*
 * Runs the preset's own action against a shop held in memory and checks the order types and taxes
 * it leaves. The helper selects the preset in one store after another, so each selection starts
 * from the state the previous one left.
 */
import { expect, test } from 'vitest'
import type { Tax } from '../../shared/schemas/catalogue.ts'
import { command, run, shop } from '../../shared/testing/shop.ts'
import { createChargesPreset } from './charges-preset.ts'

/** The business after the preset "Indonesian café" was selected in these stores. */
async function withCafePreset(state: ReturnType<typeof shop>, ...storeIds: string[]) {
  const client = {
    state,
    page: { activeStore: '' },
    // The state must be replaced with each command, because the preset reads client.state again
    // between its commands.
    command: async (...args: Parameters<typeof command>) => {
      client.state = run(client.state, command(...args))
    },
    render: () => undefined,
    toast: () => undefined,
  }
  const { actions } = createChargesPreset(client as never)
  for (const storeId of storeIds) {
    client.page.activeStore = storeId
    await actions['charges-preset']({ dataset: { id: '5' } } as never)
  }
  return client.state
}

test('a service charge that a café adds later applies only to guests who dine in', async () => {
  const { orderTypes } = await withCafePreset(shop(), 'main')
  expect(orderTypes?.filter((type) => type.serviceCharge).map(({ id }) => id)).toEqual(['dine_in'])
})

test('the café preset adds its tax only in the stores where it was selected', async () => {
  const stores = ['main', 'cafe', 'bar'].map((id) => ({ id, name: id, active: true }))
  const { taxes } = await withCafePreset(shop({ stores }), 'cafe', 'bar')
  // Selecting it in 'cafe' limits the new tax to that store, and selecting it in 'bar' appends the
  // second id. 'main' stays out.
  expect(taxes[0]?.storeIds).toEqual(['cafe', 'bar'])
})

test('the café preset adds no second tax on food in a store that has one', async () => {
  const stores = ['main', 'cafe', 'bar'].map((id) => ({ id, name: id, active: true }))
  const own = (id: string): Tax => ({
    id,
    name: id,
    rate: 10,
    kind: 'order',
    taxClass: 'food_beverage',
    storeIds: [id],
  })
  const { taxes } = await withCafePreset(shop({ stores, taxes: [own('cafe'), own('bar')] }), 'bar')
  // A tax already covers 'bar' and isn't new, so both lists stay as they were.
  expect(taxes.map(({ storeIds }) => storeIds)).toEqual([['cafe'], ['bar']])
})
