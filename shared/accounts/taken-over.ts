import { rowById } from '../core/row-index.ts'
import type { RefundRow } from '../sale/receipt-rows.ts'
import type { State } from '../state/model.ts'
import { duesOf } from './dues.ts'
import { receivableBalance, receivableMoves, saleAccountParts } from './ledger.ts'
import type { AccountMove } from './rows.ts'

/**
 * A charge may stand on another bill by now: a guest left and an agency took theirs over, which a company pays in turn. What
 * is given back for it comes off that bill, and nobody is paid what nobody had paid.
 */

export interface TakenOver {
  /** Who owes it now. */
  accountId: string
  amount: number
  /** The side by which it had left the account that was charged, and the one by which it came here. */
  out: string
  into: string
}

const moveOf = (state: State, id: string): AccountMove | undefined => {
  const entry = rowById(state.valueEntries, id)
  return entry && entry.kind !== 'writeoff' ? entry : undefined
}

/** What of a charge is still to pay where it was made, and what of it moved away. */
function whereItWent(state: State, accountId: string, chargeId: string) {
  const moved: Array<{ id: string; amount: number }> = []
  const { rows } = duesOf(receivableMoves(state, accountId), null, ({ saleId }, { id }, amount) => {
    if (saleId === chargeId && moveOf(state, id)) moved.push({ id, amount })
  })
  return { left: Math.max(0, rows.find(({ saleId }) => saleId === chargeId)?.remaining ?? 0), moved }
}

/** Who owes so much of a receipt's charge in the place of the account that it names. */
export function takenOver(state: State, accountId: string, saleId: string, amount: number): TakenOver[] {
  const found: TakenOver[] = []
  const claimed = new Map<string, number>()

  function claim(into: AccountMove, out: string, most: number): number {
    const before = claimed.get(into.accountId) ?? 0
    const share = Math.min(most, Math.max(0, receivableBalance(state, into.accountId) - before))
    if (share <= 0) return 0
    claimed.set(into.accountId, before + share)
    found.push({ accountId: into.accountId, amount: share, out, into: into.id })
    return share
  }

  /** Gives how much of it somebody owes. */
  function follow(from: string, chargeId: string, most: number, path: readonly string[], first?: string): number {
    let rest = most
    for (const { id, amount: share } of whereItWent(state, from, chargeId).moved) {
      const into = moveOf(state, moveOf(state, id)?.linkedId ?? '')
      const wanted = Math.min(rest, share)
      if (!into || wanted <= 0 || path.includes(into.accountId)) continue
      const [holder, out] = [into.accountId, first ?? id]
      const here = claim(into, out, Math.min(wanted, whereItWent(state, holder, into.id).left))
      const onward = here < wanted ? follow(holder, into.id, wanted - here, [...path, holder], out) : 0
      // Whoever paid that bill and has another pays less for the next.
      rest -= here + onward + claim(into, out, wanted - here - onward)
    }
    return most - rest
  }

  const { left } = whereItWent(state, accountId, saleId)
  if (amount > left) follow(accountId, saleId, amount - left, [accountId])
  return found
}

/** Whom a receipt's charge was given to, so that what was paid for it is theirs. */
export function payersOf(state: State, accountId: string, saleId: string, path: readonly string[] = []): string[] {
  const payers = whereItWent(state, accountId, saleId).moved.flatMap(({ id }) => {
    const into = moveOf(state, moveOf(state, id)?.linkedId ?? '')
    if (!into || path.includes(into.accountId)) return []
    const onward = payersOf(state, into.accountId, into.id, [...path, accountId])
    return onward.length ? onward : [into.accountId]
  })
  return [...new Set(payers)].filter((payer) => payer !== accountId)
}

/** What a refund took off the bills of others. */
export const takenOff = (state: State, refundId: string): AccountMove[] =>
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
