/*
 * Checks the split-bill parts that come with payments, and works out what such a part costs.
 * settleParts goes through the payments in order and passes one map of taken quantities down to
 * each share, so that a later part sees what earlier ones took from a line. partAmount keeps a
 * similar running count of its own, and turns it into money.
 */
import { fail } from '../core/errors.ts'
import { prorate } from '../core/money.ts'
import { allowKeys, assertArray, assertQuantity, assertString, isPlainObject, roundQuantity } from '../core/validate.ts'
import type { LineShare, PricedBasket, SaleLine, SplitPart } from './rows.ts'

/** Parts of a split bill record who paid for what. They never affect amounts. */

export const PART_KEYS = ['label', 'lineShares'] as const
export const LINE_SHARE_KEYS = ['lineId', 'quantity'] as const

const refuse = (detail: string) => fail('SPLIT_PART_INVALID', detail)

type SoldLine = Pick<SaleLine, 'id' | 'quantity'>

/** Checks one share, and that all parts together take no more of its line than was sold. */
function lineShare(
  value: unknown,
  lines: readonly SoldLine[],
  takenQuantities: Map<number, number>,
  path: string,
): LineShare {
  // lineId and quantity are still unknown values here. The returned share takes its id from the
  // matched line instead of the input.
  const { lineId, quantity } = allowKeys(value, LINE_SHARE_KEYS, path)
  const line = lines.find((row) => row.id === lineId)
  if (!line) return refuse(`${path}.lineId references no line of this receipt`)
  if (typeof quantity !== 'number' || !Number.isFinite(quantity) || quantity <= 0) {
    return refuse(`${path}.quantity must be a positive number`)
  }
  assertQuantity(quantity, `${path}.quantity`)
  // The sum is rounded before the comparison, so that fractions such as 0.1 + 0.2 don't exceed a
  // line of 0.3. Parts may leave a rest: of 3 sold, shares of 2 and 1 pass, but 2 and 2 make 4 and
  // are refused.
  const total = roundQuantity((takenQuantities.get(line.id) ?? 0) + quantity)
  if (total > line.quantity) refuse(`${path}: the parts take ${total} of line ${line.id}, sold ${line.quantity}`)
  takenQuantities.set(line.id, total)
  return { lineId: line.id, quantity }
}

function parsePart(
  value: unknown,
  lines: readonly SoldLine[],
  takenQuantities: Map<number, number>,
  path: string,
): SplitPart {
  const data = allowKeys(value, PART_KEYS, path)
  const label = data.label === undefined ? '' : assertString(data.label, `${path}.label`, { max: 40 }).trim()
  const lineIds = new Set<unknown>()
  const entries = data.lineShares === undefined ? [] : assertArray(data.lineShares, `${path}.lineShares`)
  const lineShares = entries.map((entry, index) => {
    const sharePath = `${path}.lineShares[${index}]`
    // The entry is not validated until lineShare runs, so its lineId is read only if it is an
    // object.
    const lineId = isPlainObject(entry) ? entry.lineId : undefined
    if (lineIds.has(lineId)) refuse(`${sharePath}: line ${lineId} is already in this part`)
    lineIds.add(lineId)
    return lineShare(entry, lines, takenQuantities, sharePath)
  })
  if (!label && !lineShares.length) refuse(`${path} names neither a payer nor lines`)
  return { ...(label && { label }), ...(lineShares.length > 0 && { lineShares }) }
}

/** Returns the part of each payment, or null if it has none. */
export function settleParts(
  payments: readonly unknown[],
  lines: readonly SoldLine[] | null,
  path: string,
): Array<SplitPart | null> {
  const takenQuantities = new Map<number, number>()
  return payments.map((payment, index) => {
    // A payment without a part gives null, which keeps the result aligned with the payments by
    // index.
    if (!isPlainObject(payment) || payment.part === undefined) return null
    const partPath = `${path}[${index}].part`
    if (!lines) return refuse(`${partPath}: only a sale payment can settle a part of the bill`)
    return parsePart(payment.part, lines, takenQuantities, partPath)
  })
}

/**
 * Returns the amount of a part. Pass the shares of `earlier` parts, so that all parts of a line add up to its total.
 */
export function partAmount(
  sale: { lines: ReadonlyArray<Pick<PricedBasket['lines'][number], 'id' | 'quantity' | 'total'>> },
  shares: readonly LineShare[],
  earlier: readonly LineShare[] = [],
): number {
  const takenQuantities = new Map<number, number>()
  const takeShare = ({ lineId, quantity }: LineShare) => {
    const before = takenQuantities.get(lineId) ?? 0
    const after = roundQuantity(before + quantity)
    takenQuantities.set(lineId, after)
    return { before, after }
  }
  // Earlier shares run only for their effect on the map; their amounts are not added.
  for (const share of earlier) takeShare(share)
  let amount = 0
  for (const share of shares) {
    const line = sale.lines.find((row) => row.id === share.lineId)
    if (!line || !(share.quantity > 0)) continue
    const { before, after } = takeShare(share)
    // Subtracting two running totals leaves no rounding rest. If a line of 3 costs 100 and
    // prorating rounds to whole units, the steps 0, 33, 67 and 100 give shares of 33, 34 and 33.
    amount += prorate(line.total, after, line.quantity) - prorate(line.total, before, line.quantity)
  }
  return amount
}
