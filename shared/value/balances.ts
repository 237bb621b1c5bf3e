import type { State } from '../state/model.ts'
import type { PrepaidLot } from './rows.ts'

/** Prepaid value cannot be sold yet, so no customer holds any. */
export function customerPrepaid(
  _state: State,
  _customerId: string,
  _at: string,
): { balance: number; lots: PrepaidLot[] } {
  return { balance: 0, lots: [] }
}

/** Prepaid value cannot be sold yet, so there are no lots. */
export function prepaidLots(_state: State, _of: { account?: string; at?: string } = {}): PrepaidLot[] {
  return []
}
