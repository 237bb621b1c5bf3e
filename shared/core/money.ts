/** Amounts are whole minor units. All computed amounts are rounded by these functions. */

export const CASH_ROUNDING_STEPS = [0, 100, 500, 1000] as const
export const CASH_ROUNDING_MODES = ['nearest', 'down', 'up'] as const
export type CashRoundingMode = (typeof CASH_ROUNDING_MODES)[number]

/** Rounds half away from zero, after removing the noise of double precision (1.005 × 100). */
export function roundMoney(value: number): number {
  if (!Number.isFinite(value)) return 0
  // Most amounts are whole and have no such noise.
  if (Number.isInteger(value) && Math.abs(value) < 1e15) return value || 0
  const clean = Number(value.toPrecision(15))
  return Math.sign(clean) * Math.round(Math.abs(clean)) || 0
}

export function mulMoney(unitAmount: number, quantity: number): number {
  return roundMoney(unitAmount * quantity)
}

export function percentOf(amount: number, rate: number): number {
  return roundMoney((amount * rate) / 100)
}

/** Rounds a percentage down, but not for the noise of double precision (11,000 × 0.7 = 7,699.99…). */
export function wholePercentOf(amount: number, rate: number): number {
  return Math.floor(Number(((amount * rate) / 100).toPrecision(15)))
}

/** Tax included in a price: the price less its rounded net. */
export function includedTax(amount: number, rate: number): number {
  if (rate <= 0 || amount === 0) return 0
  return amount - roundMoney(amount / (1 + rate / 100))
}

/**
 * Splits a total over weights without losing a unit: the remainder goes to the last weight above 0. If there is none,
 * the last one gets all.
 */
export function allocate(total: number, weights: readonly number[]): number[] {
  const shares = weights.map(() => 0)
  if (!weights.length || total === 0) return shares
  const totalWeight = sum(weights)
  if (totalWeight > 0) {
    for (const [index, weight] of weights.entries()) shares[index] = Math.floor((total * weight) / totalWeight) || 0
  }
  const last = weights.findLastIndex((weight) => weight > 0)
  const receiver = last < 0 ? weights.length - 1 : last
  shares[receiver] = (shares[receiver] ?? 0) + total - sum(shares)
  return shares
}

/**
 * Share of an amount for `cumulative` out of `full`. At the end it is the whole amount, so that partial refunds add up
 * exactly.
 */
export function prorate(amount: number, cumulative: number, full: number): number {
  if (full <= 0 || cumulative <= 0) return 0
  if (cumulative >= full) return amount
  return roundMoney((amount * cumulative) / full)
}

/** Like `allocate`, but no share exceeds its weight. What exceeds all weights together is left out. */
export function allocateWithin(total: number, weights: readonly number[]): number[] {
  const shares = allocate(total, weights)
  let excess = 0
  for (const [index, weight] of weights.entries()) {
    const surplus = Math.max(0, (shares[index] ?? 0) - Math.max(0, weight))
    shares[index] = (shares[index] ?? 0) - surplus
    excess += surplus
  }
  for (let index = weights.length - 1; index >= 0 && excess > 0; index--) {
    const room = Math.min(excess, Math.max(0, (weights[index] ?? 0) - (shares[index] ?? 0)))
    shares[index] = (shares[index] ?? 0) + room
    excess -= room
  }
  return shares
}

/** Splits a total over rows by weight. The shares add up to the total. */
export function spreadByWeight<T>(
  total: number,
  rows: readonly T[],
  weightOf: (row: T) => number,
  assign: (row: T, share: number) => void,
): void {
  const shares = allocate(total, rows.map(weightOf))
  for (const [index, row] of rows.entries()) assign(row, shares[index] ?? 0)
}

/** Splits a total in proportion to the rows' amounts. Rows without a share are skipped. */
export function spreadByAmount<T extends { amount: number }>(
  total: number,
  rows: readonly T[],
  assign: (row: T, share: number) => void,
): void {
  const weightOf = (row: T) => row.amount
  spreadByWeight(total, rows, weightOf, (row, share) => {
    if (share) assign(row, share)
  })
}

export function sum(values: readonly number[]): number
export function sum<T>(values: readonly T[], pick: (value: T) => number | null | undefined): number
export function sum<T>(values: readonly T[], pick: (value: T) => number | null | undefined = (value) => Number(value)) {
  let total = 0
  for (const value of values) total += pick(value) || 0
  return total
}

/** Sums per key, in order of first appearance. */
export function sumsBy<Row, Key>(
  rows: readonly Row[],
  pick: (row: Row) => readonly [key: Key, value: number],
): Map<Key, number> {
  const sums = new Map<Key, number>()
  for (const [key, value] of rows.map(pick)) sums.set(key, (sums.get(key) ?? 0) + value)
  return sums
}

export function roundCash(amount: number, step = 0, mode: string = 'nearest'): number {
  if (!step || !Number.isSafeInteger(amount)) return amount
  const remainder = ((amount % step) + step) % step
  if (remainder === 0) return amount
  const down = amount - remainder
  if (mode === 'down') return down
  if (mode === 'up') return down + step
  return remainder * 2 >= step ? down + step : down
}
