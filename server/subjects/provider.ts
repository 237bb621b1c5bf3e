import { randomUUID } from 'node:crypto'
import type { ProviderStatus } from '../../shared/payments/attempts.ts'
import { keptList } from '../lists.ts'
import type { Shop } from '../shop.ts'

/**
 * Stands in for a payment provider with its QRIS codes and card terminals. Somebody plays the customer on its page; it never
 * tells more than a provider would.
 */

export interface Transaction {
  id: string
  kind: 'qris' | 'terminal' | 'refund'
  amount: number
  state: ProviderStatus
  startedAt: number
  /** Its code can't be paid afterwards, as far as the provider says. */
  expiresAt?: number
  /** Where the money came from. */
  issuer?: string
  /** Each time that money was taken has a reference of its own. */
  taken: string[]
}

/** What the provider sends the shop of its own accord. It may get lost. */
export interface Notice {
  reference: string
  status: ProviderStatus
  amount: number
  providerRef?: string
}

/** What a customer, or whoever holds the terminal, does. */
export const DEEDS = ['pay', 'refuse'] as const
export type Deed = (typeof DEEDS)[number]

const REF_LENGTH = 8

export function createProvider(shop: Shop) {
  const transactions = keptList<Transaction>(shop, 'provider-transactions')

  /** A code that nobody paid in time is over the moment somebody asks. */
  function find(id: string): Transaction | undefined {
    const known = transactions.get(id)
    if (!known?.expiresAt || known.state !== 'awaiting_customer' || known.expiresAt > shop.now()) return known
    const expired: Transaction = { ...known, state: 'expired' }
    transactions.put(id, expired)
    return expired
  }

  /** The same reference is the same transaction, however often it is asked for. */
  function start({ id, kind, amount, expiresAt }: Pick<Transaction, 'id' | 'kind' | 'amount' | 'expiresAt'>): void {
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

  return { find, start, cancel, play, all: () => transactions.all().flatMap(({ id }) => find(id) ?? []) }
}
