/*
 * Divides a total over lines in whole units, in proportion to their value or quantity, so that the
 * shares add up to it. A total of 0 needs no basis.
 */
import { fail } from '../core/errors.ts'
import { sum } from '../core/money.ts'

interface LandedLine {
  value: number
  quantity: number
}

export type LandedBasis = 'value' | 'quantity'

/**
 * Spreads freight and duties over the received lines. What rounding down leaves over goes to the lines with the largest
 * remainders.
 */
export function allocateLandedCosts(lines: readonly LandedLine[], total: number, by: LandedBasis = 'value'): number[] {
  if (total === 0) return lines.map(() => 0)
  const totalBasis = sum(lines, (line) => line[by])
  if (!(totalBasis > 0)) {
    fail(
      'LANDED_COST_NO_BASIS',
      by === 'value'
        ? 'Landed costs spread by value need at least one priced line'
        : 'Landed costs need at least one received line',
    )
  }
  const raw = lines.map((line) => (total * line[by]) / totalBasis)
  const shares = raw.map(Math.floor)
  const remainder = (index: number) => (raw[index] ?? 0) - (shares[index] ?? 0)
  // A total of 100 over three equal lines gives 33 each and leaves 1. Equal remainders keep their
  // order, so the first line gets 34.
  const byRemainder = [...shares.keys()].sort((a, b) => remainder(b) - remainder(a))
  for (const index of byRemainder.slice(0, Math.max(0, total - sum(shares)))) shares[index] = (shares[index] ?? 0) + 1
  return shares
}
