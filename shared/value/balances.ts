import type { State } from '../state/model.ts'

/** A prepaid lot with what it still holds. */
export interface PrepaidLot {
  id: string
  remaining: number
  expired: boolean
}

/** Prepaid value cannot be sold yet, so no customer holds any. */
export function customerPrepaid(
  _state: State,
  _customerId: string,
  _at: string,
): { balance: number; lots: PrepaidLot[] } {
  return { balance: 0, lots: [] }
}

/** Deposits cannot be taken yet, so no customer holds any. */
export function heldDeposits(_state: State, _customerId: string): number {
  return 0
}

/** What one sale of prepaid value still holds: money, or uses of a punch card. */
export interface PrepaidLotState {
  lotId: string
  account: string
  remaining: number
  units?: number
  remainingUnits?: number
}

/** Prepaid value cannot be sold yet, so there are no lots. */
export function prepaidLots(_state: State): PrepaidLotState[] {
  return []
}
