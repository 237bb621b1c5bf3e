/*
 * Splits what one sale took off into separate grants, each with its kind, reason and amount, and
 * adds grants up in rows by staff member, kind and reason. `grantsOf` only reads the sale and
 * returns a new list; `addGrant` writes into the `rows` map of its caller, which must pass the
 * same map for all grants that belong together.
 */
import { sum } from '../core/money.ts'
import { getOrCreate, safeAdd, storedAmount } from '../receipts/amounts.ts'
import { isReceiptComp } from '../receipts/figures.ts'
import type { EffectiveSale } from '../receipts/rows.ts'
import type { State } from '../state/model.ts'
import { staffNameOf } from './who.ts'

/** What a sale took off its prices, and why. A refund grants nothing. */

type GrantKind = 'ticket' | 'points' | 'promotion' | 'line' | 'comp'

interface Grant {
  kind: GrantKind
  /** Null for a discount by hand without a name. */
  reason: string | null
  reasonId?: string
  amount: number
}

interface Named {
  name?: string
  reasonId?: string | null
}

const named = (detail: Named | null | undefined) => ({
  reason: detail?.name ?? null,
  ...(detail?.reasonId && { reasonId: detail.reasonId }),
})

/** Older sales kept one sum of all their discounts. */
function ticketAmount(sale: EffectiveSale): number {
  const known = sale.ticketDiscount as number | undefined
  if (known !== undefined) return storedAmount(known, 'sale.ticketDiscount')
  const onLines = sum(sale.lines, (line) => storedAmount(line.discount, 'line.discount'))
  // Subtracting what the lines gave leaves the part of the ticket: 500 in all with 300 on lines
  // gives 200. It stops at 0 when the lines add up to more.
  return Math.max(0, storedAmount(sale.discount, 'sale.discount') - onLines)
}

function ticketKind(sale: EffectiveSale): GrantKind {
  if (isReceiptComp(sale)) return 'comp'
  // A named discount stays `ticket` even if points were redeemed too.
  return !sale.ticketDiscountDetail?.name && sale.redeemedPoints > 0 ? 'points' : 'ticket'
}

export function grantsOf(sale: EffectiveSale): Grant[] {
  const grants: Grant[] = []
  const add = (kind: GrantKind, detail: Named | null | undefined, amount: number) => {
    // Zero amounts leave no grant, so that they don't raise a count later.
    if (amount) grants.push({ kind, ...named(detail), amount })
  }
  add(ticketKind(sale), sale.ticketDiscountDetail, ticketAmount(sale))
  for (const line of sale.lines) {
    for (const { name, amount } of line.promotions ?? [])
      add('promotion', { name }, storedAmount(amount, 'line.promotion'))
    // What promotions took off is part of the discount of the line.
    const byHand = storedAmount(line.discount, 'line.discount') - storedAmount(line.promotion, 'line.promotion')
    add(line.discountDetail?.comp ? 'comp' : 'line', line.discountDetail, byHand)
  }
  return grants
}

export interface DiscountRow extends Grant {
  staffId: string
  staffName: string | null
  count: number
}

export function addGrant(state: State, rows: Map<string, DiscountRow>, staffId: string, grant: Grant): void {
  const { amount, ...why } = grant
  // The id goes before the name, so a renamed reason stays in one row, under the name that came
  // first.
  const key = [staffId, grant.kind, grant.reasonId ?? grant.reason ?? ''].join('|')
  const staffName = staffNameOf(state, staffId)
  const row = getOrCreate(rows, key, () => ({ staffId, staffName, ...why, count: 0, amount: 0 }))
  row.count += 1
  row.amount = safeAdd(row.amount, amount)
}
