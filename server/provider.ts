import type { ProviderStatus } from '../shared/payments/attempts.ts'

/** The shop server's interface to a payment provider. */

export interface Transaction {
  id: string
  kind: 'qris' | 'terminal' | 'refund'
  amount: number
  state: ProviderStatus
  /** When the provider stops accepting payments by this code. */
  expiresAt?: number
  /** The bank or wallet that paid. */
  issuer?: string
  /** One reference per debit. More than one means that the customer paid repeatedly. */
  taken: readonly string[]
}

/** A webhook message of the provider. It may get lost. */
export interface Notice {
  reference: string
  status: ProviderStatus
  amount: number
  providerRef?: string
}

export interface Provider {
  find(id: string): Transaction | undefined
  /** Idempotent: the same id starts one transaction only. */
  start(transaction: Pick<Transaction, 'id' | 'kind' | 'amount' | 'expiresAt'>): void
  cancel(id: string): void
  /** Returns the content of the QR code. `baseUrl` is this shop's address. */
  codeOf(id: string, baseUrl: string): string
}
