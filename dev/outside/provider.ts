import { randomUUID } from 'node:crypto'
import { defineList } from '../../server/lists.ts'
import type { Notice, Provider, Transaction } from '../../server/provider.ts'
import type { Shop } from '../../server/shop.ts'
import type { ProviderStatus } from '../../shared/payments/attempts.ts'

/**
 * Simulates a payment provider with QRIS codes and card terminals. Customers are played on its page, and the shop
 * learns no more than from a real provider.
 */

interface PlayedTransaction extends Transaction {
  startedAt: number
}

/** Actions of a customer, also at a terminal. */
export const PAYER_DEEDS = ['pay', 'refuse'] as const
type Deed = (typeof PAYER_DEEDS)[number]

const REF_LENGTH = 8

const storedTransactions = defineList<PlayedTransaction>('provider-transactions')

export function createProvider(shop: Shop) {
  const transactions = storedTransactions(shop)

  /** Returns a transaction. If its time is over, it expires now. */
  function find(id: string): PlayedTransaction | undefined {
    const transaction = transactions.get(id)
    if (!transaction?.expiresAt || transaction.state !== 'awaiting_customer' || transaction.expiresAt > shop.now())
      return transaction
    const expired: PlayedTransaction = { ...transaction, state: 'expired' }
    transactions.put(id, expired)
    return expired
  }

  const start: Provider['start'] = ({ id, kind, amount, expiresAt }) => {
    if (find(id)) return
    const isRefund = kind === 'refund'
    transactions.put(id, {
      id,
      kind,
      amount,
      startedAt: shop.now(),
      ...(expiresAt && { expiresAt }),
      state: isRefund ? 'succeeded' : 'awaiting_customer',
      taken: isRefund ? [newRef()] : [],
    })
  }

  const newRef = () => `INV-${randomUUID().slice(0, REF_LENGTH).toUpperCase()}`

  function cancel(id: string): void {
    const transaction = find(id)
    if (transaction?.state === 'awaiting_customer') transactions.put(id, { ...transaction, state: 'cancelled' })
  }

  /** Customers may also pay after the payment is over, or pay it twice. Null if they refuse what is decided already. */
  function playCustomer(id: string, deed: Deed, issuer = 'GoPay'): Notice | null {
    const transaction = find(id)
    if (!transaction) return null
    const isPaid = deed === 'pay'
    if (!isPaid && transaction.state !== 'awaiting_customer') return null
    const paymentRefs = isPaid ? [...transaction.taken, newRef()] : transaction.taken
    const state: ProviderStatus = isPaid ? 'succeeded' : 'failed'
    transactions.put(id, { ...transaction, state, taken: paymentRefs, ...(isPaid && { issuer }) })
    const providerRef = paymentRefs.at(-1)
    return { reference: id, status: state, amount: transaction.amount, ...(providerRef && { providerRef }) }
  }

  /** The text of a QRIS code: the address of the page where the customer pays. */
  const codeOf = (id: string, baseUrl: string) => `${baseUrl}/api/provider?pay=${encodeURIComponent(id)}`

  return {
    find,
    start,
    cancel,
    codeOf,
    playCustomer,
    all: () => transactions.all().flatMap(({ id }) => find(id) ?? []),
  }
}
