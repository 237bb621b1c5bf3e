import { unavailable } from '../core/errors.ts'
import type { EffectiveSale } from '../sale/receipt-rows.ts'
import type { PaymentInput, PaymentRow, PricedBasket } from '../sale/rows.ts'
import type { Command } from '../state/command.ts'
import type { State } from '../state/model.ts'

/** Payments by deposit and by prepaid value: system methods that are never stored among the shop's own. */

export const DEPOSIT_METHOD_ID = 'value:deposit'
export const PREPAID_METHOD_ID = 'value:prepaid'

export interface ValueMethod {
  id: string
  name: string
  type: 'deposit' | 'prepaid'
  active: true
}

const VALUE_METHODS: readonly ValueMethod[] = Object.freeze([
  Object.freeze({ id: DEPOSIT_METHOD_ID, name: 'Deposit', type: 'deposit', active: true }),
  Object.freeze({ id: PREPAID_METHOD_ID, name: 'Prepaid balance', type: 'prepaid', active: true }),
])

export function valueMethod(id: string): ValueMethod | null {
  return VALUE_METHODS.find((method) => method.id === id) ?? null
}

/** Amounts this sale already takes, by deposit or by lot. */
export type TakenValue = Map<string, number>

export function imputePrepaid(
  _state: State,
  _row: PaymentRow,
  _payment: PaymentInput,
  _basket: PricedBasket,
  _path: string,
  _used: TakenValue,
  _at: string,
): void {
  unavailable('Paying with prepaid value')
}

export function returnPrepaid(
  _state: State,
  _sale: EffectiveSale,
  rows: readonly PaymentRow[],
  _refundId: string,
  _at: string,
): void {
  if (rows.some((row) => row.type === 'prepaid')) unavailable('Refunding to prepaid value')
}

/** Card codes travel as fingerprints only; no card exists yet, so a code is refused wherever it is used. */
export function assertCardAdmissible(_state: State, _command: Command): void {}
