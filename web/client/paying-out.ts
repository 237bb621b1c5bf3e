import type { Came } from '../../shared/payments/rows.ts'

/** Cash that leaves the drawer for something the till knows of. */
export interface PayingOut {
  amount: number
  reason: string
  /** Money that came without a receipt, or whose receipt was refused: all of it goes back, and no other till gives it once more. */
  moneyId?: string
  /** How that money came, and in which shift, where another one took it. */
  came?: readonly Came[] | undefined
  cameIn?: string | undefined
  /** By whose word the money came: whoever agrees reads that. */
  word?: string
  /** Whether the money is still owed, once the shop has answered: others may hand it out too. */
  isOwed?(): boolean | Promise<boolean>
  /** Whether no other till has heard of this money yet, so that nobody need be asked. */
  isOursAlone?(): boolean
  /** Writes down what the cash pays for, before it goes. */
  first?(amount: number): Promise<unknown>
  /** Notes that the cash went, in a shop without shifts, where no drawer tells. */
  noted?(reason: string): unknown
  after(): unknown
}
