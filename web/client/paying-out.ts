import type { Came } from '../../shared/payments/rows.ts'

/** Cash that leaves the drawer for something the till knows of. */
export interface PayingOut {
  amount: number
  reason: string
  /** Money that came without a receipt, or whose receipt was refused: all of it goes back, and no other till gives it once more. */
  moneyId?: string
  /** How that came, and in which shift, where another one took it. */
  came?: readonly Came[] | undefined
  cameIn?: string | undefined
  /** By whose word it came: whoever agrees reads that. */
  word?: string
  /** Others may hand it out too: whether it is still open, once the shop has answered. */
  isOwed?(): boolean | Promise<boolean>
  /** No other till has heard of it yet, so that nobody need be asked. */
  isOursAlone?(): boolean
  /** What it is paid for, written down before it goes. */
  first?(amount: number): Promise<unknown>
  /** In a shop without shifts no drawer tells that it went. */
  noted?(reason: string): unknown
  after(): unknown
}
