import type { Shop } from './shop.ts'

/** The payment provider of a shop, where somebody plays its customers, and the office that settles what is left. */
export function providerOf(shop: Shop) {
  const ask: Shop['ask'] = (...asked) => shop.ask(...asked)
  const transactions = async () =>
    (await ask('GET', 'api/provider/transactions')).transactions as ReadonlyArray<{ id: string }>

  return {
    connect: () => ask('POST', 'api/provider/connect', {}),
    transactions,
    /** The customer who was asked last pays, or refuses. Without a notice the shop has to find out by itself. */
    async customer(deed: 'pay' | 'refuse', silent = false): Promise<void> {
      const [last] = await transactions()
      await ask('POST', `api/provider/transactions/${last?.id}`, { deed, silent })
    },
    exceptions: async () => (await ask('GET', 'api/payments/exceptions')).exceptions,
  }
}
