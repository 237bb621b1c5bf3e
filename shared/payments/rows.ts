/** What is written down about payments beside the receipts. Receipts are never edited; key order is part of the format. */

/** What came by one way to pay. */
export interface Came {
  methodId: string
  amount: number
}

/** A later change to the proof of one payment. */
export interface PaymentProofRow {
  id: string
  /** A sale, or a customer's settlement. */
  saleId: string
  storeId?: string
  /** The payment's place among those of the receipt, whatever was corrected since. */
  payment: number
  action: 'add' | 'remove' | 'label'
  photos: string[]
  /** Null leaves the label as it is, and an empty text clears it. So it is with the tags. */
  label: string | null
  tags: string[] | null
  /** The photo that a removal takes away. */
  photoRef?: string
  at: string
  by: string
}

export const ATTEMPT_STATES = [
  'created',
  'awaiting_customer',
  'processing',
  'succeeded',
  'failed',
  'cancel_requested',
  'cancelled',
  'expired',
  'outcome_unknown',
] as const
export type AttemptState = (typeof ATTEMPT_STATES)[number]

/** One request to a provider to take or return money, as the shop server tells of it. */
export interface PaymentAttempt {
  id: string
  kind: 'payment' | 'refund'
  state: AttemptState
  amount: number
  currency: string
  methodId: string
  provider: string
  merchantId?: string
  providerRef?: string
  /** Why the attempt must be reconciled. */
  exception?: string
  code?: string
  /** The sale that used the money, or what else became of it. */
  allocatedTo?: string
}

/** Two slips of one table that may be the same, by what was typed of each. */
export interface LikeSlip {
  here?: string
  there?: string
  /** The number of the receipt on which the other slip stands. */
  number?: string
  /** How much of the other slip counts: the table may have owed less there. Nothing does where that was refused too. */
  booked?: Came
}

/** Money that came or went without a receipt, and that waits for somebody to say where it belongs. */
export interface PaymentException {
  id: string
  code: string
  attemptId?: string
  attempt?: Pick<PaymentAttempt, 'methodId' | 'amount'>
  detail?: { code?: string; amount?: number; reference?: string; saleId?: string; methodId?: string }
  storeId?: string
  shiftId?: string
  /** What the guests' table was called, who took the money, and when it was listed. */
  table?: string
  by?: string
  at?: string
  /** No provider can return it: it was paid at the counter. */
  atCounter?: true
  /** The money of a refused command, which no receipt counts: what came beside cash, and the cash. */
  came?: readonly Came[]
  /** Another slip of the same table, which may be this one. */
  like?: LikeSlip
}

/** What the customer is asked to scan, as the provider tells of it. */
export interface PaymentIntent {
  qrContent?: string
  expiresAt?: string
  /** The bank or wallet that paid. */
  issuer?: string
  providerRef?: string
}

/** What a till knows of an attempt before the server's first answer. */
interface LocalAttempt extends Pick<PaymentAttempt, 'id' | 'state' | 'amount' | 'methodId' | 'code'> {
  local: true
  /** A cashier's word for money that no provider tells of: the server never hears of it as an attempt. */
  seen?: true
}

/** What starts an attempt. It names the sale that it will complete, or the ticket as it stood. */
export interface AttemptStart {
  id: string
  kind?: 'payment' | 'refund'
  methodId: string
  amount: number
  storeId?: string
  shiftId?: string | null
  ticketId?: string
  ticketRevision?: number
  saleId?: string
  /** The payment that a refund returns. */
  refundOf?: string
  terminalId?: string
  deviceId?: string
  /** Payments of other tills for the same table, of which the cashier has read: they take this one all the same. */
  knows?: readonly string[]
}

export type KnownAttempt = PaymentAttempt | LocalAttempt
