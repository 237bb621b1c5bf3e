/** Payments by deposit and by prepaid value: system methods that are never stored among the shop's own. */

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

/** Money that the shop has had since earlier: whatever is bought with it, nobody pays it by another method. */
export const isStoredValue = ({ type }: { type: string }): boolean =>
  VALUE_METHODS.some((method) => method.type === type)

/** Amounts this sale already takes, by deposit or by lot. */
export type TakenValue = Map<string, number>
