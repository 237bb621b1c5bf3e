import { fail } from '../core/errors.ts'
import { sum } from '../core/money.ts'

interface LandedLine {
  value: number
  quantity: number
}

export type LandedBasis = 'value' | 'quantity'

/** Spreads freight and duties over the lines received, to the last unit: what rounding leaves goes to the largest rests. */
export function allocateLandedCosts(lines: readonly LandedLine[], total: number, by: LandedBasis = 'value'): number[] {
  if (total === 0) return lines.map(() => 0)
  const basis = sum(lines, (line) => line[by])
  if (!(basis > 0)) {
    fail(
      'LANDED_COST_NO_BASIS',
      by === 'value'
        ? 'Landed costs spread by value need at least one priced line'
        : 'Landed costs need at least one received line',
    )
  }
  const raw = lines.map((line) => (total * line[by]) / basis)
  const shares = raw.map(Math.floor)
  const rest = (index: number) => (raw[index] ?? 0) - (shares[index] ?? 0)
  const byRest = [...shares.keys()].sort((a, b) => rest(b) - rest(a))
  for (const index of byRest.slice(0, Math.max(0, total - sum(shares)))) shares[index] = (shares[index] ?? 0) + 1
  return shares
}
