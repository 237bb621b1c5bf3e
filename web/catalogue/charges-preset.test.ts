import { expect, test } from 'vitest'
import { command, run, shop } from '../../shared/testing/shop.ts'
import { createChargesPreset } from './charges-preset.ts'

test('a service charge that a shop adds later applies only to guests who dine in', async () => {
  const client = {
    state: shop(),
    page: { activeStore: 'main' },
    command: async (...args: Parameters<typeof command>) => {
      client.state = run(client.state, command(...args))
    },
    render: () => undefined,
    toast: () => undefined,
  }
  await createChargesPreset(client as never).actions['charges-preset']({ dataset: { id: '5' } } as never)
  expect(client.state.orderTypes?.filter((type) => type.serviceCharge).map(({ id }) => id)).toEqual(['dine_in'])
})
