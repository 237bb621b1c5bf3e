/** Records about payments beside the receipts, which are never edited. The order of keys is part of the format. */

/** An amount received by one payment method. */
export interface MethodAmount {
  methodId: string
  amount: number
}

/** A later change to the proof of one payment. */
export interface PaymentProofRow {
  id: string
  /** A sale, or a customer's settlement. */
  saleId: string
  storeId?: string
  /** The index of the payment on its receipt. Corrections don't change it. */
  payment: number
  action: 'add' | 'remove' | 'label'
  photos: string[]
  /** Null keeps the label, and an empty text clears it. The same goes for the tags. */
  label: string | null
  tags: string[] | null
  /** The removed photo. */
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

/** A request to a provider to take or return money, as the shop server reports it. */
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
  /** The sale that the money was used for, or another use of it. */
  allocatedTo?: string
}

/** Two slips of the same table that may be one, with the typed number of each. */
export interface SimilarSlip {
  here?: string
  there?: string
  /** The number of the receipt on which the other slip stands. */
  number?: string
  /**
   * The part of the other slip's amount that was booked: the table may have owed less at that till. Missing if it was
   * refused there, too.
   */
  booked?: MethodAmount
}

/** Money that was received or paid out without a receipt. Somebody has to decide where it belongs. */
export interface PaymentException {
  id: string
  code: string
  attemptId?: string
  attempt?: Pick<PaymentAttempt, 'methodId' | 'amount'>
  detail?: { code?: string; amount?: number; reference?: string; saleId?: string; methodId?: string }
  storeId?: string
  shiftId?: string
  /** The name of the guests' table, who took the money, and when it was listed. */
  table?: string
  by?: string
  at?: string
  /** The money was paid at the counter, so no provider can return it. */
  atCounter?: true
  /** The money of a refused command, which is on no receipt: cash and other methods. */
  came?: readonly MethodAmount[]
  /** Another slip of the same table that may be the same one. */
  like?: SimilarSlip
}

/** The code that the customer has to scan, as reported by the provider. */
export interface PaymentIntent {
  qrContent?: string
  expiresAt?: string
  /** The bank or wallet that paid. */
  issuer?: string
  providerRef?: string
}

/** An attempt as the till has it until the server answers. */
interface LocalAttempt extends Pick<PaymentAttempt, 'id' | 'state' | 'amount' | 'methodId' | 'code'> {
  local: true
  /** The money was confirmed by a cashier and not by a provider: it is never sent to the server as an attempt. */
  seen?: true
}

/** The request that starts an attempt. It names the sale that it will complete, or the ticket with its revision. */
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
  /** Payments for the same table at other tills that the cashier has been told about, and accepts. */
  knows?: readonly string[]
}

export type AnyAttempt = PaymentAttempt | LocalAttempt
