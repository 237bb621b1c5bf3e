import type { AccountMove, TakenOver, ToldCharge } from '../accounts/rows.ts'
import { sum } from '../core/money.ts'
import { rowById, rowsWith } from '../core/row-index.ts'
import { valueById } from '../core/validate.ts'
import type { RefundRow } from '../receipts/rows.ts'
import type { State } from '../state/model.ts'
import { type ChargesOf, createCharges } from './dues.ts'
import { saleAccountParts } from './ledger.ts'

/**
 * A charge may stand on another bill by now: a guest left and an agency took theirs over, which a company pays in turn. What
 * is given back for it comes off that bill, and nobody is paid what nobody had paid.
 */

const moveOf = (state: State, id: string): AccountMove | undefined => {
  const entry = rowById(state.valueEntries, id)
  return entry && entry.kind !== 'writeoff' ? entry : undefined
}

/** What of a charge is still to pay where it was made, and what of it moved away. */
function whereItWent(state: State, chargesOf: ChargesOf, accountId: string, chargeId: string) {
  const { row, without = [] } = chargesOf(accountId).charges.get(chargeId) ?? {}
  const moved = without.flatMap(({ credit: { id }, amount }) => (moveOf(state, id) ? [{ id, amount }] : []))
  return { left: Math.max(0, row?.remaining ?? 0), moved }
}

/** What the shop server told of an old receipt's charge, where this copy lacks the others of its account. */
export function toldCharge(state: State, accountId: string, saleId: string): ToldCharge | undefined {
  const sale = rowById(state.sales, saleId)
  return sale?.type === 'SALE' ? valueById(sale.toldCharges, accountId) : undefined
}

/** Of the bills that were told, those that come next: what was given back since came off the first ones. */
function nextBills(state: State, accountId: string, saleId: string, amount: number, told: ToldCharge): TakenOver[] {
  const refunds = rowsWith(state.sales, 'originalSaleId', saleId) as RefundRow[]
  const from = sum(refunds, (refund) => saleAccountParts(refund).get(accountId) ?? 0) - told.refunded
  let end = told.left
  return told.bills.flatMap((bill) => {
    const start = end
    end += bill.amount
    const share = Math.min(end, from + amount) - Math.max(start, from)
    return share > 0 ? [{ ...bill, amount: share }] : []
  })
}

/** Who owes so much of a receipt's charge in the place of the account that it names. */
export function takenOver(
  state: State,
  accountId: string,
  saleId: string,
  amount: number,
  chargesOf = createCharges(state),
): TakenOver[] {
  const told = toldCharge(state, accountId, saleId)
  if (told) return nextBills(state, accountId, saleId, amount, told)
  const found: TakenOver[] = []
  const claimed = new Map<string, number>()

  function claim(into: AccountMove, out: string, most: number): number {
    const before = claimed.get(into.accountId) ?? 0
    const share = Math.min(most, Math.max(0, chargesOf(into.accountId).owed - before))
    if (share <= 0) return 0
    claimed.set(into.accountId, before + share)
    found.push({ accountId: into.accountId, amount: share, out, into: into.id })
    return share
  }

  /** Gives how much of it somebody owes. */
  function follow(from: string, chargeId: string, most: number, path: readonly string[], first?: string): number {
    let rest = most
    for (const { id, amount: share } of whereItWent(state, chargesOf, from, chargeId).moved) {
      const into = moveOf(state, moveOf(state, id)?.linkedId ?? '')
      const wanted = Math.min(rest, share)
      if (!into || wanted <= 0 || path.includes(into.accountId)) continue
      const [holder, out] = [into.accountId, first ?? id]
      const here = claim(into, out, Math.min(wanted, whereItWent(state, chargesOf, holder, into.id).left))
      const onward = here < wanted ? follow(holder, into.id, wanted - here, [...path, holder], out) : 0
      // Whoever paid that bill and has another pays less for the next.
      rest -= here + onward + claim(into, out, wanted - here - onward)
    }
    return most - rest
  }

  const { left } = whereItWent(state, chargesOf, accountId, saleId)
  if (amount > left) follow(accountId, saleId, amount - left, [accountId])
  return found
}

/** Whom a receipt's charge was given to, so that what was paid for it is theirs. */
export function payersOf(
  state: State,
  accountId: string,
  saleId: string,
  chargesOf = createCharges(state),
  path: readonly string[] = [],
): string[] {
  const told = toldCharge(state, accountId, saleId)
  if (told) return told.payers
  const payers = whereItWent(state, chargesOf, accountId, saleId).moved.flatMap(({ id }) => {
    const into = moveOf(state, moveOf(state, id)?.linkedId ?? '')
    if (!into || path.includes(into.accountId)) return []
    const onward = payersOf(state, into.accountId, into.id, chargesOf, [...path, accountId])
    return onward.length ? onward : [into.accountId]
  })
  return [...new Set(payers)].filter((payer) => payer !== accountId)
}

/** What a refund took off the bills of others. */
export const refundedMoves = (state: State, refundId: string): AccountMove[] =>
  (state.valueEntries ?? []).filter(
    (row): row is AccountMove => row.kind !== 'writeoff' && row.commandId === refundId && row.amount < 0,
  )

/** Takes what a refund gives back to an account off the bills on which it stands now. The refund isn't in the state yet. */
export function takeOffBills(state: State, refund: RefundRow): void {
  const { id, originalSaleId, storeId, actor, deviceId, at, reason } = refund
  const bills = [...saleAccountParts(refund)].flatMap(([accountId, amount]) =>
    takenOver(state, accountId, originalSaleId, amount).map((bill) => ({ ...bill, charged: accountId })),
  )
  if (!bills.length) return
  const common = { bucket: 'receivable', fromSaleId: originalSaleId, storeId, actor, deviceId, at, reason } as const
  const pairs = bills.flatMap(({ accountId, charged, amount, out, into }, index): [AccountMove, AccountMove] => {
    const [off, back] = [`${id}:bill${index + 1}`, `${id}:back${index + 1}`]
    const both = { ...common, kind: 'transfer', commandId: id } as const
    return [
      { ...both, id: off, accountId, amount: -amount, linkedId: back, undoes: into },
      { ...both, id: back, accountId: charged, amount, linkedId: off, undoes: out },
    ]
  })
  state.valueEntries ??= []
  state.valueEntries.push(...pairs)
}
