import { getOrCreate } from '../core/groups.ts'
import { sum } from '../core/money.ts'
import { safeAdd, storedAmount } from '../receipts/amounts.ts'
import { isReceiptComp } from '../receipts/figures.ts'
import type { EffectiveSale } from '../receipts/rows.ts'
import type { State } from '../state/model.ts'
import { staffNameOf } from './people.ts'

/** Discounts and comps of a sale, with their reasons. Refunds grant none. */

type GrantKind = 'ticket' | 'points' | 'promotion' | 'line' | 'comp'

/** A discount or a comp. */
interface Grant {
  kind: GrantKind
  /** Null for a manual discount without a name. */
  reason: string | null
  reasonId?: string
  amount: number
}

interface DiscountDetail {
  name?: string
  reasonId?: string | null
}

const reasonFields = (detail: DiscountDetail | null | undefined) => ({
  reason: detail?.name ?? null,
  ...(detail?.reasonId && { reasonId: detail.reasonId }),
})

/** Older sales have only the sum of all discounts, which includes those of the lines. */
function ticketDiscountAmount(sale: EffectiveSale): number {
  const ticketDiscount = sale.ticketDiscount as number | undefined
  if (ticketDiscount !== undefined) return storedAmount(ticketDiscount, 'sale.ticketDiscount')
  const lineDiscounts = sum(sale.lines, (line) => storedAmount(line.discount, 'line.discount'))
  return Math.max(0, storedAmount(sale.discount, 'sale.discount') - lineDiscounts)
}

function ticketDiscountKind(sale: EffectiveSale): GrantKind {
  if (isReceiptComp(sale)) return 'comp'
  return !sale.ticketDiscountDetail?.name && sale.redeemedPoints > 0 ? 'points' : 'ticket'
}

/** Discounts and comps of a sale and its lines. */
export function grantsOf(sale: EffectiveSale): Grant[] {
  const grants: Grant[] = []
  const add = (kind: GrantKind, detail: DiscountDetail | null | undefined, amount: number) => {
    if (amount) grants.push({ kind, ...reasonFields(detail), amount })
  }
  add(ticketDiscountKind(sale), sale.ticketDiscountDetail, ticketDiscountAmount(sale))
  for (const line of sale.lines) {
    for (const { name, amount } of line.promotions ?? [])
      add('promotion', { name }, storedAmount(amount, 'line.promotion'))
    // The discount of a line includes its promotions.
    const manualDiscount = storedAmount(line.discount, 'line.discount') - storedAmount(line.promotion, 'line.promotion')
    add(line.discountDetail?.comp ? 'comp' : 'line', line.discountDetail, manualDiscount)
  }
  return grants
}

export interface DiscountRow extends Grant {
  staffId: string
  staffName: string | null
  count: number
}

/** Adds up discounts and comps by employee, kind and reason. */
export function addGrant(state: State, rows: Map<string, DiscountRow>, staffId: string, grant: Grant): void {
  const { amount, ...grantFields } = grant
  const key = [staffId, grant.kind, grant.reasonId ?? grant.reason ?? ''].join('|')
  const staffName = staffNameOf(state, staffId)
  const row = getOrCreate(rows, key, () => ({ staffId, staffName, ...grantFields, count: 0, amount: 0 }))
  row.count += 1
  row.amount = safeAdd(row.amount, amount)
}
