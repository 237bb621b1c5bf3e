import { randomUUID } from 'node:crypto'
import { defineList } from '../../server/lists.ts'
import type { Notice, Provider, Transaction } from '../../server/provider.ts'
import type { Shop } from '../../server/shop.ts'
import type { ProviderStatus } from '../../shared/payments/attempts.ts'

/**
 * Stands in for a payment provider with its QRIS codes and card terminals. Somebody plays the customer on its page; it never
 * tells more than a provider would.
 */

interface Played extends Transaction {
  startedAt: number
}

/** What a customer, or whoever holds the terminal, does. */
export const PAYER_DEEDS = ['pay', 'refuse'] as const
type Deed = (typeof PAYER_DEEDS)[number]

const REF_LENGTH = 8

const transactionsOf = defineList<Played>('provider-transactions')

export function createProvider(shop: Shop) {
  const transactions = transactionsOf(shop)

  /** A code that nobody paid in time is over the moment somebody asks. */
  function find(id: string): Played | undefined {
    const known = transactions.get(id)
    if (!known?.expiresAt || known.state !== 'awaiting_customer' || known.expiresAt > shop.now()) return known
    const expired: Played = { ...known, state: 'expired' }
    transactions.put(id, expired)
    return expired
  }

  const start: Provider['start'] = ({ id, kind, amount, expiresAt }) => {
    if (find(id)) return
    const isDone = kind === 'refund'
    transactions.put(id, {
      id,
      kind,
      amount,
      startedAt: shop.now(),
      ...(expiresAt && { expiresAt }),
      state: isDone ? 'succeeded' : 'awaiting_customer',
      taken: isDone ? [newRef()] : [],
    })
  }

  const newRef = () => `INV-${randomUUID().slice(0, REF_LENGTH).toUpperCase()}`

  function cancel(id: string): void {
    const known = find(id)
    if (known?.state === 'awaiting_customer') transactions.put(id, { ...known, state: 'cancelled' })
  }

  /** A customer may still hold the code of a payment that is over, or pay it once more. */
  function play(id: string, deed: Deed, issuer = 'GoPay'): Notice | null {
    const known = find(id)
    if (!known) return null
    const isPaid = deed === 'pay'
    if (!isPaid && known.state !== 'awaiting_customer') return null
    const taken = isPaid ? [...known.taken, newRef()] : known.taken
    const state: ProviderStatus = isPaid ? 'succeeded' : 'failed'
    transactions.put(id, { ...known, state, taken, ...(isPaid && { issuer }) })
    const providerRef = taken.at(-1)
    return { reference: id, status: state, amount: known.amount, ...(providerRef && { providerRef }) }
  }

  /** A phone's camera opens the page where the customer pays. */
  const codeOf = (id: string, baseUrl: string) => `${baseUrl}/api/provider?pay=${encodeURIComponent(id)}`

  return { find, start, cancel, codeOf, play, all: () => transactions.all().flatMap(({ id }) => find(id) ?? []) }
}
