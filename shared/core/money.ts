/** Amounts are whole minor units; every amount that is computed passes through one of these functions. */

export const CASH_ROUNDING_STEPS = [0, 100, 500, 1000] as const
export const CASH_ROUNDING_MODES = ['nearest', 'down', 'up'] as const
export type CashRoundingMode = (typeof CASH_ROUNDING_MODES)[number]

/** Half away from zero, after cutting the noise that fractions leave in double precision (1.005 × 100). */
export function roundMoney(value: number): number {
  if (!Number.isFinite(value)) return 0
  // Whole amounts, as most are, have no such noise.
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

/** The whole units in a percentage: what fractions lose in double precision (11,000 × 0.7) isn't lost here. */
export function wholePercentOf(amount: number, rate: number): number {
  return Math.floor(Number(((amount * rate) / 100).toPrecision(15)))
}

/** The tax inside a price that already holds it: what is left above the rounded net. */
export function includedTax(amount: number, rate: number): number {
  if (rate <= 0 || amount === 0) return 0
  return amount - roundMoney(amount / (1 + rate / 100))
}

/** Splits a total over weights without losing a unit: the remainder goes to the last weight above 0. */
export function allocate(total: number, weights: readonly number[]): number[] {
  const shares = weights.map(() => 0)
  if (!weights.length || total === 0) return shares
  const whole = sum(weights)
  if (whole > 0) {
    for (const [index, weight] of weights.entries()) shares[index] = Math.floor((total * weight) / whole) || 0
  }
  const last = weights.findLastIndex((weight) => weight > 0)
  const receiver = last < 0 ? weights.length - 1 : last
  shares[receiver] = (shares[receiver] ?? 0) + total - sum(shares)
  return shares
}

/** The share of an amount once `cumulative` of `full` is given back; whole at the end, so refunds close exactly. */
export function prorate(amount: number, cumulative: number, full: number): number {
  if (full <= 0 || cumulative <= 0) return 0
  if (cumulative >= full) return amount
  return roundMoney((amount * cumulative) / full)
}

/** Splits a total as `allocate` does, but gives no share more than its weight while others have room. */
export function allocateWithin(total: number, weights: readonly number[]): number[] {
  const shares = allocate(total, weights)
  let excess = 0
  for (const [index, weight] of weights.entries()) {
    const over = Math.max(0, (shares[index] ?? 0) - Math.max(0, weight))
    shares[index] = (shares[index] ?? 0) - over
    excess += over
  }
  for (let index = weights.length - 1; index >= 0 && excess > 0; index--) {
    const room = Math.min(excess, Math.max(0, (weights[index] ?? 0) - (shares[index] ?? 0)))
    shares[index] = (shares[index] ?? 0) + room
    excess -= room
  }
  return shares
}

/** Splits a total over rows by weight and hands each its share; the shares add up to the total. */
export function spread<T>(
  total: number,
  rows: readonly T[],
  weigh: (row: T) => number,
  give: (row: T, share: number) => void,
): void {
  const shares = allocate(total, rows.map(weigh))
  for (const [index, row] of rows.entries()) give(row, shares[index] ?? 0)
}

/** The same by what each row comes to; those that get nothing stay as they are. */
export function spreadByAmount<T extends { amount: number }>(
  total: number,
  rows: readonly T[],
  give: (row: T, share: number) => void,
): void {
  const weigh = (row: T) => row.amount
  spread(total, rows, weigh, (row, share) => {
    if (share) give(row, share)
  })
}

export function sum(values: readonly number[]): number
export function sum<T>(values: readonly T[], pick: (value: T) => number | null | undefined): number
export function sum<T>(values: readonly T[], pick: (value: T) => number | null | undefined = (value) => Number(value)) {
  let total = 0
  for (const value of values) total += pick(value) || 0
  return total
}

/** What rows add up to by a key that they name, in the order in which the keys are first met. */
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
  const rest = ((amount % step) + step) % step
  if (rest === 0) return amount
  const down = amount - rest
  if (mode === 'down') return down
  if (mode === 'up') return down + step
  return rest * 2 >= step ? down + step : down
}
