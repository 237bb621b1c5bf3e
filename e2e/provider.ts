import type { Shop } from './shop.ts'

/** Controls the simulated payment provider of a shop. */
export function createProviderClient(shop: Shop) {
  const request: Shop['request'] = (...args) => shop.request(...args)
  const transactions = async () =>
    (await request('GET', 'api/provider/transactions')).transactions as ReadonlyArray<{ id: string }>

  return {
    connect: () => request('POST', 'api/provider/connect', {}),
    transactions,
    /** Pays or refuses the latest request. With `silent`, the shop gets no notice and has to ask. */
    async actAsCustomer(deed: 'pay' | 'refuse', silent = false): Promise<void> {
      const [last] = await transactions()
      await request('POST', `api/provider/transactions/${last?.id}`, { deed, silent })
    },
    exceptions: async () => (await request('GET', 'api/payments/exceptions')).exceptions,
  }
}
