import { sum } from './money.ts'
import { isPlainObject } from './validate.ts'

/** Quantity in one store's entry of a stock map, all variants together. */
export function stockTotal(entry: unknown): number {
  if (typeof entry === 'number') return entry
  if (!isPlainObject(entry)) return 0
  return sum(Object.values(entry), (quantity) => (typeof quantity === 'number' ? quantity : 0))
}
