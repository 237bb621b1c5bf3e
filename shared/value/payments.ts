/** Payment methods for deposits and prepaid value. They are built in, not stored with the shop's own. */

export const DEPOSIT_METHOD_ID = 'value:deposit'
export const PREPAID_METHOD_ID = 'value:prepaid'

interface ValueMethod {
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

/** True if the shop received the money earlier, so that the payment brings none. */
export const isStoredValue = ({ type }: { type: string }): boolean =>
  VALUE_METHODS.some((method) => method.type === type)

/** Amounts that earlier payments of the sale take, by deposit or lot. */
export type TakenValue = Map<string, number>
