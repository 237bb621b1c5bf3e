import type { Shop } from './shop.ts'

/** The payment provider of a shop, where somebody plays its customers, and the office that settles what is left. */
export function providerOf(shop: Shop) {
  async function ask(method: 'GET' | 'POST', path: string, body?: object) {
    const response = await fetch(new URL(path, shop.url), {
      method,
      headers: { authorization: `Bearer ${shop.ownerKey}` },
      ...(body && { body: JSON.stringify(body) }),
    })
    return response.json()
  }

  const transactions = async () => (await ask('GET', 'api/provider/transactions')).transactions

  return {
    connect: () => ask('POST', 'api/provider/connect', {}),
    transactions,
    /** The customer who was asked last pays, or refuses. Without a notice the shop has to find out by itself. */
    async customer(deed: 'pay' | 'refuse', silent = false): Promise<void> {
      const [{ id }] = await transactions()
      await ask('POST', `api/provider/transactions/${id}`, { deed, silent })
    },
    exceptions: async () => (await ask('GET', 'api/payments/exceptions')).exceptions,
  }
}
