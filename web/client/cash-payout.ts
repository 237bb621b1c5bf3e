import type { MethodAmount } from '../../shared/payments/rows.ts'

/** A payment from the drawer whose reason the till knows. */
export interface CashPayout {
  amount: number
  reason: string
  /**
   * Id of received money that isn't on a valid receipt. With it, the amount can't be changed, and only one till pays it
   * out.
   */
  moneyId?: string
  /** How that money was paid, and the shift it was paid in, if another one. */
  came?: readonly MethodAmount[] | undefined
  cameIn?: string | undefined
  /** Says who confirmed that the money came. The approving manager reads it. */
  word?: string
  /** Checks after a sync that no other till has returned the money. */
  isOwed?(): boolean | Promise<boolean>
  /** True if no other till knows of the money, so that no sync is needed. */
  isOnlyKnownHere?(): boolean
  /** Records what the cash is for, before it is paid out. */
  beforePayout?(amount: number): Promise<unknown>
  /**
   * Records the payout if no cash movement does: in a shop without shifts, or if the drawer's expected cash stays the
   * same.
   */
  recordPayout?(reason: string): unknown
  afterPayout(): unknown
}
