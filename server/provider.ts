import type { ProviderStatus } from '../shared/payments/attempts.ts'

/** A payment provider, as far as a shop server knows one. */

/** A payment as its provider sees it. */
export interface Transaction {
  id: string
  kind: 'qris' | 'terminal' | 'refund'
  amount: number
  state: ProviderStatus
  /** Its code can't be paid afterwards, as far as the provider says. */
  expiresAt?: number
  /** Where the money came from. */
  issuer?: string
  /** Each time that money was taken has a reference of its own. */
  taken: readonly string[]
}

/** What the provider sends the shop of its own accord. It may get lost. */
export interface Notice {
  reference: string
  status: ProviderStatus
  amount: number
  providerRef?: string
}

export interface Provider {
  find(id: string): Transaction | undefined
  /** The same reference is the same transaction, however often it is asked for. */
  start(transaction: Pick<Transaction, 'id' | 'kind' | 'amount' | 'expiresAt'>): void
  cancel(id: string): void
  /** What a customer scans to pay; `home` is where this shop is found. */
  codeOf(id: string, home: string): string
}
